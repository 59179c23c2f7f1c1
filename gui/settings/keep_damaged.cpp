#include "settings/keep_damaged.h"

#include <string>

#include "base/bytes.h"
#include "base/clock.h"
#include "log/log.h"

namespace torvale {

void keep_damaged(const Home& home, const char* file, std::string_view content) {
    const auto now = std::chrono::floor<std::chrono::milliseconds>(Clock::wall());
    const std::string copy =
        std::string(file) + ".damaged-" + std::to_string(now.time_since_epoch().count());
    const auto saved = home.save(copy.c_str(), as_bytes(content));
    if (saved)
        log_warning("{} can't be read, and begins anew; the old one is kept as {}", file, copy);
    else
        log_warning("{} can't be read, nor be kept: {}", file, saved.error().text());
}

}  // namespace torvale
