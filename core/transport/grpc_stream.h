#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "net/stream.h"
#include "net/stream_reader.h"

namespace torvale {

// Bytes as the messages of a gRPC call, each with one field that holds some of them. The stream
// below is the body of the call.
class GrpcStream final : public LayeredStream {
  public:
    explicit GrpcStream(std::unique_ptr<Stream> below)
        : LayeredStream(std::move(below)), reader_(*below_) {}

    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> write_buffer(Buffer buffer) override;
    Task<Result<>> shutdown() override { return below_->shutdown(); }

    FrameHint frame_hint() const override { return {.head_room = kLongestHeader}; }

  private:
    static constexpr size_t kLongestHeader = 11;

    Task<Result<bool>> next_message();  // false: the stream has ended

    StreamReader reader_;
    uint64_t payload_ = 0;  // of the message that is being read, what is still to come
    uint64_t skipped_ = 0;  // and what follows it there
};

}  // namespace torvale
