#include "base/random.h"

#include <sys/random.h>

#include <cassert>
#include <cerrno>
#include <system_error>

namespace torvale {

void fill_random(std::span<uint8_t> bytes) {
    while (!bytes.empty()) {
        const ssize_t count = getrandom(bytes.data(), bytes.size(), 0);
        if (count >= 0)
            bytes = bytes.subspan(size_t(count));
        else if (errno != EINTR)
            throw std::system_error(errno, std::generic_category(), "random bytes");
    }
}

size_t random_below(size_t count) {
    assert(count > 0);
    uint64_t number = 0;
    fill_random({reinterpret_cast<uint8_t*>(&number), sizeof number});
    // So many more values than `count` that the uneven rest doesn't show.
    return number % count;
}

std::string random_text(size_t length, std::string_view characters) {
    std::string text(length, 0);
    for (char& c : text)
        c = characters[random_below(characters.size())];
    return text;
}

}  // namespace torvale
