#pragma once

#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "json/reader.h"
#include "json/writer.h"

namespace torvale::json {

struct Member;

// Any JSON value, for texts whose form nobody knows beforehand; where the form is known, describe a
// record instead. Objects keep their order.
struct Value {
    using Array = std::vector<Value>;
    using Object = std::vector<Member>;

    // Integers are int64_t as far as that goes.
    std::variant<std::monostate, bool, int64_t, uint64_t, double, std::string, Array, Object> data;

    template <class T>
    const T* as() const {
        return std::get_if<T>(&data);
    }
    const Value* find(std::string_view name) const;  // null without such a member
    template <class T>
    const T* find(std::string_view name) const {  // also null when it is of another kind
        const Value* value = find(name);
        return value ? value->as<T>() : nullptr;
    }
    Value& operator[](std::string_view name);  // makes this an object, and the member

    bool operator==(const Value& other) const;
};

struct Member {
    std::string name;
    Value value;

    bool operator==(const Member&) const = default;
};

void read_json(Reader& reader, Value& value);
void write_json(Writer& writer, const Value& value);

}  // namespace torvale::json
