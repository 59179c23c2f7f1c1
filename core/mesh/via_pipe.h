#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string_view>

#include "async/event.h"
#include "async/loop.h"
#include "async/sync.h"
#include "base/address.h"
#include "base/bytes.h"
#include "mesh/node_abi.h"
#include "net/buffer.h"

namespace torvale::mesh {

// One connection of the node's own, between the library, whose calls come on any thread and never
// wait, and the task on the main loop that moves the bytes.
class ViaPipe : public std::enable_shared_from_this<ViaPipe> {
  public:
    static constexpr size_t kMostBytes = 4096;  // in one piece from the library, or one datagram

    // Of a stream the address is absent.
    struct Piece {
        Buffer data;
        std::optional<SocketAddress> address;
    };

    // `wake` tells the library what it may try again, as `kReadable` and `kWritable`. `room` is how
    // many pieces may wait in each direction.
    ViaPipe(Loop& loop, bool is_datagrams, size_t room, std::function<void(uint32_t)> wake)
        : loop_(loop), is_datagrams_(is_datagrams), room_(room), wake_(std::move(wake)) {}

    // --- For the library: a count, or what `via_read` and its kin return in place of one ---

    ptrdiff_t poll_ready();
    ptrdiff_t read(std::span<uint8_t> data, std::span<char> address, size_t& address_length);
    ptrdiff_t write(Bytes data, std::string_view address);
    void close() { end(State::Closed); }  // what was written still leaves

    // --- For the task ---

    const Token& over() const { return over_; }  // the library gets and gives nothing any more
    bool is_datagrams() const { return is_datagrams_; }

    void connected();
    void fail() { end(State::Failed); }  // what was received can still be read

    Task<bool> wait_for_room();  // to receive into; false: nobody reads any more
    void receive(Piece piece);
    void end_receiving();  // nothing follows

    Task<std::optional<Piece>> next_to_send();  // nothing: there won't be more
    void sent();                                // the last one

    // Whether datagrams from the library are lost at once. Switching that on drops those that wait.
    void swallow(bool on);

  private:
    enum class State : uint8_t { Connecting, Connected, Failed, Closed };

    void end(State state);
    void wake(uint32_t events);
    void wake_task();
    ptrdiff_t ended() const { return state_ == State::Failed ? kViaFailed : kViaClosed; }
    bool has_ended() const { return state_ == State::Failed || state_ == State::Closed; }

    Loop& loop_;
    const bool is_datagrams_;
    const size_t room_;
    const std::function<void(uint32_t)> wake_;
    const Token over_;
    WaitList changed_;  // of the main loop

    std::mutex mutex_;  // guards all that follows
    State state_ = State::Connecting;
    std::deque<Piece> received_;
    std::deque<Piece> to_send_;
    bool is_sending_ = false;
    bool has_received_all_ = false;
    bool swallows_ = false;
    uint32_t wanted_ = 0;  // by the library: the events that it waits for
};

}  // namespace torvale::mesh
