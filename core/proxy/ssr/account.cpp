#include "proxy/ssr/account.h"

#include <algorithm>
#include <utility>

#include "base/number.h"
#include "base/random.h"
#include "base/text.h"
#include "log/log.h"

namespace torvale::ssr {
namespace {

constexpr std::pair<std::string_view, DisguiseKind> kDisguises[] = {
    {"plain", DisguiseKind::Plain},
    {"http_simple", DisguiseKind::HttpGet},
    {"http_post", DisguiseKind::HttpPost},
    {"random_head", DisguiseKind::RandomHead},
    {"tls1.2_ticket_auth", DisguiseKind::TlsTicket},
    {"tls1.2_ticket_fastauth", DisguiseKind::TlsTicket},
};

struct KnownProtocol {
    std::string_view name;
    Protocol protocol;
    size_t overhead;
};

constexpr KnownProtocol kProtocols[] = {
    {"origin", Protocol::Origin, 0},
    {"auth_sha1_v4", Protocol::AuthSha1, 7},
    {"auth_aes128_md5", Protocol::AuthAesMd5, 9},
    {"auth_aes128_sha1", Protocol::AuthAesSha1, 9},
    {"auth_chain_a", Protocol::AuthChainA, 4},
    {"auth_chain_b", Protocol::AuthChainB, 4},
};

Result<std::shared_ptr<const shadowsocks::OldKey>> read_key(const ShadowsocksROptions& options) {
    const std::string name = to_lower(options.cipher);
    if (name == "none" || name == "dummy") return shadowsocks::read_old_key("none", {});
    if (auto key = shadowsocks::read_old_key(name, options.password)) return key;
    for (const std::string_view word : {"gcm", "poly1305", "ccm"})
        if (name.contains(word) || name.starts_with("aead_"))
            return fail(ErrorKind::InvalidInput,
                        options.cipher + " is not none or a supported stream cipher in ssr");
    return fail(ErrorKind::InvalidInput,
                "ssr cipher: " + options.cipher + " initialize error: cipher not supported");
}

// "ID:KEY", where the server knows several users.
void read_user(std::string_view text, Account& account) {
    fill_random(account.user);
    account.user_key = account.server_key;
    if (account.protocol == Protocol::Origin || account.protocol == Protocol::AuthSha1) return;
    const auto parts = split_once(text, ":");
    if (!parts) return;
    const auto id = parse_written_number<uint32_t>(parts->first);
    if (!id) return log_warning("wrong ssr protocol-param, only digits are expected before ':'");
    const Bytes key = as_bytes(parts->second.substr(0, parts->second.find(':')));
    const bool is_hashed =
        account.protocol == Protocol::AuthAesMd5 || account.protocol == Protocol::AuthAesSha1;
    if (key.empty() && !is_hashed) return;
    for (size_t i = 0; i < account.user.size(); ++i)
        account.user[i] = uint8_t(*id >> 8 * i);
    if (!is_hashed) {
        account.user_key.assign(key.begin(), key.end());
        return;
    }
    const Digest hashed =
        hash_of(account.protocol == Protocol::AuthAesMd5 ? Hash::Md5 : Hash::Sha1, key);
    const Bytes bytes = hashed;
    account.user_key.assign(bytes.begin(), bytes.end());
}

}  // namespace

Result<NodeLayers> read_layers(const ShadowsocksROptions& options) {
    const auto key = TRY(read_key(options));
    const auto* kind = std::ranges::find(kDisguises, options.obfs, [](auto& a) { return a.first; });
    if (kind == std::end(kDisguises))
        return fail(ErrorKind::InvalidInput,
                    "ssr initialize obfs error: Obfs " + options.obfs + " not supported");
    const auto* protocol = std::ranges::find(kProtocols, options.protocol, &KnownProtocol::name);
    if (protocol == std::end(kProtocols))
        return fail(ErrorKind::InvalidInput, "ssr initialize protocol error: protocol " +
                                                 options.protocol + " not supported");

    Account account{.protocol = protocol->protocol, .overhead = protocol->overhead};
    if (kind->second == DisguiseKind::TlsTicket) account.overhead += 5;
    account.server_key = key->method ? key->bytes : key_of_password(options.password, 16);
    read_user(options.protocol_param, account);

    DisguiseSettings disguise{.kind = kind->second,
                              .port = options.server.port,
                              .nonce_size = key->nonce_size(),
                              .server_key = account.server_key};
    fill_random(disguise.client);
    read_disguise_text(options.obfs_param.empty() ? options.server.server : options.obfs_param,
                       disguise);
    return NodeLayers{std::make_shared<const Account>(std::move(account)), key,
                      std::make_shared<const DisguiseSettings>(std::move(disguise))};
}

}  // namespace torvale::ssr
