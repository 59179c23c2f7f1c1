#pragma once

#include "mux/framed_session.h"

namespace torvale {

// The plainest framing. It has no windows: what is not read piles up, and once that is much, all
// streams wait for the slow reader.
class SmuxSession final : public FramedSession {
  public:
    explicit SmuxSession(std::unique_ptr<Stream> below, AcceptStream accept = nullptr);

  private:
    enum class Command : uint8_t { Open, End, Data, Nothing, Update };

    Task<Result<>> take_frame(StreamReader* reader) override;
    Task<Result<>> watch() override;

    static void put_head(std::span<uint8_t> head, Command command, uint32_t stream, size_t size);
    void put_data_head(std::span<uint8_t> head, uint32_t stream, size_t size) const override {
        put_head(head, Command::Data, stream, size);
    }
    void say_open(uint32_t stream) override { put_head(put_urgent(), Command::Open, stream, 0); }
    void put_end(std::span<uint8_t> head, uint32_t stream) const override {
        put_head(head, Command::End, stream, 0);
    }
    void consumed(FramedStream& stream, size_t bytes) override;
    void left(FramedStream& stream) override;

    WaitList read_some_;
};

}  // namespace torvale
