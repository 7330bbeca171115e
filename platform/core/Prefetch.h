#pragma once
#include <cstddef>

// Asks for memory that is changed soon. Worth its while where very many objects are gone through, which lie
// here and there.
inline void Prefetch(const void* object, std::size_t size)
{
    constexpr std::size_t CacheLine = 64;
    for (std::size_t at = 0; at < size; at += CacheLine)
        __builtin_prefetch(static_cast<const char*>(object) + at, 1);
}
