#pragma once

#include "tls/certificate_policy.h"
#include "tls13/client_handshake.h"

// What all clients with a hello of our own do alike.
namespace torvale {

// Its session id is still to be written.
Result<OwnHello> write_hello(const TlsClientOptions& options, const HelloLayout& layout,
                             const ServerName& name, bool post_quantum = true);
void set_session_id(OwnHello* hello, std::span<const uint8_t, 32> id);

// Whether the server is the site of that name.
Result<> judge_site(const CertificatePolicy& policy, const ServerFlight& flight,
                    const ServerName& name);

}  // namespace torvale
