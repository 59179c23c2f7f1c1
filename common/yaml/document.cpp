#include "yaml/document.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>
#include <unordered_map>

#include "base/number.h"
#include "base/text.h"
#include "base/utf8.h"
#include "yaml/events.h"
#include "yaml/flow_items.h"
#include "yaml/scalar.h"

namespace torvale {
namespace {

constexpr size_t kMaxOpenCollections = 255;

// What the tree may hold beside the rules. A text of two bytes becomes a mapping of over a hundred.
constexpr uint64_t kMostValues = 10'000'000;
constexpr uint64_t kCollectionWeight = 5;
constexpr uint64_t kAnchorWeight = 8;
constexpr uint64_t kMergedKeyWeight = 5;
constexpr size_t kIndexedMapping = 24;  // from here on, `YamlMapping` keeps each key twice
constexpr size_t kMostTagLines = 100;   // the library compares each with all before it
constexpr size_t kMaxDepth = 1000;      // with what aliases bring: values are walked recursively

constexpr std::string_view kStringTag = "tag:yaml.org,2002:str";
constexpr std::string_view kMergeTag = "tag:yaml.org,2002:merge";

using Anchors = std::shared_ptr<const AnchorTree>;

std::string_view view(const yaml_char_t* text) {
    return text ? reinterpret_cast<const char*>(text) : std::string_view();
}

bool can_be_merged(const YamlValue& value) {
    auto* sources = value.sequence();
    if (!sources) return value.mapping();
    return std::ranges::all_of(*sources, [](const YamlValue& source) { return source.mapping(); });
}

// How much an alias adds to the document.
struct Extent {
    uint64_t weight = 1;
    size_t depth = 0;

    void add(const Extent& child, std::string_view key = {}) {
        weight += child.weight + key.size() / 64;
        depth = std::max(depth, child.depth + 1);
    }
};

Extent measure(const YamlValue& value) {
    Extent whole;
    if (auto* text = value.text()) {
        whole.weight += text->size() / 64;
    } else if (auto* items = value.sequence()) {
        for (const YamlValue& item : *items)
            whole.add(measure(item));
    } else if (auto* entries = value.mapping()) {
        whole.weight += entries->size();
        for (const auto& [key, entry] : *entries)
            whole.add(measure(entry), key);
    }
    return whole;
}

// Aliases may make up nearly all of a small document and a tenth of a large one.
double allowed_alias_share(uint64_t nodes) {
    constexpr double kSmall = 400'000, kLarge = 4'000'000;
    const double size = std::clamp(static_cast<double>(nodes), kSmall, kLarge);
    return 0.99 - 0.89 * (size - kSmall) / (kLarge - kSmall);
}

// A finished node on its way into the collection around it.
struct Node {
    YamlValue value;
    uint32_t line = 0;
    uint32_t anchor = 0;                         // 0: none
    std::optional<std::string> written_as = {};  // a scalar that is no text
    Anchors anchors_inside = {};
};

struct Anchored {
    YamlValue value;
    std::optional<std::string> written_as;
    Anchors anchors_inside;
    std::optional<Extent> extent = {};  // measured for the first alias
};

enum class Key : uint8_t { None, Text, Merge, TaggedMerge };

struct Frame {
    bool is_mapping = false;
    bool keeps_texts = false;  // scalars stay as they are written
    bool lists_users = false;  // of a listener, with passwords behind their names
    uint32_t line = 0;
    uint32_t anchor = 0;
    std::shared_ptr<AnchorTree> anchors_inside = {};

    YamlMapping mapping = {};
    Key key = Key::None;
    std::string key_text = {};
    std::vector<std::pair<YamlValue, Anchors>> merges = {};

    YamlSequence items = {};
    std::optional<TextList> texts = {};           // instead of `items`
    std::vector<uint32_t>* item_lines = nullptr;  // null: nobody asks for them

    void mark(std::string key, Anchors below) {
        if (!anchors_inside) anchors_inside = std::make_shared<AnchorTree>();
        anchors_inside->below.insert_or_assign(std::move(key), std::move(below));
    }
};

// Builds the tree from events on a stack of its own. Anchored nodes and their aliases share their
// content; what is counted is the size that the document seems to have.
class Loader {
  public:
    Loader(std::string_view text, YamlUse use) : text_(text), events_(text), use_(use) {}

    YamlDocument run() {
        refuse_many_tag_lines();
        for (;;) {
            const yaml_event_t& event = events_.next();
            line_ = events_.line();
            switch (event.type) {
                case YAML_SCALAR_EVENT:
                    read_scalar(event);
                    break;
                case YAML_ALIAS_EVENT:
                    read_alias(view(event.data.alias.anchor));
                    break;
                case YAML_SEQUENCE_START_EVENT:
                    open_sequence(event);
                    break;
                case YAML_MAPPING_START_EVENT:
                    open(view(event.data.mapping_start.anchor)).is_mapping = true;
                    break;
                case YAML_SEQUENCE_END_EVENT:
                    close_sequence();
                    break;
                case YAML_MAPPING_END_EVENT:
                    close_mapping();
                    break;
                case YAML_DOCUMENT_END_EVENT:
                case YAML_STREAM_END_EVENT:
                    return finish();
                default:
                    break;
            }
        }
    }

  private:
    void refuse_many_tag_lines() const {
        constexpr std::string_view kTag = "%TAG";
        size_t lines = 0;
        for (size_t at = text_.find(kTag); at != text_.npos; at = text_.find(kTag, at + 1))
            if (++lines > kMostTagLines) refuse_yaml("document contains too many tags", 1);
    }

    bool at_key() const {
        return !frames_.empty() && frames_.back().is_mapping && frames_.back().key == Key::None;
    }

    void refuse_at_key() const {
        if (at_key()) refuse_yaml("invalid map key: expected a scalar", line_);
    }

    void read_scalar(const yaml_event_t& event) {
        const auto& scalar = event.data.scalar;
        const std::string_view text(reinterpret_cast<const char*>(scalar.value), scalar.length);
        const std::string_view tag = view(scalar.tag);
        const bool plain = scalar.style == YAML_PLAIN_SCALAR_STYLE;
        const uint32_t anchor = define_anchor(view(scalar.anchor));
        auto resolve = [&](bool keeps_texts) -> YamlValue {
            if (!plain || tag == kStringTag) return text;
            if (keeps_texts) return is_null_scalar(text) ? YamlValue() : text;
            if (auto special = resolve_plain_scalar(text)) return std::move(*special);
            return text;
        };
        auto make_node = [&](bool keeps_texts) {
            Node node{resolve(keeps_texts), line_, anchor};
            if (anchor && !node.value.text()) node.written_as = text;
            return node;
        };

        ++nodes_;
        if (at_key()) {
            if (anchor) register_anchor(make_node(false));
            Key key = Key::Text;
            if (text == "<<" && plain && tag.empty()) {
                key = Key::Merge;
            } else if (text == "<<" && use_ != YamlUse::RuleSet &&
                       (tag == kMergeTag || tag == "!!merge")) {
                key = Key::TaggedMerge;
            }
            return set_key(key, std::string(text));
        }

        record_item_line();
        if (!frames_.empty() && frames_.back().texts && tag.empty() && !anchor &&
            (!plain || !resolve_plain_scalar(text)))
            return frames_.back().texts->add(text);
        count_value(1);
        attach(make_node(keeps_texts()));
    }

    void count_value(uint64_t weight) {
        values_ += weight;
        if (values_ > kMostValues) refuse_yaml("document contains too many values", line_);
    }

    void read_alias(std::string_view name) {
        auto id = anchor_ids_.find(std::string(name));
        std::optional<Anchored>* entry = id == anchor_ids_.end() ? nullptr : &anchored_[id->second];
        if (!entry || !*entry) refuse_yaml("unknown anchor referenced", line_);
        Anchored& target = **entry;

        if (at_key()) {
            const std::string* key = target.value.text();
            if (!key && target.written_as) key = &*target.written_as;
            if (!key) refuse_at_key();
            charge_alias(key->size() / 64 + 1);
            return set_key(Key::Text, *key);
        }
        if (!target.extent) target.extent = measure(target.value);
        charge_alias(target.extent->weight);
        if (frames_.size() + target.extent->depth > kMaxDepth) refuse_aliases();
        record_item_line();
        attach({target.value, line_, 0, {}, target.anchors_inside});
    }

    void charge_alias(uint64_t weight) {
        nodes_ += weight;
        aliased_nodes_ += weight;
        const double share = static_cast<double>(aliased_nodes_) / static_cast<double>(nodes_);
        if (aliased_nodes_ > 100 && nodes_ > 1000 && share > allowed_alias_share(nodes_))
            refuse_aliases();
    }

    [[noreturn]] void refuse_aliases() const {
        refuse_yaml("document contains excessive aliasing", line_);
    }

    Frame& open(std::string_view anchor) {
        refuse_at_key();
        if (frames_.size() == kMaxOpenCollections)
            refuse_yaml(
                fmt::format("more than {} collections inside one another", kMaxOpenCollections),
                line_);
        ++nodes_;
        count_value(kCollectionWeight);
        record_item_line();
        return frames_.emplace_back(Frame{.keeps_texts = keeps_texts(),
                                          .lists_users = lists_users(),
                                          .line = line_,
                                          .anchor = define_anchor(anchor)});
    }

    void open_sequence(const yaml_event_t& event) {
        const auto& start = event.data.sequence_start;
        Frame& frame = open(view(start.anchor));
        frame.item_lines = find_line_table();
        const bool is_rule_list = frames_.size() == 2 && frames_[0].key_text == "rules";
        if (use_ == YamlUse::Profile && is_rule_list && !start.anchor && !start.tag &&
            start.style != YAML_FLOW_SEQUENCE_STYLE)
            frame.texts.emplace();
    }

    void close_sequence() {
        Frame frame = pop();
        if (!frame.texts)
            return attach({std::move(frame.items),
                           frame.line,
                           frame.anchor,
                           {},
                           std::move(frame.anchors_inside)});
        // The empty entry keeps merge keys from bringing other rules.
        add_rules({}, frame.line);
        frame.texts->trim();
        document_.rules = std::move(frame.texts);
        frames_.back().key = Key::None;
    }

    void close_mapping() {
        Frame frame = pop();
        merge(frame);
        if (frame.mapping.size() >= kIndexedMapping) count_value(frame.mapping.size());
        if (frames_.empty() && document_.rules) frame.mapping.take("rules");
        attach({std::move(frame.mapping),
                frame.line,
                frame.anchor,
                {},
                std::move(frame.anchors_inside)});
    }

    Frame pop() {
        Frame frame = std::move(frames_.back());
        frames_.pop_back();
        return frame;
    }

    // Merged keys follow all written ones; the first source that has a key provides it.
    void merge(Frame& frame) {
        for (const auto& [value, anchors] : frame.merges) {
            auto* sources = value.sequence();
            const size_t count = sources ? sources->size() : 1;
            for (size_t i = 0; i < count; ++i) {
                const YamlValue& source = sources ? (*sources)[i] : value;
                const AnchorTree* inside =
                    sources ? find_below(anchors.get(), std::to_string(i)) : anchors.get();
                count_value(kMergedKeyWeight * source.mapping()->size());
                for (const auto& [key, entry] : *source.mapping()) {
                    if (!frame.mapping.add(key, entry) || !inside) continue;
                    auto below = inside->below.find(key);
                    if (below != inside->below.end()) frame.mark(key, below->second);
                }
            }
        }
    }

    static const AnchorTree* find_below(const AnchorTree* tree, std::string_view key) {
        if (!tree) return nullptr;
        auto found = tree->below.find(key);
        return found == tree->below.end() ? nullptr : found->second.get();
    }

    void attach(Node node) {
        if (node.anchor) register_anchor(node);
        Anchors anchors = std::move(node.anchors_inside);
        if (!anchors && node.anchor) anchors = std::make_shared<AnchorTree>();

        if (frames_.empty()) {
            root_ = std::move(node.value);
            document_.anchors = std::move(anchors);
            return;
        }
        Frame& frame = frames_.back();
        if (frame.is_mapping) return attach_to_mapping(frame, std::move(node), std::move(anchors));

        if (frame.texts) {
            for (size_t i = 0; i < frame.texts->size(); ++i)
                frame.items.emplace_back((*frame.texts)[i]);
            frame.texts.reset();
        }
        if (anchors) frame.mark(std::to_string(frame.items.size()), std::move(anchors));
        frame.items.push_back(std::move(node.value));
    }

    void attach_to_mapping(Frame& frame, Node node, Anchors anchors) {
        const Key key = std::exchange(frame.key, Key::None);
        if (key != Key::Text && can_be_merged(node.value)) {
            if (anchors && !frame.anchors_inside)
                frame.anchors_inside = std::make_shared<AnchorTree>();
            frame.merges.emplace_back(std::move(node.value), std::move(anchors));
            return;
        }
        if (key == Key::Merge)
            refuse_yaml("map merge requires map or sequence of maps as the value", node.line);

        if (anchors) frame.mark(frame.key_text, std::move(anchors));
        if (frames_.size() == 1 && frame.key_text == "rules")
            return add_rules(std::move(node.value), node.line);
        if (!frame.mapping.add(std::move(frame.key_text), std::move(node.value)))
            refuse_yaml("mapping key already defined", node.line);
    }

    void add_rules(YamlValue rules, uint32_t line) {
        if (!frames_.front().mapping.add("rules", std::move(rules)))
            refuse_yaml("mapping key \"rules\" already defined", line);
    }

    void set_key(Key key, std::string text) {
        Frame& frame = frames_.back();
        frame.key = key;
        frame.key_text = std::move(text);
        if (use_ != YamlUse::Module || frames_.size() > 2) return;
        if (frames_.size() == 1) {
            document_.lines.keys.emplace(frame.key_text, line_);
        } else if (frames_[0].is_mapping) {
            document_.lines.keys.emplace(frames_[0].key_text + "." + frame.key_text, line_);
        }
    }

    // Short ids are often all digits and would lose leading zeros, and "True" may be a password.
    bool keeps_texts() const {
        if (frames_.empty()) return false;
        const Frame& frame = frames_.back();
        return frame.keeps_texts ||
               (frame.is_mapping &&
                (frame.lists_users ||
                 is_one_of(frame.key_text, {"short-id", "password", "username", "psk",
                                            "obfs-password", "token", "auth-str", "secret"})));
    }

    // For the collection that is being opened.
    bool lists_users() const {
        if (frames_.empty()) return false;
        const Frame& frame = frames_.back();
        return frame.lists_users || (frame.is_mapping && frame.key_text == "users");
    }

    // For the sequence that has just been opened.
    std::vector<uint32_t>* find_line_table() {
        if (!frames_[0].is_mapping) return nullptr;
        const std::string& section = frames_[0].key_text;
        YamlLines& lines = document_.lines;
        if (frames_.size() == 2) {
            if (section == "proxies") return &lines.proxies;
            if (section == "proxy-groups") return &lines.proxy_groups;
            if (section == "rules") return &lines.rules;
        }
        if (frames_.size() == 3 && frames_[1].is_mapping &&
            (section == "mitm" || use_ == YamlUse::Module))
            return &lines.items[section + "." + frames_[1].key_text];
        return nullptr;
    }

    void record_item_line() {
        if (!frames_.empty() && frames_.back().item_lines)
            frames_.back().item_lines->push_back(line_);
    }

    // An alias inside its own anchor's collection must not find an older anchor of that name.
    uint32_t define_anchor(std::string_view name) {
        if (name.empty()) return 0;
        count_value(kAnchorWeight);
        anchored_.emplace_back();
        return anchor_ids_[std::string(name)] = static_cast<uint32_t>(anchored_.size() - 1);
    }

    void register_anchor(const Node& node) {
        anchored_[node.anchor] = Anchored{node.value, node.written_as, node.anchors_inside};
    }

    YamlDocument finish() {
        if (auto* root = root_.mapping()) {
            document_.root = *root;
        } else if (!root_.is_null()) {
            throw TextFault(
                "yaml: unmarshal errors: line 1: cannot unmarshal a non-mapping node into "
                "config.RawConfig",
                1);
        }
        return std::move(document_);
    }

    const std::string_view text_;
    YamlEvents events_;
    YamlUse use_;
    uint32_t line_ = 0;

    std::vector<Frame> frames_;
    YamlValue root_;
    YamlDocument document_;

    std::unordered_map<std::string, uint32_t> anchor_ids_;
    std::vector<std::optional<Anchored>> anchored_ = {std::nullopt};  // by id

    uint64_t values_ = 0;  // in memory
    uint64_t nodes_ = 0;
    uint64_t aliased_nodes_ = 0;
};

// The text without the blanks of lines that hold nothing else, which the parser refuses when there
// are tabs among them. Absent: there is no such line.
std::optional<std::string> empty_blank_lines(std::string_view text) {
    constexpr std::string_view kBlanks = " \t\r";
    if (!text.contains('\t')) return {};
    std::string emptied;
    emptied.reserve(text.size());
    for (std::string_view line : Split(text, '\n')) {
        const bool is_blank = line.find_first_not_of(kBlanks) == line.npos;
        emptied.append(is_blank ? "" : line) += '\n';
    }
    emptied.pop_back();
    if (emptied.size() == text.size()) return {};
    return emptied;
}

// JSON writes an emoji as a pair of escapes, which the library refuses. This gives the text with
// whole characters in their place; absent: there are none.
std::optional<std::string> join_escaped_pairs(std::string_view text) {
    constexpr size_t kLength = 6;  // "\ud83c"
    const auto unit_at = [&](size_t at) -> uint32_t {
        if (at + kLength > text.size() || !text.substr(at).starts_with("\\u")) return 0;
        return parse_number<uint32_t>(text.substr(at + 2, kLength - 2), 16).value_or(0);
    };
    std::string joined;
    size_t taken = 0;
    for (size_t at = text.find('\\'); at != text.npos; at = text.find('\\', at)) {
        const uint32_t high = unit_at(at) - 0xD800, low = unit_at(at + kLength) - 0xDC00;
        if (high < 0x400 && low < 0x400) {
            joined += text.substr(taken, at - taken);
            append_utf8(joined, 0x10000 + (high << 10) + low);
            taken = at += 2 * kLength;
        } else {
            at += 2;  // with what it escapes
        }
    }
    if (taken == 0) return {};
    return joined += text.substr(taken);
}

}  // namespace

void TextList::add(std::string_view item) {
    text_ += item;
    ends_.push_back(static_cast<uint32_t>(text_.size()));
}

void TextList::trim() {
    text_.shrink_to_fit();
    ends_.shrink_to_fit();
}

Result<YamlDocument> load_yaml(std::string_view text, YamlUse use) {
    const auto load = [use](std::string_view source) -> Result<YamlDocument> {
        try {
            return Loader(source, use).run();
        } catch (const TextFault& fault) {
            return fail(Error(ErrorKind::InvalidData, std::make_shared<TextFault>(fault)));
        }
    };
    auto document = load(text);
    std::string mended;
    for (const auto mend : {empty_blank_lines, join_escaped_pairs, quote_flow_items}) {
        if (document) break;
        auto better = mend(text);
        if (!better) continue;
        text = mended = std::move(*better);
        document = load(text);
    }
    return document;
}

Result<YamlDocument> load_yaml_file(std::string_view bytes, YamlUse use) {
    auto refuse = [](std::string message) {
        return fail(Error(ErrorKind::InvalidData,
                          std::make_shared<TextFault>(std::move(message), std::nullopt)));
    };
    if (!is_utf8(bytes)) return refuse("yaml: invalid leading UTF-8 octet");
    bytes = skip_byte_order_mark(bytes);
    if (bytes.size() > std::numeric_limits<uint32_t>::max())
        return refuse("the profile is larger than 4 GiB");
    return load_yaml(bytes, use);
}

}  // namespace torvale
