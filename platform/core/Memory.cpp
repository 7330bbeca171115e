// The allocator that the program is linked with ends it when memory runs out, although `new` must throw
// then. With these, only the edit or the file that asked for too much is refused.
#ifndef SOLVIO_SANITIZED // the sanitizers watch the memory by operators of their own
#include <cstdlib>
#include <new>

namespace {
struct COutOfMemory : std::bad_alloc
{
    const char* what() const noexcept override { return "There is not enough memory."; }
};
}

void* operator new(std::size_t size)
{
    if (void* memory = std::malloc(size ? size : 1))
        return memory;
    throw COutOfMemory();
}
void* operator new[](std::size_t size) { return operator new(size); }

void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete[](void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
void operator delete[](void* memory, std::size_t) noexcept { std::free(memory); }
#endif
