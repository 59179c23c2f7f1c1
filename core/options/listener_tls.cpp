#include "options/listener_tls.h"

namespace torvale {
namespace {

ClientAuth parse_client_auth(std::string_view type, bool has_certificate) {
    if (type == "request") return ClientAuth::Request;
    if (type == "require-any") return ClientAuth::RequireAny;
    if (type == "verify-if-given") return ClientAuth::VerifyIfGiven;
    if (type == "require-and-verify" || has_certificate) return ClientAuth::RequireAndVerify;
    return ClientAuth::None;
}

ListenerTls read_keys(SectionReader& reader) {
    ListenerTls tls;
    tls.certificate = reader.text("certificate");
    tls.private_key = reader.text("private-key");
    const std::string type = reader.text("client-auth-type");
    tls.client_auth_certificate = reader.text("client-auth-cert");
    tls.client_auth = parse_client_auth(type, !tls.client_auth_certificate.empty());
    tls.ech_key = reader.text("ech-key");
    return tls;
}

}  // namespace

std::optional<ListenerTls> read_listener_tls(SectionReader& reader) {
    ListenerTls tls = read_keys(reader);
    const bool has_certificate = !tls.certificate.empty(), has_key = !tls.private_key.empty();
    if (has_certificate && has_key) return tls;
    if (tls.client_auth != ClientAuth::None)
        throw OptionRefusal("client-auth requires certificate");
    if (!tls.ech_key.empty()) throw OptionRefusal("ech-key requires certificate");
    if (has_certificate || has_key)
        reader.note(kListenerOption, "certificate",
                    "TLS needs both certificate and private-key; served without TLS",
                    ProfileWarning::Level::Warning);
    return {};
}

ListenerTls read_quic_listener_tls(SectionReader& reader) {
    ListenerTls tls = read_keys(reader);
    if (!tls.ech_key.empty())
        throw OptionRefusal("option 'ech-key' is not supported on QUIC listeners yet");
    return tls;
}

}  // namespace torvale
