/*
 * Turns values into JSON and back by recursion, one call for each node. Writing visits the content
 * of a value and returns to write_json for what a collection holds. Reading looks at the kind
 * ahead, fills a collection completely and only then makes a value of it, since the collections of
 * a value can't be changed. read_json reports no errors itself: from_json gets them from the
 * reader's finish() at the end.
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
        for (const YamlValue& item : *items)
            write_json(writer, item);
        writer.end_array();
    }
    void operator()(const std::shared_ptr<const YamlMapping>& entries) {
        writer.begin_object();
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

void read_json(json::Reader& reader, YamlValue& value) {
    switch (reader.peek()) {
        case json::Kind::Boolean:
            value = reader.boolean();
            return;
        case json::Kind::Number:
            // Whatever type the reader gives, the constructor of YamlValue sorts whole numbers by
            // their sign: 5 is held unsigned and -5 signed, just as from YAML.
            std::visit([&](auto number) { value = number; }, reader.number());
            return;
        case json::Kind::String:
            value = reader.string();
            return;
        case json::Kind::Array: {
            YamlSequence items;
            reader.begin_array();
            // Puts a null at the end and reads into it. The reference holds meanwhile, because
            // nested items go into vectors of their own.
            while (reader.next_item())
                read_json(reader, items.emplace_back());
            value = std::move(items);
            return;
        }
        case json::Kind::Object: {
            YamlMapping entries;
            reader.begin_object();
            while (auto key = reader.next_key()) {
                std::string name(*key);
                YamlValue member;
                read_json(reader, member);
                // {"a":1,"b":2,"a":3} gives a: 3, b: 2, as the later value takes the place of the
                // first.
                entries.set(std::move(name), std::move(member));
            }
            value = std::move(entries);
            return;
        }
        case json::Kind::Null:
        case json::Kind::None:
            value = YamlValue();
            reader.skip();
    }
}

Result<YamlValue> from_json(std::string_view text) {
    json::Reader reader(text);
    YamlValue value;
    read_json(reader, value);
    TRY(reader.finish());
    return value;
}

std::string to_json(const YamlValue& value) {
    std::string text;
    json::Writer writer(text);
    write_json(writer, value);
    return text;
}

}  // namespace torvale
