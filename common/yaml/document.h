#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "yaml/value.h"

namespace torvale {

// Many short texts in one buffer: the rules of a profile can be hundreds of thousands.
class TextList {
  public:
    void add(std::string_view item);
    void trim();  // gives back what was reserved for more

    size_t size() const { return ends_.size(); }
    bool empty() const { return ends_.empty(); }
    std::string_view operator[](size_t i) const {
        const size_t begin = i == 0 ? 0 : ends_[i - 1];
        return std::string_view(text_).substr(begin, ends_[i] - begin);
    }

  private:
    std::string text_;
    std::vector<uint32_t> ends_;
};

// Lines count from 1.
struct YamlLines {
    std::vector<uint32_t> proxies;  // of the items under the root key of this name
    std::vector<uint32_t> proxy_groups;
    std::vector<uint32_t> rules;

    // The items of the list at "section.key": of the section `mitm`, and in modules of them all.
    std::map<std::string, std::vector<uint32_t>, std::less<>> items;

    // Where "key" and "section.key" stand; in modules only.
    std::map<std::string, uint32_t, std::less<>> keys;
};

// The keys and list positions that lead from the root to nodes with an anchor.
struct AnchorTree {
    std::map<std::string, std::shared_ptr<const AnchorTree>, std::less<>> below;
};

enum class YamlUse : uint8_t { Profile, RuleSet, Module };

struct YamlDocument {
    YamlMapping root;
    YamlLines lines;

    // In profiles, a root list `rules` of nothing but plain texts is kept here and not in `root`.
    std::optional<TextList> rules;

    std::shared_ptr<const AnchorTree> anchors;  // null: there are none
};

// What is wrong with a profile's text, and on which line if that is known. The message names the
// line itself where its form has room for it.
struct TextFault : ErrorCause {
    std::string message;
    std::optional<uint32_t> line;

    TextFault(std::string m, std::optional<uint32_t> l) : message(std::move(m)), line(l) {}
    std::string text() const override { return message; }
};

// Reads the first document of a text. Anchors, aliases and merge keys are resolved; nesting and
// what aliases add are bounded, so that a small text can't become a huge document. `text` is UTF-8
// and shorter than 4 GiB. The cause of an error is a `TextFault`.
Result<YamlDocument> load_yaml(std::string_view text, YamlUse use = YamlUse::Profile);

// The same for what a file holds, which can be anything and may begin with a byte-order mark.
Result<YamlDocument> load_yaml_file(std::string_view bytes, YamlUse use = YamlUse::Profile);

}  // namespace torvale
