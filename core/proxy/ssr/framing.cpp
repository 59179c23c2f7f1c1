#include "proxy/ssr/framing.h"

#include <algorithm>
#include <utility>

#include "proxy/ssr/parts.h"

namespace torvale::ssr {
namespace {

class BareFraming final : public Framing {
  public:
    void begin(Bytes destination, std::vector<uint8_t>& out) override { add(destination, out); }
    void add(Bytes data, std::vector<uint8_t>& out) override { ssr::add(out, data); }
    Result<size_t> take(Bytes frames, std::vector<uint8_t>& out) override {
        add(frames, out);
        return frames.size();
    }
};

bool is_chain(const Account& account) {
    return account.protocol == Protocol::AuthChainA || account.protocol == Protocol::AuthChainB;
}

Hash hash_for(const Account& account) {
    return account.protocol == Protocol::AuthAesSha1 ? Hash::Sha1 : Hash::Md5;
}

// What the random bytes before the end of a datagram say about it.
struct Tail {
    Tail(const Account& account, Bytes random)
        : sum(hmac_of(Hash::Md5, account.server_key, random)),
          padding(Numbers(sum).next() % 127),
          cipher(join_keys(account.user_key, sum)) {}

    const Digest sum;
    const size_t padding;
    Rc4Cipher cipher;
};

constexpr size_t kTailRandom = 3;

}  // namespace

std::unique_ptr<Framing> make_framing(std::shared_ptr<const Account> account,
                                      Connection connection) {
    if (account->protocol == Protocol::Origin) return std::make_unique<BareFraming>();
    if (is_chain(*account)) return make_chain_framing(std::move(account), std::move(connection));
    return make_padded_framing(std::move(account), std::move(connection));
}

void add_suffix(const Account& account, std::vector<uint8_t>& packet) {
    if (account.protocol == Protocol::Origin || account.protocol == Protocol::AuthSha1) return;
    if (!is_chain(account)) {
        add(packet, account.user);
        const Digest sum = hmac_of(hash_for(account), account.user_key, packet);
        return add(packet, Bytes(sum).first(4));
    }
    std::vector<uint8_t> random;
    add_random(random, kTailRandom);
    Tail tail(account, random);
    tail.cipher.apply(packet);
    add_random(packet, tail.padding);
    add(packet, random);
    for (size_t i = 0; i < account.user.size(); ++i)
        packet.push_back(account.user[i] ^ tail.sum.bytes[i]);
    packet.push_back(hmac_of(Hash::Md5, account.user_key, packet).bytes[0]);
}

Result<> take_suffix(const Account& account, std::vector<uint8_t>& packet) {
    if (account.protocol == Protocol::Origin || account.protocol == Protocol::AuthSha1) return {};
    const Bytes all = packet;
    if (!is_chain(account)) {
        if (all.size() < 4) return fail(ErrorKind::InvalidData, "short ssr packet");
        // The server signs with its own key, not with the user's.
        const Bytes text = all.first(all.size() - 4);
        const Digest sum = hmac_of(hash_for(account), account.server_key, text);
        if (!is_equal_secret(Bytes(sum).first(4), all.last(4)))
            return fail(ErrorKind::InvalidData, "auth_aes128 decode data wrong checksum");
        packet.resize(text.size());
        return {};
    }
    constexpr size_t kLeast = 8;  // of the server's datagrams, less the padding
    const auto wrong_length = [] {
        return fail(ErrorKind::InvalidData, "auth_chain decode data wrong length");
    };
    if (all.size() <= kLeast) return wrong_length();
    const Bytes text = all.first(all.size() - 1);
    if (hmac_of(Hash::Md5, account.user_key, text).bytes[0] != all.back())
        return fail(ErrorKind::InvalidData, "auth_chain decode data wrong checksum");
    Tail tail(account, text.last(kLeast - 1));
    if (all.size() < tail.padding + kLeast) return wrong_length();
    packet.resize(all.size() - tail.padding - kLeast);
    tail.cipher.apply(packet);
    return {};
}

}  // namespace torvale::ssr
