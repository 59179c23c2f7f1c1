#include "proxy/hysteria2/realm.h"

namespace torvale {

NodeTls read_realm_tls(SectionReader& reader) {
    NodeTls tls;
    tls.server_name = reader.text("sni");
    read_certificate_keys(reader, tls);
    tls.alpn = reader.texts("alpn");
    return tls;
}

}  // namespace torvale
