#include "proxy/hysteria2/realm.h"

#include <utility>

#include "tls/connector.h"

namespace torvale {

NodeTls read_realm_tls(SectionReader& reader) {
    NodeTls tls;
    tls.server_name = reader.text("sni");
    read_certificate_keys(reader, tls);
    tls.alpn = reader.texts("alpn");
    return tls;
}

Result<realm::ControlServer> build_control_server(const HysteriaRealm& options,
                                                  TlsConnectors* connectors) {
    realm::ControlServer server{.url = TRY(realm::ControlServer::parse_url(options.server_url))};
    if (!server.url.tls) return server;
    if (!connectors) return fail(ErrorKind::Unsupported, "https is not supported yet");
    std::vector<std::string> alpn = options.tls.alpn.value_or(std::vector<std::string>());
    if (alpn.empty()) alpn = {"http/1.1"};
    server.tls = TRY(connectors->get(TRY(to_client_options(options.tls, std::move(alpn), true))));
    return server;
}

}  // namespace torvale
