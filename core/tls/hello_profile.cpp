#include "tls/hello_profile.h"

#include "base/random.h"
#include "log/log.h"
#include "tls13/hello_layout.h"

namespace torvale {
namespace {

constexpr std::string_view kFirefox =
    "firefox needs a fixed extension order and record_size_limit that BoringSSL cannot send; using "
    "chrome";
constexpr std::string_view kSafari =
    "safari and ios need a fixed extension order that BoringSSL cannot send; using chrome";
constexpr std::string_view kOld =
    "this TLS 1.2 era hello cannot be built with BoringSSL; using chrome";
constexpr std::string_view kChrome120 =
    "client-fingerprint is approximated by chrome120 on TLS backends";

constexpr HelloProfile kProfiles[] = {
    {"chrome", "", true, &kChromeHello},
    {"chrome120", "", false, &kChrome120Hello},
    {"firefox", kFirefox, true, &kFirefoxHello},
    {"firefox120", kFirefox, true, &kFirefoxHello},
    {"safari", kSafari, true, &kSafariHello},
    {"safari16", kSafari, true, &kSafariHello},
    {"ios", kSafari, true, &kIosHello},
    {"android", kOld, true},
    {"360", kOld, true},
    {"edge", kChrome120, false, &kEdgeHello},
    {"qq", kChrome120, false, &kQqHello},
};

// About as often as people use them.
std::string_view draw() {
    const unsigned number = random_below(12);
    return number < 6 ? "chrome" : number < 9 ? "safari" : number < 11 ? "ios" : "firefox";
}

}  // namespace

const HelloProfile* find_hello(std::string_view name) {
    static const std::string_view drawn = draw();
    if (name == "random") name = drawn;
    if (name.empty() || name == "none") return nullptr;
    for (const HelloProfile& profile : kProfiles)
        if (profile.name == name) return &profile;
    log_warning("unknown client-fingerprint {} ignored", name);
    return nullptr;
}

}  // namespace torvale
