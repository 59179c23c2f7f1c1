#include "quic/stream_state.h"

#include <algorithm>
#include <utility>

#include "quic/connection.h"

namespace torvale::quic {
namespace {

Error reset_by_peer(uint64_t code) {
    return Error(ErrorKind::ConnectionReset, std::make_shared<StreamReset>(code));
}

}  // namespace

void StreamState::take_received(Bytes data) {
    Buffer* last = received.empty() ? nullptr : &received.back();
    if (!last || last->free_space().size() < data.size()) {
        // A long transfer fills whole buffers; a short message needs little.
        const bool is_long = last || data.size() > 1000;
        last = &received.emplace_back(Buffer::take(is_long ? Buffer::kStreamRead : data.size()));
    }
    std::ranges::copy(data, last->free_space().data());
    last->fill(data.size());
}

void StreamState::fail_reading(uint64_t code) {
    if (!read_failure) read_failure = reset_by_peer(code);
    readable.wake_all();
}

size_t StreamState::unsent(std::span<ngtcp2_vec> parts, bool* is_last) const {
    size_t count = 0;
    uint64_t total = 0;
    size_t skip = next_skip;
    for (size_t i = next; i < written.size() && count < parts.size(); ++i) {
        const Bytes part = written[i].data().subspan(std::exchange(skip, 0));
        parts[count++] = {const_cast<uint8_t*>(part.data()), part.size()};
        total += part.size();
    }
    *is_last = is_finished && sent + total == end;
    return count;
}

void StreamState::take_sent(uint64_t count) {
    sent += count;
    next_skip += count;
    while (next < written.size() && next_skip >= written[next].size())
        next_skip -= written[next++].size();
}

void StreamState::take_acked(uint64_t up_to) {
    acked = up_to;
    while (!written.empty() && front + written.front().size() <= up_to) {
        front += written.front().size();
        written.pop_front();
        --next;
    }
}

void StreamState::fail_writing(uint64_t code) {
    if (!write_failure) write_failure = reset_by_peer(code);
    writable.wake_all();
}

}  // namespace torvale::quic
