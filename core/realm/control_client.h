#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "async/task.h"
#include "base/error.h"
#include "http/client.h"
#include "http/url.h"
#include "tls/connector.h"

namespace torvale::realm {

// The service, as clients and servers reach it.
struct ControlServer {
    http::Url url;
    std::shared_ptr<TlsConnector> tls;  // null: the URL is not https

    static Result<http::Url> parse_url(std::string_view text);
};

struct ControlRequest {
    std::string_view method;
    std::string path;          // below the server's own
    std::string bearer;        // empty: none
    std::string body;          // the same
    bool names_steps = false;  // in errors, once the service is reached
};

// The service has answered with another status than it should.
struct ControlFailure final : ErrorCause {
    ControlFailure(uint16_t status, std::string_view body);
    std::string text() const override { return message; }

    const uint16_t status;
    std::string message;
};

// Asks the service over a connection of its own. There is no time limit.
class ControlClient {
  public:
    ControlClient(ControlServer server, OpenStream open, DialContext context)
        : server_(std::move(server)), open_(std::move(open)), context_(std::move(context)) {}

    Task<Result<std::string>> ask(ControlRequest request) const;  // the answer's body

    // The head of the answer has come; its body is read from the client.
    Task<Result<std::unique_ptr<http::Client>>> begin(ControlRequest request) const;

  private:
    const ControlServer server_;
    const OpenStream open_;
    const DialContext context_;
};

}  // namespace torvale::realm
