#pragma once

#include "datagram/mux_frame.h"
#include "net/stream.h"
#include "net/stream_reader.h"

namespace torvale {

// The client's end of one stream in the frames of the mux command, which has the connection for
// itself. Where it leads is up to the server.
class MuxStream final : public LayeredStream {
  public:
    explicit MuxStream(std::unique_ptr<Stream> below)
        : LayeredStream(std::move(below)), reader_(*below_) {}

    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> shutdown() override;
    bool ends_both_ways() const override { return true; }

  private:
    std::vector<uint8_t> begin();  // with the frame that opens the session, the first time

    StreamReader reader_;
    bool has_begun_ = false;
    bool has_ended_ = false;  // the server's part
};

}  // namespace torvale
