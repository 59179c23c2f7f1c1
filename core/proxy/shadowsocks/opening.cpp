#include "proxy/shadowsocks/opening.h"

#include <algorithm>

#include "base/big_endian.h"
#include "base/clock_offset.h"
#include "crypto/aes.h"

namespace torvale::shadowsocks {
namespace {

using Time = std::chrono::system_clock::time_point;

class ClientOpening final : public Opening {
  public:
    explicit ClientOpening(std::shared_ptr<const ClientKeys> keys) : keys_(std::move(keys)) {}

    Words say(Bytes salt) override {
        salt_.assign(salt.begin(), salt.end());
        Words words{.open = {}, .sealed = timed_words(Speaker::Client)};
        const auto& identities = keys_->identities;
        for (size_t i = 0; i < identities.size(); ++i) {
            const bool is_last = i + 1 == identities.size();
            KeyHash next = hash_key(is_last ? *keys_->own : *identities[i + 1]);
            Secret<32> place;
            const auto key = std::span<uint8_t>(place).first(identities[i]->bytes.size());
            derive_2022_key(kIdentityPurpose, identities[i]->bytes, salt, key);
            AesBlockCipher(key).encrypt(next);
            words.open.insert(words.open.end(), next.begin(), next.end());
        }
        return words;
    }

    size_t heard_size() const override { return kTimedSize + keys_->own->salt_size(); }

    Result<> hear(Bytes, Bytes words) override {
        TRY(check_timed_words(Speaker::Server, words));
        if (!std::ranges::equal(words.subspan(kTimedSize), salt_))
            return fail(ErrorKind::InvalidData, "the server answers somebody else");
        return {};
    }

  private:
    const std::shared_ptr<const ClientKeys> keys_;
    std::vector<uint8_t> salt_;
};

class ServerOpening final : public Opening {
  public:
    explicit ServerOpening(std::shared_ptr<UsedProofs> used) : used_(std::move(used)) {}

    Words say(Bytes) override {
        Words words{.open = {}, .sealed = timed_words(Speaker::Server)};
        words.sealed.insert(words.sealed.end(), client_salt_.begin(), client_salt_.end());
        return words;
    }

    size_t heard_size() const override { return kTimedSize; }

    Result<> hear(Bytes salt, Bytes words) override {
        const Time time = TRY(check_timed_words(Speaker::Client, words));
        UsedProofs::Proof proof;
        std::ranges::copy(salt.first(proof.size()), proof.begin());
        if (!used_->add(proof, time + kTolerance, true_time()))
            return fail(ErrorKind::PermissionDenied, "detected repeated nonce (iv/salt)");
        client_salt_.assign(salt.begin(), salt.end());
        return {};
    }

  private:
    const std::shared_ptr<UsedProofs> used_;
    std::vector<uint8_t> client_salt_;
};

}  // namespace

std::vector<uint8_t> timed_words(Speaker speaker) {
    std::vector<uint8_t> words(kTimedSize);
    words[0] = uint8_t(speaker);
    write_big_endian(std::chrono::system_clock::to_time_t(true_time()),
                     std::span(words).subspan(1));
    return words;
}

Result<Time> check_timed_words(Speaker speaker, Bytes words) {
    if (words[0] != uint8_t(speaker)) return fail(ErrorKind::InvalidData, "invalid socket type");
    const auto said = big_endian<uint64_t>(words.subspan(1, 8));
    const auto now = uint64_t(std::chrono::system_clock::to_time_t(true_time()));
    const uint64_t apart = said > now ? said - now : now - said;
    if (apart > uint64_t(kTolerance.count()))
        return fail(ErrorKind::InvalidData, "invalid timestamp");
    return std::chrono::system_clock::from_time_t(time_t(said));
}

std::unique_ptr<Opening> open_as_client(std::shared_ptr<const ClientKeys> keys) {
    return std::make_unique<ClientOpening>(std::move(keys));
}

std::unique_ptr<Opening> open_as_server(std::shared_ptr<UsedProofs> used_salts) {
    return std::make_unique<ServerOpening>(std::move(used_salts));
}

}  // namespace torvale::shadowsocks
