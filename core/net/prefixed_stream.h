#pragma once

#include <memory>
#include <utility>

#include "net/stream.h"

namespace torvale {

// Gives back bytes that were read from a stream too early, then goes on with the stream itself.
class PrefixedStream final : public PassingStream {
  public:
    PrefixedStream(Buffer prefix, std::unique_ptr<Stream> stream)
        : PassingStream(std::move(stream)), prefix_(std::move(prefix)) {}

    Task<Result<Buffer>> read() override {
        return [this]() -> Task<Result<Buffer>> {
            if (!prefix_.empty()) return std::exchange(prefix_, {});
            return below_->read();
        };
    }

  private:
    bool is_done() const override { return prefix_.empty(); }

    Buffer prefix_;
};

// The stream itself when there is nothing to give back.
inline std::unique_ptr<Stream> with_prefix(Buffer prefix, std::unique_ptr<Stream> stream) {
    if (prefix.empty()) return stream;
    return std::make_unique<PrefixedStream>(std::move(prefix), std::move(stream));
}

}  // namespace torvale
