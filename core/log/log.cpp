#include "log/log.h"

#include <string>

namespace torvale {

void Log::write_to(Writer writer, LogLevel lowest) {
    writer_ = writer;
    lowest_ = lowest;
}

void Log::write(LogLevel level, fmt::string_view format, fmt::format_args values) {
    const Writer writer = writer_;
    if (!writer) return;
    const std::string text = fmt::vformat(format, values);
    writer(level, text);
}

}  // namespace torvale
