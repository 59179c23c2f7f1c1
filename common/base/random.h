#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace torvale {

// Bytes that nobody can guess, fit for keys.
void fill_random(std::span<uint8_t> bytes);

// Any number below `count`, each as likely as the others.
size_t random_below(size_t count);

}  // namespace torvale
