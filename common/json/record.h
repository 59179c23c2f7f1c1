#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "json/reader.h"
#include "json/writer.h"

namespace torvale::json {

template <class T>
concept Optional = requires(T value) { value.has_value(); };

// The description of one type of records: the members, in the order in which they are written.
//
//     struct TunPatch {
//         bool enable = false;
//         std::optional<std::string> device;
//         std::vector<std::string> routes;
//
//         void describe(json::Record& record) {
//             record("enable", enable);
//             record("device", device);
//             record.unless_empty("routes", routes);
//         }
//     };
//
// It is made once, from a sample whose members' addresses tell where each lies. After that the
// types are gone and one piece of code serves all records, which also keeps compiling fast. json.h
// reads, writes and measures records.
class Record {
  public:
    // A member that must be there. An optional one may be absent or null instead, and isn't written
    // while it has no value.
    template <class T>
    void operator()(std::string_view name, T& member) {
        add(name, &member, kType<T>, Optional<T> ? Presence::Optional : Presence::Required);
    }
    // A member that isn't written while it is empty, zero or false, and is so when it's absent.
    // Null is an error.
    template <class T>
    void unless_empty(std::string_view name, T& member) {
        add(name, &member, kType<T>, Presence::UnlessEmpty);
    }
    // A member that is always written. Where it's absent or null, it keeps the value that the
    // object was made with.
    template <class T>
    void or_default(std::string_view name, T& member) {
        add(name, &member, kReplaced<T>, Presence::Optional);
    }
    // An optional member that is written as null while it has no value.
    template <class T>
    void or_null(std::string_view name, std::optional<T>& member) {
        add(name, &member, kAlwaysWritten<std::optional<T>>, Presence::Optional);
    }
    // Members of other names are an error. Without this they are skipped.
    void nothing_else() { is_closed_ = true; }
    // A member that always holds the same text. The alternatives of a variant begin with one, and
    // are told apart by it.
    void constant(std::string_view name, std::string_view text);

    template <class T>
    static const Record& of() {
        static const Record record(__PRETTY_FUNCTION__, [](Record& made) {
            T sample{};
            made.sample_ = &sample;
            sample.describe(made);
        });
        return record;
    }

    void read(Reader& reader, void* object) const;
    void write(Writer& writer, const void* object) const;

    // Finds out which of several records comes next, by their constants.
    static size_t choose(Reader& reader, std::span<const Record* const> records);

  private:
    enum class Presence : uint8_t { Required, Optional, UnlessEmpty, Constant };

    // All that is left of a member's type.
    struct Type {
        void (*read)(Reader&, void*);
        void (*write)(Writer&, const void*);
        bool (*is_empty)(const void*);
    };
    template <class T>
    static void read_as(Reader& reader, void* member) {
        read_json(reader, *static_cast<T*>(member));
    }
    template <class T>
    static void write_as(Writer& writer, const void* member) {
        write_json(writer, *static_cast<const T*>(member));
    }
    template <class T>
    static bool is_empty_as(const void* member) {
        const T& value = *static_cast<const T*>(member);
        if constexpr (Optional<T>)
            return !value.has_value();
        else if constexpr (requires { value.empty(); })
            return value.empty();
        else if constexpr (requires { value == 0; })
            return value == 0;
        else
            return false;
    }
    template <class T>
    static constexpr Type kType = {read_as<T>, write_as<T>, is_empty_as<T>};

    // Types whose members begin with a value that reading must not add to.
    template <class T>
    static void replace_as(Reader& reader, void* member) {
        T value{};
        read_json(reader, value);
        *static_cast<T*>(member) = std::move(value);
    }
    template <class T>
    static bool is_absent_as(const void* member) {
        return Optional<T> && is_empty_as<T>(member);
    }
    template <class T>
    static constexpr Type kReplaced = {replace_as<T>, write_as<T>, is_absent_as<T>};

    template <class T>
    static constexpr Type kAlwaysWritten = {read_as<T>, write_as<T>,
                                            [](const void*) { return false; }};

    struct Member {
        std::string_view name;
        std::string key;  // as it is written, with quotes and colon
        const Type* type;
        size_t offset;
        Presence presence;
        std::string_view constant;
    };

    Record(std::string_view function, void (*describe)(Record&));

    bool is_alternative() const {
        return !members_.empty() && members_[0].presence == Presence::Constant;
    }

    void add(std::string_view name, const void* member, const Type& type, Presence presence);
    void read_members(Reader& reader, void* object) const;
    void read_items(Reader& reader, void* object) const;
    void read_member(const Member& member, Reader& reader, void* object) const;

    std::string name_;  // as errors call it: "struct TunPatch"
    std::vector<Member> members_;
    bool is_closed_ = false;
    const void* sample_ = nullptr;
};

}  // namespace torvale::json
