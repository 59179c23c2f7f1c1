#pragma once

#include "tls/hello_profile.h"

struct ssl_ctx_st;

namespace torvale {

// What all clients with the same hello have in common; null: the library's own hello. It lives as
// long as the process, and everything that differs between nodes is set on their sessions.
ssl_ctx_st* client_context(const HelloProfile* hello);

// The peer, at either end, may sign by a key of any kind that can be checked.
void take_all_signatures(ssl_ctx_st* context);

}  // namespace torvale
