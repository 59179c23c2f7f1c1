#pragma once

#include <concepts>
#include <cstdint>
#include <exception>
#include <functional>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/address.h"
#include "options/limits.h"
#include "options/notes.h"
#include "options/values.h"
#include "yaml/value.h"

namespace torvale {

// Thrown by whoever reads options: the profile can't be used. Caught once for each section or
// entry, where its message gets the name of the place.
struct OptionError : std::exception {
    std::string message;
    std::optional<uint32_t> line;  // of the profile, where it is known

    explicit OptionError(std::string text, std::optional<uint32_t> l = {})
        : message(std::move(text)), line(l) {}
    const char* what() const noexcept override { return message.c_str(); }
};

// Thrown by readers of nodes and listeners: this one entry can't be served and is left out.
struct OptionRefusal : OptionError {
    using OptionError::OptionError;
};

// Runs code whose faults must say where they are.
template <class F>
std::invoke_result_t<F> with_prefix(std::string_view prefix, F&& read) {
    try {
        return read();
    } catch (OptionError& error) {
        error.message.insert(0, prefix);
        throw;
    }
}

// Keys match in any case; nodes and listeners may also write "_" for "-".
enum class KeySpelling : uint8_t { AnyCase, AnyCaseOrUnderscore };

using TextMap = std::vector<std::pair<std::string, std::string>>;
using TextListMap = std::vector<std::pair<std::string, std::vector<std::string>>>;

// Reads one mapping of a profile key by key, so that a whole section is a list of lines such as
//
//     options.password = reader.required_text("password");
//     options.mtu = reader.lenient_number<uint32_t>("mtu", 1500);
//     reader.not_applied("reality-opts", "this type does not use REALITY");
//
// The order of the calls is the order in which faults are found: the first one throws an
// `OptionError` with the text that users see. An absent key and a null are the same. What a reader
// only remarks on goes into the list of notes. Keys are asked for in lower case with "-".
class SectionReader {
  public:
    // `path` is the place of the mapping in the profile or, for nodes and listeners, in the entry.
    // The mapping and the list of notes must outlive the reader.
    SectionReader(const YamlMapping& mapping, std::vector<OptionNote>& notes, std::string path = {},
                  KeySpelling spelling = KeySpelling::AnyCase);

    bool flag(std::string_view key) { return optional_flag(key).value_or(false); }
    std::optional<bool> optional_flag(std::string_view key);

    // Numbers and flags count as the text that they are written as.
    std::string text(std::string_view key) { return optional_text(key).value_or(""); }
    std::optional<std::string> optional_text(std::string_view key);
    std::vector<std::string> texts(std::string_view key);

    // A number beyond the type's range is an error; `clamped_number` takes the nearest one. What
    // goes beyond a limit besides counts as the limit, with a warning, here and below.
    template <std::integral T>
    T number(std::string_view key) {
        return optional_number<T>(key).value_or(0);
    }
    template <std::integral T>
    T number(std::string_view key, Limit limit) {
        return static_cast<T>(apply(limit, key, number<T>(key)));
    }
    template <std::integral T>
    std::optional<T> optional_number(std::string_view key) {
        auto value = number_within(key, number_word<T>(), std::numeric_limits<T>::min(),
                                   std::numeric_limits<T>::max());
        if (!value) return {};
        return static_cast<T>(*value);
    }
    uint32_t clamped_number(std::string_view key);
    uint32_t clamped_number(std::string_view key, Limit limit) {
        return static_cast<uint32_t>(apply(limit, key, clamped_number(key)));
    }

    // A number beyond the type's range leaves a note and the fallback.
    template <std::integral T>
    T lenient_number(std::string_view key, T fallback = 0) {
        auto value =
            number_or_note(key, std::numeric_limits<T>::min(), std::numeric_limits<T>::max());
        return value ? static_cast<T>(*value) : fallback;
    }
    template <std::integral T>
    T lenient_number(std::string_view key, Limit limit) {
        return static_cast<T>(apply(limit, key, lenient_number<T>(key)));
    }

    // A range is a text such as "100-1000", and one that is none stays as it is. Of a list, the
    // first entries count.
    std::string limited_range(std::string_view key, Limit limit);
    std::vector<std::string> limited_texts(std::string_view key, Limit limit);

    // "10.0.0.0/8" and the like.
    std::vector<IpNetwork> networks(std::string_view key);

    // In the order of the profile. Of a list, `text_map` takes the first item.
    TextMap text_map(std::string_view key);
    TextListMap text_list_map(std::string_view key);

    const YamlMapping* mapping(std::string_view key);  // null: absent

    // Readers of what hangs below this mapping. They share its notes and the spelling.
    std::optional<SectionReader> section(std::string_view key);
    SectionReader inside(const YamlMapping& mapping, std::string path) const {
        return inside(mapping, std::move(path), spelling_);
    }
    SectionReader inside(const YamlMapping& mapping, std::string path, KeySpelling spelling) const {
        return {mapping, *notes_, std::move(path), spelling};
    }

    // Calls `read` with a reader for each mapping of a list, whose path is "key[0]" and so on.
    void each_section(std::string_view key, const std::function<void(SectionReader&)>& read);

    // The value as it is, if the key is there at all; null, as a YAML value, counts.
    const YamlValue* find(std::string_view key);
    bool has(std::string_view key);  // with a value that is not null

    // Missing keys are reported together by `finish`, after all others have been read.
    void require(std::string_view key);
    std::string required_text(std::string_view key) {
        require(key);
        return text(key);
    }
    void finish() const;

    // Says that a key has no effect, if it is set to anything; `false` may count as nothing.
    void not_applied(std::string_view key, std::string_view why);
    void not_applied_unless_false(std::string_view key, std::string_view why);
    void note(std::string_view code, std::string_view key, std::string message,
              ProfileWarning::Level level = ProfileWarning::Level::Info);
    void remark(std::string message) { notes_->push_back({.message = std::move(message)}); }

    bool was_read(std::string_view key) const;

    // Keys that nobody asked for, as they are written, in the order of the profile.
    std::vector<std::string_view> unread_keys() const;

    std::string path_of(std::string_view key) const;  // "tun.mtu"
    [[noreturn]] void refuse_type(std::string_view key, std::string_view wanted,
                                  const YamlValue& found) const;

  private:
    struct Slot {
        std::string normal;  // the key as readers ask for it
        const YamlMapping::Entry* entry;
        bool was_read = false;
    };

    template <class T>
    static constexpr std::string_view number_word() {
        if constexpr (std::same_as<T, uint16_t>) return "uint16";
        if constexpr (std::same_as<T, uint32_t>) return "uint32";
        if constexpr (std::same_as<T, uint64_t>) return "uint64";
        if constexpr (std::same_as<T, int64_t>) return "int64";
    }

    std::optional<Int128> integer(std::string_view key, std::string_view word);
    std::optional<Int128> number_within(std::string_view key, std::string_view word, Int128 min,
                                        Int128 max);
    std::optional<Int128> number_or_note(std::string_view key, Int128 min, Int128 max);
    uint64_t apply(Limit limit, std::string_view key, uint64_t number);
    void note_limit(std::string_view key, std::string_view what_counts);
    const YamlValue* given(std::string_view key);

    std::vector<Slot> slots_;  // by `normal`
    std::vector<OptionNote>* notes_;
    std::string path_;
    KeySpelling spelling_;
    std::vector<std::string> missing_;
};

}  // namespace torvale
