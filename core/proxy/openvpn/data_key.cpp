/*
 * Turns payloads into data packets and back under one set of keys, in one of two layouts that the
 * constructor picks from the cipher. The combined one encrypts and authenticates in one step, with
 * a nonce made of the packet's number and a fixed end; the chained one encrypts padded blocks and
 * puts an HMAC over them. seal numbers packets from 1 up, and open hands a number to the replay
 * window only after the packet has proved genuine. Both work in the caller's memory, so what open
 * returns points into the packet.
 */
#include "proxy/openvpn/data_key.h"

#include <algorithm>
#include <array>

#include "base/big_endian.h"
#include "base/random.h"

namespace torvale::openvpn {
namespace {

constexpr size_t kNumber = 4;
constexpr size_t kBlock = 16;
constexpr size_t kTag = Aead::kTagSize;
constexpr uint32_t kLastNumber = 0xFF000000;

size_t length_of(Hash hash) {
    return hmac_of(hash, {}, {}).length;
}

std::array<uint8_t, 4> header_of(std::optional<uint32_t> peer_id, uint8_t key_id) {
    std::array<uint8_t, 4> header;
    // Fills all four bytes, of which the first is then overwritten, so only the low 24 bits of a
    // peer id go out: peer 5 becomes the opcode byte and 00 00 05.
    write_big_endian(peer_id.value_or(0), header);
    header[0] = first_byte_of(peer_id ? Opcode::DataWithPeer : Opcode::Data, key_id);
    return header;
}

Secret<8> nonce_end(Bytes key) {
    Secret<8> end;
    std::ranges::copy(key.first(end.size()), end.begin());
    return end;
}

std::array<uint8_t, 12> nonce_of(Bytes number, const Secret<8>& end) {
    std::array<uint8_t, 12> nonce;
    std::ranges::copy(end, std::ranges::copy(number, nonce.begin()).out);
    return nonce;
}

}  // namespace

DataKey::DataKey(const KeyBlock& keys, const DataCipher& cipher, Hash hash,
                 std::optional<uint32_t> peer_id, uint8_t key_id)
    : id_(key_id),
      header_size_(peer_id ? 4 : 1),
      header_(header_of(peer_id, key_id)),
      keys_([&]() -> std::variant<Combined, Chained> {
          // In this layout the mark keys give only the nonce ends, since the cipher makes a tag of
          // its own.
          if (const auto* kind = std::get_if<Aead::Kind>(&cipher.what)) {
              const size_t size = Aead::key_size(*kind);
              return Combined{Aead(*kind, keys.outgoing_cipher().first(size)),
                              Aead(*kind, keys.incoming_cipher().first(size)),
                              nonce_end(keys.outgoing_mark()), nonce_end(keys.incoming_mark())};
          }
          const size_t size = std::get<size_t>(cipher.what);
          const size_t mark = length_of(hash);
          return Chained{AesChainCipher(keys.outgoing_cipher().first(size)),
                         AesChainCipher(keys.incoming_cipher().first(size)),
                         Hmac(hash, keys.outgoing_mark().first(mark)),
                         Hmac(hash, keys.incoming_mark().first(mark)), mark};
      }()) {}

size_t DataKey::overhead() const {
    // Counts a whole block of padding, the most there can be: with SHA1 and a peer id, 4 + 20 + 16
    // + 4 + 16 = 60 bytes.
    if (const auto* chained = std::get_if<Chained>(&keys_))
        return header_size_ + chained->mark_size + kBlock + kNumber + kBlock;
    return header_size_ + kNumber + kTag;
}

Result<> DataKey::seal(Buffer& packet) {
    // Number 0xFF000000 is the last to go out. Stopping there keeps the counter from wrapping,
    // which would repeat nonces under the same key.
    if (sent_ >= kLastNumber)
        return fail(ErrorKind::Other, "OpenVPN data packet id reached the rekey threshold");
    ++sent_;
    std::visit([&](const auto& keys) { seal(keys, sent_, packet); }, keys_);
    return {};
}

void DataKey::seal(const Combined& keys, uint32_t number, Buffer& packet) const {
    const size_t size = packet.size();
    const auto front = packet.prepend(header_size_ + kNumber + kTag);
    std::ranges::copy(header(), front.begin());
    const auto numbered = front.subspan(header_size_, kNumber);
    write_big_endian(number, numbered);
    // The four-byte header is authenticated along with the number, the one-byte header is not.
    // open has to choose the same bytes, or no tag would match.
    const Bytes associated =
        header_size_ > 1 ? Bytes(front).first(header_size_ + kNumber) : Bytes(numbered);
    keys.outgoing.seal(nonce_of(numbered, keys.outgoing_nonce), associated,
                       packet.mutable_data().last(size), front.last<kTag>());
}

void DataKey::seal(const Chained& keys, uint32_t number, Buffer& packet) const {
    write_big_endian(number, packet.prepend(kNumber));
    // At least one byte is added even to whole blocks, because open reads the padding's length
    // from the last byte: 20 bytes get 12 more, 32 get 16.
    const size_t padding = kBlock - packet.size() % kBlock;
    std::ranges::fill(packet.append(padding), uint8_t(padding));
    const size_t size = packet.size();
    const auto start = packet.prepend(kBlock).first<kBlock>();
    fill_random(start);
    keys.outgoing.encrypt(start, packet.mutable_data().last(size));
    // Covers the random start block and the ciphertext, but not the header, which goes on
    // afterwards.
    const Digest mark = Hmac(keys.outgoing_mark).add(packet.data()).finish();
    std::ranges::copy(Bytes(mark), packet.prepend(mark.length).begin());
    std::ranges::copy(header(), packet.prepend(header_size_).begin());
}

std::optional<std::span<uint8_t>> DataKey::open(std::span<uint8_t> packet) {
    const size_t header = opcode_of(packet[0]) == Opcode::DataWithPeer ? 4 : 1;
    if (packet.size() < header) return {};
    if (const auto* combined = std::get_if<Combined>(&keys_))
        return open(*combined, header, packet);
    return open(std::get<Chained>(keys_), packet.subspan(header));
}

std::optional<std::span<uint8_t>> DataKey::open(const Combined& keys, size_t header,
                                                std::span<uint8_t> packet) {
    if (packet.size() <= header + kNumber + kTag) return {};
    const Bytes number = packet.subspan(header, kNumber);
    const Bytes associated = header > 1 ? Bytes(packet).first(header + kNumber) : number;
    const auto tag = packet.subspan(header + kNumber).first<kTag>();
    const auto text = packet.subspan(header + kNumber + kTag);
    // The order matters: a number counts as received only once the tag fits, or forged packets
    // could use up the numbers of genuine ones.
    if (!keys.incoming.open(nonce_of(number, keys.incoming_nonce), associated, text, tag) ||
        !received_.take(big_endian<uint32_t>(number)))
        return {};
    return text;
}

std::optional<std::span<uint8_t>> DataKey::open(const Chained& keys, std::span<uint8_t> packet) {
    if (packet.size() < keys.mark_size + 2 * kBlock || (packet.size() - keys.mark_size) % kBlock)
        return {};
    const auto marked = packet.subspan(keys.mark_size);
    // Comes before decryption, so the padding of a forged packet is never looked at.
    if (!is_equal_secret(Hmac(keys.incoming_mark).add(marked).finish(),
                         packet.first(keys.mark_size)))
        return {};
    const auto text = marked.subspan(kBlock);
    keys.incoming.decrypt(marked.first<kBlock>(), text);
    const size_t padding = text.back();
    // The padding must leave room for the number: of 16 bytes, 12 of padding leave an empty
    // payload, and 13 are refused.
    if (padding == 0 || padding > kBlock || text.size() < padding + kNumber) return {};
    if (std::ranges::any_of(text.last(padding), [&](uint8_t byte) { return byte != padding; }))
        return {};
    if (!received_.take(big_endian<uint32_t>(text.first(kNumber)))) return {};
    return text.subspan(kNumber, text.size() - padding - kNumber);
}

}  // namespace torvale::openvpn
