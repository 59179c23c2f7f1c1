#pragma once

#include <optional>
#include <span>
#include <vector>

#include "net/stream.h"
#include "netstack/byte_queue.h"
#include "netstack/tcp_segment.h"
#include "netstack/time.h"

namespace torvale::netstack {

// The half of a connection that takes bytes in: it puts them in order, keeps
// them until they are read, and says how many more the peer may send.
class TcpReceiver {
  public:
    enum class Due : uint8_t { Nothing, Soon, Now };  // an acknowledgement

    static constexpr uint32_t kFirstWindow = 65536;
    static constexpr uint32_t kMostWindow = 4 * 1024 * 1024;
    static constexpr uint8_t kWindowShift = 7;  // makes the largest window fit in 16 bits

    void start(uint32_t next, uint8_t window_shift);

    uint32_t next() const { return next_; }
    uint8_t window_shift() const { return shift_; }
    bool accepts(uint32_t sequence, uint32_t length) const;
    bool has_gaps() const { return !islands_.empty(); }

    void note_duplicate(const TcpSegment& segment);
    Due receive(const TcpSegment& segment, uint32_t segment_size, Time round_trip, Time now);
    bool take_end();  // true once, when the peer's FIN is next

    // For the header of a segment that leaves now.
    uint16_t window() const;
    size_t sacks(std::span<SequenceRange> out) const;
    void acknowledged(uint32_t segment_size);  // it has left, with both
    uint32_t last_acknowledged() const { return last_acknowledged_; }

    void open_window(uint32_t segment_size);

    // Whether what was read since leaves room that the peer should hear of.
    bool has_news() const { return taken_ >= news_at_; }
    bool window_grew() const { return is_before(announced_, edge_); }

    bool has_ended() const { return ended_; }
    const ByteQueue& bytes() const { return bytes_; }
    Buffer take();
    void release_memory() { bytes_.release(); }
    bool has_memory() const { return bytes_.has_memory(); }
    void shape(FrameHint room) { room_ = room; }

  private:
    // Bytes that came before others that are still missing. Islands never touch
    // each other.
    struct Island {
        uint32_t begin;
        ByteQueue bytes;
        uint32_t end() const { return begin + static_cast<uint32_t>(bytes.size()); }
    };

    void append(uint32_t size, Time now);
    void join_islands(Time now);
    void keep_apart(uint32_t begin, Bytes data);
    void tune_window(Time round_trip, Time now);
    uint32_t unread() const { return static_cast<uint32_t>(total_ - taken_); }

    uint32_t next_ = 0;
    uint32_t edge_ = 0;       // of the window
    uint32_t announced_ = 0;  // the furthest edge that the peer has heard of
    uint32_t last_acknowledged_ = 0;
    uint32_t window_ = kFirstWindow;
    uint8_t shift_ = 0;
    bool ended_ = false;
    std::optional<uint32_t> end_at_;

    uint64_t total_ = 0;
    uint64_t taken_ = 0;
    uint64_t news_at_ = ~uint64_t{0};
    ByteQueue bytes_;
    FrameHint room_;

    std::vector<Island> islands_;
    uint32_t last_kept_ = 0;  // in the island that the peer hears of first
    std::optional<SequenceRange> duplicate_;

    bool measures_ = false;
    uint32_t measured_until_ = 0;
    Time measured_since_ = 0;
    Time round_trip_ = 0;
    Time tuned_ = 0;
    uint64_t taken_when_tuned_ = 0;
    uint64_t most_taken_ = 0;
};

}  // namespace torvale::netstack
