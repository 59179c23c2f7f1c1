#pragma once

#include <deque>
#include <memory>

#include "quic/stream_state.h"

namespace torvale::quic {

// The streams that have something to send, each in its turn.
class SendTurns {
  public:
    void add(StreamState& stream) {
        if (stream.is_waiting || !may_send(stream)) return;
        stream.is_waiting = true;
        waiting_.push_back(stream.shared_from_this());
    }
    void remove(StreamState& stream) {
        stream.is_waiting = false;
        std::erase_if(waiting_, [&](const auto& waiting) { return waiting.get() == &stream; });
    }

    // Whose turn it is; null: nobody has anything.
    StreamState* next() {
        for (; !waiting_.empty(); waiting_.pop_front()) {
            StreamState& stream = *waiting_.front();
            if (may_send(stream)) return &stream;
            stream.is_waiting = false;
        }
        return nullptr;
    }

    // The one whose turn it was has sent something. Unless it is nearly done, the next one follows:
    // short messages keep their order.
    void pass_on() {
        constexpr uint64_t kNearlyDone = 1500;
        if (waiting_.size() < 2 || waiting_.front()->end - waiting_.front()->sent <= kNearlyDone)
            return;
        waiting_.push_back(std::move(waiting_.front()));
        waiting_.pop_front();
    }

  private:
    static bool may_send(const StreamState& stream) {
        return stream.has_work() && !stream.is_closed;
    }

    std::deque<std::shared_ptr<StreamState>> waiting_;
};

}  // namespace torvale::quic
