#pragma once

#include "net/stream.h"
#include "net/stream_reader.h"

namespace torvale {

// Hides how long the first writes in each direction are: they travel in frames with random padding.
// The rest goes as it is.
class PaddedStream final : public LayeredStream {
  public:
    struct Sizes {
        size_t payload, padding;
    };
    struct Manner {
        unsigned frames;                  // in each direction
        size_t length_size;               // of the padding; that of the payload has two bytes
        bool is_random;                   // the padding, which is zeros else
        Sizes (*cut)(size_t data);        // the next frame, for so much that is to be sent
        size_t (*piece)(size_t payload);  // how much of it leaves at once; null: all
    };
    static const Manner kUsual;

    explicit PaddedStream(std::unique_ptr<Stream> below, const Manner& manner = kUsual)
        : LayeredStream(std::move(below)), manner_(manner), reader_(*below_) {}

    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> write_buffer(Buffer buffer) override;
    Task<Result<>> shutdown() override { return below_->shutdown(); }

  private:
    Task<Result<Buffer>> read_frame();
    Task<Result<>> write_framed(Bytes data);

    const Manner manner_;
    StreamReader reader_;
    unsigned read_ = 0;   // frames
    size_t payload_ = 0;  // of the frame that is being read, what is still to come
    size_t padding_ = 0;
    unsigned written_ = 0;
};

}  // namespace torvale
