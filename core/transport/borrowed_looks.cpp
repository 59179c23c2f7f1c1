#include "transport/borrowed_looks.h"

#include <fmt/format.h>

#include <iterator>
#include <string_view>

#include "base/random.h"

namespace torvale {
namespace {

constexpr std::string_view kContentNetworks[] = {
    ".alikunlun.com", ".bdydns.com",   ".bsgslb.cn",   ".ccgslb.com.cn", ".cdn.dnsv1.com",
    ".cdn20.com",     ".cdngslb.com",  ".fastcdn.com", ".jomodns.com",   ".kunlunca.com",
    ".kunluncan.com", ".kunlunsl.com", ".lxdns.com",   ".qiniudns.com",  ".tcdnlive.com",
    ".tdnsv5.com",    ".wscdns.com",   ".wsdvs.com",   ".wswebcdn.com",  "-cdn.ksyuncdn.com",
};

struct Platform {
    std::string_view name;
    std::string_view kind;  // of browser
};
constexpr Platform kPlatforms[] = {
    {"Windows NT 10.0; Win64; x64", "Safari"},
    {"Macintosh; Intel Mac OS X 10_15_7", "Safari"},
    {"X11; Linux x86_64", "Safari"},
    {"Linux; Android 10; K", "Mobile Safari"},
};

std::string letters(size_t count) {
    return random_text(count, "abcdefghijklmnopqrstuvwxyz0123456789");
}

}  // namespace

std::string any_content_host() {
    return letters(3) + "---" + letters(2) + "-" + letters(8) +
           std::string(kContentNetworks[random_below(std::size(kContentNetworks))]);
}

std::string any_browser() {
    constexpr size_t kOldest = 81, kVersions = 63;
    const Platform& platform = kPlatforms[random_below(std::size(kPlatforms))];
    return fmt::format(
        "Mozilla/5.0 ({}) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/{}.0.0.0 {}/537.36",
        platform.name, kOldest + random_below(kVersions), platform.kind);
}

}  // namespace torvale
