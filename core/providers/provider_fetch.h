#pragma once

#include <cstdint>
#include <string>

#include "options/section_reader.h"

namespace torvale {

// Where a provider of proxies or rules downloads its file, and keeps it.
struct ProviderFetch {
    std::string url;
    std::string path;  // empty: chosen by the core
    std::string proxy;
    TextListMap headers;
    int64_t size_limit = 0;  // bytes; 0: the default
};

ProviderFetch read_provider_fetch(SectionReader& reader);

// Notes the keys that nobody asked for, but for those above: they may stay when a provider changes
// to another type.
void note_unknown_provider_keys(SectionReader& reader);

}  // namespace torvale
