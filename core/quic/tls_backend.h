#pragma once

struct ngtcp2_conn;
struct ssl_st;

namespace torvale::quic {

// The QUIC library leaves TLS and all cryptography to others; tls_backend.cpp answers its calls
// with the TLS library of the whole core. This lets a session, which knows which end it is, carry
// the connection's handshake. The session has to live as long.
void join(ssl_st* session, ngtcp2_conn* connection);

}  // namespace torvale::quic
