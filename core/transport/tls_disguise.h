#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "net/stream.h"
#include "net/stream_reader.h"

namespace torvale {

// Makes a connection look like TLS 1.2 without encrypting anything: the first bytes travel within
// the hello of each side, all others as its records.
class TlsDisguise final : public LayeredStream {
  public:
    static std::unique_ptr<Stream> client(std::unique_ptr<Stream> below, std::string host);
    static std::unique_ptr<Stream> server(std::unique_ptr<Stream> below);

    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> write_buffer(Buffer buffer) override;
    Task<Result<>> shutdown() override;

    bool holds_back() const override { return write_hello_ || below_->holds_back(); }
    FrameHint frame_hint() const override { return {.head_room = kRecordHeader}; }

  private:
    static constexpr size_t kRecordHeader = 5;

    // What stands around some bytes, to make them a hello.
    using WriteHello = std::function<std::vector<uint8_t>(Bytes)>;

    // What the peer sends around its bytes: so much is skipped, then two bytes tell the length.
    enum class Next : uint8_t { Hello, HelloEnd, Record };

    TlsDisguise(std::unique_ptr<Stream> below, WriteHello write_hello, size_t peers_hello,
                bool peer_is_client)
        : LayeredStream(std::move(below)),
          write_hello_(std::move(write_hello)),
          peers_hello_(peers_hello),
          peer_is_client_(peer_is_client),
          reader_(*below_) {}

    Task<Result<bool>> next_piece();  // false: the stream has ended
    Task<Result<>> write_first(Bytes data);

    WriteHello write_hello_;  // null once it has been written
    const size_t peers_hello_;
    const bool peer_is_client_;
    StreamReader reader_;
    Next next_ = Next::Hello;
    size_t left_ = 0;  // of the bytes that are being read
};

}  // namespace torvale
