#include <benchmark/benchmark.h>

#include "async/race.h"
#include "async/runtime.h"
#include "net/pipe.h"
#include "net/testing.h"
#include "proxy/shadowsocks/aead_stream.h"

namespace torvale::shadowsocks {
namespace {

using namespace testing;

Task<Result<>> take(Stream* stream, size_t count) {
    while (count > 0)
        count -= CO_TRY(co_await stream->read()).size();
    co_return Result<>{};
}

// Both ends on one processor: every byte is sealed and opened. Beside it, see what `aead_bench`
// says of the cipher alone.
void carry(benchmark::State& state, Aead::Kind kind) {
    Runtime().run([](benchmark::State* state, Aead::Kind kind) -> Task<> {
        const auto key = std::make_shared<const AeadKey>(AeadKey::of_password(kind, "secret"));
        auto [near, far] = make_pipe();
        AeadStream client(std::move(near), key), server(std::move(far), key);
        const std::vector<uint8_t> data(size_t(state->range(0)));
        const FrameHint room = client.frame_hint();
        for (auto _ : *state)
            must(co_await try_both(
                client.write_buffer(Buffer::copy_of(data, room.head_room, room.tail_room)),
                take(&server, data.size())));
        state->SetBytesProcessed(int64_t(state->iterations() * data.size()));
    }(&state, kind));
}
BENCHMARK_CAPTURE(carry, aes_128_gcm, Aead::Kind::Aes128Gcm)->Arg(1400)->Arg(16000)->Arg(32768);
BENCHMARK_CAPTURE(carry, chacha20_poly1305, Aead::Kind::ChaCha20Poly1305)->Arg(16000);

}  // namespace
}  // namespace torvale::shadowsocks
