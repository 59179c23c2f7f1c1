#pragma once

#include <memory>
#include <utility>

#include "net/stream.h"
#include "net/stream_reader.h"
#include "proxy/snell/framing.h"

namespace torvale::snell {

// The text inside the frames of one connection. It ends at the peer's end mark, too.
class SealedStream final : public LayeredStream {
  public:
    SealedStream(std::unique_ptr<Stream> below, std::unique_ptr<Framing> framing)
        : LayeredStream(std::move(below)), framing_(std::move(framing)), reader_(*below_) {}

    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> shutdown() override { return below_->shutdown(); }

    Task<Result<>> write_end();
    bool is_written_to() const { return is_written_to_; }  // beside the request

    // After the end mark of one request another one may follow.
    bool has_end_mark() const { return has_end_mark_; }
    void end() { has_end_mark_ = true; }  // where the peer has said it in other words
    void read_on() { has_end_mark_ = false; }
    void unread(Buffer data) { unread_ = std::move(data); }

    // For those who go on with whole frames.
    std::pair<std::unique_ptr<Stream>, std::unique_ptr<Framing>> take_apart();

  private:
    std::unique_ptr<Framing> framing_;
    StreamReader reader_;
    Buffer unread_;
    bool has_end_mark_ = false;
    bool is_written_to_ = false;
    bool has_request_ = false;
};

}  // namespace torvale::snell
