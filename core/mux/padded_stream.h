#pragma once

#include "net/stream.h"
#include "net/stream_reader.h"

namespace torvale {

// Hides how long the first writes in each direction are: they travel in frames with random padding.
// The rest goes as it is.
class PaddedStream final : public LayeredStream {
  public:
    explicit PaddedStream(std::unique_ptr<Stream> below)
        : LayeredStream(std::move(below)), reader_(*below_) {}

    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> write_buffer(Buffer buffer) override;
    Task<Result<>> shutdown() override { return below_->shutdown(); }

  private:
    static constexpr unsigned kFrames = 16;

    Task<Result<Buffer>> read_frame();
    Task<Result<>> write_framed(Bytes data);

    StreamReader reader_;
    unsigned read_ = 0;   // frames
    size_t payload_ = 0;  // of the frame that is being read, what is still to come
    size_t padding_ = 0;
    unsigned written_ = 0;
};

}  // namespace torvale
