#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "links/link_url.h"
#include "yaml/value.h"

namespace torvale {

// Reads an entry of a profile's `proxies` to write a link of it. Keys are found however they are
// spelled, and what isn't there or is of another kind reads as nothing.
class NodeView {
  public:
    explicit NodeView(const YamlMapping& mapping) : mapping_(&mapping) {}

    std::string text(std::string_view key) const;
    bool flag(std::string_view key) const;
    std::vector<std::string> texts(std::string_view key) const;
    std::string first_text(std::string_view key) const;
    std::string joined_texts(std::string_view key) const;  // "a,b"
    NodeView block(std::string_view key) const;
    const YamlMapping& mapping() const { return *mapping_; }

  private:
    const YamlMapping* mapping_;
};

// Whether the server hides behind another site by what no link can say. A node without that would
// give its login to the site.
bool hides_behind_site(const NodeView& node);

std::string write_address(const NodeView& node);  // the server and its port

// A link with the node's address and name. `user_info` has to be escaped already.
std::string write_node_link(const NodeView& node, std::string_view scheme,
                            std::optional<std::string> user_info, LinkParameters parameters);

}  // namespace torvale
