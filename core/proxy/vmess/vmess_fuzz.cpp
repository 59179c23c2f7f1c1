#include <cstdlib>

#include "proxy/vmess/chunks.h"

using namespace torvale;
using namespace torvale::vmess;

// Chunks from a peer that is free to say anything. The first two bytes choose how they are
// protected, the third how many bytes come at a time.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size < 3) return 0;
    constexpr Cipher kCiphers[] = {Cipher::AesFeedback, Cipher::AesGcm, Cipher::ChaCha20,
                                   Cipher::None};
    const Body body{.options = {data[1]}, .cipher = kCiphers[data[0] % 4]};
    ChunkReader reader(body, body.key);
    const size_t step = data[2] + 1;
    Bytes wire{data + 3, size - 3};
    for (size_t there = 0;; there = std::min(there + step, wire.size())) {
        const auto chunk = reader.take(wire.first(there));
        if (!chunk) return 0;
        if (*chunk) {
            if ((*chunk)->length > there || (*chunk)->payload.size() >= (*chunk)->length)
                std::abort();
            wire = wire.subspan((*chunk)->length);
            there -= (*chunk)->length;
        } else if (there == wire.size()) {
            return 0;
        }
    }
}
