#include "dns/host_value.h"

#include "base/text.h"

namespace torvale {

std::optional<decltype(HostsRecord::value)> read_host_value(const std::vector<std::string>& texts) {
    constexpr std::string_view kScript = "script:";
    if (texts.empty()) return {};
    if (texts.size() == 1) {
        const std::string& text = texts.front();
        if (text == "lan") return HostOwnAddress{};
        if (text.starts_with(kScript))
            return HostScript{std::string(trim(std::string_view(text).substr(kScript.size())))};
        if (!IpAddress::parse(text)) return HostAlias{text};
    }
    std::vector<IpAddress> addresses;
    for (const std::string& text : texts) {
        auto address = IpAddress::parse(text);
        if (!address) return {};
        addresses.push_back(*address);
    }
    return addresses;
}

}  // namespace torvale
