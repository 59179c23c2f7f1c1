/*
 * Drops from a JSON object what a given check refuses, and lists the path of each thing dropped.
 * The object is built up again from nothing: a member stays if the check passes with it added to
 * those already kept. What fails is tried as a whole number, then taken apart if it's an object or
 * array, with the check wrapped so that it still judges the whole.
 */
#include "settings/repair.h"

#include <fmt/ranges.h>

#include <cmath>
#include <utility>

#include "log/log.h"

namespace torvale {
namespace {

using json::Value;

class Repair {
  public:
    std::vector<std::string> dropped;

    // What is left of the object when each member is accepted together with those before it.
    Value mend_members(const Value::Object& object, const Accepts& accepts, std::string_view path) {
        Value kept{Value::Object()};
        for (const auto& [name, value] : object) {
            auto accepts_member = [&](const Value& candidate) {
                Value with = kept;
                with[name] = candidate;
                return accepts(with);
            };
            std::string place = path.empty() ? name : fmt::format("{}.{}", path, name);
            if (auto mended = mend(value, accepts_member, std::move(place)))
                kept[name] = *std::move(mended);
        }
        return kept;
    }

  private:
    std::optional<Value> mend(const Value& value, const Accepts& accepts, std::string path) {
        if (accepts(value)) return value;
        // 3.7 is tried as 3. The bound keeps the cast within int64_t and turns NaN away. A number
        // mended so isn't listed as dropped.
        if (const double* real = value.as<double>(); real && std::abs(*real) < 1e15) {
            Value whole{int64_t(*real)};
            if (accepts(whole)) return whole;
        }
        // Has a list of its own, since the inner paths count only if the container stays.
        // Otherwise the container's path alone stands for them.
        Repair inner;
        std::optional<Value> kept;
        if (auto* object = value.as<Value::Object>())
            kept = inner.mend_members(*object, accepts, path);
        if (auto* array = value.as<Value::Array>()) kept = inner.mend_items(*array, accepts, path);
        if (kept && !is_empty(*kept) && accepts(*kept)) {
            std::ranges::move(inner.dropped, std::back_inserter(dropped));
            return kept;
        }
        dropped.push_back(std::move(path));
        return {};
    }

    Value mend_items(const Value::Array& array, const Accepts& accepts, std::string_view path) {
        Value::Array kept;
        // Paths use the index from before the mending: if the second of three items is refused,
        // its path ends in [1].
        for (size_t i = 0; i < array.size(); ++i) {
            auto accepts_item = [&](const Value& candidate) {
                Value::Array with = kept;
                with.push_back(candidate);
                return accepts({with});
            };
            if (auto mended = mend(array[i], accepts_item, fmt::format("{}[{}]", path, i)))
                kept.push_back(*std::move(mended));
        }
        return {std::move(kept)};
    }

    static bool is_empty(const Value& value) {
        auto* object = value.as<Value::Object>();
        return object ? object->empty() : value.as<Value::Array>()->empty();
    }
};

}  // namespace

std::vector<std::string> drop_damage(Value& object, const Accepts& accepts) {
    Repair repair;
    // Throws std::bad_variant_access unless it's given an object.
    object = repair.mend_members(std::get<Value::Object>(object.data), accepts, "");
    return std::move(repair.dropped);
}

void log_damage(std::string_view what, const std::vector<std::string>& paths, const Error& error) {
    if (!paths.empty())
        log_warning("Discarded damaged {} values {}: {}", what, fmt::join(paths, ", "),
                    error.text());
}

}  // namespace torvale
