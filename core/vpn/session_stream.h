#pragma once

#include <memory>
#include <utility>

#include "net/stream.h"

namespace torvale {

// A stream inside a session that others share. It changes nothing; the session lasts as long as it
// does.
class SessionStream final : public PassingStream {
  public:
    SessionStream(std::unique_ptr<Stream> below, std::shared_ptr<const void> session)
        : PassingStream(std::move(below)), session_(std::move(session)) {}
    ~SessionStream() override { below_.reset(); }  // before the session

  private:
    const std::shared_ptr<const void> session_;
};

}  // namespace torvale
