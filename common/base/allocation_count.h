#pragma once

#include <cstdlib>
#include <new>

// Counts what a benchmark allocates: for its one source file, not part of the program.
namespace torvale::testing {

inline size_t allocations = 0;

}  // namespace torvale::testing

void* operator new(size_t size) {
    torvale::testing::allocations++;
    if (void* memory = std::malloc(size)) return memory;
    throw std::bad_alloc();
}
void operator delete(void* memory) noexcept {
    std::free(memory);
}
void operator delete(void* memory, size_t) noexcept {
    std::free(memory);
}
