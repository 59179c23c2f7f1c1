#include "proxy/wireguard/handshake.h"

#include <algorithm>
#include <utility>

#include "base/hex.h"
#include "crypto/aead.h"

namespace torvale::wireguard {
namespace {

constexpr size_t kKeySize = 32;
constexpr size_t kTag = Aead::kTagSize;

// Places in the first message's body.
constexpr size_t kEphemeral = 4;
constexpr size_t kStatic = kEphemeral + kKeySize;
constexpr size_t kTime = kStatic + kKeySize + kTag;

// And in the answer's.
constexpr size_t kReceiver = 4;
constexpr size_t kAnswerEphemeral = 8;
constexpr size_t kNothing = kAnswerEphemeral + kKeySize;  // sealed: only its tag is there

constexpr std::array<uint8_t, 12> kNonce{};  // each of these keys seals one message

Secret<32> known_hash(std::string_view digits) {
    Secret<32> hash;
    from_hex(digits, hash);
    return hash;
}

// The derivation of the protocol: up to three keys from what is mixed into the chain.
std::array<Secret<32>, 3> derive(const Secret<32>& chain, Bytes secret) {
    const auto root = blake2s_hmac(chain, {secret});
    std::array<Secret<32>, 3> keys;
    Bytes before;
    for (uint8_t i = 0; i < keys.size(); ++i) {
        const uint8_t number = i + 1;
        keys[i] = blake2s_hmac(root, {before, {&number, 1}});
        before = keys[i];
    }
    return keys;
}

void seal(const Secret<32>& key, Transcript& transcript, std::span<uint8_t> text_and_tag) {
    Aead(Aead::Kind::ChaCha20Poly1305, key).seal(kNonce, transcript.hash, text_and_tag);
    transcript.add(text_and_tag);
}

bool open(const Secret<32>& key, Transcript& transcript, Bytes text_and_tag,
          std::span<uint8_t> out) {
    if (!Aead(Aead::Kind::ChaCha20Poly1305, key)
             .open_into(out, kNonce, transcript.hash, text_and_tag))
        return false;
    transcript.add(text_and_tag);
    return true;
}

X25519PublicKey key_at(Bytes message, size_t place) {
    X25519PublicKey key;
    std::ranges::copy(message.subspan(place, key.size()), key.begin());
    return key;
}

// What both sides mix in at last. Returns the key of the answer's proof.
std::optional<Secret<32>> mix_answer(Transcript& transcript, const std::optional<Secret<32>>& first,
                                     const std::optional<Secret<32>>& second,
                                     const Secret<32>& preshared) {
    if (!first || !second) return {};
    transcript.mix(*first);
    transcript.mix(*second);
    const auto mixed = derive(transcript.chain, preshared);
    transcript.chain = mixed[0];
    transcript.add(mixed[1]);
    return mixed[2];
}

SessionKeys final_keys(const Transcript& transcript, bool is_initiator) {
    auto keys = derive(transcript.chain, {});
    return is_initiator ? SessionKeys{keys[0], keys[1]} : SessionKeys{keys[1], keys[0]};
}

}  // namespace

Transcript::Transcript(const X25519PublicKey& responder) {
    // What the protocol's name and its identifier hash to.
    static const auto first_chain =
        known_hash("60e26daef327efc02ec335e2a025d2d016eb4206f87277f52d38d1988b78cd36");
    static const auto first_hash =
        known_hash("2211b361081ac566691243db458ad5322d9c6c662293e8b70ee19c65ba079ef3");
    chain = first_chain;
    hash = first_hash;
    add(responder);
}

void Transcript::add(Bytes said) {
    hash = blake2s({hash, said});
}

void Transcript::mix(Bytes secret) {
    chain = derive(chain, secret)[0];
}

Secret<32> Transcript::mix_for_key(Bytes secret) {
    auto keys = derive(chain, secret);
    chain = keys[0];
    return keys[1];
}

Initiation::Initiation(const KeyPair& keys, uint32_t number, const Timestamp& time,
                       InitiationBody out)
    : ephemeral_(X25519PrivateKey::generate()), transcript_(keys.peer) {
    write_number(number, out, 0);
    const X25519PublicKey ephemeral = ephemeral_.public_key();
    std::ranges::copy(ephemeral, out.subspan(kEphemeral).begin());
    transcript_.add(ephemeral);
    transcript_.mix(ephemeral);

    // Null only for a peer's key that gives the same secret to everybody, and those are refused.
    const auto agreed = ephemeral_.agree(keys.peer).value_or(Secret<32>());
    const auto own = out.subspan(kStatic, kKeySize + kTag);
    std::ranges::copy(keys.own_public, own.begin());
    seal(transcript_.mix_for_key(agreed), transcript_, own);

    const auto sealed_time = out.subspan(kTime, time.size() + kTag);
    std::ranges::copy(time, sealed_time.begin());
    seal(transcript_.mix_for_key(keys.shared), transcript_, sealed_time);
}

std::optional<SessionKeys> Initiation::finish(const KeyPair& keys, ResponseBody answer) const {
    Transcript transcript = transcript_;
    const X25519PublicKey peer = key_at(answer, kAnswerEphemeral);
    transcript.add(peer);
    transcript.mix(peer);
    const auto key =
        mix_answer(transcript, ephemeral_.agree(peer), keys.own.agree(peer), keys.preshared);
    if (!key || !open(*key, transcript, answer.subspan(kNothing), {})) return {};
    return final_keys(transcript, true);
}

std::optional<ReceivedInitiation> ReceivedInitiation::open(const X25519PrivateKey& own,
                                                           const X25519PublicKey& own_public,
                                                           InitiationBody message) {
    ReceivedInitiation received{
        number_at(message, 0), key_at(message, kEphemeral), {}, Transcript(own_public)};
    Transcript& transcript = received.transcript;
    transcript.add(received.ephemeral);
    transcript.mix(received.ephemeral);
    const auto agreed = own.agree(received.ephemeral);
    if (!agreed) return {};
    if (!wireguard::open(transcript.mix_for_key(*agreed), transcript,
                         message.subspan(kStatic, kKeySize + kTag), received.peer))
        return {};
    return received;
}

std::optional<Timestamp> ReceivedInitiation::verify(const KeyPair& keys, InitiationBody message) {
    Timestamp time;
    if (!wireguard::open(transcript.mix_for_key(keys.shared), transcript,
                         message.subspan(kTime, time.size() + kTag), time))
        return {};
    return time;
}

std::optional<SessionKeys> ReceivedInitiation::answer(const KeyPair& keys, uint32_t own_number,
                                                      ResponseBody out) && {
    write_number(own_number, out, 0);
    write_number(number, out, kReceiver);
    const X25519PrivateKey own = X25519PrivateKey::generate();
    const X25519PublicKey own_public = own.public_key();
    std::ranges::copy(own_public, out.subspan(kAnswerEphemeral).begin());
    transcript.add(own_public);
    transcript.mix(own_public);
    const auto key = mix_answer(transcript, own.agree(ephemeral), own.agree(peer), keys.preshared);
    if (!key) return {};
    seal(*key, transcript, out.subspan(kNothing));
    return final_keys(transcript, false);
}

}  // namespace torvale::wireguard
