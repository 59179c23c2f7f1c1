#include "tailnet-node/sealing.h"

#include <sodium.h>

#include <algorithm>
#include <chrono>

#include "base/big_endian.h"
#include "base/hex.h"
#include "base/random.h"
#include "platform/home.h"

namespace torvale::tailnet {
namespace {

constexpr const char* kFile = "node.key";
constexpr size_t kNumberSize = sizeof(uint64_t);

}  // namespace

Identity Identity::make() {
    Identity made;
    fill_random(made.private_);
    crypto_scalarmult_base(made.public_.data(), made.private_.data());
    return made;
}

Result<Identity> Identity::load_or_make(const std::string& folder) {
    const auto home = TRY(Home::open(folder));
    if (const auto kept = home->read(kFile, 2 * sizeof(Key))) {
        Identity identity;
        if (!from_hex(*kept, identity.private_))
            return fail(ErrorKind::InvalidData, folder + "/" + kFile + " holds no key");
        crypto_scalarmult_base(identity.public_.data(), identity.private_.data());
        return identity;
    } else if (kept.error().kind != ErrorKind::NotFound) {
        return fail(kept.error());
    }
    const Identity made = make();
    TRY(home->save(kFile, as_bytes(to_hex(made.private_))));
    return made;
}

std::string Identity::secret() const {
    std::array<uint8_t, 32> hash;
    const Bytes purpose = as_bytes("coordinator");
    crypto_generichash(hash.data(), hash.size(), purpose.data(), purpose.size(), private_.data(),
                       private_.size());
    return to_hex(hash);
}

std::optional<Seal> Seal::between(const Identity& own, const Key& other) {
    Seal made;
    const auto derive =
        own.public_ < other ? crypto_kx_client_session_keys : crypto_kx_server_session_keys;
    if (derive(made.from_other_.data(), made.to_other_.data(), own.public_.data(),
               own.private_.data(), other.data()) != 0)
        return {};
    made.own_name_ = sender_name(own.public_);
    fill_random(made.nonce_);
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    write_big_endian(uint64_t(std::chrono::nanoseconds(now).count()),
                     std::span(made.nonce_).first<kNumberSize>());
    return made;
}

void Seal::close(Buffer& packet) {
    const auto number = std::span(nonce_).first<kNumberSize>();
    write_big_endian(big_endian<uint64_t>(number) + 1, number);
    const size_t size = packet.size();
    packet.append(kTagSize);
    uint8_t* data = packet.mutable_data().data();
    crypto_aead_xchacha20poly1305_ietf_encrypt(data, nullptr, data, size, nullptr, 0, nullptr,
                                               nonce_.data(), to_other_.data());
    const auto head = packet.prepend(kHeadSize);
    write_big_endian(own_name_, head.first(kSenderSize));
    std::ranges::copy(nonce_, head.begin() + kSenderSize);
}

std::optional<uint64_t> Seal::open(Buffer& packet) const {
    if (packet.size() < kHeadSize + kTagSize) return {};
    const Bytes nonce = packet.data().subspan(kSenderSize, kNonceSize);
    uint8_t* data = packet.mutable_data().data() + kHeadSize;
    if (crypto_aead_xchacha20poly1305_ietf_decrypt(data, nullptr, nullptr, data,
                                                   packet.size() - kHeadSize, nullptr, 0,
                                                   nonce.data(), from_other_.data()) != 0)
        return {};
    const auto number = big_endian<uint64_t>(nonce.first(kNumberSize));
    packet.consume(kHeadSize);
    packet.shorten(kTagSize);
    return number;
}

std::optional<uint64_t> Seal::sender_of(Bytes packet) {
    if (packet.size() < kHeadSize + kTagSize) return {};
    return big_endian<uint64_t>(packet.first(kSenderSize));
}

uint64_t Seal::sender_name(const Key& key) {
    return big_endian<uint64_t>(Bytes(key).first(kSenderSize));
}

}  // namespace torvale::tailnet
