#pragma once

#include <memory>

#include "net/stream.h"
#include "net/stream_reader.h"

namespace torvale {

// A client's stream, whose server says two bytes or a few more before its first payload.
class VlessAnsweredStream final : public LayeredStream {
  public:
    explicit VlessAnsweredStream(std::unique_ptr<Stream> stream)
        : LayeredStream(std::move(stream)), reader_(*below_) {}

    Task<Result<Buffer>> read() override {
        return [this]() -> Task<Result<Buffer>> {
            if (is_bare()) return below_->read();
            return read_first();
        };
    }
    Task<Result<>> write(Bytes data) override { return below_->write(data); }
    Task<Result<>> write_buffer(Buffer buffer) override {
        return below_->write_buffer(std::move(buffer));
    }
    Task<Result<>> shutdown() override { return below_->shutdown(); }

    FrameHint frame_hint() const override { return below_->frame_hint(); }
    void shape_reads(FrameHint hint) override { below_->shape_reads(hint); }
    Fd* tcp_socket() override { return is_bare() ? below_->tcp_socket() : nullptr; }

  private:
    bool is_bare() const { return is_answered_ && reader_.buffered().empty(); }
    Task<Result<Buffer>> read_first();

    StreamReader reader_;
    bool is_answered_ = false;
};

}  // namespace torvale
