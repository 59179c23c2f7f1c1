#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>

#include "links/link_url.h"
#include "yaml/value.h"

namespace torvale {

// The nodes of one subscription, as entries of a profile's `proxies`.
class LinkNodes {
  public:
    // One without a name is called by its address, and one whose name is taken gets a number.
    void add(YamlMapping node);
    size_t size() const { return nodes_.size(); }
    YamlSequence take() { return std::move(nodes_); }

  private:
    std::string claim_name(std::string name);

    YamlSequence nodes_;
    std::unordered_map<std::string, uint32_t> names_;  // with the last number that was tried
};

// Sets what a link gives, if it gives anything.
void set_if_given(YamlMapping& node, std::string_view key, std::string_view text);
void set_list_if_given(YamlMapping& node, std::string_view key, std::string_view items);  // "a,b"

// Whether a link's flag is on.
bool is_yes(std::string_view word);

// The server's name for TLS, which programs call differently.
const std::string& tls_name(const LinkQuery& query);

}  // namespace torvale
