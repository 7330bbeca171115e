#include <gtest/gtest.h>

#include <cstddef>
#include <new>

#ifndef SOLVIO_SANITIZED
TEST(Memory, ThatCannotBeHadIsRefused)
{
    volatile std::size_t tooMuch = std::size_t{ 1 } << 62;
    EXPECT_THROW(operator delete(operator new(tooMuch)), std::bad_alloc);
    EXPECT_THROW(operator delete[](operator new[](tooMuch)), std::bad_alloc);
}
#endif
