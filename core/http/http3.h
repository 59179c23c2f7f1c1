#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "http_head/headers.h"
#include "net/stream.h"
#include "net/stream_reader.h"
#include "quic/connection.h"

namespace torvale::http {

// The fields of a message in HTTP/3's form. Names that begin with a colon, such as ":method", come
// first; all are in lower case.
std::vector<uint8_t> pack_fields(const Headers& fields);
Result<Headers> unpack_fields(Bytes packed);

// One request with its answer, for either end. Between the fields, what is written and read is the
// body. Frames of unknown types are skipped.
class Http3Stream final : public LayeredStream {
  public:
    // `early` was read from the stream already.
    explicit Http3Stream(std::unique_ptr<Stream> below, Buffer early = {})
        : LayeredStream(std::move(below)), reader_(*below_, std::move(early)) {}

    Task<Result<>> send_fields(Headers fields);
    Task<Result<Headers>> receive_fields();  // of the next message

    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> shutdown() override { return below_->shutdown(); }

  private:
    // Goes on to the next frame of this type. False: the stream ends before it.
    Task<Result<bool>> find_frame(uint64_t type);

    StreamReader reader_;
    uint64_t type_ = 0;  // of the frame that is being read
    uint64_t left_ = 0;  // of that frame
};

// What HTTP/3 says once on a connection, beside the requests. Keep it as long as the connection.
Task<Result<std::unique_ptr<quic::QuicStream>>> open_control_stream(
    std::shared_ptr<quic::Connection> connection);

// Takes what the peer says there, which changes nothing for us. To its end.
Task<> hear_control_stream(std::unique_ptr<quic::QuicStream> stream);

}  // namespace torvale::http
