#include "options/node_tls.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/base64.h"
#include "base/hex.h"
#include "base/text.h"
#include "tls/hello_profile.h"

namespace torvale {
namespace {

std::array<uint8_t, 32> parse_reality_key(std::string_view text) {
    auto key = from_base64(text, Base64::UrlSafe, Base64Form::Unpadded);
    if (!key || key->size() != 32) throw OptionError("invalid REALITY public key");
    std::array<uint8_t, 32> bytes;
    std::ranges::copy(*key, bytes.begin());
    return bytes;
}

std::array<uint8_t, 8> parse_short_id(std::string_view text) {
    std::array<uint8_t, 8> id{};
    if (text.size() > 16 || !from_hex(text, std::span(id).first(text.size() / 2)))
        throw OptionError("invalid REALITY short ID");
    return id;
}

}  // namespace

std::string_view current_hello(std::string_view name) {
    if (is_one_of(name, {"chrome_pq", "chrome_psk", "chrome_pq_psk", "chrome_psk_shuffle",
                         "chrome_padding_psk_shuffle"}))
        return "chrome";
    return name == "randomized" ? "random" : name;
}

std::string read_hello(SectionReader& reader, std::string_view path) {
    const std::string written = reader.text("client-fingerprint");
    const std::string_view hello = current_hello(written);
    if (hello != written)
        reader.remark(
            fmt::format("{} `{}` is deprecated and is treated as `{}`", path, written, hello));
    return std::string(hello);
}

std::optional<EchSettings> read_ech(SectionReader& reader) {
    auto block = reader.section("ech-opts");
    if (!block) return {};
    const bool enabled = block->flag("enable");
    const std::string config = block->text("config");
    std::string query_name = block->text("query-server-name");
    if (!enabled) return {};
    auto config_list = from_base64(config);
    if (!config_list) throw OptionError("base64 decode ech config string failed");
    return EchSettings{std::move(*config_list), std::move(query_name)};
}

std::optional<RealityOptions> read_reality(SectionReader& reader) {
    auto block = reader.section("reality-opts");
    if (!block) return {};
    const std::string public_key = block->required_text("public-key");
    const std::string short_id = block->text("short-id");
    const bool post_quantum = block->flag("support-x25519mlkem768");
    block->finish();
    if (public_key.empty()) return {};
    return RealityOptions{.public_key = parse_reality_key(public_key),
                          .short_id = parse_short_id(short_id),
                          .post_quantum = post_quantum};
}

std::optional<ShadowTlsSettings> read_shadow_tls(SectionReader& reader) {
    auto block = reader.section("shadow-tls-opts");
    if (!block) return {};
    std::string password = block->text("password");
    const auto version = block->number<int64_t>("version");
    if (password.empty() && version == 0) return {};
    if (version < 0 || version > 3)
        throw OptionRefusal("'shadow-tls-opts.version': unknown protocol version");
    return ShadowTlsSettings{std::move(password),
                             version == 0 ? uint8_t{2} : static_cast<uint8_t>(version)};
}

std::optional<JlsOptions> read_jls(SectionReader& reader) {
    auto block = reader.section("jls-opts");
    if (!block) return {};
    JlsOptions jls{block->text("username"), block->text("password")};
    if (jls.user.empty() != jls.password.empty())
        throw OptionError("jls: username and password are required");
    if (jls.user.empty()) return {};
    return jls;
}

Result<> check_security(const NodeTls& tls) {
    std::vector<std::string> used;
    if (tls.shadow_tls) used.push_back("ShadowTLS");
    if (tls.jls) used.push_back("JLS");
    if (tls.reality) used.push_back("REALITY");
    if (used.size() > 1)
        return fail(
            ErrorKind::InvalidInput,
            fmt::format("security modes are mutually exclusive: {}", fmt::join(used, ", ")));
    if (!used.empty() && !tls.enabled)
        return fail(ErrorKind::InvalidInput, used[0] + " requires TLS");
    return {};
}

Result<TlsClientOptions> to_client_options(const NodeTls& tls, std::vector<std::string> alpn,
                                           bool finds_ech_keys) {
    TlsClientOptions options{.server_name = tls.server_name,
                             .hides_server_name = tls.hides_server_name,
                             .alpn = std::move(alpn),
                             .hello = find_hello(tls.hello),
                             .jls = tls.jls,
                             .shadow_tls = tls.shadow_tls};
    TRY(check_security(tls));
    if (tls.jls) return options;
    options.name_cert_verify = tls.name_cert_verify;
    options.certificate_pin = tls.certificate_pin;
    options.skip_cert_verify = tls.skip_cert_verify;
    options.client_certificate = tls.client_certificate;
    options.client_key = tls.client_key;
    if (tls.ech) {
        options.ech_config_list = tls.ech->config_list;
        if (options.ech_config_list.empty()) {
            if (!finds_ech_keys)
                return fail(ErrorKind::Unsupported,
                            "ech-opts without a config is not implemented for this connection");
            options.ech_query_name = tls.ech->query_name;
        }
    }
    if (tls.reality) {
        if (!options.hello)
            return fail(ErrorKind::InvalidInput,
                        "REALITY is based on uTLS, please set a client-fingerprint");
        options.reality = tls.reality;
    }
    return options;
}

void read_certificate_keys(SectionReader& reader, NodeTls& tls) {
    tls.skip_cert_verify = reader.flag("skip-cert-verify");
    tls.certificate_pin = reader.text("fingerprint");
    tls.client_certificate = reader.text("certificate");
    tls.client_key = reader.text("private-key");
    tls.name_cert_verify = reader.text("name-cert-verify");
}

NodeTls read_tls_keys(SectionReader& reader, std::string_view name_key) {
    NodeTls tls;
    tls.server_name = reader.text(name_key);
    auto alpn = reader.texts("alpn");
    if (reader.has("alpn")) tls.alpn = std::move(alpn);
    read_certificate_keys(reader, tls);
    tls.hello = reader.text("client-fingerprint");
    tls.ech = read_ech(reader);
    return tls;
}

NodeTls read_node_tls(SectionReader& reader, std::string_view name_key) {
    NodeTls tls = read_tls_keys(reader, name_key);
    tls.hello = read_hello(reader);
    return tls;
}

NodeTls read_camouflaged_tls(SectionReader& reader, std::string_view name_key) {
    NodeTls tls = read_node_tls(reader, name_key);
    tls.reality = read_reality(reader);
    tls.shadow_tls = read_shadow_tls(reader);
    tls.jls = read_jls(reader);
    return tls;
}

NodeTls read_plain_tls(SectionReader& reader) {
    for (auto key : {"alpn", "client-fingerprint", "reality-opts", "ech-opts"})
        reader.not_applied(key, "socks5 and http nodes dial plain TLS");
    NodeTls tls;
    tls.enabled = reader.flag("tls");
    tls.server_name = reader.text("sni");
    read_certificate_keys(reader, tls);
    return tls;
}

}  // namespace torvale
