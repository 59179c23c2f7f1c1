#pragma once

#include <memory>

#include "tls/connector.h"

namespace torvale {

class CertificatePolicy;
struct HelloLayout;

// Connections to a server of ShadowTLS, versions 2 and 3. They are secured against nobody: what
// goes through them must be.
std::shared_ptr<TlsConnector> make_shadow_tls_connector(const TlsClientOptions& options,
                                                        const HelloLayout& layout,
                                                        CertificatePolicy policy);

// Version 1, where the handshake is the library's.
std::shared_ptr<TlsConnector> make_shadow_tls_connector(std::shared_ptr<TlsConnector> library);

}  // namespace torvale
