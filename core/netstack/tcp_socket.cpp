#include "netstack/tcp_socket.h"

#include <algorithm>

#include "netstack/tcp_connection.h"

namespace torvale::netstack {

void TcpConnection::drop_user() {
    watcher_ = nullptr;
    // A reset would take back what the peer has yet to receive.
    if (wants_end_ || undelivered() > 0) may_ignore_ = 1024 * 1024;
    user_left_ = wants_end_ = true;
    if (stack_) stack_->schedule(*this);
}

Result<bool> TcpConnection::is_connected() const {
    if (failure_) return fail(*failure_);
    if (state_ == State::Closed) return fail(ErrorKind::ConnectionRefused);
    return state_ >= State::Established;
}

Result<std::optional<Buffer>> TcpConnection::read() {
    if (!receiver_.bytes().empty()) {
        Buffer bytes = receiver_.take();
        if (stack_ && receiver_.has_news()) stack_->schedule(*this);
        return bytes;
    }
    if (failure_) return fail(*failure_);
    if (receiver_.has_ended() || state_ == State::Closed) return Buffer();
    return std::nullopt;
}

Result<size_t> TcpConnection::room_to_write(size_t wanted) {
    if (failure_) return fail(*failure_);
    if (wants_end_ || state_ == State::Closed) return fail(ErrorKind::BrokenPipe);
    const size_t room = state_ >= State::Established ? sender_.room() : 0;
    user_waits_ = room < wanted;
    if (room > 0) stack_->schedule(*this);
    return room;
}

Result<size_t> TcpConnection::write(Bytes data) {
    const size_t count = std::min(TRY(room_to_write(data.size())), data.size());
    sender_.bytes().append(data.first(count));
    return count;
}

Result<size_t> TcpConnection::write(Buffer& data) {
    const size_t size = data.size();
    if (TRY(room_to_write(size)) == 0) return 0;
    sender_.bytes().append(std::exchange(data, {}));
    return size;
}

void TcpConnection::shutdown() {
    wants_end_ = true;
    if (stack_) stack_->schedule(*this);
}

size_t TcpConnection::undelivered() const {
    return state_ == State::Closed ? 0 : sender_.next() - sender_.oldest() + sender_.unsent();
}

TcpSocket::TcpSocket(std::shared_ptr<TcpConnection> connection)
    : connection_(std::move(connection)) {}

TcpSocket::~TcpSocket() {
    if (connection_) connection_->drop_user();
}

const SocketAddress& TcpSocket::own_address() const {
    return connection_->ends().own;
}
const SocketAddress& TcpSocket::peer_address() const {
    return connection_->ends().peer;
}
uint8_t TcpSocket::dscp() const {
    return connection_->dscp();
}
void TcpSocket::watch(TcpWatcher* watcher) {
    connection_->watch(watcher);
}
void TcpSocket::shape_reads(FrameHint room) {
    connection_->shape_reads(room);
}
Result<bool> TcpSocket::is_connected() const {
    return connection_->is_connected();
}
Result<std::optional<Buffer>> TcpSocket::read() {
    return connection_->read();
}
Result<size_t> TcpSocket::write(Bytes data) {
    return connection_->write(data);
}
Result<size_t> TcpSocket::write(Buffer& data) {
    return connection_->write(data);
}
void TcpSocket::shutdown() {
    connection_->shutdown();
}
void TcpSocket::abort() {
    connection_->abort();
}
size_t TcpSocket::undelivered() const {
    return connection_->undelivered();
}

}  // namespace torvale::netstack
