/*
 * Pulls libyaml parse events one at a time out of a text held in memory, and turns a parse failure
 * into an exception that carries a line counted from 1. The constructor binds the parser to the
 * text, next() replaces the held event, and line() tells where that event starts. The text isn't
 * copied here, so it must outlive the object.
 */
#include "yaml/events.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>
#include <new>

#include "yaml/document.h"

namespace torvale {
namespace {

uint32_t line_number(size_t lines_above) {
    constexpr size_t kMax = std::numeric_limits<uint32_t>::max();
    return static_cast<uint32_t>(std::min(lines_above, kMax - 1) + 1);
}

}  // namespace

void refuse_yaml(std::string_view what, uint32_t line) {
    throw TextFault(fmt::format("yaml: line {}: {}", line, what), line);
}

YamlEvents::YamlEvents(std::string_view text) : text_(text) {
    if (!yaml_parser_initialize(&parser_)) throw std::bad_alloc();
    yaml_parser_set_input_string(&parser_, reinterpret_cast<const unsigned char*>(text.data()),
                                 text.size());
    yaml_parser_set_encoding(&parser_, YAML_UTF8_ENCODING);
}

YamlEvents::~YamlEvents() {
    yaml_event_delete(&event_);
    yaml_parser_delete(&parser_);
}

const yaml_event_t& YamlEvents::next() {
    // Frees the event of the previous call, so a reference returned earlier must not be used after
    // this.
    yaml_event_delete(&event_);
    if (yaml_parser_parse(&parser_, &event_)) return event_;
    if (parser_.error == YAML_MEMORY_ERROR) throw std::bad_alloc();

    // A wrong character has an offset instead of a line.
    size_t lines_above = parser_.problem_mark.line;
    if (parser_.error == YAML_READER_ERROR) {
        const auto seen = text_.substr(0, parser_.problem_offset);
        lines_above = static_cast<size_t>(std::ranges::count(seen, '\n'));
    }
    refuse_yaml(parser_.problem ? parser_.problem : "syntax error", line_number(lines_above));
}

uint32_t YamlEvents::line() const {
    return line_number(event_.start_mark.line);
}

}  // namespace torvale
