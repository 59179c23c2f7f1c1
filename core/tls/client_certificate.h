#pragma once

#include <memory>
#include <string>
#include <utility>

#include "base/error.h"
#include "tls/certified_key.h"
#include "tls/client_options.h"

namespace torvale {

class Home;

// Why a file that the options name is of no use: "private-key: not found".
struct UnreadableFile final : ErrorCause {
    explicit UnreadableFile(std::string text) : message(std::move(text)) {}
    std::string text() const override { return message; }

    const std::string message;
};

// What a client proves itself with, where a server asks for it. Null when the options hold nothing.
// Files that they name are looked for in the home.
Result<std::shared_ptr<const CertifiedKey>> load_client_certificate(const TlsClientOptions& options,
                                                                    const Home* home);

}  // namespace torvale
