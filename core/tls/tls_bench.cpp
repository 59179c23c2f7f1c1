#include <benchmark/benchmark.h>
#include <openssl/ssl.h>

#include "async/race.h"
#include "async/runtime.h"
#include "net/pipe.h"
#include "net/testing.h"
#include "tls/connector.h"
#include "tls/testing.h"
#include "tls/trust_store.h"

namespace torvale {
namespace {

using namespace testing;

struct Pair {
    std::unique_ptr<Stream> client, server;
};

Task<Result<>> connect(std::shared_ptr<TlsConnector> connector, std::unique_ptr<Stream> below,
                       std::unique_ptr<Stream>* stream) {
    *stream = CO_TRY(co_await connector->connect(std::move(below), "a", {})).stream;
    co_return Result<>{};
}

Task<Pair> meet(TlsServer* server, std::shared_ptr<TlsConnector> connector) {
    auto [near, far] = make_pipe();
    auto served = server->over(std::move(far));
    Pair pair;
    must(co_await try_both(connect(std::move(connector), std::move(near), &pair.client),
                           served->shake_hands()));
    pair.server = std::move(served);
    co_return pair;
}

Task<Result<>> take(Stream* stream, size_t count) {
    while (count > 0)
        count -= CO_TRY(co_await stream->read()).size();
    co_return Result<>{};
}

// Both ends on one processor: every byte is sealed and opened.
void carry(benchmark::State& state) {
    Runtime().run([](benchmark::State* state) -> Task<> {
        const Identity own({});
        TlsServer server({&own});
        const auto connector = must(
            make_tls_connectors(TrustStore::with({}), nullptr)->get({.skip_cert_verify = true}));
        const Pair pair = co_await meet(&server, connector);
        const std::vector<uint8_t> data(size_t(state->range(0)));
        for (auto _ : *state)
            must(co_await try_both(pair.client->write(data), take(pair.server.get(), data.size())));
        state->SetBytesProcessed(int64_t(state->iterations() * data.size()));
    }(&state));
}
BENCHMARK(carry)->Arg(100)->Arg(1400)->Arg(32 * 1024)->Arg(1024 * 1024);

// Both ends' work, with a certificate to verify.
void shake_hands(benchmark::State& state) {
    Runtime().run([](benchmark::State* state) -> Task<> {
        const Identity own({.name = "a"});
        TlsServer server({&own});
        const auto connector =
            must(make_tls_connectors(TrustStore::with({own.certificate_pem()}), nullptr)->get({}));
        for (auto _ : *state)
            (void)co_await meet(&server, connector);
    }(&state));
}
BENCHMARK(shake_hands);

void build_trust(benchmark::State& state) {
    const Identity own({});
    int i = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(TrustStore::with({own.certificate_pem(), std::to_string(++i)}));
}
BENCHMARK(build_trust);

}  // namespace
}  // namespace torvale
