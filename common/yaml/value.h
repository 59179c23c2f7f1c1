#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace torvale {

class YamlMapping;
class YamlValue;
using YamlSequence = std::vector<YamlValue>;

// One node of a YAML document. Copies share their collections, which never change: copying costs
// next to nothing, whatever hangs below. To change a collection, copy it out, change that and make
// a new value of it.
class YamlValue {
  public:
    YamlValue() = default;  // null
    YamlValue(std::same_as<bool> auto flag) : content_(flag) {}
    YamlValue(std::integral auto number)
        requires(!std::same_as<decltype(number), bool>)
    {
        if (number < 0) {
            content_ = static_cast<int64_t>(number);
        } else {
            content_ = static_cast<uint64_t>(number);
        }
    }
    YamlValue(double number) : content_(number) {}
    YamlValue(std::string text) : content_(std::move(text)) {}
    YamlValue(std::string_view text) : content_(std::string(text)) {}
    YamlValue(const char* text) : content_(std::string(text)) {}
    YamlValue(YamlSequence items);
    YamlValue(YamlMapping entries);

    // Whole numbers are unsigned, or signed when below 0.
    using Content =
        std::variant<std::monostate, bool, uint64_t, int64_t, double, std::string,
                     std::shared_ptr<const YamlSequence>, std::shared_ptr<const YamlMapping>>;
    const Content& content() const { return content_; }

    bool is_null() const { return std::holds_alternative<std::monostate>(content_); }

    // Null for a value of another kind.
    const std::string* text() const { return std::get_if<std::string>(&content_); }
    const YamlSequence* sequence() const;
    const YamlMapping* mapping() const;

    bool operator==(const YamlValue& other) const;

  private:
    Content content_;
};

// Texts with their values, each text once, in the order in which they came.
class YamlMapping {
  public:
    using Entry = std::pair<std::string, YamlValue>;

    YamlMapping() = default;
    YamlMapping(std::initializer_list<Entry> entries);  // of different keys

    const YamlValue* find(std::string_view key) const;  // null: no such key

    bool add(std::string key, YamlValue value);  // false: it is there already and stays
    void set(std::string key, YamlValue value);  // an old value is replaced in its place
    std::optional<YamlValue> take(std::string_view key);

    // Options may be written in any case, and with "_" for "-". The second puts one at the end, in
    // place of every spelling of it.
    const YamlValue* find_option(std::string_view name) const;
    void set_option(std::string name, YamlValue value);

    auto begin() const { return entries_.begin(); }
    auto end() const { return entries_.end(); }
    size_t size() const { return entries_.size(); }
    bool empty() const { return entries_.empty(); }

    bool operator==(const YamlMapping& other) const { return entries_ == other.entries_; }

  private:
    std::optional<size_t> position(std::string_view key) const;
    void append(std::string key, YamlValue value);
    void rebuild_index();

    std::vector<Entry> entries_;
    std::map<std::string, uint32_t, std::less<>> index_;  // positions, in long mappings only
};

}  // namespace torvale
