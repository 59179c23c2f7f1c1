#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "mitm/modules/refusal.h"

// Values of settings that are lists.
namespace torvale::mitm {

// How a list joins the profile's: the marks %INSERT% and %APPEND% in front of it.
enum class ListMode : uint8_t { Plain, Insert, Append };

std::pair<ListMode, std::string_view> take_list_mode(std::string_view value);
std::vector<std::string> split_list(std::string_view text);  // at commas, without empty items

// The items in the form that profiles know. The first one that can't be read refuses all.
using Normalize = std::optional<std::string> (*)(std::string_view text);
Taken<std::vector<std::string>> normalize_all(std::vector<std::string> items, Normalize normalize);

std::optional<std::string> normalize_dns_server(std::string_view text);
std::optional<std::string> normalize_network(std::string_view text);  // "10.0.0.1/32"

bool is_name(std::string_view text);  // of a host, perhaps with wildcards

// Edits of one list of the profile, in the order of their lines.
class ListEdits {
  public:
    void add(ListMode mode, std::vector<std::string> values) {
        edits_.emplace_back(mode, std::move(values));
    }
    // `plain` says what lists without a mark mean: they stand behind the profile's, or replace it.
    std::optional<ipc::MitmListEdit> fold(ListMode plain) const;

  private:
    std::vector<std::pair<ListMode, std::vector<std::string>>> edits_;
};

}  // namespace torvale::mitm
