#include "proxy/vless/encryption_server.h"

#include <algorithm>
#include <chrono>

#include "async/race.h"
#include "base/big_endian.h"
#include "base/random.h"
#include "crypto/blake3.h"
#include "net/prefixed_stream.h"
#include "proxy/vless/encryption_wire.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr size_t kDigest = 32;

size_t size_sent_to(const EncryptionPrivateKey& key) {
    return std::holds_alternative<X25519PrivateKey>(key) ? sizeof(X25519PublicKey)
                                                         : sizeof(MlKemSealed);
}

std::optional<Secret<32>> find_secret(const X25519PrivateKey& key, Bytes sent) {
    X25519PublicKey peer;
    std::ranges::copy(sent, peer.begin());
    if (peer.back() >= 0x80) return {};  // there are two ways to write a key; nobody writes this
    return key.agree(peer);
}

std::optional<Secret<32>> find_secret(const MlKemPrivateKey& key, Bytes sent) {
    MlKemSealed sealed;
    std::ranges::copy(sent, sealed.begin());
    return key.open(sealed);
}

// Takes a message out of the reader and opens it.
Task<Result<SecretBytes>> read_sealed(StreamReader* reader, size_t size, CountingAead* seal) {
    const Bytes sealed = CO_TRY(co_await reader->need(size)).first(size);
    SecretBytes text(sealed.begin(), sealed.end());
    reader->consume(size);
    if (size < Aead::kTagSize || !seal->open({}, text)) co_return encryption_error("Unspecified");
    text.resize(size - Aead::kTagSize);
    co_return text;
}

// Tells a client that its ticket is worth nothing: what he reads is no record, wherever he looks
// for one. Others see nothing in it.
Task<> refuse_ticket(Stream* stream) {
    std::vector<uint8_t> noise(1279 + random_below(1000));
    do {
        fill_random(noise);
    } while (noise[0] == 0x17 || noise[16] == 0x17);
    if (co_await stream->write(noise)) (void)co_await stream->shutdown();
}

}  // namespace

EncryptionServer::EncryptionServer(ServerEncryption options) : options_(std::move(options)) {
    for (const EncryptionPrivateKey& key : options_.keys)
        public_keys_.push_back(public_key_of(key));
}

size_t EncryptionServer::chain_size() const {
    size_t size = 0;
    for (const EncryptionPrivateKey& key : options_.keys)
        size += size_sent_to(key) + kDigest;
    return size - kDigest;
}

// The client's secret with the last key. It knows each key by the one before.
Result<Secret<32>> EncryptionServer::open_chain(const MaskStart& start,
                                                std::span<uint8_t> chain) const {
    std::optional<AesCounterCipher> mask;
    for (size_t i = 0;; ++i) {
        const std::span sent = chain.first(size_sent_to(options_.keys[i]));
        chain = chain.subspan(sent.size());
        if (mask) mask->apply(sent.first(32));
        if (options_.look != EncryptionLook::Records)
            make_mask(bytes_of(public_keys_[i]), start).apply(sent);
        const auto secret =
            std::visit([&](const auto& key) { return find_secret(key, sent); }, options_.keys[i]);
        if (!secret) return encryption_error("invalid peer X25519 public key");
        if (chain.empty()) return *secret;
        mask.emplace(make_mask(*secret, start));
        mask->apply(chain.first(kDigest));
        if (!is_equal_secret(chain.first(kDigest), blake3(bytes_of(public_keys_[i + 1]))))
            return encryption_error("unexpected hash32");
        chain = chain.subspan(kDigest);
    }
}

Task<Result<EncryptionServer::Opening>> EncryptionServer::read_opening(StreamReader* reader) const {
    MaskStart start;
    const size_t size = start.size() + chain_size();
    const Bytes hello = CO_TRY(co_await reader->need(size)).first(size);
    std::ranges::copy(hello.first(start.size()), start.begin());
    std::vector<uint8_t> chain(hello.begin() + start.size(), hello.end());
    reader->consume(size);
    const Secret<32> secret = CO_TRY(open_chain(start, chain));

    const Bytes sealed = CO_TRY(co_await reader->need(kSealedLength)).first(kSealedLength);
    for (const auto cipher : {Aead::Kind::Aes256Gcm, Aead::Kind::ChaCha20Poly1305}) {
        CountingAead seal(cipher, start, secret);
        std::vector<uint8_t> length(sealed.begin(), sealed.end());
        if (!seal.open({}, length)) continue;
        reader->consume(kSealedLength);
        co_return Opening{start, secret, cipher, std::move(seal),
                          big_endian<uint16_t>(Bytes(length).first(2))};
    }
    co_return encryption_error("failed to authenticate handshake length");
}

Task<Result<EncryptionKeys>> EncryptionServer::resume(Stream* stream, StreamReader* reader,
                                                      Opening opening) {
    if (options_.ticket_from == 0 && options_.ticket_to == 0)
        co_return encryption_error("0-RTT is not allowed");
    const Bytes sealed = CO_TRY(co_await reader->need(kSealedTicket)).first(kSealedTicket);
    const std::vector<uint8_t> context(sealed.begin(), sealed.end());
    const SecretBytes text = CO_TRY(co_await read_sealed(reader, kSealedTicket, &opening.seal));
    Tickets::Number number;
    std::ranges::copy(text, number.begin());
    const auto known = tickets_.take(number, opening.secret);
    if (const auto* refusal = std::get_if<Tickets::Refusal>(&known)) {
        if (*refusal == Tickets::Refusal::Repeated) co_return encryption_error("replay detected");
        (void)co_await timeout(500ms, refuse_ticket(stream));
        co_return encryption_error("expired ticket");
    }
    const SecretBytes secret = joined(std::get<Secret<64>>(known), opening.secret);
    MaskStart own_start;
    fill_random(own_start);
    EncryptionKeys keys{.cipher = opening.cipher,
                        .secret = secret,
                        .sending = {opening.cipher, own_start, secret},
                        .receiving = CountingAead(opening.cipher, context, secret),
                        .first = {own_start.begin(), own_start.end()}};
    if (options_.look == EncryptionLook::Noise) {
        keys.own_mask.emplace(secret, own_start, own_start.size());
        keys.peer_mask.emplace(secret, opening.start);
    }
    co_return keys;
}

Task<Result<EncryptionKeys>> EncryptionServer::agree(Stream* stream, StreamReader* reader,
                                                     Opening opening) {
    if (opening.length < kClientShare + Aead::kTagSize)
        co_return encryption_error("too short length");
    const SecretBytes text = CO_TRY(co_await read_sealed(reader, opening.length, &opening.seal));
    const Bytes share = Bytes(text).first(kClientShare);
    MlKemPublicKey lattice;
    X25519PublicKey curve;
    std::ranges::copy(share.first(lattice.size()), lattice.begin());
    std::ranges::copy(share.last(curve.size()), curve.begin());
    const auto answer = ml_kem_seal(lattice);
    if (!answer) co_return encryption_error("non-canonical ML-KEM-768 public key");
    const auto own = X25519PrivateKey::generate();
    const auto agreed = own.agree(curve);
    if (!agreed) co_return encryption_error("invalid peer ephemeral X25519 key");

    Secret<64> known;
    std::ranges::copy(joined(answer->secret, *agreed), known.begin());
    const SecretBytes secret = joined(known, opening.secret);
    const std::vector<uint8_t> own_share = joined(answer->sealed, own.public_key());
    CountingAead sending(opening.cipher, own_share, secret);

    Tickets::Number ticket;
    fill_random(ticket);
    const uint16_t lifetime = options_.draw_ticket_lifetime();
    write_big_endian(lifetime, std::span(ticket).first(2));
    constexpr std::chrono::seconds kGrace{120};
    if (lifetime > 0)
        tickets_.add(
            ticket, known,
            std::chrono::seconds(std::max(options_.ticket_from, options_.ticket_to)) + kGrace);

    std::vector<uint8_t> hello;
    opening.seal.add_sealed_last(own_share, hello);
    sending.add_sealed(ticket, hello);
    PaddingPlan plan = PaddingPlan::draw(options_.padding);
    add_padding(plan.total(), sending, hello);
    CO_TRY(co_await write_slowly(stream, std::move(hello), std::move(plan)));

    const SecretBytes length = CO_TRY(co_await read_sealed(reader, kSealedLength, &opening.seal));
    const auto padding = big_endian<uint16_t>(length);
    if (padding < Aead::kTagSize) co_return encryption_error("short client padding");
    CO_TRY(co_await read_sealed(reader, padding, &opening.seal));

    EncryptionKeys keys{.cipher = opening.cipher,
                        .secret = secret,
                        .sending = std::move(sending),
                        .receiving = CountingAead(opening.cipher, share, secret)};
    if (options_.look == EncryptionLook::Noise) {
        MaskStart own_start;
        std::ranges::copy(ticket, own_start.begin());
        keys.own_mask.emplace(secret, own_start);
        keys.peer_mask.emplace(secret, opening.start);
    }
    co_return keys;
}

Task<Result<std::unique_ptr<EncryptedStream>>> EncryptionServer::accept(
    std::shared_ptr<EncryptionServer> self, std::unique_ptr<Stream> stream) {
    StreamReader reader(*stream);
    Opening opening = CO_TRY(co_await self->read_opening(&reader));
    const bool has_ticket = opening.length == kSealedTicket;
    auto shake_hands = has_ticket ? &EncryptionServer::resume : &EncryptionServer::agree;
    EncryptionKeys keys =
        CO_TRY(co_await (self.get()->*shake_hands)(stream.get(), &reader, std::move(opening)));
    co_return std::make_unique<EncryptedStream>(std::move(keys),
                                                with_prefix(reader.take_rest(), std::move(stream)));
}

}  // namespace torvale
