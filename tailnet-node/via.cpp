#include "tailnet-node/via.h"

#include <array>

#include "base/host_port.h"

namespace torvale::tailnet {
namespace {

constexpr int64_t kLimit = 5000;           // milliseconds, for a dial
constexpr size_t kLongestDatagram = 4096;  // that the host carries

}  // namespace

class ViaConnection {
  public:
    ViaConnection(Via& via, uint64_t connection) : via_(via), connection_(connection) {
        via_.connections_[connection_] = this;
    }
    ~ViaConnection() {
        via_.connections_.erase(connection_);
        host().via_close(host().ctx, connection_);
    }

    Task<Result<>> opened() {
        for (;;) {
            const ptrdiff_t status = host().via_poll_ready(host().ctx, connection_);
            if (status >= 0) co_return Result<>{};
            if (status != kViaNotYet) co_return fail(error_of(status));
            co_await changed_.wait();
        }
    }

    // Writes a datagram's sender, too, and tells its length.
    Task<Result<size_t>> read(std::span<uint8_t> room, std::span<char> sender, size_t* length) {
        for (;;) {
            *length = sender.size();
            const ptrdiff_t count = host().via_read(host().ctx, connection_, room.data(),
                                                    room.size(), sender.data(), length);
            if (count >= 0) co_return size_t(count);
            if (count != kViaNotYet) co_return fail(error_of(count));
            co_await changed_.wait();
        }
    }

    Task<Result<>> write(Bytes data, std::string_view to) {
        do {
            ptrdiff_t count;
            while ((count = host().via_write(host().ctx, connection_, data.data(), data.size(),
                                             to.data(), to.size())) == kViaNotYet)
                co_await changed_.wait();
            if (count < 0) co_return fail(error_of(count));
            data = data.subspan(size_t(count));
        } while (!data.empty());
        co_return Result<>{};
    }

    void wake() { changed_.wake_all(); }

  private:
    static Error error_of(ptrdiff_t status) {
        return status == kViaClosed ? ErrorKind::NotConnected : ErrorKind::ConnectionReset;
    }
    const TsnetCallbacks& host() const { return via_.host_.callbacks(); }

    Via& via_;
    const uint64_t connection_;
    WaitList changed_;
};

namespace {

class ViaStream final : public Stream {
  public:
    explicit ViaStream(std::unique_ptr<ViaConnection> connection)
        : connection_(std::move(connection)) {}

    Task<Result<Buffer>> read() override {
        Buffer buffer = Buffer::take(Buffer::kStreamRead);
        size_t no_address = 0;
        buffer.fill(CO_TRY(co_await connection_->read(buffer.free_space(), {}, &no_address)));
        co_return buffer;
    }
    Task<Result<>> write(Bytes data) override {
        if (data.empty()) return Result<>{};
        return connection_->write(data, {});
    }
    Task<Result<>> shutdown() override { return Result<>{}; }  // only closing ends it

  private:
    const std::unique_ptr<ViaConnection> connection_;
};

class ViaSession final : public PacketSession {
  public:
    explicit ViaSession(std::unique_ptr<ViaConnection> connection)
        : connection_(std::move(connection)) {}

    Task<Result<>> send(DatagramBatch batch) override {
        for (const Datagram& datagram : batch)
            CO_TRY(co_await connection_->write(datagram.data.data(), datagram.peer.text()));
        co_return Result<>{};
    }

    Task<Result<DatagramBatch>> receive() override {
        for (;;) {
            std::array<char, 64> sender;
            size_t length = 0;
            Buffer buffer = Buffer::take(kLongestDatagram);
            buffer.fill(CO_TRY(co_await connection_->read(buffer.free_space(), sender, &length)));
            const auto from = parse_host_port({sender.data(), length});
            if (!from) continue;
            DatagramBatch batch;
            batch.push_back({std::move(buffer), Address::from_host_port(from->host, from->port)});
            co_return batch;
        }
    }

  private:
    const std::unique_ptr<ViaConnection> connection_;
};

}  // namespace

Task<Result<std::unique_ptr<ViaConnection>>> Via::dial(uint32_t flags, SocketAddress to) {
    const std::string text = to.text();
    const auto& host = host_.callbacks();
    const uint64_t handle = host.via_dial(host.ctx, flags, text.data(), text.size(), kLimit);
    if (handle == 0) co_return fail(ErrorKind::ConnectionRefused, "the host carries no " + text);
    auto connection = std::make_unique<ViaConnection>(*this, handle);
    CO_TRY(co_await connection->opened());
    co_return connection;
}

Task<Result<std::unique_ptr<Stream>>> Via::connect(Way way, SocketAddress to) {
    co_return std::make_unique<ViaStream>(CO_TRY(co_await dial(uint32_t(way), to)));
}

Task<Result<std::unique_ptr<PacketSession>>> Via::open_udp(Way way, SocketAddress toward) {
    co_return std::make_unique<ViaSession>(
        CO_TRY(co_await dial(uint32_t(way) | kViaDatagrams, toward)));
}

std::unique_ptr<Stream> Via::accept(uint64_t connection) {
    return std::make_unique<ViaStream>(std::make_unique<ViaConnection>(*this, connection));
}

void Via::is_ready(uint64_t connection) {
    const auto found = connections_.find(connection);
    if (found != connections_.end()) found->second->wake();
}

}  // namespace torvale::tailnet
