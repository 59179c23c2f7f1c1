#pragma once

#include <fmt/core.h>

#include <atomic>
#include <string_view>

#include "base/setting_words.h"

namespace torvale {

// The core's log, one for the whole process and usable from any thread. A line is one text; what it
// is about stands behind the message as `name=value`.
class Log {
  public:
    using Writer = void (*)(LogLevel level, std::string_view text);

    // Lines below `lowest` are not even formatted. Until somebody calls this, all are dropped.
    static void write_to(Writer writer, LogLevel lowest);

    static bool wants(LogLevel level) { return level >= lowest_.load(std::memory_order_relaxed); }
    static void write(LogLevel level, fmt::string_view format, fmt::format_args values);

  private:
    static inline std::atomic<LogLevel> lowest_ = LogLevel::Silent;
    static inline std::atomic<Writer> writer_ = nullptr;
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
