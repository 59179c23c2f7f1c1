#pragma once

#include <yaml.h>

#include <cstdint>
#include <string_view>

namespace torvale {

// Throws the `TextFault` of a document that can't be read; `load_yaml` catches it.
[[noreturn]] void refuse_yaml(std::string_view what, uint32_t line);

// The library's reader of one text.
struct YamlParser {
    explicit YamlParser(std::string_view text);
    ~YamlParser();
    YamlParser(const YamlParser&) = delete;

    yaml_parser_t state;
};

// The events of a YAML text, one after the other. What an event holds lives until the next one.
class YamlEvents {
  public:
    explicit YamlEvents(std::string_view text) : text_(text), parser_(text) {}
    ~YamlEvents();
    YamlEvents(const YamlEvents&) = delete;

    const yaml_event_t& next();
    uint32_t line() const;  // where the event begins

  private:
    std::string_view text_;
    YamlParser parser_;
    yaml_event_t event_{};
};

}  // namespace torvale
