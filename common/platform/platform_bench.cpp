/*
 * Measures how long it takes to read the system's routes and to find the process that holds a
 * socket. The second benchmark looks for a UDP socket of its own process, so the search is bound
 * to succeed and a miss is reported as an error.
 */
#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <sys/socket.h>

#include "async/runtime.h"
#include "base/sockaddr.h"
#include "platform/routes.h"
#include "platform/system_process_finder.h"

namespace torvale {
namespace {

void route_table(benchmark::State& state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(read_routes());
}
BENCHMARK(route_table);

// A program's first socket costs a look through the process table, the next ones only its own.
void owner_of_a_socket(benchmark::State& state) {
    const int fd = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_storage address{};
    // Port 0 has the system choose one; `getsockname` then fills in which.
    socklen_t size = to_sockaddr({*IpAddress::parse("127.0.0.1"), 0}, address);
    if (bind(fd, reinterpret_cast<sockaddr*>(&address), size) != 0 ||
        getsockname(fd, reinterpret_cast<sockaddr*>(&address), &size) != 0)
        return state.SkipWithError("no socket");
    Runtime().run([](benchmark::State* state, SocketAddress own) -> Task<> {
        SystemProcessFinder known;
        for (auto _ : *state) {
            SystemProcessFinder fresh;
            // With 0 each round asks a finder that knows nothing yet. With 1 the same finder
            // serves all rounds, so only the first of them meets an unknown program.
            SystemProcessFinder& finder = state->range(0) ? known : fresh;
            if (!co_await finder.find(Network::Udp, own, SocketAddress{own.ip, 9}))
                state->SkipWithError("not found");
        }
    }(&state, *from_sockaddr(address)));
    close(fd);
}
BENCHMARK(owner_of_a_socket)->ArgName("known")->Arg(0)->Arg(1);

}  // namespace
}  // namespace torvale
