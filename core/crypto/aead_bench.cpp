#include <benchmark/benchmark.h>

#include <vector>

#include "base/random.h"
#include "crypto/aead.h"

namespace torvale {
namespace {

// Sealing records of 16 KiB, the largest that TLS has.
void seal(benchmark::State& state, Aead::Kind kind) {
    std::vector<uint8_t> key(Aead::key_size(kind)), nonce(Aead::nonce_size(kind));
    fill_random(key);
    const Aead aead(kind, key);
    std::vector<uint8_t> record(16384 + Aead::kTagSize);
    for (auto _ : state)
        aead.seal(nonce, {}, record);
    state.SetBytesProcessed(state.iterations() * 16384);
}

BENCHMARK_CAPTURE(seal, aes_128_gcm, Aead::Kind::Aes128Gcm);
BENCHMARK_CAPTURE(seal, aes_192_gcm, Aead::Kind::Aes192Gcm);
BENCHMARK_CAPTURE(seal, aes_256_gcm, Aead::Kind::Aes256Gcm);
BENCHMARK_CAPTURE(seal, chacha20_poly1305, Aead::Kind::ChaCha20Poly1305);
BENCHMARK_CAPTURE(seal, xchacha20_poly1305, Aead::Kind::XChaCha20Poly1305);
BENCHMARK_CAPTURE(seal, chacha8_poly1305, Aead::Kind::ChaCha8Poly1305);
BENCHMARK_CAPTURE(seal, aes_128_ccm, Aead::Kind::Aes128Ccm);

}  // namespace
}  // namespace torvale
