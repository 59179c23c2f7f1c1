/*
 * Writes a YAML value as JSON by visiting its content: scalars go straight to the writer, while
 * sequences and mappings call write_json again for each child. The two functions recurse into each
 * other, so stack use grows with the nesting depth.
 */
#include "yaml/json.h"

namespace torvale {
namespace {

struct ContentWriter {
    json::Writer& writer;

    void operator()(std::monostate) { writer.null(); }
    void operator()(bool flag) { writer.boolean(flag); }
    void operator()(uint64_t number) { writer.integer(number); }
    void operator()(int64_t number) { writer.integer(number); }
    void operator()(double number) { writer.real(number); }
    void operator()(const std::string& text) { writer.string(text); }
    void operator()(const std::shared_ptr<const YamlSequence>& items) {
        writer.begin_array();
        // The pointer is followed unchecked, so a sequence must not be null. A sequence that
        // several places share is written out in full at each of them.
        for (const YamlValue& item : *items)
            write_json(writer, item);
        writer.end_array();
    }
    void operator()(const std::shared_ptr<const YamlMapping>& entries) {
        writer.begin_object();
        // Entries come out in the container's own order.
        for (const auto& [key, value] : *entries) {
            writer.key(key);
            write_json(writer, value);
        }
        writer.end_object();
    }
};

}  // namespace

void write_json(json::Writer& writer, const YamlValue& value) {
    std::visit(ContentWriter{writer}, value.content());
}

std::string to_json(const YamlValue& value) {
    std::string text;
    json::Writer writer(text);
    write_json(writer, value);
    return text;
}

}  // namespace torvale
