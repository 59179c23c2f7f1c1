#include "options/section_reader.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <tuple>

#include "base/text.h"
#include "base/value_range.h"
#include "yaml/scalar.h"

namespace torvale {
namespace {

std::string normalize(std::string_view key, KeySpelling spelling) {
    std::string normal = to_lower(key);
    if (spelling == KeySpelling::AnyCaseOrUnderscore) std::ranges::replace(normal, '_', '-');
    return normal;
}

}  // namespace

SectionReader::SectionReader(const YamlMapping& mapping, std::vector<OptionNote>& notes,
                             std::string path, KeySpelling spelling)
    : notes_(&notes), path_(std::move(path)), spelling_(spelling) {
    slots_.reserve(mapping.size());
    for (const auto& entry : mapping)
        slots_.push_back({normalize(entry.first, spelling), &entry});

    // Of two spellings of a key the first one counts: entries lie in the order of the profile.
    std::ranges::sort(slots_, {}, [](const Slot& s) { return std::tie(s.normal, s.entry); });
    const auto later = std::ranges::unique(slots_, {}, &Slot::normal);
    slots_.erase(later.begin(), later.end());
}

const YamlValue* SectionReader::find(std::string_view key) {
    auto slot = std::ranges::lower_bound(slots_, key, {}, &Slot::normal);
    if (slot == slots_.end() || slot->normal != key) return nullptr;
    slot->was_read = true;
    return &slot->entry->second;
}

const YamlValue* SectionReader::given(std::string_view key) {
    const YamlValue* value = find(key);
    return value && !value->is_null() ? value : nullptr;
}

bool SectionReader::has(std::string_view key) {
    return given(key);
}

std::string SectionReader::path_of(std::string_view key) const {
    return path_.empty() ? std::string(key) : fmt::format("{}.{}", path_, key);
}

void SectionReader::refuse_type(std::string_view key, std::string_view wanted,
                                const YamlValue& found) const {
    throw OptionError(fmt::format("'{}' expected type '{}', got unconvertible type '{}'",
                                  path_of(key), wanted, type_word(found)));
}

std::optional<bool> SectionReader::optional_flag(std::string_view key) {
    const YamlValue* value = given(key);
    if (!value) return {};
    auto flag = to_flag(*value);
    if (!flag) refuse_type(key, "bool", *value);
    return flag;
}

std::optional<std::string> SectionReader::optional_text(std::string_view key) {
    const YamlValue* value = given(key);
    if (!value) return {};
    auto text = scalar_text(*value);
    if (!text) refuse_type(key, "string", *value);
    return text;
}

std::vector<std::string> SectionReader::texts(std::string_view key) {
    const YamlValue* value = given(key);
    if (!value) return {};
    if (value->mapping()) refuse_type(key, "slice", *value);
    auto* items = value->sequence();
    if (!items) return {*scalar_text(*value)};

    std::vector<std::string> texts;
    texts.reserve(items->size());
    for (const YamlValue& item : *items) {
        auto text = scalar_text(item);
        if (!text && !item.is_null()) refuse_type(key, "string", item);
        texts.push_back(std::move(text).value_or(""));
    }
    return texts;
}

std::optional<Int128> SectionReader::integer(std::string_view key, std::string_view word) {
    const YamlValue* value = given(key);
    if (!value) return {};
    auto number = to_integer(*value);
    if (!number) refuse_type(key, word, *value);
    return number;
}

std::optional<Int128> SectionReader::number_within(std::string_view key, std::string_view word,
                                                   Int128 min, Int128 max) {
    auto number = integer(key, word);
    if (number && (*number < min || *number > max))
        throw OptionError(
            fmt::format("cannot parse '{}' as int: value out of range", path_of(key)));
    return number;
}

std::optional<Int128> SectionReader::number_or_note(std::string_view key, Int128 min, Int128 max) {
    auto number = integer(key, "int");
    if (!number || (*number >= min && *number <= max)) return number;
    note(kOutOfRange, key, to_string(*number) + " is out of range");
    return {};
}

uint32_t SectionReader::clamped_number(std::string_view key) {
    constexpr int64_t kMax = std::numeric_limits<uint32_t>::max();
    return static_cast<uint32_t>(std::clamp<int64_t>(number<int64_t>(key), 0, kMax));
}

void SectionReader::note_limit(std::string_view key, std::string_view what_counts) {
    note(kLimited, key, fmt::format("counts as {}: {} is out of bounds", what_counts, text(key)),
         ProfileWarning::Level::Warning);
}

uint64_t SectionReader::apply(Limit limit, std::string_view key, uint64_t number) {
    const uint64_t within = limit.nearest(number);
    if (within != number) note_limit(key, std::to_string(within));
    return within;
}

std::string SectionReader::limited_range(std::string_view key, Limit limit) {
    std::string written = text(key);
    const auto range = parse_value_range(written, {});
    if (!range) return written;
    const ValueRange within{limit.nearest(range->low), limit.nearest(range->high)};
    if (within == *range) return written;
    std::string counts = fmt::format("{}-{}", within.low, within.high);
    note_limit(key, counts);
    return counts;
}

std::vector<std::string> SectionReader::limited_texts(std::string_view key, Limit limit) {
    std::vector<std::string> all = texts(key);
    if (all.size() <= limit.most) return all;
    note(kLimited, key, fmt::format("has {} entries, of which {} count", all.size(), limit.most),
         ProfileWarning::Level::Warning);
    all.resize(limit.most);
    return all;
}

std::vector<IpNetwork> SectionReader::networks(std::string_view key) {
    std::vector<IpNetwork> networks;
    for (const std::string& item : texts(key)) {
        auto network = IpNetwork::parse(trim(item));
        if (!network) throw OptionError(fmt::format("invalid {} entry: {}", key, item));
        networks.push_back(*network);
    }
    return networks;
}

TextMap SectionReader::text_map(std::string_view key) {
    TextMap map;
    const YamlMapping* entries = mapping(key);
    if (!entries) return map;
    for (const auto& [name, value] : *entries) {
        auto* items = value.sequence();
        const YamlValue first = !items ? value : items->empty() ? YamlValue() : items->front();
        map.emplace_back(name, scalar_text(first).value_or(""));
    }
    return map;
}

TextListMap SectionReader::text_list_map(std::string_view key) {
    TextListMap map;
    if (const YamlMapping* entries = mapping(key))
        for (const auto& [name, value] : *entries)
            map.emplace_back(name, to_texts(value));
    return map;
}

const YamlMapping* SectionReader::mapping(std::string_view key) {
    const YamlValue* value = given(key);
    if (value && !value->mapping())
        throw OptionError(
            fmt::format("'{}' expected a map, got '{}'", path_of(key), type_word(*value)));
    return value ? value->mapping() : nullptr;
}

std::optional<SectionReader> SectionReader::section(std::string_view key) {
    const YamlMapping* below = mapping(key);
    if (!below) return {};
    return inside(*below, path_of(key));
}

void SectionReader::each_section(std::string_view key,
                                 const std::function<void(SectionReader&)>& read) {
    const YamlValue* value = given(key);
    if (!value) return;
    if (!value->sequence()) refuse_type(key, "slice", *value);
    for (size_t i = 0; i < value->sequence()->size(); ++i) {
        const YamlValue& item = (*value->sequence())[i];
        std::string path = fmt::format("{}[{}]", key, i);
        if (!item.mapping())
            throw OptionError(fmt::format("'{}' expected a map, got '{}'", path, type_word(item)));
        SectionReader reader = inside(*item.mapping(), std::move(path));
        read(reader);
    }
}

void SectionReader::require(std::string_view key) {
    if (!find(key)) missing_.emplace_back(key);
}

void SectionReader::finish() const {
    if (missing_.empty()) return;
    auto keys = missing_;
    std::ranges::sort(keys);
    throw OptionError(fmt::format("'{}' has unset fields: {}", path_, fmt::join(keys, ", ")));
}

void SectionReader::not_applied(std::string_view key, std::string_view why) {
    const YamlValue* value = find(key);
    if (value && is_set(*value)) note(kNotApplied, key, std::string(why));
}

void SectionReader::not_applied_unless_false(std::string_view key, std::string_view why) {
    const YamlValue* value = find(key);
    if (value && *value != YamlValue(false)) not_applied(key, why);
}

void SectionReader::note(std::string_view code, std::string_view key, std::string message,
                         ProfileWarning::Level level) {
    notes_->push_back({std::string(code), path_of(key), std::move(message), level});
}

bool SectionReader::was_read(std::string_view key) const {
    const auto slot = std::ranges::lower_bound(slots_, key, {}, &Slot::normal);
    return slot != slots_.end() && slot->normal == key && slot->was_read;
}

std::vector<std::string_view> SectionReader::unread_keys() const {
    std::vector<const YamlMapping::Entry*> unread;
    for (const Slot& slot : slots_)
        if (!slot.was_read) unread.push_back(slot.entry);
    std::ranges::sort(unread);

    std::vector<std::string_view> keys;
    for (auto* entry : unread)
        keys.push_back(entry->first);
    return keys;
}

}  // namespace torvale
