#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"
#include "tls13/key_exchange.h"

namespace torvale {

// What the hello of a browser looks like. All lists are in its order, with the numbers of the
// protocol; `kGrease` stands where the browser puts a number that means nothing.
struct HelloLayout {
    using Numbers = std::span<const uint16_t>;
    static constexpr uint16_t kGrease = 0x0a0a;

    std::string_view browser;  // as its requests name it
    Numbers suites;
    Numbers extensions;
    Numbers groups;
    Numbers key_shares;
    Numbers signatures;
    Numbers versions;
    Numbers certificate_compressions = {};
    Numbers ech_ciphers = {};  // of the encrypted hello that it seems to send
    Numbers ech_sizes = {};
    bool shuffles = false;  // its extensions, anew for each connection
};

extern const HelloLayout kChromeHello, kChrome120Hello, kEdgeHello, kQqHello, kSafariHello,
    kIosHello, kFirefoxHello;
extern const HelloLayout kPlainHello;  // of no browser
extern const HelloLayout kQuicHello;   // the same within QUIC

struct HelloContent {
    const HelloLayout& layout;
    std::string_view server_name;  // empty: it goes without
    const std::vector<std::string>& alpn;
    std::span<const uint8_t, 32> random;
    bool post_quantum = true;  // if the layout has it
    Bytes quic_parameters;     // for layouts that have them
};

// A hello with its keys. The session id is there, but all zeros; within QUIC there is none.
struct OwnHello {
    const HelloLayout& layout;
    ClientKeys keys;
    std::vector<uint8_t> message;
};
Result<OwnHello> write_client_hello(const HelloContent& content);

}  // namespace torvale
