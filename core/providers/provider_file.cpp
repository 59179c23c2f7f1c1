#include "providers/provider_file.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

#include "base/byte_budget.h"
#include "crypto/age.h"
#include "log/log.h"
#include "proxy/catalogue/read_node.h"
#include "proxy/catalogue/share_links.h"
#include "yaml/document.h"

namespace torvale {
namespace {

std::unexpected<Error> refuse(std::string message) {
    return fail(ErrorKind::InvalidData, std::move(message));
}

Result<YamlSequence> read_links(std::string_view text) {
    Subscription subscription = TRY(decode_subscription(text));
    for (const LinkFault& fault : subscription.faults)
        log_warning("Skipped a link of a proxy provider: {} line={}", fault.message, fault.line);
    return std::move(subscription.nodes);
}

}  // namespace

Result<YamlSequence> read_provider_file(std::string_view bytes, std::string_view age_secret_key,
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

    const auto document = load_yaml_file(bytes);
    const YamlValue* proxies = document ? document->root.find("proxies") : nullptr;
    if (!proxies) {  // links with ": " in their names look like a mapping
        auto entries = read_links(bytes);
        if (entries) return entries;
        if (!document) return refuse(document.error().text() + ", " + entries.error().text());
    }
    if (!proxies || proxies->is_null()) return refuse("file must have a `proxies` field");
    auto* entries = proxies->sequence();
    if (!entries)
        return refuse("yaml: unmarshal errors: cannot unmarshal a non-sequence into proxies");
    if (entries->size() > kMostNodes)
        return refuse(fmt::format("more than {} proxies", kMostNodes));
    YamlSequence nodes;
    std::ranges::copy_if(*entries, std::back_inserter(nodes),
                         [](const YamlValue& entry) { return entry.mapping(); });
    const size_t strays = entries->size() - nodes.size();
    if (strays > 0 && nodes.empty())
        return refuse(
            "yaml: unmarshal errors: cannot unmarshal a non-map into map[string]interface {}");
    if (strays > 0)
        log_warning("[Provider] {} items of `proxies` are no maps and are left out", strays);
    return nodes;
}

}  // namespace torvale
