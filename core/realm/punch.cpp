#include "realm/punch.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <set>

#include "base/random.h"
#include "crypto/hash.h"

namespace torvale::realm {
namespace {

constexpr size_t kSaltSize = 8;
constexpr size_t kHeadSize = 33;
constexpr size_t kMostPadding = 1024;

constexpr uint8_t kMagic[8] = {'H', 'Y', 'R', 'L', 'M', 'v', '1', 0};

// What comes behind the salt, masked or unmasked again.
void mask(std::span<uint8_t> packet, const PunchSecret& secret) {
    const Digest key = Hasher(Hash::Sha256).add(secret.key).add(packet.first(kSaltSize)).finish();
    for (size_t i = kSaltSize; i < packet.size(); ++i)
        packet[i] ^= key.bytes[(i - kSaltSize) % key.length];
}

}  // namespace

Buffer make_punch(Punch kind, const PunchSecret& secret) {
    Buffer packet = Buffer::take(kHeadSize + kMostPadding);
    packet.fill(kHeadSize + random_below(kMostPadding + 1));
    const auto bytes = packet.mutable_data();
    fill_random(bytes);
    std::ranges::copy(kMagic, &bytes[kSaltSize]);
    bytes[16] = uint8_t(kind);
    std::ranges::copy(secret.nonce, &bytes[17]);
    mask(bytes, secret);
    return packet;
}

std::optional<Punch> read_punch(Bytes datagram, const PunchSecret& secret) {
    if (datagram.size() < kHeadSize || datagram.size() > kHeadSize + kMostPadding) return {};
    uint8_t head[kHeadSize];
    std::ranges::copy(datagram.first(kHeadSize), head);
    mask(head, secret);
    const bool is_ours = std::ranges::equal(Bytes(head).subspan(kSaltSize, 8), kMagic) &&
                         std::ranges::equal(Bytes(head).subspan(17), secret.nonce);
    if (!is_ours || head[16] < 1 || head[16] > 2) return {};
    return Punch(head[16]);
}

std::vector<SocketAddress> punch_targets(std::span<const SocketAddress> peer) {
    constexpr int kLargestGap = 4;
    constexpr int kMostGuessed = 32;
    std::vector<SocketAddress> targets;
    std::map<IpAddress, std::set<int>> ports;
    for (const SocketAddress& address : peer) {
        if (address.port == 0 || std::ranges::count(targets, address)) continue;
        targets.push_back(address);
        if (address.ip.is_v4()) ports[address.ip].insert(address.port);
    }
    for (const auto& [ip, known] : ports) {
        const bool is_sequence =
            known.size() > 1 && std::adjacent_find(known.begin(), known.end(), [](int a, int b) {
                                    return b - a > kLargestGap;
                                }) == known.end();
        if (!is_sequence) continue;
        int guessed = 0;
        const int last = std::min(*known.rbegin() + kLargestGap, UINT16_MAX);
        for (int port = *known.begin(); port <= last && guessed < kMostGuessed; ++port) {
            if (known.contains(port)) continue;
            targets.push_back({ip, uint16_t(port)});
            ++guessed;
        }
    }
    return targets;
}

DatagramBatch make_probes(std::span<const SocketAddress> targets, const PunchSecret& secret) {
    DatagramBatch probes;
    for (const SocketAddress& target : targets)
        probes.push_back({make_punch(Punch::Probe, secret), target});
    return probes;
}

}  // namespace torvale::realm
