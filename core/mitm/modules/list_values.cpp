#include "mitm/modules/list_values.h"

#include <algorithm>

#include "base/address.h"
#include "base/character.h"
#include "base/host_port.h"
#include "base/text.h"

namespace torvale::mitm {

std::pair<ListMode, std::string_view> take_list_mode(std::string_view value) {
    constexpr std::pair<ListMode, std::string_view> kMarks[] = {{ListMode::Insert, "%INSERT%"},
                                                                {ListMode::Append, "%APPEND%"}};
    for (const auto& [mode, mark] : kMarks)
        if (value.starts_with(mark)) return {mode, trim(value.substr(mark.size()))};
    return {ListMode::Plain, value};
}

std::vector<std::string> split_list(std::string_view text) {
    std::vector<std::string> items;
    for (const std::string_view item : Split(text, ','))
        if (!trim(item).empty()) items.emplace_back(trim(item));
    return items;
}

Taken<std::vector<std::string>> normalize_all(std::vector<std::string> items, Normalize normalize) {
    for (std::string& item : items) {
        auto normal = normalize(item);
        if (!normal) return unreadable(item);
        item = std::move(*normal);
    }
    return items;
}

std::optional<std::string> normalize_dns_server(std::string_view text) {
    text = trim(text);
    if (is_one_of(text, {"system", "syslib"})) return "system://";
    if (text.starts_with("h3://")) {
        const std::string_view rest = text.substr(5);
        return "https://" + std::string(rest) + (rest.contains('#') ? "&h3=true" : "#h3=true");
    }
    if (const auto url = split_once(text, "://")) {
        const bool is_known = is_one_of(
            url->first, {"udp", "tcp", "tls", "https", "http", "quic", "system", "dhcp", "rcode"});
        const bool has_space = url->second.find_first_of(" \t\r\n\f\v") != text.npos;
        if (!is_known || url->second.empty() || has_space) return {};
        return std::string(text);
    }
    if (!IpAddress::parse(text) && !parse_socket_address(text)) return {};
    return std::string(text);
}

std::optional<std::string> normalize_network(std::string_view text) {
    text = trim(text);
    if (const auto network = IpNetwork::parse(text)) return network->text();
    if (const auto address = IpAddress::parse(text)) return IpNetwork::of_one(*address).text();
    return {};
}

bool is_name(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) {
        return is_letter_or_digit(c) || std::string_view("*+._-").contains(c);
    });
}

std::optional<ipc::MitmListEdit> ListEdits::fold(ListMode plain) const {
    if (edits_.empty()) return {};
    // Nothing before the last list that replaces all matters.
    auto first = edits_.begin();
    ipc::MitmListEdit result;
    if (plain == ListMode::Plain) {
        const auto last = std::find_if(edits_.rbegin(), edits_.rend(), [](const auto& edit) {
            return edit.first == ListMode::Plain;
        });
        if (last != edits_.rend()) {
            first = std::prev(last.base());
            result.replace = true;
        }
    }
    const auto is_in_front = [&](ListMode mode) {
        return (mode == ListMode::Plain ? plain : mode) != ListMode::Append;
    };
    for (auto edit = edits_.end(); edit != first;)  // later ones stand further out
        if (is_in_front((--edit)->first))
            std::ranges::copy(edit->second, std::back_inserter(result.before));
    for (auto edit = first; edit != edits_.end(); ++edit)
        if (!is_in_front(edit->first))
            std::ranges::copy(edit->second, std::back_inserter(result.after));
    return result;
}

}  // namespace torvale::mitm
