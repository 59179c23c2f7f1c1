#pragma once

#include <functional>
#include <memory>
#include <string>

#include "net/stream.h"
#include "net/stream_reader.h"

namespace torvale {

// Makes a connection begin like a request with a body, or like the answer: the first bytes that are
// written travel behind a head, and the peer's head is left out. Plain bytes follow.
class HttpDisguise final : public LayeredStream {
  public:
    // May take some of the first bytes into the head.
    using WriteHead = std::function<Result<std::string>(Bytes& first)>;
    using ReadHead = std::function<Task<Result<>>(StreamReader*)>;

    HttpDisguise(std::unique_ptr<Stream> below, WriteHead write_head, ReadHead read_head)
        : LayeredStream(std::move(below)),
          write_head_(std::move(write_head)),
          read_head_(std::move(read_head)),
          reader_(*below_) {}

    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> write_buffer(Buffer buffer) override;
    Task<Result<>> shutdown() override;

    bool holds_back() const override { return write_head_ || below_->holds_back(); }
    Fd* tcp_socket() override {
        return write_head_ || read_head_ || !reader_.buffered().empty() ? nullptr
                                                                        : below_->tcp_socket();
    }

  private:
    Task<Result<Buffer>> read_first();
    Task<Result<>> write_first(Bytes data);
    Task<Result<>> write_first(Buffer data) { co_return co_await write_first(data.data()); }

    WriteHead write_head_;  // null once it has been written, as the next one
    ReadHead read_head_;
    StreamReader reader_;
};

}  // namespace torvale
