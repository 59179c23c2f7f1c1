#include "datagram/stream_datagrams.h"

#include <utility>

#include "base/addr_codec.h"
#include "base/big_endian.h"
#include "log/log.h"

namespace torvale {
namespace {

constexpr size_t kLengthSize = 2;

Result<> add_payload(Bytes payload, std::vector<uint8_t>& frames) {
    if (payload.size() > Buffer::kMaxDatagram)
        return fail(ErrorKind::InvalidInput, "datagram too long");
    frames.push_back(uint8_t(payload.size() >> 8));
    frames.push_back(uint8_t(payload.size()));
    frames.insert(frames.end(), payload.begin(), payload.end());
    return {};
}

// Absent while the bytes end before the payload does.
std::optional<Bytes> find_payload(Bytes bytes) {
    if (bytes.size() < kLengthSize) return {};
    const size_t size = big_endian<uint16_t>(bytes.first(kLengthSize));
    if (bytes.size() - kLengthSize < size) return {};
    return bytes.subspan(kLengthSize, size);
}

}  // namespace

Result<> AddressedFraming::add(const Datagram& datagram, std::vector<uint8_t>& frames) {
    TRY(codec_.append(datagram.peer, frames));
    return add_payload(datagram.data.data(), frames);
}

Result<std::optional<DatagramFraming::Frame>> AddressedFraming::take(Bytes bytes) {
    auto peer = TRY(codec_.decode(bytes));
    if (!peer) return std::nullopt;
    const auto payload = find_payload(bytes.subspan(peer->length));
    if (!payload) return std::nullopt;
    return Frame{peer->length + kLengthSize + payload->size(),
                 make_datagram(*payload, std::move(peer->address))};
}

Result<> SinglePeerFraming::add(const Datagram& datagram, std::vector<uint8_t>& frames) {
    return add_payload(datagram.data.data(), frames);
}

Result<std::optional<DatagramFraming::Frame>> SinglePeerFraming::take(Bytes bytes) {
    const auto payload = find_payload(bytes);
    if (!payload) return std::nullopt;
    return Frame{kLengthSize + payload->size(), make_datagram(*payload, peer_)};
}

Task<Result<>> StreamDatagrams::send(DatagramBatch batch) {
    constexpr size_t kUsuallyAround = 64;  // a datagram: its address and its length
    size_t size = 0;
    for (const Datagram& datagram : batch)
        size += datagram.data.size() + kUsuallyAround;
    std::vector<uint8_t> frames;
    frames.reserve(size);
    for (const Datagram& datagram : batch) {
        const size_t before = frames.size();
        const auto added = framing_->add(datagram, frames);
        if (added) continue;
        frames.resize(before);
        log_debug("dropped a udp packet: {}", added.error().text());
    }
    if (!frames.empty()) CO_TRY(co_await stream_->write(frames));
    co_return Result<>{};
}

Result<> StreamDatagrams::take_frames(DatagramBatch& batch) {
    constexpr size_t kMostAtOnce = 64;
    while (batch.size() < kMostAtOnce) {
        auto frame = TRY(framing_->take(reader_.buffered()));
        if (!frame) break;
        reader_.consume(frame->length);
        if (frame->datagram) batch.push_back(std::move(*frame->datagram));
    }
    return {};
}

Task<Result<DatagramBatch>> StreamDatagrams::receive() {
    constexpr size_t kLongestFrame = 128 * 1024;
    for (;;) {
        DatagramBatch batch;
        const auto taken = take_frames(batch);
        if (!batch.empty()) co_return batch;  // an error comes back with the next call
        CO_TRY(taken);
        if (reader_.buffered().size() >= kLongestFrame)
            co_return fail(ErrorKind::InvalidData, "datagram larger than the read buffer");
        CO_TRY(co_await reader_.more());
    }
}

}  // namespace torvale
