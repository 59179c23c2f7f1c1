#pragma once

#include <memory>
#include <utility>

#include "net/stream.h"

namespace torvale {

// A stream inside a session that others share. It changes nothing; the session lasts as long as it
// does.
class SessionStream final : public LayeredStream {
  public:
    SessionStream(std::unique_ptr<Stream> below, std::shared_ptr<const void> session)
        : LayeredStream(std::move(below)), session_(std::move(session)) {}
    ~SessionStream() override { below_.reset(); }  // before the session

    Task<Result<Buffer>> read() override { return below_->read(); }
    Task<Result<>> write(Bytes data) override { return below_->write(data); }
    Task<Result<>> write_buffer(Buffer buffer) override {
        return below_->write_buffer(std::move(buffer));
    }
    Task<Result<>> shutdown() override { return below_->shutdown(); }
    FrameHint frame_hint() const override { return below_->frame_hint(); }
    void shape_reads(FrameHint hint) override { below_->shape_reads(hint); }

  private:
    const std::shared_ptr<const void> session_;
};

}  // namespace torvale
