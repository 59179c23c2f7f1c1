/*
 * Holds collections behind shared pointers, and the entries of a mapping in a vector, in their
 * order. Below 24 entries a key is looked for one by one; from there on a map from key to position
 * answers instead. position() trusts that map whenever it isn't empty, so whatever removes or
 * shifts entries has to rebuild it. Options are matched loosely and need a walk over the entries,
 * because the map knows only exact keys.
 */
#include "yaml/value.h"

#include <algorithm>
#include <cassert>

#include "base/text.h"

namespace torvale {
namespace {

constexpr size_t kLongMapping = 24;  // from here on, an index beats looking at every key

bool is_spelling_of(std::string_view name, std::string_view key) {
    // Key_1 and KEY-1 both compare as key-1, while key1 is another name.
    auto plain = [](char c) { return c == '_' ? '-' : to_lower(c); };
    return std::ranges::equal(name, key, {}, plain, plain);
}

template <class T>
bool equal_content(const T& a, const T& b) {
    return a == b;
}

template <class T>
bool equal_content(const std::shared_ptr<const T>& a, const std::shared_ptr<const T>& b) {
    // Copies share their pointer, so equal pointers spare the walk through the content.
    return a == b || *a == *b;
}

}  // namespace

YamlValue::YamlValue(YamlSequence items)
    : content_(std::make_shared<const YamlSequence>(std::move(items))) {}

YamlValue::YamlValue(YamlMapping entries)
    : content_(std::make_shared<const YamlMapping>(std::move(entries))) {}

const YamlSequence* YamlValue::sequence() const {
    auto* items = std::get_if<std::shared_ptr<const YamlSequence>>(&content_);
    return items ? items->get() : nullptr;
}

const YamlMapping* YamlValue::mapping() const {
    auto* entries = std::get_if<std::shared_ptr<const YamlMapping>>(&content_);
    return entries ? entries->get() : nullptr;
}

bool YamlValue::operator==(const YamlValue& other) const {
    // Values of different kinds are never equal, so 1 and 1.0 differ. Without this check std::get
    // below would throw.
    if (content_.index() != other.content_.index()) return false;
    return std::visit(
        [&]<class T>(const T& mine) { return equal_content(mine, std::get<T>(other.content_)); },
        content_);
}

YamlMapping::YamlMapping(std::initializer_list<Entry> entries) : entries_(entries) {
    rebuild_index();
}

const YamlValue* YamlMapping::find(std::string_view key) const {
    auto at = position(key);
    return at ? &entries_[*at].second : nullptr;
}

bool YamlMapping::add(std::string key, YamlValue value) {
    if (position(key)) return false;
    append(std::move(key), std::move(value));
    return true;
}

void YamlMapping::set(std::string key, YamlValue value) {
    if (auto at = position(key)) {
        // The entry keeps its position, so the index stays right.
        entries_[*at].second = std::move(value);
    } else {
        append(std::move(key), std::move(value));
    }
}

std::optional<YamlValue> YamlMapping::take(std::string_view key) {
    auto at = position(key);
    if (!at) return {};
    YamlValue value = std::move(entries_[*at].second);
    entries_.erase(entries_.begin() + static_cast<ptrdiff_t>(*at));
    // The entries behind the gap have moved up by one. When 24 become 23, this also empties the
    // index.
    rebuild_index();
    return value;
}

const YamlValue* YamlMapping::find_option(std::string_view name) const {
    for (const auto& [key, value] : entries_)
        if (is_spelling_of(name, key)) return &value;
    return nullptr;
}

void YamlMapping::set_option(std::string name, YamlValue value) {
    // The index has to be right before append() adds to it: with one of 30 entries erased, the
    // positions behind it would point one too far.
    if (std::erase_if(entries_, [&](const Entry& e) { return is_spelling_of(name, e.first); }))
        rebuild_index();
    append(std::move(name), std::move(value));
}

std::optional<size_t> YamlMapping::position(std::string_view key) const {
    if (!index_.empty()) {
        auto found = index_.find(key);
        if (found == index_.end()) return {};
        return found->second;
    }
    for (size_t i = 0; i < entries_.size(); ++i)
        if (entries_[i].first == key) return i;
    return {};
}

void YamlMapping::append(std::string key, YamlValue value) {
    entries_.emplace_back(std::move(key), std::move(value));
    if (entries_.size() == kLongMapping) {
        // The 24th entry brings the 23 before it into the index; later ones are added singly.
        rebuild_index();
    } else if (entries_.size() > kLongMapping) {
        index_.emplace(entries_.back().first, entries_.size() - 1);
    }
}

void YamlMapping::rebuild_index() {
    index_.clear();
    if (entries_.size() < kLongMapping) return;
    for (uint32_t i = 0; i < entries_.size(); ++i)
        index_.emplace(entries_[i].first, i);
    assert(index_.size() == entries_.size());
}

}  // namespace torvale
