#pragma once

#include <fmt/core.h>

#include <atomic>

#include "base/setting_words.h"

namespace torvale {

// The core's log, one for the whole process and usable from any thread. A line is one text, in
// which control characters are escaped; what it is about stands behind the message as `name=value`.
// Lines go to whoever has a LogWatch; one that nobody wants isn't even formatted.
class Log {
  public:
    // The level that the settings ask for; Info until somebody sets it.
    static void set_level(LogLevel level);

    static bool wants(LogLevel level) { return level >= lowest_.load(std::memory_order_relaxed); }
    static void write(LogLevel level, fmt::string_view format, fmt::format_args values);

  private:
    friend class LogWatch;

    static void update_lowest();

    static inline std::atomic<LogLevel> lowest_ = LogLevel::Silent;
};

template <class... Values>
void log_debug(fmt::format_string<Values...> format, const Values&... values) {
    if (Log::wants(LogLevel::Debug))
        Log::write(LogLevel::Debug, format, fmt::make_format_args(values...));
}

template <class... Values>
void log_info(fmt::format_string<Values...> format, const Values&... values) {
    if (Log::wants(LogLevel::Info))
        Log::write(LogLevel::Info, format, fmt::make_format_args(values...));
}

template <class... Values>
void log_warning(fmt::format_string<Values...> format, const Values&... values) {
    if (Log::wants(LogLevel::Warning))
        Log::write(LogLevel::Warning, format, fmt::make_format_args(values...));
}

template <class... Values>
void log_error(fmt::format_string<Values...> format, const Values&... values) {
    if (Log::wants(LogLevel::Error))
        Log::write(LogLevel::Error, format, fmt::make_format_args(values...));
}

}  // namespace torvale
