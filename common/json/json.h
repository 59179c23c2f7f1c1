#pragma once

#include <map>
#include <type_traits>
#include <variant>

#include "base/words.h"
#include "json/record.h"

// Reads and writes C++ values as JSON:
//
//     TunPatch patch = TRY(json::read<TunPatch>(text));
//     std::string text = json::write(patch);
//
// Values are numbers, booleans, texts, enumerations, records (see Record), vectors, maps, variants
// of records, and Raw. A type of another form brings read_json() and write_json() along, beside it.
//
// Enumerations are written as words: see base/words.h.
namespace torvale::json {

// A part of a text that is carried as it was written.
struct Raw {
    std::string text = "null";

    bool operator==(const Raw&) const = default;
};

template <class T>
concept Described = requires(T value, Record& record) { value.describe(record); };

size_t read_word(Reader& reader, std::span<const std::string_view> words);

inline void read_json(Reader& reader, std::string& value) {
    value = reader.string();
}
inline void read_json(Reader& reader, Raw& value) {
    value.text = reader.raw();
}
template <class T>
    requires std::is_arithmetic_v<T>
void read_json(Reader& reader, T& value) {
    if constexpr (std::same_as<T, bool>)
        value = reader.boolean();
    else if constexpr (std::integral<T>)
        value = reader.integer<T>();
    else
        value = reader.real();
}
template <class T>
    requires std::is_enum_v<T>
void read_json(Reader& reader, T& value) {
    value = T(read_word(reader, words(value)));
}
template <Described T>
void read_json(Reader& reader, T& value) {
    Record::of<T>().read(reader, &value);
}
template <class T>
void read_json(Reader& reader, std::optional<T>& value) {
    read_json(reader, value.emplace());
}
template <class T>
void read_json(Reader& reader, std::vector<T>& values) {
    reader.begin_array();
    while (reader.next_item())
        read_json(reader, values.emplace_back());
}
// A key that comes again replaces the first.
template <class T>
void read_json(Reader& reader, std::map<std::string, T>& values) {
    reader.begin_object();
    while (auto key = reader.next_key())
        read_json(reader, values[std::string(*key)] = {});
}
template <class... Records>
void read_json(Reader& reader, std::variant<Records...>& value) {
    const Record* records[] = {&Record::of<Records>()...};
    size_t choice = Record::choose(reader, records);
    size_t i = 0;
    ((i++ == choice ? read_json(reader, value.template emplace<Records>()) : void()), ...);
}

inline void write_json(Writer& writer, std::string_view value) {
    writer.string(value);
}
inline void write_json(Writer& writer, const Raw& value) {
    writer.raw(value.text);
}
template <class T>
    requires std::is_arithmetic_v<T>
void write_json(Writer& writer, T value) {
    if constexpr (std::same_as<T, bool>)
        writer.boolean(value);
    else if constexpr (std::integral<T>)
        writer.integer(value);
    else
        writer.real(value);
}
template <class T>
    requires std::is_enum_v<T>
void write_json(Writer& writer, T value) {
    writer.string(word_of(value));
}
template <Described T>
void write_json(Writer& writer, const T& value) {
    Record::of<T>().write(writer, &value);
}
template <class T>
void write_json(Writer& writer, const std::optional<T>& value) {
    value ? write_json(writer, *value) : writer.null();
}
template <class T>
void write_json(Writer& writer, const std::vector<T>& values) {
    writer.begin_array();
    for (const T& value : values)
        write_json(writer, value);
    writer.end_array();
}
template <class T>
void write_json(Writer& writer, const std::map<std::string, T>& values) {
    writer.begin_object();
    for (const auto& [key, value] : values) {
        writer.key(key);
        write_json(writer, value);
    }
    writer.end_object();
}
template <class... Records>
void write_json(Writer& writer, const std::variant<Records...>& value) {
    std::visit([&](const auto& record) { write_json(writer, record); }, value);
}

template <class T>
Result<T> read(std::string_view text, int depth = Reader::kDepth) {
    Reader reader(text, depth);
    T value{};
    read_json(reader, value);
    TRY(reader.finish());
    return value;
}

template <class T>
void write(std::string& out, const T& value) {
    Writer writer(out);
    write_json(writer, value);
}

template <class T>
std::string write(const T& value) {
    std::string text;
    write(text, value);
    return text;
}

// The exact length of what write() gives, without writing it.
template <class T>
size_t size(const T& value) {
    Writer writer;
    write_json(writer, value);
    return writer.size();
}

}  // namespace torvale::json
