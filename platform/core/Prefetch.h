#pragma once
#include <cstddef>

// Prefetches memory that is about to be changed into the processor's cache. Pays off when iterating
// over very many scattered objects.
inline void Prefetch(const void* object, std::size_t size)
{
    constexpr std::size_t CacheLine = 64;
    for (std::size_t at = 0; at < size; at += CacheLine)
        __builtin_prefetch(static_cast<const char*>(object) + at, 1);
}
