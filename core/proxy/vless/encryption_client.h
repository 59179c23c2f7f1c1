#pragma once

#include <array>
#include <chrono>
#include <memory>
#include <optional>

#include "base/clock.h"
#include "proxy/vless/encrypted_stream.h"
#include "proxy/vless/encryption_options.h"

namespace torvale {

// How a node's connections are encrypted, with the ticket by which the next one is spared the long
// handshake. On the main loop.
class EncryptionClient : public std::enable_shared_from_this<EncryptionClient> {
  public:
    explicit EncryptionClient(ClientEncryption options) : options_(std::move(options)) {}

    // Shakes hands, or leaves that to the first bytes that are written, if there is a ticket.
    static Task<Result<std::unique_ptr<EncryptedStream>>> encrypt(
        std::shared_ptr<EncryptionClient> self, std::unique_ptr<Stream> stream);

  private:
    struct Ticket {
        Secret<16> number;
        Secret<64> secret;
        Clock::time_point expires;
    };

    // What every hello begins with, and what it makes of the server's keys.
    struct Opening {
        MaskStart start;
        std::vector<uint8_t> hello;
        Secret<32> secret;
    };

    Result<Opening> open() const;
    EncryptionKeys resume(Opening opening, const Ticket& ticket);

    const ClientEncryption options_;
    const Aead::Kind cipher_ = Aead::fastest();
    std::optional<Ticket> ticket_;
};

}  // namespace torvale
