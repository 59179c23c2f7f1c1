/*
 * Seals and opens single UDP datagrams of both Shadowsocks editions, in the buffer that holds the
 * payload. In the first edition, address and payload are sealed under a key begun from a fresh
 * salt. In the second, PacketSender writes a head before the payload, and PacketKey seals the
 * result under the sender's session and number. A receiver of those calls open_name, begin with
 * the session found, open_rest and take_packet_head in this order, as each step needs what the one
 * before has left.
 */
#include "proxy/shadowsocks/packet.h"

#include <algorithm>
#include <utility>

#include "base/addr_codec.h"
#include "base/big_endian.h"
#include "base/random.h"

namespace torvale::shadowsocks {
namespace {

constexpr size_t kTag = Aead::kTagSize;
constexpr size_t kNameSize = 16;
constexpr size_t kWholeNonce = 24;

auto too_short() {
    return fail(ErrorKind::InvalidData, "short shadowsocks udp packet");
}

auto forged() {
    return fail(ErrorKind::InvalidData, "decrypt payload failed");
}

// May move the data to new storage when there is no room, so spans taken earlier must not be used
// afterwards.
void append_tag(Buffer& data) {
    if (!data.append(kTag).empty()) return;
    data = Buffer::copy_of(data.data(), Buffer::kDatagramHeadRoom, kTag);
    data.append(kTag);
}

uint64_t random_session() {
    std::array<uint8_t, 8> bytes;
    fill_random(bytes);
    return big_endian<uint64_t>(bytes);
}

// Questions and answers about names would tell by their length what they are.
size_t padding_of(const Address& peer, size_t payload) {
    constexpr size_t kMost = 900;
    // For port 53, 10 bytes get 1 to 890 bytes of padding, 899 get exactly 1, and 900 or more get
    // none, so the subtraction can't wrap.
    return peer.port() == 53 && payload < kMost ? 1 + random_below(kMost - payload) : 0;
}

}  // namespace

Address without_literal(Address address) {
    const DomainAddress* name = address.domain();
    return name ? Address::from_host_port(name->name, name->port) : address;
}

std::span<uint8_t> prepend(Buffer& data, size_t size) {
    if (const auto place = data.prepend(size); !place.empty()) return place;
    data = Buffer::copy_of(data.data(), size + Buffer::kDatagramHeadRoom, kTag);
    return data.prepend(size);
}

Result<> add_address(const Address& peer, Buffer& data) {
    TRY(kSocksAddrCodec.encode(peer, prepend(data, AddrCodec::encoded_length(peer))));
    return {};
}

Result<Address> take_address(Buffer& data) {
    auto decoded = TRY(kSocksAddrCodec.decode(data.data()));
    if (!decoded) return too_short();
    data.consume(decoded->length);
    return without_literal(std::move(decoded->address));
}

Result<> seal_packet(const AeadKey& key, const Address& peer, Buffer& data) {
    TRY(add_address(peer, data));
    // The tag has to come before the salt: append_tag may move the data, and `salt` would then
    // point to the old storage. With 16 bytes of salt, 10 bytes for an IPv4 peer become 16 + 7 +
    // 10 + 16 = 49.
    append_tag(data);
    const auto salt = prepend(data, key.salt_size());
    fill_random(salt);
    key.begin(salt).seal(data.mutable_data().subspan(salt.size()));
    return {};
}

Result<Address> open_packet(const AeadKey& key, Buffer& data) {
    const size_t salt = key.salt_size();
    // Otherwise the length of `text` would wrap around.
    if (data.size() < salt + kTag) return too_short();
    const auto all = data.mutable_data();
    const auto text = all.subspan(salt, all.size() - salt - kTag);
    if (!key.begin(all.first(salt)).open(text, all.last<kTag>())) return forged();
    data.consume(salt);
    data.shorten(kTag);
    return take_address(data);
}

// Sets exactly one of whole_ and blocks_, by which the other methods choose the layout. Each kind
// but the two named is taken for AES.
PacketKey::PacketKey(std::shared_ptr<const AeadKey> key)
    : key_(std::move(key)), hash_(hash_key(*key_)) {
    if (key_->kind == Aead::Kind::ChaCha20Poly1305)
        whole_.emplace(Aead::Kind::XChaCha20Poly1305, key_->bytes);
    else if (key_->kind == Aead::Kind::ChaCha8Poly1305)
        whole_.emplace(Aead::Kind::XChaCha8Poly1305, key_->bytes);
    else
        blocks_.emplace(AesBlockCipher(key_->bytes), AesBlockDecipher(key_->bytes));
}

// The big-endian session is the salt, so both ends derive the same key from the main one. It is as
// long as that one, 32 bytes at most.
std::optional<Aead> PacketKey::begin(uint64_t session) const {
    if (whole_) return {};
    std::array<uint8_t, 8> salt;
    write_big_endian(session, salt);
    Secret<32> place;
    const auto key = std::span<uint8_t>(place).first(key_->bytes.size());
    derive_2022_key("shadowsocks 2022 session subkey", key_->bytes, salt, key);
    return std::optional<Aead>(std::in_place, key_->kind, key);
}

void PacketKey::seal(const std::optional<Aead>& session, const PacketKey& name_key,
                     Bytes identities, PacketName name, Buffer& data) const {
    std::array<uint8_t, kNameSize> header;
    write_big_endian(name.session, std::span(header).first(8));
    write_big_endian(name.number, std::span(header).last(8));
    append_tag(data);
    // The nonce goes in the clear before the sealed name and data. Neither identities nor name_key
    // are used here.
    if (whole_) {
        std::ranges::copy(header, prepend(data, kNameSize).begin());
        const auto nonce = prepend(data, kWholeNonce);
        fill_random(nonce);
        whole_->seal(nonce, {}, data.mutable_data().subspan(kWholeNonce));
        return;
    }
    // The nonce is the last four bytes of the session and all eight of the number, so no number
    // may come twice in a session. It has to be taken before mask encrypts the header in place.
    session->seal(Bytes(header).last(12), {}, data.mutable_data());
    name_key.mask(header);
    const auto front = prepend(data, kNameSize + identities.size());
    std::ranges::copy(header, front.begin());
    std::ranges::copy(identities, front.begin() + kNameSize);
}

Result<PacketName> PacketKey::open_name(Buffer& data) const {
    if (data.size() < (whole_ ? kWholeNonce : 0) + kNameSize + kTag) return too_short();
    if (whole_) {
        const auto all = data.mutable_data();
        if (!whole_->open(all.first(kWholeNonce), {}, all.subspan(kWholeNonce))) return forged();
        data.consume(kWholeNonce);
    } else {
        // Only bares the name. Whether it is genuine shows in open_rest, which takes its nonce
        // from it.
        unmask(data.mutable_data().first<kNameSize>());
    }
    const Bytes name = data.data().first(kNameSize);
    return PacketName{big_endian<uint64_t>(name.first(8)), big_endian<uint64_t>(name.last(8))};
}

Result<> PacketKey::open_rest(const std::optional<Aead>& session, Buffer& data) const {
    const auto all = data.mutable_data();
    // The same 12 bytes as in seal. Without a session, open_name has already opened everything.
    // All behind the name counts as sealed, so no identities may stand there any more.
    if (session && !session->open(all.subspan(4, 12), {}, all.subspan(kNameSize))) return forged();
    data.consume(kNameSize);
    data.shorten(kTag);
    return {};
}

PacketSender::PacketSender(std::shared_ptr<const PacketKey> key, uint64_t first_number,
                           const std::vector<std::shared_ptr<const AeadKey>>& identities)
    : key_(std::move(key)),
      session_(random_session()),
      cipher_(key_->begin(session_)),
      next_number_(first_number) {
    // For servers A and B, A's key goes with the hash of B's, and B's with that of the session's
    // own key. These have to be AES keys, as mask needs blocks_.
    for (size_t i = 0; i < identities.size(); ++i) {
        const bool is_last = i + 1 == identities.size();
        identities_.push_back(
            {PacketKey(identities[i]), is_last ? key_->hash() : hash_key(*identities[i + 1])});
    }
}

Result<> PacketSender::seal(std::optional<uint64_t> answered, const Address& peer, Buffer& data) {
    const size_t padding = padding_of(peer, data.size());
    std::vector<uint8_t> head = timed_words(answered ? Speaker::Server : Speaker::Client);
    if (answered) {
        head.resize(head.size() + 8);
        write_big_endian(*answered, std::span(head).last(8));
    }
    head.push_back(uint8_t(padding >> 8));
    head.push_back(uint8_t(padding));
    head.resize(head.size() + padding);
    TRY(kSocksAddrCodec.append(peer, head));
    std::ranges::copy(head, prepend(data, head.size()).begin());

    const PacketName name{session_, next_number_++};
    std::vector<uint8_t> identities;
    for (const Identity& identity : identities_) {
        KeyHash block;
        write_big_endian(name.session, std::span(block).first(8));
        write_big_endian(name.number, std::span(block).last(8));
        // Whoever decrypts the block and XORs it with the name gets the hash of the next key.
        std::ranges::transform(block, identity.next, block.begin(), std::bit_xor());
        identity.key.mask(block);
        identities.insert(identities.end(), block.begin(), block.end());
    }
    // The first server on the way has to read the name, so its key masks it.
    key_->seal(cipher_, identities_.empty() ? *key_ : identities_[0].key, identities, name, data);
    return {};
}

Result<Address> take_packet_head(std::optional<uint64_t> answered, Buffer& data) {
    // 9 + 8 + 2 = 19 bytes in an answer, 11 from a client.
    const size_t fixed = kTimedSize + (answered ? 8 : 0) + 2;
    if (data.size() < fixed) return too_short();
    const Bytes head = data.data().first(fixed);
    TRY(check_timed_words(answered ? Speaker::Server : Speaker::Client, head));
    if (answered && big_endian<uint64_t>(head.subspan(kTimedSize, 8)) != *answered)
        return fail(ErrorKind::InvalidData, "unexpected client session id");
    const size_t padding = big_endian<uint16_t>(head.last(2));
    if (data.size() < fixed + padding) return too_short();
    data.consume(fixed + padding);
    return take_address(data);
}

}  // namespace torvale::shadowsocks
