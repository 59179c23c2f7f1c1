/*
 * Scans the text with the library's tokenizer, which still splits an item such as ::/0 into
 * indicators and a scalar, to learn where such items stand. A second walk copies the text and puts
 * quotes at those places. Both count in characters, as the library's marks do, though the text is
 * held in bytes.
 */
#include "yaml/flow_items.h"

#include <vector>

#include "yaml/events.h"

namespace torvale {
namespace {

// From and to a character of the text.
struct Span {
    size_t begin;
    size_t end;
};

constexpr size_t kDeepest = 255;  // what is deeper will be refused, and takes the library long

// An item is found as one or more indicators and a scalar without anything between them.
std::vector<Span> find_items(std::string_view text) {
    YamlParser parser(text);
    std::vector<Span> items;
    std::optional<Span> indicators;
    size_t depth = 0;
    bool at_item = false;
    yaml_token_t token;
    while (depth <= kDeepest && yaml_parser_scan(&parser.state, &token)) {
        const yaml_token_type_t type = token.type;
        const Span place{token.start_mark.index, token.end_mark.index};
        yaml_token_delete(&token);
        if (type == YAML_STREAM_END_TOKEN || type == YAML_NO_TOKEN) break;
        // In {a: 1} the library puts a key token of no width before a. Taken for an indicator, it
        // would touch the scalar and turn a plain key into an item.
        if (place.begin == place.end) continue;  // it isn't in the text

        const bool is_indicator = type == YAML_VALUE_TOKEN || type == YAML_KEY_TOKEN;
        const bool touches = indicators && indicators->end == place.begin;
        if (touches && type == YAML_SCALAR_TOKEN) items.push_back({indicators->begin, place.end});
        // In {a: ::1} the colon behind a follows a scalar and starts nothing. The next one stands
        // where an item may begin, the third touches it, and the scalar 1 completes the item from
        // 4 to 7.
        if (!is_indicator || (!touches && !(at_item && depth > 0))) {
            indicators.reset();
        } else {
            indicators = {touches ? indicators->begin : place.begin, place.end};
        }

        const bool opens =
            type == YAML_FLOW_SEQUENCE_START_TOKEN || type == YAML_FLOW_MAPPING_START_TOKEN;
        if (opens) ++depth;
        if (type == YAML_FLOW_SEQUENCE_END_TOKEN || type == YAML_FLOW_MAPPING_END_TOKEN) --depth;
        at_item = opens || type == YAML_FLOW_ENTRY_TOKEN || type == YAML_VALUE_TOKEN;
    }
    return items;
}

}  // namespace

std::optional<std::string> quote_flow_items(std::string_view text) {
    const std::vector<Span> items = find_items(text);
    if (items.empty()) return {};
    std::string quoted;
    quoted.reserve(text.size() + 2 * items.size());
    auto item = items.begin();
    size_t position = 0;
    for (char c : text) {
        // Bytes of the form 10xxxxxx continue a UTF-8 character and don't move the position.
        const bool begins_character = (c & 0xC0) != 0x80;
        if (begins_character && item != items.end()) {
            if (position == item->end) {
                quoted += '\'';
                ++item;
            } else if (position == item->begin || (c == '\'' && position > item->begin)) {
                // Opens the item, or doubles a quote within it: ?x='1 becomes '?x=''1'.
                quoted += '\'';
            }
        }
        quoted += c;
        position += begins_character;
    }
    return quoted;
}

}  // namespace torvale
