#include <benchmark/benchmark.h>
#include <openssl/x509.h>

#include <future>
#include <thread>

#include "async/runtime.h"
#include "net/testing.h"
#include "quic/client.h"
#include "quic/controllers.h"
#include "quic/listener.h"
#include "tls/acceptor.h"
#include "tls/testing.h"
#include "tls/trust_store.h"

namespace torvale::quic {
namespace {

using testing::must;

constexpr size_t kSize = size_t{1} << 30;
const IpAddress kHere = *IpAddress::parse("127.0.0.1");

TaskScope scope_here() {
    return {Loop::here(), std::make_shared<TaskTracker>(), Token()};
}

// Sends one stream of data to each client, until the first has gone.
Task<> serve(const testing::Identity* identity, std::promise<SocketAddress>* address) {
    const TaskScope scope = scope_here();
    TlsAcceptors acceptors(nullptr, scope);
    ServerOptions options{
        .tls = must(acceptors.build("bench", {identity->certificate_pem(), identity->key_pem()},
                                    {.alpn = {"bench"}, .is_quic = true})),
        .transport = {.controller = make_bbr("", 0)}};
    Listener listener(must(UdpSocket::open({kHere, 0})), std::move(options), scope);
    address->set_value(listener.local_address());
    const auto connection = must(co_await listener.accept());
    const auto stream = must(co_await connection->accept());
    const std::vector<uint8_t> block(64 * 1024);
    for (size_t sent = 0; sent < kSize; sent += block.size())
        must(co_await stream->write(block));
    must(co_await stream->shutdown());
    (void)co_await connection->closed();
}

Task<> download(const testing::Identity* identity, SocketAddress server) {
    const TaskScope scope = scope_here();
    const auto connectors =
        make_tls_connectors(TrustStore::with({identity->certificate_pem()}), nullptr);
    const auto connection = must(co_await connect(
        must(UdpSocket::open({kHere, 0})), server,
        {.tls = must(connectors->get({.alpn = {"bench"}})), .host = "example.test"}, {}, scope));
    const auto stream = must(co_await connection->open());
    must(co_await stream->write(as_bytes("x")));
    for (size_t got = 0; got < kSize;)
        got += must(co_await stream->read()).size();
    connection->close(0);
    co_await sleep(std::chrono::milliseconds(10));  // for the farewell to leave
}

// One connection, with a thread for each end.
void download_one_stream(benchmark::State& state) {
    const testing::Identity identity{{}};
    for (auto _ : state) {
        std::promise<SocketAddress> address;
        std::thread server([&] { Runtime().run(serve(&identity, &address)); });
        Runtime().run(download(&identity, address.get_future().get()));
        server.join();
    }
    state.SetBytesProcessed(int64_t(state.iterations() * kSize));
}
BENCHMARK(download_one_stream)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->MeasureProcessCPUTime();

}  // namespace
}  // namespace torvale::quic
