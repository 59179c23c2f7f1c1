#include "providers/provider_file.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/byte_budget.h"
#include "crypto/age.h"
#include "proxy/catalogue/read_node.h"
#include "proxy/catalogue/share_links.h"
#include "yaml/document.h"

namespace torvale {
namespace {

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

Result<ProviderFile> read_text(std::string_view text) {
    const auto document = load_yaml_file(text);
    const YamlValue* list = document ? document->root.find("proxies") : nullptr;
    if (!list) {  // links with ": " in their names look like a mapping
        auto links = read_links(text);
        if (links) return links;
        if (!document) return refuse(document.error().text() + ", " + links.error().text());
    }
    if (!list || list->is_null()) return refuse("file must have a `proxies` field");
    return read_list(*list);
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
    return read_text(bytes);
}

}  // namespace torvale
