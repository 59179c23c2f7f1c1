#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace torvale {

// Bytes that nobody can guess, fit for keys.
void fill_random(std::span<uint8_t> bytes);

// Any number below `count`, each as likely as the others.
size_t random_below(size_t count);

// Of these characters, each as likely as the others.
std::string random_text(size_t length, std::string_view characters);

}  // namespace torvale
