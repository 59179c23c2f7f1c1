#include <benchmark/benchmark.h>
#include <malloc.h>

#include <array>
#include <chrono>
#include <vector>

#include "base/allocation_count.h"
#include "netstack/netstack.h"

namespace torvale::netstack {
namespace {

const SocketAddress kNear{{IpAddress::Family::V4, {10, 0, 0, 1}}, 1000};
const SocketAddress kFar{{IpAddress::Family::V4, {10, 0, 0, 2}}, 80};

// A stack whose packets lie in one block until the other takes them.
class End final : public Link, public Host {
  public:
    explicit End(Settings settings) : stack(settings, *this, *this, 1), bytes_(4 << 20) {}

    bool send(const OutPacket& packet) override {
        if (count_ == packets_.size() || used_ + packet.size > bytes_.size()) return false;
        packets_[count_++] = {used_, packet.size, packet.offload};
        for (const Bytes piece : packet.pieces)
            used_ = static_cast<size_t>(std::ranges::copy(piece, bytes_.begin() + used_).out -
                                        bytes_.begin());
        ++sent;
        return true;
    }
    void pass_to(End& other, Clock::time_point now) {
        for (size_t i = 0; i < count_; ++i)
            other.stack.receive(Bytes(bytes_).subspan(packets_[i].begin, packets_[i].size),
                                packets_[i].offload, now);
        count_ = used_ = 0;
    }

    Admission admit(const SocketAddress&, const SocketAddress&) override {
        return Admission::Accept;
    }
    void accepted(TcpSocket socket) override { sockets.push_back(std::move(socket)); }
    void received(const UdpPacket&) override {}
    void received_echo_request(const IpPacket&) override {}
    void has_work() override {}

    Netstack stack;
    std::vector<TcpSocket> sockets;
    size_t sent = 0;

  private:
    struct Packet {
        size_t begin;
        size_t size;
        Offload offload;
    };
    std::vector<uint8_t> bytes_;
    std::array<Packet, 512> packets_;
    size_t count_ = 0;
    size_t used_ = 0;
};

struct Pair {
    explicit Pair(bool offloads = true)
        : near({.link = {offloads, offloads, offloads}, .most_connections = 100'000}),
          far({.link = {offloads, offloads, offloads}, .most_connections = 100'000}) {}

    void turn() {
        now += std::chrono::microseconds(20);
        near.stack.serve(now);
        near.pass_to(far, now);
        far.stack.serve(now);
        far.pass_to(near, now);
    }

    Clock::time_point now{};
    End near;
    End far;
};

void BM_one_stream(benchmark::State& state) {
    Pair pair(state.range(0));
    TcpSocket socket = pair.near.stack.connect(kNear, kFar, pair.now, Congestion::Cubic).value();
    while (pair.far.sockets.empty())
        pair.turn();
    size_t bytes = 0;
    const auto go_on = [&] {
        for (;;) {
            Buffer data = Buffer::take(Buffer::kStreamRead);
            data.fill(Buffer::kStreamRead);
            if (socket.write(data).value() < Buffer::kStreamRead) break;
        }
        pair.turn();
        while (const auto data = pair.far.sockets[0].read().value())
            bytes += data->size();
    };
    for (int i = 0; i < 10'000; ++i)
        go_on();
    bytes = 0;
    const size_t packets = pair.near.sent + pair.far.sent;
    const size_t allocations = testing::allocations;
    for (auto _ : state)
        go_on();
    state.SetBytesProcessed(static_cast<int64_t>(bytes));
    state.counters["allocations/packet"] = double(testing::allocations - allocations) /
                                           double(pair.near.sent + pair.far.sent - packets);
}
BENCHMARK(BM_one_stream)->ArgName("offload")->Arg(0)->Arg(1);

// The memory of connections that were used and are idle.
void BM_idle_connections(benchmark::State& state) {
    constexpr size_t kCount = 10'000;
    for (auto _ : state) {
        Pair pair;
        std::vector<TcpSocket> sockets;
        sockets.reserve(kCount);
        pair.far.sockets.reserve(kCount);
        const size_t before = mallinfo2().uordblks;
        for (size_t i = 0; i < kCount; ++i) {
            sockets.push_back(pair.near.stack
                                  .connect({kNear.ip, static_cast<uint16_t>(1000 + i)}, kFar,
                                           pair.now, Congestion::Cubic)
                                  .value());
            while (pair.far.sockets.size() <= i)
                pair.turn();
            for (TcpSocket* from : {&sockets[i], &pair.far.sockets[i]}) {
                (void)from->write(std::vector<uint8_t>(5000));
                for (int turn = 0; turn < 3; ++turn)
                    pair.turn();
                TcpSocket& to = from == &sockets[i] ? pair.far.sockets[i] : sockets[i];
                while (to.read().value()) {
                }
            }
        }
        pair.now += std::chrono::seconds(2);
        pair.turn();
        state.counters["bytes/connection"] =
            double(mallinfo2().uordblks - before) / double(2 * kCount);
    }
}
BENCHMARK(BM_idle_connections)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace torvale::netstack
