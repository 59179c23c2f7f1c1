#include "json/value.h"

#include <algorithm>
#include <map>

#include "json/json.h"

namespace torvale::json {

bool Value::operator==(const Value& other) const {
    return data == other.data;
}

const Value* Value::find(std::string_view name) const {
    const Object* object = as<Object>();
    if (!object) return nullptr;
    auto member = std::ranges::find(*object, name, &Member::name);
    return member == object->end() ? nullptr : &member->value;
}

Value& Value::operator[](std::string_view name) {
    if (auto* found = const_cast<Value*>(find(name))) return *found;
    if (!as<Object>()) data = Object{};
    return std::get<Object>(data).emplace_back(std::string(name)).value;
}

void read_json(Reader& reader, Value& value) {
    switch (reader.peek()) {
        case Kind::Null:
            value.data = std::monostate();
            break;
        case Kind::Boolean:
            value.data = reader.boolean();
            return;
        case Kind::String:
            value.data = std::string(reader.string());
            return;
        case Kind::Number:
            std::visit([&](auto number) { value.data = number; }, reader.number());
            return;
        case Kind::Array:
            return read_json(reader, value.data.emplace<Value::Array>());
        case Kind::Object: {
            auto& members = value.data.emplace<Value::Object>();
            std::map<std::string, size_t, std::less<>> places;
            reader.begin_object();
            while (auto key = reader.next_key()) {
                const auto [known, is_new] = places.try_emplace(std::string(*key), members.size());
                if (is_new) members.emplace_back(known->first);
                read_json(reader, members[known->second].value);
            }
            return;
        }
        case Kind::None:
            break;
    }
    reader.skip();
}

void write_json(Writer& writer, const Value& value) {
    auto write = [&]<class T>(const T& data) {
        if constexpr (std::same_as<T, std::monostate>) {
            writer.null();
        } else if constexpr (std::same_as<T, Value::Object>) {
            writer.begin_object();
            for (const Member& member : data) {
                writer.key(member.name);
                write_json(writer, member.value);
            }
            writer.end_object();
        } else {
            write_json(writer, data);
        }
    };
    std::visit(write, value.data);
}

}  // namespace torvale::json
