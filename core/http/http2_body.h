#pragma once

#include <cstdint>
#include <memory>

#include "net/multiplexed_stream.h"

namespace torvale::http {

class Http2Driver;

// The bytes of one request and its answer, at either end: what is written is one's own part, what
// is read the peer's. Whoever drops it before both have ended breaks them off.
class Http2Body : public MultiplexedStream {
  public:
    ~Http2Body() override;

    // Until the peer has given this up, or the connection has ended.
    Task<> broken();

  protected:
    friend class Http2Driver;

    explicit Http2Body(std::shared_ptr<Http2Driver> driver) : driver_(std::move(driver)) {}

    void wants_turn() override;
    void consumed(size_t bytes) override;

    const std::shared_ptr<Http2Driver> driver_;
    int32_t id_ = 0;
};

}  // namespace torvale::http
