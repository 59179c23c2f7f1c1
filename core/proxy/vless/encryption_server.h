#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "proxy/vless/encrypted_stream.h"
#include "proxy/vless/encryption_options.h"
#include "proxy/vless/tickets.h"

namespace torvale {

// How a listener's clients encrypt their connections. On the main loop.
class EncryptionServer {
  public:
    explicit EncryptionServer(ServerEncryption options);

    // Shakes hands with a client. Whoever doesn't know the server's keys gets an error here, and no
    // answer.
    static Task<Result<std::unique_ptr<EncryptedStream>>> accept(
        std::shared_ptr<EncryptionServer> self, std::unique_ptr<Stream> stream);

  private:
    // What a client's hello begins with, once it has shown that it knows all keys.
    struct Opening {
        MaskStart start;
        Secret<32> secret;
        Aead::Kind cipher;
        CountingAead seal;
        size_t length;  // of what follows
    };

    size_t chain_size() const;
    Result<Secret<32>> open_chain(const MaskStart& start, std::span<uint8_t> chain) const;
    Task<Result<Opening>> read_opening(StreamReader* reader) const;
    Task<Result<EncryptionKeys>> resume(Stream* stream, StreamReader* reader, Opening opening);
    Task<Result<EncryptionKeys>> agree(Stream* stream, StreamReader* reader, Opening opening);

    const ServerEncryption options_;
    std::vector<EncryptionPublicKey> public_keys_;  // of the options'
    Tickets tickets_;
};

}  // namespace torvale
