#pragma once

#include <memory>
#include <optional>

#include "options/listener_security.h"
#include "options/listener_transport.h"
#include "server/client_request.h"
#include "server/supplies.h"

namespace torvale {

// The server's end of a protocol with one request for each stream. Immutable, and shared by all
// clients of a listener.
class RequestReader {
  public:
    virtual ~RequestReader() = default;

    // Reads who the client is and what it wants. Whoever can't prove himself gets an error here,
    // and no answer: his stream is dropped. `Unsupported` is for one who has, and asks for what
    // isn't served: a mistake, which someone will look for in the log.
    virtual Task<Result<ClientRequest>> read(std::unique_ptr<Stream> stream) const = 0;
};

// Puts between a listener's sockets and the protocol what its options ask for. Fails where this
// core lacks that, or can't use the certificate. `mux`: for clients that carry many streams in one.
Result<InboundServer> build_front(std::shared_ptr<const RequestReader> protocol,
                                  const ListenerSecurity& security, const ListenerPaths& paths,
                                  const ServerSupplies& supplies,
                                  std::optional<ListenerMux> mux = {});

}  // namespace torvale
