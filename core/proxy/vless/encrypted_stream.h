#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "net/stream.h"
#include "net/stream_reader.h"
#include "proxy/vless/encryption_keys.h"

namespace torvale {

// What a handshake of VLESS's encryption leaves behind, at either end.
struct EncryptionKeys {
    Aead::Kind cipher;
    SecretBytes secret;  // from which keys come that are still to be made
    CountingAead sending;
    std::optional<CountingAead> receiving;  // absent: made of the peer's first 16 bytes

    std::vector<uint8_t> first;  // leaves in front of the first record
    size_t padding = 0;          // still to come from the peer

    std::optional<HeadMask> own_mask;  // both or none
    std::optional<HeadMask> peer_mask;

    // The peer knows nothing of what this connection was resumed from. May be null.
    std::move_only_function<void()> forget_ticket;
};

// The records of VLESS's encryption, which look like those of TLS. Both ends use the same ones.
class EncryptedStream final : public LayeredStream {
  public:
    EncryptedStream(EncryptionKeys keys, std::unique_ptr<Stream> stream);

    // As with TLS: each read gives one record, so that either direction can go on without them.
    void read_singly(bool singly = true) { reads_singly_ = singly; }
    void stop_opening() { is_opening_ = false; }
    void stop_sealing() { is_sealing_ = false; }

    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> shutdown() override { return below_->shutdown(); }

    Fd* tcp_socket() override {
        const bool is_bare = !is_opening_ && !is_sealing_ && reader_.buffered().empty();
        return is_bare ? below_->tcp_socket() : nullptr;
    }
    bool leave_loop() override { return !keys_.forget_ticket && below_->leave_loop(); }

  private:
    Task<Result<>> read_start();
    Result<size_t> next_record();
    Result<> open_next(size_t size, Buffer& plain);

    EncryptionKeys keys_;
    StreamReader reader_;
    std::optional<Error> fault_;  // that ended reading
    bool has_started_ = false;
    bool reads_singly_ = false;
    bool is_opening_ = true;
    bool is_sealing_ = true;
};

}  // namespace torvale
