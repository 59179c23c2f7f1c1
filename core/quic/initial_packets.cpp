#include "quic/initial_packets.h"

#include <algorithm>
#include <array>
#include <string>
#include <utility>

#include "base/quic_reader.h"
#include "crypto/aead.h"
#include "crypto/aes.h"
#include "crypto/hkdf.h"

namespace torvale::quic {
namespace {

constexpr size_t kSampleSize = 16;
constexpr size_t kLongestNumber = 4;

// The number whose last bytes these are and that lies nearest to the expected one.
uint64_t complete_number(uint64_t truncated, size_t size, uint64_t expected) {
    const uint64_t window = uint64_t{1} << (8 * size);
    const uint64_t number = (expected & ~(window - 1)) | truncated;
    if (number + window / 2 <= expected) return number + window;
    if (number > expected + window / 2 && number >= window) return number - window;
    return number;
}

}  // namespace

struct InitialPackets::Version {
    std::array<uint8_t, 4> number;
    std::string label;
    std::array<uint8_t, 20> salt;
    uint8_t initial, retry;  // types of packets
};

struct InitialPackets::Keys {
    std::vector<uint8_t> connection_id;
    AesBlockCipher header;
    Aead packet;
    std::array<uint8_t, 12> iv;
    uint64_t next_number = 0;
};

InitialPackets::InitialPackets() = default;
InitialPackets::~InitialPackets() = default;

const InitialPackets::Version* InitialPackets::find_version(Bytes number) {
    static const Version versions[] = {
        {{0x6b, 0x33, 0x43, 0xcf},
         "quicv2 ",
         {0x0d, 0xed, 0xe3, 0xde, 0xf7, 0x00, 0xa6, 0xdb, 0x81, 0x93,
          0x81, 0xbe, 0x6e, 0x26, 0x9d, 0xcb, 0xf9, 0xbd, 0x2e, 0xd9},
         1,
         0},
        {{0xff, 0, 0, 29},
         "quic ",
         {0xaf, 0xbf, 0xec, 0x28, 0x99, 0x93, 0xd2, 0x4c, 0x9e, 0x97,
          0x86, 0xf1, 0x9c, 0x61, 0x11, 0xe0, 0x43, 0x90, 0xa8, 0x99},
         0,
         3},
        {{0, 0, 0, 1},
         "quic ",
         {0x38, 0x76, 0x2c, 0xf7, 0xf5, 0x59, 0x34, 0xb3, 0x4d, 0x17,
          0x9a, 0xe6, 0xa4, 0xc8, 0x0c, 0xad, 0xcc, 0xbb, 0x7f, 0x0a},
         0,
         3},
    };
    const auto found = std::ranges::find_if(
        versions, [&](const Version& v) { return std::ranges::equal(v.number, number); });
    return found == std::end(versions) ? nullptr : found;
}

InitialPackets::Keys InitialPackets::make_keys(Bytes connection_id) const {
    const Digest initial = hkdf_extract(Hash::Sha256, version_->salt, connection_id);
    std::array<uint8_t, 32> client;
    hkdf_expand_label(Hash::Sha256, initial, "client in", {}, client);
    std::array<uint8_t, 16> header, packet;
    std::array<uint8_t, 12> iv;
    hkdf_expand_label(Hash::Sha256, client, version_->label + "hp", {}, header);
    hkdf_expand_label(Hash::Sha256, client, version_->label + "key", {}, packet);
    hkdf_expand_label(Hash::Sha256, client, version_->label + "iv", {}, iv);
    return {{connection_id.begin(), connection_id.end()},
            AesBlockCipher(header),
            Aead(Aead::Kind::Aes128Gcm, packet),
            iv};
}

std::optional<InitialPackets::Frames> InitialPackets::open_with(Keys& keys, Bytes packet,
                                                                size_t number_at) const {
    std::array<uint8_t, kSampleSize> mask;
    std::ranges::copy(packet.subspan(number_at + kLongestNumber, kSampleSize), mask.begin());
    keys.header.encrypt(mask);
    const uint8_t first = packet[0] ^ (mask[0] & 0x0f);
    const size_t number_size = (first & 3) + 1;
    const size_t header_size = number_at + number_size;

    std::vector<uint8_t> header(packet.begin(), packet.begin() + ptrdiff_t(header_size));
    header[0] = first;
    uint64_t number = 0;
    for (size_t i = 0; i < number_size; ++i)
        number = number << 8 | (header[number_at + i] ^= mask[1 + i]);
    number = complete_number(number, number_size, keys.next_number);

    auto nonce = keys.iv;
    for (size_t i = 0; i < 8; ++i)
        nonce[nonce.size() - 1 - i] ^= uint8_t(number >> 8 * i);
    Frames frames(packet.begin() + ptrdiff_t(header_size), packet.end());
    if (!keys.packet.open(nonce, header, frames)) return {};
    frames.resize(frames.size() - Aead::kTagSize);
    keys.next_number = std::max(keys.next_number, number + 1);
    return frames;
}

std::optional<InitialPackets::Frames> InitialPackets::open_packet(Bytes packet, size_t number_at,
                                                                  Bytes connection_id) {
    if (keys_.empty()) keys_.push_back(make_keys(connection_id));
    for (Keys& keys : keys_)
        if (auto frames = open_with(keys, packet, number_at)) return frames;
    const auto is_known = [&](const Keys& keys) {
        return std::ranges::equal(keys.connection_id, connection_id);
    };
    if (std::ranges::any_of(keys_, is_known)) return {};

    Keys keys = make_keys(connection_id);
    for (const Keys& old : keys_)
        keys.next_number = std::max(keys.next_number, old.next_number);
    auto frames = open_with(keys, packet, number_at);
    if (!frames) return {};
    if (keys_.size() > 1) keys_.pop_back();
    keys_.push_back(std::move(keys));
    return frames;
}

std::optional<std::vector<InitialPackets::Frames>> InitialPackets::open(Bytes datagram) {
    std::vector<Frames> opened;
    for (bool is_first = true; !datagram.empty(); is_first = false) {
        const uint8_t first = datagram[0];
        const bool is_long = first & 0x80;
        if (!is_long && !is_first) break;  // nothing but such a packet or padding can follow
        if (!is_long || !(first & 0x40)) return {};

        QuicReader reader(datagram.subspan(1));
        const Bytes number = reader.bytes(4);
        if (!version_) version_ = find_version(number);
        if (!version_) return {};
        const Bytes connection_id = reader.bytes(reader.byte());
        reader.bytes(reader.byte());  // the client's own
        if (reader.has_failed() || connection_id.empty()) return {};

        const int type = first >> 4 & 3;
        if (type == version_->retry) break;
        if (type == version_->initial) reader.bytes(reader.number());  // a token
        const uint64_t length = reader.number();
        const size_t number_at = datagram.size() - reader.left().size();
        reader.bytes(length);
        if (reader.has_failed()) return {};
        const Bytes packet = datagram.first(number_at + length);
        datagram = reader.left();
        if (type != version_->initial) continue;
        if (length < kLongestNumber + kSampleSize) return {};
        if (auto frames = open_packet(packet, number_at, connection_id))
            opened.push_back(std::move(*frames));
    }
    return opened;
}

}  // namespace torvale::quic
