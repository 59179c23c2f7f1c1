/*
 * Fetches a public file over HTTPS for PublicDownload and decides which addresses may be asked.
 * For each hop get() checks the link, resolves its host, judges all the addresses and only then
 * sends the request to one of them. A redirect goes through the same steps again. resolve_host()
 * is a resolver that asks the system, away from the event loop.
 */
#include "routing/download.h"

#include <netdb.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>

#include "async/race.h"
#include "async/runtime.h"
#include "base/sockaddr.h"
#include "platform/machine.h"
#include "web/url.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

// Holds for each request and again for the whole download with its lookups and redirects.
constexpr auto kLimit = 20s;
constexpr size_t kMostBytes = 8 << 20;
// Three redirects make four requests at most; a redirect from the fourth is an error.
constexpr int kMostRedirects = 3;
constexpr size_t kMostAddresses = 3;  // to try

// The IPv4 address that some IPv6 addresses stand for, on their way through a translator.
std::optional<IpAddress> find_inner(const IpAddress& ip) {
    constexpr std::array<uint8_t, 12> kNat64 = {0, 0x64, 0xff, 0x9b};
    if (ip.is_v4()) return {};
    // The last four bytes are the address: 64:ff9b::a00:1 gives 10.0.0.1.
    if (std::equal(kNat64.begin(), kNat64.end(), ip.bytes.begin()))
        return IpAddress::from_bytes(ip.octets().subspan(12));
    if (ip.bytes[0] == 0x20 && ip.bytes[1] == 0x02)
        return IpAddress::from_bytes(ip.octets().subspan(2, 4));
    return {};
}

Task<Result<std::string>> get(const PublicDownload* download, std::string link) {
    auto url = Url::parse(link);
    for (int redirects = 0; redirects <= kMostRedirects; ++redirects) {
        if (!url || url->scheme != "https" || url->has_login)
            co_return fail(ErrorKind::InvalidInput, "scheme");
        const auto literal = IpAddress::parse(url->host);
        std::vector<IpAddress> addresses;
        if (literal)
            addresses.push_back(*literal);
        else
            addresses = CO_TRY(co_await download->resolve(url->host));
        if (addresses.empty()) co_return fail(ErrorKind::NotFound, "resolve_failed");
        // One such address among several refuses the name. This comes before the list is cut, so
        // those beyond the third count too.
        if (std::ranges::any_of(addresses, is_in_users_network))
            co_return fail(ErrorKind::PermissionDenied, "private_address");

        // The address that was judged is the one to ask, whatever the name leads to by then.
        Result<WebReply> reply = fail(ErrorKind::NotConnected);
        addresses.resize(std::min(addresses.size(), kMostAddresses), IpAddress());
        for (const IpAddress& address : addresses) {
            WebRequest request{
                .url = url->text, .address = address, .limit = kLimit, .most_bytes = kMostBytes};
            request.headers.add("User-Agent", "quillmont");  // strangers needn't know the version
            reply = co_await download->fetch(std::move(request));
            // The next address is tried only if the request was never sent; after another failure
            // the server may already have had it.
            if (reply || !reply.error().find<NotSent>()) break;
        }
        if (!reply) co_return fail(reply.error());
        if (reply->status == 200) co_return std::move(reply->body);
        const auto next = reply->headers.find("location");
        if (reply->status / 100 != 3 || !next)
            co_return fail(ErrorKind::Other, "http_" + std::to_string(reply->status));
        // May give nothing, or a link that isn't HTTPS; the top of the loop checks for both.
        url = url->follow(*next);
    }
    co_return fail(ErrorKind::Other, "too_many_redirects");
}

// Neighbours in an IPv6 network have addresses that the whole internet knows.
bool is_neighbour(const IpAddress& ip) {
    return !ip.is_v4() && std::ranges::any_of(interface_addresses(), [&](const auto& own) {
        return !own.ip.is_v4() && IpNetwork{own.ip, 64}.contains(ip);
    });
}

}  // namespace

bool is_in_users_network(const IpAddress& ip) {
    // Ends after one step, as an IPv4 address has no inner one.
    if (const auto inner = find_inner(ip)) return is_in_users_network(*inner);
    const int a = ip.bytes[0], b = ip.bytes[1], c = ip.bytes[2];
    return ip.is_local_network() || is_own_address(ip) || is_neighbour(ip) ||
           (ip.is_v4() &&
            (a == 0 || a >= 224 || (a == 100 && b >> 6 == 1) || (a == 192 && b == 0 && c == 0)));
}

Task<Result<std::string>> PublicDownload::get(std::string url) const {
    // The task keeps this pointer, so the PublicDownload must outlive it.
    return timeout(kLimit, torvale::get(this, std::move(url)));
}

Task<Result<std::vector<IpAddress>>> resolve_host(std::string host) {
    return run_blocking([host = std::move(host)]() -> Result<std::vector<IpAddress>> {
        // Without a socket type the system may list an address once for each type, and repeats
        // would use up the few tries.
        const addrinfo hints{.ai_flags = AI_ADDRCONFIG, .ai_socktype = SOCK_STREAM};
        addrinfo* found = nullptr;
        if (getaddrinfo(host.c_str(), nullptr, &hints, &found) != 0)
            return fail(ErrorKind::NotFound, "resolve_failed");
        const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> freed(found, freeaddrinfo);
        std::vector<IpAddress> addresses;
        for (const addrinfo* one = found; one; one = one->ai_next) {
            sockaddr_storage address{};
            std::memcpy(&address, one->ai_addr, one->ai_addrlen);
            // Other families are passed over, so the list can be empty; get() reports that as a
            // failed lookup.
            if (const auto known = from_sockaddr(address)) addresses.push_back(known->ip);
        }
        return addresses;
    });
}

}  // namespace torvale
