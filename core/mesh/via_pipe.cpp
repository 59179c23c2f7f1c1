#include "mesh/via_pipe.h"

#include <algorithm>
#include <utility>

#include "base/host_port.h"

namespace torvale::mesh {

ptrdiff_t ViaPipe::poll_ready() {
    std::lock_guard lock(mutex_);
    if (has_ended()) return ended();
    if (state_ == State::Connected) return 0;
    wanted_ |= kWritable;
    return kViaNotYet;
}

ptrdiff_t ViaPipe::read(std::span<uint8_t> data, std::span<char> address, size_t& address_length) {
    address_length = 0;
    size_t count = 0;
    {
        std::lock_guard lock(mutex_);
        if (received_.empty()) {
            if (has_received_all_) return 0;
            if (has_ended()) return ended();
            wanted_ |= kReadable;
            return kViaNotYet;
        }
        do {
            Piece& piece = received_.front();
            const size_t part = std::min(piece.data.size(), data.size() - count);
            std::ranges::copy(piece.data.data().first(part), data.data() + count);
            count += part;
            piece.data.consume(part);
            if (is_datagrams_) {
                const std::string sender = piece.address->text();
                if (sender.size() <= address.size())
                    address_length = sender.copy(address.data(), sender.size());
            } else if (!piece.data.empty()) {
                break;
            }
            received_.pop_front();
        } while (!is_datagrams_ && !received_.empty() && count < data.size());
    }
    wake_task();
    return ptrdiff_t(count);
}

ptrdiff_t ViaPipe::write(Bytes data, std::string_view address) {
    size_t taken = 0;
    {
        std::lock_guard lock(mutex_);
        if (has_ended()) return ended();
        std::optional<SocketAddress> to;
        if (is_datagrams_) {
            to = parse_socket_address(address);
            if (!to) return kViaFailed;
            if (swallows_) return ptrdiff_t(data.size());
        }
        do {
            if (state_ != State::Connected || to_send_.size() + is_sending_ >= room_) {
                if (taken) break;
                wanted_ |= kWritable;
                return kViaNotYet;
            }
            if (is_datagrams_ && data.size() > kMostBytes) return ptrdiff_t(data.size());
            const Bytes part = data.subspan(taken, std::min(kMostBytes, data.size() - taken));
            if (part.empty() && !is_datagrams_) return 0;
            to_send_.push_back({Buffer::copy_of(part, Buffer::kDatagramHeadRoom), to});
            taken += part.size();
        } while (taken < data.size());
    }
    wake_task();
    return ptrdiff_t(taken);
}

void ViaPipe::end(State state) {
    {
        std::lock_guard lock(mutex_);
        if (state_ != State::Closed) state_ = state;
    }
    wake(kReadable | kWritable);
    over_.cancel();
    wake_task();
}

void ViaPipe::connected() {
    {
        std::lock_guard lock(mutex_);
        if (state_ == State::Connecting) state_ = State::Connected;
    }
    wake(kReadable | kWritable);
}

Task<bool> ViaPipe::wait_for_room() {
    for (;;) {
        {
            std::lock_guard lock(mutex_);
            if (has_ended()) co_return false;
            if (received_.size() < room_) co_return true;
        }
        co_await changed_.wait();
    }
}

void ViaPipe::receive(Piece piece) {
    {
        std::lock_guard lock(mutex_);
        received_.push_back(std::move(piece));
    }
    wake(kReadable);
}

void ViaPipe::end_receiving() {
    {
        std::lock_guard lock(mutex_);
        has_received_all_ = true;
    }
    wake(kReadable | kWritable);
}

Task<std::optional<ViaPipe::Piece>> ViaPipe::next_to_send() {
    for (;;) {
        {
            std::lock_guard lock(mutex_);
            if (!to_send_.empty()) {
                Piece piece = std::move(to_send_.front());
                to_send_.pop_front();
                is_sending_ = true;
                co_return piece;
            }
            if (has_ended()) co_return std::nullopt;
        }
        co_await changed_.wait();
    }
}

void ViaPipe::sent() {
    {
        std::lock_guard lock(mutex_);
        is_sending_ = false;
    }
    wake(kWritable);
}

void ViaPipe::swallow(bool on) {
    {
        std::lock_guard lock(mutex_);
        swallows_ = on;
        if (on) to_send_.clear();
        is_sending_ = false;
    }
    wake(kWritable);
}

// Tells the library of the events that it waits for, once each.
void ViaPipe::wake(uint32_t events) {
    uint32_t due;
    {
        std::lock_guard lock(mutex_);
        due = wanted_ & events;
        wanted_ &= ~events;
    }
    if (due) wake_(due);
}

void ViaPipe::wake_task() {
    loop_.post([pipe = shared_from_this()] { pipe->changed_.wake_all(); });
}

}  // namespace torvale::mesh
