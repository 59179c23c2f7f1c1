#pragma once

#include <memory>
#include <string>

#include "net/stream.h"
#include "options/node_transport.h"
#include "options/simple_obfs.h"

// Disguises for the beginning of a connection. They hide nothing from whoever looks closely, and
// protect nothing.
namespace torvale {

// As a request with any head; the server's head is left out, whatever it says.
std::unique_ptr<Stream> disguise_as_request(std::unique_ptr<Stream> stream,
                                            const HttpHeadSettings& settings, std::string host);

// As a harmless host's WebSocket or TLS, for both ends. A client names the port that it dials.
std::unique_ptr<Stream> disguise_client(std::unique_ptr<Stream> stream, ObfsDisguise disguise,
                                        std::string host, uint16_t port);
std::unique_ptr<Stream> disguise_server(std::unique_ptr<Stream> stream, ObfsDisguise disguise);

}  // namespace torvale
