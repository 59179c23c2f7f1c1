#pragma once

#include <deque>
#include <unordered_set>

#include "mux/framed_session.h"

namespace torvale {

// A framing where each stream has a window of its own, so that a slow reader is in nobody's way.
// Both ends ask the other from time to time whether it is still there.
class YamuxSession final : public FramedSession {
  public:
    explicit YamuxSession(std::unique_ptr<Stream> below, AcceptStream accept = nullptr);

  private:
    enum class Type : uint8_t { Data, Window, Ping, GoAway };
    struct Head;
    struct Moment {
        uint32_t stream;
        Clock::time_point time;
    };

    Task<Result<>> take_frame(StreamReader* reader) override;
    Task<Result<>> take_stream_frame(StreamReader* reader, const Head* head);
    Task<Result<>> refuse_repeated();

    Task<Result<>> watch() override;
    Task<Result<>> ask_for_life();
    Task<Result<>> watch_openings();
    Task<Result<>> watch_farewells();

    void say(Type type, uint16_t flags, uint32_t stream, uint32_t value);
    void put_data_head(std::span<uint8_t> head, uint32_t stream, size_t size) const override;
    void say_open(uint32_t stream) override;
    void put_end(std::span<uint8_t> head, uint32_t stream) const override;
    Task<> may_open() override;
    void answered(FramedStream& stream);
    void consumed(FramedStream& stream, size_t bytes) override;
    void left(FramedStream& stream) override;
    void break_off(FramedStream& stream) override;

    uint32_t last_ping_ = 0;
    WaitList wants_ping_;

    size_t unanswered_ = 0;  // openings
    std::deque<Moment> openings_;
    WaitList opened_;

    // Streams that this end has left, and the peer not yet.
    std::unordered_set<uint32_t> lingering_;
    std::deque<Moment> farewells_;
    WaitList said_farewell_;
};

}  // namespace torvale
