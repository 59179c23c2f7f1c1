#include "quic/stream.h"

#include <ngtcp2/ngtcp2.h>

#include "async/race.h"
#include "quic/connection.h"
#include "quic/driver.h"

namespace torvale::quic {

QuicStream::~QuicStream() {
    if (!state_->is_left_open) connection_->driver_->streams().drop(*state_);
}

void QuicStream::leave_open() {
    state_->is_left_open = true;
}

uint64_t QuicStream::id() const {
    return uint64_t(state_->id);
}

bool QuicStream::is_one_way() const {
    return !ngtcp2_is_bidi_stream(state_->id);
}

Task<Result<Buffer>> QuicStream::read() {
    return connection_->driver_->streams().read(state_);
}

Task<Result<>> QuicStream::write(Bytes data) {
    return write_buffer(Buffer::copy_of(data));
}

Task<Result<>> QuicStream::write_buffer(Buffer buffer) {
    return connection_->driver_->streams().write(state_, std::move(buffer));
}

Task<Result<>> QuicStream::shutdown() {
    return connection_->driver_->streams().finish(*state_);
}

Task<> QuicStream::break_off(Clock::duration patience) {
    (void)co_await race(wait_until_written(), sleep(patience));  // whichever
    reset(0);
}

Task<bool> QuicStream::has_left() {
    return state_->read_failure.has_value() || !connection_->is_open();
}

std::optional<SocketAddress> QuicStream::peer_address() const {
    return connection_->peer_address();
}

void QuicStream::reset(uint64_t code) {
    connection_->driver_->streams().reset(*state_, code);
}

void QuicStream::stop_reading(uint64_t code) {
    connection_->driver_->streams().stop_reading(*state_, code);
}

Task<> QuicStream::wait_until_written() {
    return connection_->driver_->streams().wait_until_written(state_);
}

}  // namespace torvale::quic
