#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "json/json.h"
#include "json/value.h"

// Stored values outlive many versions of the program, and people edit them. What can't be read is
// dropped, as little as possible, so that its default takes its place.
namespace torvale {

using Accepts = std::function<bool(const json::Value&)>;

// Drops the smallest parts of an object for which `accepts` agrees with the rest. Returns their
// paths: "dns.nameserver[0]".
std::vector<std::string> drop_damage(json::Value& object, const Accepts& accepts);

void log_damage(std::string_view what, const std::vector<std::string>& paths, const Error& error);

// Makes a stored object readable as a record, and tells in one warning what that has cost.
template <class Record>
void repair(std::string_view what, json::Value& object) {
    if (!object.as<json::Value::Object>()) return;
    auto fault = [](const json::Value& value) -> std::optional<Error> {
        auto read = json::read<Record>(json::write(value));
        if (read) return {};
        return read.error();
    };
    const auto first = fault(object);
    if (!first) return;
    log_damage(what, drop_damage(object, [&](auto& value) { return !fault(value); }), *first);
}

}  // namespace torvale
