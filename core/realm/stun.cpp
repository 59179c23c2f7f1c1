#include "realm/stun.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <utility>

#include "async/race.h"
#include "async/task_set.h"
#include "base/big_endian.h"
#include "base/host_port.h"
#include "base/random.h"
#include "base/text.h"

namespace torvale::realm {
namespace {

using namespace std::chrono_literals;

using Found = Result<std::vector<SocketAddress>>;

constexpr uint16_t kUsualPort = 3478;
constexpr size_t kHeadSize = 20;
constexpr std::array<uint8_t, 4> kCookie{0x21, 0x12, 0xa4, 0x42};
constexpr uint16_t kMappedAddress = 0x0020;  // masked, so that no router changes it on the way

Task<Found> resolve_server(std::string entry, std::shared_ptr<HostResolver> resolver, Asker asker) {
    const HostPort named = parse_host_port(entry).value_or(HostPort{entry, kUsualPort});
    const std::string host(trim(named.host, "[]"));
    if (const auto ip = IpAddress::parse(host))
        co_return std::vector{SocketAddress{*ip, named.port}};
    const auto found = co_await resolver->resolve_host(host, IpStrategy::Dual, std::move(asker));
    if (!found) co_return fail(found.error().while_doing("resolve STUN server: " + host));
    std::vector<SocketAddress> addresses;
    for (const auto* list : {&found->v4, &found->v6})
        for (const IpAddress& ip : *list)
            addresses.push_back({ip, named.port});
    co_return addresses;
}

// The attributes; absent when the message is cut short.
std::optional<Bytes> attributes_of(Bytes message) {
    const size_t size = big_endian<uint16_t>(message.subspan(2, 2));
    const Bytes rest = message.subspan(kHeadSize);
    if (size > rest.size()) return {};
    return rest.first(size);
}

// The questions that have no answer yet, and what the others have brought.
struct Questions {
    std::map<StunId, SocketAddress> open;
    std::vector<SocketAddress> found;

    void take(const DatagramBatch& batch) {
        for (const Datagram& datagram : batch) {
            const Bytes message = datagram.data.data();
            if (!is_stun_message(message) || !attributes_of(message)) continue;
            StunId id;
            std::ranges::copy(message.subspan(8, id.size()), id.begin());
            if (open.erase(id) == 0) continue;
            const auto address = read_stun_answer(message);
            if (address && !std::ranges::count(found, *address)) found.push_back(*address);
        }
    }
};

Task<Result<>> hear(PacketSession* session, Questions* questions) {
    while (!questions->open.empty())
        questions->take(CO_TRY(co_await session->receive()));
    co_return Result<>{};
}

}  // namespace

Task<Found> resolve_stun_servers(std::vector<std::string> entries,
                                 std::shared_ptr<HostResolver> resolver, Asker asker) {
    TaskSet<Found> look_ups;
    for (std::string& entry : entries)
        look_ups.start(resolve_server(std::move(entry), resolver, asker));
    std::map<size_t, std::vector<SocketAddress>> found;
    Error error(ErrorKind::Other, "no STUN servers resolved");
    while (look_ups.is_owed()) {
        auto [number, servers] = co_await look_ups.next();
        if (servers)
            found[number] = std::move(*servers);
        else
            error = std::move(servers).error();
    }
    std::vector<SocketAddress> all;
    for (const auto& [number, servers] : found)
        all.insert(all.end(), servers.begin(), servers.end());
    if (all.empty()) co_return fail(error.while_doing("resolve STUN servers"));
    co_return all;
}

Task<Found> ask_stun_servers(PacketSession* session, std::vector<SocketAddress> servers) {
    Questions questions;
    for (const SocketAddress& server : servers) {
        StunId id;
        fill_random(id);
        questions.open.emplace(id, server);
    }
    for (const Clock::duration patience :
         {Clock::duration(500ms), Clock::duration(2s), Clock::duration(4s)}) {
        DatagramBatch requests;
        for (const auto& [id, server] : questions.open)
            requests.push_back({make_stun_request(id), server});
        CO_TRY(co_await session->send(std::move(requests)));
        const auto heard = co_await timeout(patience, hear(session, &questions));
        if (!heard && heard.error().kind != ErrorKind::TimedOut) co_return fail(heard.error());
        // A dead server among several would else hold up every dial for longer than people wait.
        if (!questions.found.empty()) co_return std::move(questions.found);
        if (questions.open.empty()) break;
    }
    co_return fail(ErrorKind::Other, "no STUN responses received");
}

bool is_stun_message(Bytes datagram) {
    return datagram.size() >= kHeadSize && datagram[0] < 0x40 &&
           std::ranges::equal(datagram.subspan(4, 4), kCookie);
}

Buffer make_stun_request(const StunId& id) {
    std::array<uint8_t, kHeadSize> request{0, 1};  // asks for a binding, without attributes
    std::ranges::copy(kCookie, &request[4]);
    std::ranges::copy(id, &request[8]);
    return Buffer::copy_of(request);
}

std::optional<SocketAddress> read_stun_answer(Bytes message) {
    const auto attributes = is_stun_message(message) ? attributes_of(message) : std::nullopt;
    if (!attributes) return {};
    const Bytes mask = message.subspan(4, 16);  // the cookie and the question's id
    Bytes rest = *attributes;
    while (rest.size() >= 4) {
        const auto type = big_endian<uint16_t>(rest.first(2));
        const size_t length = big_endian<uint16_t>(rest.subspan(2, 2));
        const size_t padded = 4 + (length + 3) / 4 * 4;
        if (padded > rest.size()) return {};
        if (type != kMappedAddress) {
            rest = rest.subspan(padded);
            continue;
        }
        const Bytes value = rest.subspan(4, length);
        const size_t ip_size = length < 4 ? 0 : value[1] == 1 ? 4 : value[1] == 2 ? 16 : 0;
        if (ip_size == 0 || length != 4 + ip_size) return {};
        std::array<uint8_t, 16> ip{};
        for (size_t i = 0; i < ip_size; ++i)
            ip[i] = value[4 + i] ^ mask[i];
        const auto port = uint16_t(big_endian<uint16_t>(value.subspan(2, 2)) ^
                                   big_endian<uint16_t>(mask.first(2)));
        return SocketAddress{IpAddress::from_bytes(Bytes(ip).first(ip_size)), port};
    }
    return {};
}

}  // namespace torvale::realm
