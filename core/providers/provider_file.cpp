#include "providers/provider_file.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/byte_budget.h"
#include "base/text.h"
#include "base/utf8.h"
#include "crypto/age.h"
#include "proxy/catalogue/read_node.h"
#include "proxy/catalogue/share_links.h"
#include "yaml/document.h"

namespace torvale {
namespace {

constexpr const char* kList = "proxies";

std::unexpected<Error> refuse(std::string message) {
    return fail(ErrorKind::InvalidData, std::move(message));
}

Result<ProviderFile> read_links(std::string_view text) {
    Subscription subscription = TRY(decode_subscription(text));
    ProviderFile file{std::move(subscription.nodes), {}};
    if (const auto& faults = subscription.faults; !faults.empty())
        file.left_out = fmt::format("some links are left out, the first in line {}: {}",
                                    faults[0].line, faults[0].message);
    return file;
}

Result<ProviderFile> read_list(const YamlValue& list) {
    auto* items = list.sequence();
    if (!items)
        return refuse("yaml: unmarshal errors: cannot unmarshal a non-sequence into proxies");
    if (items->size() > kMostNodes) return refuse(fmt::format("more than {} proxies", kMostNodes));
    ProviderFile file;
    std::ranges::copy_if(*items, std::back_inserter(file.entries),
                         [](const YamlValue& item) { return item.mapping(); });
    const size_t strays = items->size() - file.entries.size();
    if (strays > 0 && file.entries.empty())
        return refuse(
            "yaml: unmarshal errors: cannot unmarshal a non-map into map[string]interface {}");
    if (strays > 0)
        file.left_out = fmt::format("{} items of `proxies` are no maps and are left out", strays);
    return file;
}

// The items of a list that stands in lines of its own, each as a list of one. Tabs, which can't
// indent YAML, count as two blanks.
std::vector<std::string> split_list(std::string_view text) {
    std::vector<std::string> items;
    bool is_inside = false;
    size_t indent = 0;
    for (const std::string_view line : Split(text, '\n')) {
        const std::string_view content = trim(line);
        if (content.empty() || content.starts_with('#')) continue;
        const auto blanks = line.substr(0, size_t(content.data() - line.data()));
        const size_t depth = blanks.size() + size_t(std::ranges::count(blanks, '\t'));
        const bool is_item = content == "-" || content.starts_with("- ");
        if (depth == 0 && !is_item) {
            is_inside = content == std::string(kList) + ":";
            indent = SIZE_MAX;
            continue;
        }
        if (!is_inside) continue;
        if (is_item && depth <= indent) {
            items.emplace_back(std::string(kList) + ":\n");
            indent = depth;
        }
        if (!items.empty()) items.back().append(depth, ' ').append(content) += '\n';
    }
    return items;
}

// One broken entry makes the whole text unreadable, so here each is read alone.
ProviderFile read_one_by_one(std::string_view text, const Error& fault) {
    ProviderFile file;
    size_t broken = 0;
    for (const std::string& item : split_list(text)) {
        const auto document = load_yaml(item);
        const YamlValue* list = document ? document->root.find(kList) : nullptr;
        auto entry = list ? read_list(*list) : refuse("");
        if (entry && file.entries.size() < kMostNodes)
            std::ranges::move(entry->entries, std::back_inserter(file.entries));
        else
            ++broken;
    }
    if (broken > 0)
        file.left_out = fmt::format("{} entries of `proxies` can't be read and are left out: {}",
                                    broken, fault.text());
    return file;
}

// What a service has sent in place of nodes, as far as that is meant for people; else empty.
std::string notice_in(std::string_view text, const YamlMapping* root) {
    constexpr size_t kLongest = 200;
    text = trim(text);
    if (text.empty()) return "it is empty";
    if (text.starts_with('<')) return "it is a web page";
    if (root) {
        for (const auto& [key, value] : *root)
            if (is_one_of(to_lower(key), {"message", "msg", "error"}) && value.text())
                return "it says " + quote(repair_utf8(value.text()->substr(0, kLongest)));
        return "";
    }
    const bool is_sentence = (text.contains(' ') || !is_ascii(text)) &&  // and no base64
                             text.find_first_of(":{\n") == text.npos;
    return is_sentence && text.size() <= kLongest ? "it says " + quote(text) : "";
}

Result<ProviderFile> read_text(std::string_view text) {
    const auto document = load_yaml_file(text);
    const YamlValue* list = document ? document->root.find(kList) : nullptr;
    if (list && !list->is_null()) return read_list(*list);
    Error fault(ErrorKind::InvalidData, "file must have a `proxies` field");
    if (!document) {
        auto file = read_one_by_one(text, document.error());
        if (!file.entries.empty()) return file;
    }
    if (!list) {  // links with ": " in their names look like a mapping
        auto links = read_links(text);
        if (links) return links;
        if (!document)
            fault = {ErrorKind::InvalidData, document.error().text() + ", " + links.error().text()};
    }
    const std::string notice = notice_in(text, document ? &document->root : nullptr);
    return fail(notice.empty() ? fault : fault.while_doing(notice));
}

}  // namespace

Result<ProviderFile> read_provider_file(std::string_view bytes, std::string_view age_secret_key,
                                        uint64_t most) {
    std::string decrypted;
    if (is_age_file(bytes)) {
        auto opened = decrypt_age_file(bytes, age_secret_key, most);
        if (!opened) return fail(opened.error().while_doing("decrypt config error"));
        decrypted = std::move(*opened);
        bytes = decrypted;
    } else if (auto size = ByteBudget(most).spend(bytes.size()); !size) {
        return fail(size.error().while_doing("decrypt config error"));
    }
    // Some cut names in the middle of a character.
    return is_utf8(bytes) ? read_text(bytes) : read_text(repair_utf8(std::string(bytes)));
}

}  // namespace torvale
