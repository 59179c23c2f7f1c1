#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>

#include "http_head/headers.h"
#include "net/multiplexed_stream.h"

namespace torvale::http {

class Http2Driver;

// The bytes of one request and its answer, at either end: what is written is one's own part, what
// is read the peer's. Whoever drops it before both have ended breaks them off.
class Http2Body : public MultiplexedStream {
  public:
    ~Http2Body() override;

    // Whether the peer has sent nothing that is still to be read, and won't.
    bool is_over() const { return has_ended_ && received_.empty(); }

    // The fields that came behind the peer's part, once that is over.
    const Headers& trailers() const { return trailers_; }

    // Ends one's own part, as `shutdown` does, with these fields behind it.
    Task<Result<>> finish(Headers trailers);

    // One's own part ends with the last of so many bytes.
    void ends_after(uint64_t size) { left_ = size; }

    // Nobody reads what the peer still says.
    void ignore();

    // Until the peer has given this up, or the connection has ended.
    Task<> broken();

  protected:
    friend class Http2Driver;

    explicit Http2Body(std::shared_ptr<Http2Driver> driver) : driver_(std::move(driver)) {}

    void wants_turn() override;
    void consumed(size_t bytes) override;

    const std::shared_ptr<Http2Driver> driver_;
    int32_t id_ = 0;
    size_t head_size_ = 0;  // of a client's request
    size_t head_memory_ = 0;
    bool is_ignored_ = false;
    std::optional<uint64_t> left_;  // to be sent, where that is known
    Headers trailers_;
    Headers own_trailers_;  // until they are on their way
};

}  // namespace torvale::http
