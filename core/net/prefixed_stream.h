#pragma once

#include <memory>
#include <utility>

#include "net/stream.h"

namespace torvale {

// Gives back bytes that were read from a stream too early, then goes on with the stream itself.
class PrefixedStream final : public Stream {
  public:
    PrefixedStream(Buffer prefix, std::unique_ptr<Stream> stream)
        : prefix_(std::move(prefix)), stream_(std::move(stream)) {}

    Task<Result<Buffer>> read() override {
        return [this]() -> Task<Result<Buffer>> {
            if (!prefix_.empty()) return std::exchange(prefix_, {});
            return stream_->read();
        };
    }
    Task<Result<>> write(Bytes data) override { return stream_->write(data); }
    Task<Result<>> write_buffer(Buffer buffer) override {
        return stream_->write_buffer(std::move(buffer));
    }
    Task<Result<>> shutdown() override { return stream_->shutdown(); }
    Task<> break_off(Clock::duration patience) override { return stream_->break_off(patience); }

    FrameHint frame_hint() const override { return stream_->frame_hint(); }
    void shape_reads(FrameHint hint) override { stream_->shape_reads(hint); }
    Fd* tcp_socket() override { return prefix_.empty() ? stream_->tcp_socket() : nullptr; }
    std::optional<SocketAddress> peer_address() const override { return stream_->peer_address(); }
    bool is_outcome_pending() const override { return stream_->is_outcome_pending(); }
    bool leave_loop() override { return stream_->leave_loop(); }
    void join_loop() override { stream_->join_loop(); }

  private:
    Buffer prefix_;
    std::unique_ptr<Stream> stream_;
};

// The stream itself when there is nothing to give back.
inline std::unique_ptr<Stream> with_prefix(Buffer prefix, std::unique_ptr<Stream> stream) {
    if (prefix.empty()) return stream;
    return std::make_unique<PrefixedStream>(std::move(prefix), std::move(stream));
}

}  // namespace torvale
