/*
 * Carries VMess chunks over a byte stream in two ways: as a continuous run of bytes, and as
 * datagrams with a chunk each. Both write through their own ChunkWriter and read through a shared
 * ChunkReader, whose ciphers move on with each chunk, so chunks have to pass in order and once. An
 * empty chunk ends a direction; that is why empty data is not turned into one except at shutdown.
 */
#include "proxy/vmess/body.h"

#include <algorithm>

#include "base/addr_codec.h"

namespace torvale::vmess {

Task<Result<Buffer>> ChunkStream::read() {
    while (!has_ended_) {
        auto chunk = CO_TRY(chunks_->take(reader_.buffered()));
        // Nothing is consumed until a whole chunk is there: take() remembers a length it has read
        // and expects the same bytes in front next time.
        if (chunk) {
            reader_.consume(chunk->length);
            has_ended_ = chunk->payload.empty();
            co_return std::move(chunk->payload);
        }
        // Noted before waiting, to tell a peer that stops after a whole chunk, which counts as the
        // end, from one cut off inside a chunk, which is an error.
        const bool is_between_chunks = reader_.buffered().empty();
        const auto more = co_await reader_.more();
        if (more) continue;
        // Some peers end without a word.
        if (!is_between_chunks || more.error().kind != ErrorKind::UnexpectedEof)
            co_return fail(more.error());
        has_ended_ = true;
    }
    co_return Buffer();
}

Task<Result<>> ChunkStream::write(Bytes data) {
    constexpr size_t kChunksAtOnce = 4;
    // At worst 2 + 16 bytes of sealed length, 16 of tag and 63 of padding: 97.
    constexpr size_t kMostAround = 100;  // a chunk: its length, its tag and the padding
    // With 70,000 bytes, the first round writes four chunks of 15,000 and the second one of
    // 10,000. Empty data goes round once and makes no chunk.
    do {
        std::vector<uint8_t> wire;
        wire.reserve(std::min(data.size(), kChunksAtOnce * kLongestChunk) +
                     kChunksAtOnce * kMostAround);
        for (size_t i = 0; i < kChunksAtOnce && !data.empty(); ++i) {
            const Bytes payload = data.first(std::min(data.size(), kLongestChunk));
            CO_TRY(writer_.add(payload, wire));
            data = data.subspan(payload.size());
        }
        CO_TRY(co_await below_->write(wire));
    } while (!data.empty());
    co_return Result<>{};
}

Task<Result<>> ChunkStream::shutdown() {
    std::vector<uint8_t> end;
    CO_TRY(writer_.add({}, end));
    CO_TRY(co_await below_->write(end));
    if (below_->ends_both_ways()) co_return Result<>{};  // the answer is still to come
    co_return co_await below_->shutdown();
}

Result<> ChunkFraming::add(const Datagram& datagram, std::vector<uint8_t>& frames) {
    const Bytes data = datagram.data.data();
    std::vector<uint8_t> payload;
    // The address counts towards the longest chunk, so it takes room from the data.
    if (!peer_) TRY(kIpOnlyAddrCodec.append(datagram.peer, payload));
    payload.insert(payload.end(), data.begin(), data.end());
    if (payload.size() > kLongestChunk)
        return fail(ErrorKind::InvalidInput, "datagram larger than a vmess chunk");
    if (payload.empty()) return {};  // an empty chunk would be the end
    return writer_.add(payload, frames);
}

Result<std::optional<DatagramFraming::Frame>> ChunkFraming::take(Bytes bytes) {
    if (has_ended_) return fail(ErrorKind::UnexpectedEof);
    auto chunk = TRY(chunks_->take(bytes));
    if (!chunk) return std::nullopt;
    Buffer& payload = chunk->payload;
    has_ended_ = payload.empty();
    // The end has a length but no datagram, so that the caller can still consume its bytes.
    if (has_ended_) return Frame{chunk->length, {}};
    if (peer_) return Frame{chunk->length, Datagram{std::move(payload), *peer_}};
    auto sender = TRY(kIpOnlyAddrCodec.decode(payload.data()));
    if (!sender) return fail(ErrorKind::InvalidData, "short packet-addr packet");
    payload.consume(sender->length);
    return Frame{chunk->length, Datagram{std::move(payload), std::move(sender->address)}};
}

}  // namespace torvale::vmess
