#include <benchmark/benchmark.h>
#include <sys/socket.h>

#include "base/sockaddr.h"
#include "net/testing.h"
#include "net/udp_socket.h"

// One thread sends and receives over loopback, so the figures are the cost of both ends together.
namespace torvale {
namespace {

using testing::must;

constexpr size_t kSize = 1400;
const SocketAddress kAnyPort{*IpAddress::parse("127.0.0.1"), 0};

void batches(benchmark::State& state) {
    const auto count = size_t(state.range(0));
    Runtime().run([](benchmark::State* state, size_t count) -> Task<> {
        const auto from = must(UdpSocket::open(kAnyPort)), to = must(UdpSocket::open(kAnyPort));
        const Address peer = to->local_address();
        for (auto _ : *state) {
            DatagramBatch batch;
            batch.reserve(count);
            for (size_t i = 0; i < count; ++i) {
                Buffer data = Buffer::take(kSize);
                data.fill(kSize);
                batch.push_back({std::move(data), peer});
            }
            must(co_await from->send(std::move(batch)));
            for (size_t got = 0; got < count;)
                got += must(co_await to->receive()).size();
        }
    }(&state, count));
    state.SetItemsProcessed(state.iterations() * int64_t(count));
    state.SetBytesProcessed(state.iterations() * int64_t(count * kSize));
}
BENCHMARK(batches)->Arg(1)->Arg(8)->Arg(40);

void single_calls(benchmark::State& state) {
    const int from = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const int to = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_storage address{};
    socklen_t size = to_sockaddr(kAnyPort, address);
    auto* peer = reinterpret_cast<sockaddr*>(&address);
    if (bind(to, peer, size) != 0 || getsockname(to, peer, &size) != 0)
        return state.SkipWithError("no socket");
    uint8_t data[kSize]{};
    for (auto _ : state) {
        for (int i = 0; i < 40; ++i)
            sendto(from, data, sizeof data, 0, peer, size);
        for (int i = 0; i < 40; ++i)
            recvfrom(to, data, sizeof data, 0, nullptr, nullptr);
    }
    close(from);
    close(to);
    state.SetItemsProcessed(state.iterations() * 40);
    state.SetBytesProcessed(state.iterations() * int64_t(40 * kSize));
}
BENCHMARK(single_calls);

}  // namespace
}  // namespace torvale
