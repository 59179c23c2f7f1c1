#include "providers/provider_fetch.h"

#include <algorithm>

#include "base/text.h"

namespace torvale {

ProviderFetch read_provider_fetch(SectionReader& reader) {
    ProviderFetch fetch;
    fetch.url = reader.text("url");
    fetch.path = reader.text("path");
    fetch.proxy = reader.text("proxy");
    fetch.headers = reader.text_list_map("header");
    fetch.size_limit = reader.number<int64_t>("size-limit");
    return fetch;
}

void note_unknown_provider_keys(SectionReader& reader) {
    constexpr std::string_view kFetchKeys[] = {"url", "path", "proxy", "header", "size-limit"};
    for (std::string_view key : reader.unread_keys())
        if (std::ranges::find(kFetchKeys, to_lower(key)) == std::end(kFetchKeys))
            reader.note(kUnknownKey, key, "unknown key");
}

}  // namespace torvale
