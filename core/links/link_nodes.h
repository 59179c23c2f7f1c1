#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "yaml/value.h"

namespace torvale {

// The nodes of one subscription, as entries of a profile's `proxies`.
class LinkNodes {
  public:
    // The name, or one made of it that no other node has.
    std::string claim_name(std::string name);

    void add(YamlMapping node) { nodes_.push_back(std::move(node)); }
    size_t names() const { return names_.size(); }  // with those of links that were broken
    YamlSequence take() { return std::move(nodes_); }

  private:
    YamlSequence nodes_;
    std::unordered_map<std::string, uint32_t> names_;  // with the last number that was tried
};

// Sets what a link gives, if it gives anything.
void set_if_given(YamlMapping& node, std::string_view key, std::string_view text);
void set_list_if_given(YamlMapping& node, std::string_view key, std::string_view items);  // "a,b"

// What a link's flag says, if it is one, and whether it is on.
std::optional<bool> parse_link_flag(std::string_view word);
bool is_yes(std::string_view word);

}  // namespace torvale
