#include "proxy/vless/encryption_wire.h"

#include <utility>

#include "async/loop.h"

namespace torvale {

void add_sealed_length(size_t length, CountingAead& seal, std::vector<uint8_t>& message) {
    const uint8_t bytes[] = {uint8_t(length >> 8), uint8_t(length)};
    seal.add_sealed(bytes, message);
}

void add_padding(size_t size, CountingAead& seal, std::vector<uint8_t>& message) {
    const size_t rest = size - kSealedLength;
    add_sealed_length(rest, seal, message);
    seal.add_sealed(std::vector<uint8_t>(rest - Aead::kTagSize), message);
}

Task<Result<>> write_slowly(Stream* stream, std::vector<uint8_t> message, PaddingPlan plan) {
    Bytes left = message;
    size_t size = message.size() - plan.total();
    for (size_t i = 0; i < plan.pieces.size(); ++i) {
        size += plan.pieces[i];
        if (size > 0) CO_TRY(co_await stream->write(left.first(size)));
        left = left.subspan(std::exchange(size, 0));
        if (i < plan.pauses.size() && plan.pauses[i].count() > 0) co_await sleep(plan.pauses[i]);
    }
    co_return Result<>{};
}

SecretBytes joined(Bytes first, Bytes second) {
    SecretBytes both(first.begin(), first.end());
    both.insert(both.end(), second.begin(), second.end());
    return both;
}

}  // namespace torvale
