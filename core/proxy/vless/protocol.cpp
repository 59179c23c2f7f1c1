#include "proxy/vless/protocol.h"

#include <algorithm>
#include <utility>

#include "base/addr_codec.h"
#include "base/big_endian.h"

namespace torvale {
namespace {

constexpr uint8_t kVersion = 0;

// The additions are a protobuf message of two byte strings.
constexpr uint8_t kFlowField = 1 << 3 | 2, kSeedField = 2 << 3 | 2;

Result<uint64_t> take_length(Bytes& bytes) {
    uint64_t length = 0;
    for (unsigned shift = 0; shift < 64 && !bytes.empty(); shift += 7) {
        const uint8_t byte = bytes[0];
        bytes = bytes.subspan(1);
        if (shift == 63 && byte > 1) break;
        length |= uint64_t{byte & 0x7fu} << shift;
        if (byte < 0x80) return length;
    }
    return fail(ErrorKind::InvalidData);
}

Result<std::string> read_flow(Bytes additions) {
    std::string flow;
    while (!additions.empty()) {
        const uint8_t field = additions[0];
        additions = additions.subspan(1);
        const uint64_t length = TRY(take_length(additions));
        if (length > additions.size()) return fail(ErrorKind::InvalidData);
        if (field == kFlowField)
            flow = as_text(additions.first(length));
        else if (field != kSeedField)
            return fail(ErrorKind::InvalidData);
        additions = additions.subspan(length);
    }
    if (!flow.empty() && flow != kVisionFlow) return fail(ErrorKind::InvalidData);
    return flow;
}

}  // namespace

Result<> VlessRequest::append_to(std::vector<uint8_t>& bytes) const {
    bytes.push_back(kVersion);
    bytes.insert(bytes.end(), user.bytes.begin(), user.bytes.end());
    if (flow.empty()) {
        bytes.push_back(0);
    } else {
        bytes.insert(bytes.end(), {uint8_t(2 + flow.size()), kFlowField, uint8_t(flow.size())});
        bytes.insert(bytes.end(), flow.begin(), flow.end());
    }
    bytes.push_back(uint8_t(command));
    if (destination) TRY(kVmessAddrCodec.append(*destination, bytes));
    return {};
}

Task<Result<VlessRequest>> VlessRequest::read(StreamReader* reader) {
    VlessRequest request;
    constexpr size_t kFixed = 1 + sizeof request.user.bytes + 1;
    const Bytes fixed = CO_TRY(co_await reader->need(kFixed));
    if (fixed[0] != kVersion) co_return fail(ErrorKind::InvalidData);
    std::ranges::copy(fixed.subspan(1, sizeof request.user.bytes), request.user.bytes.begin());
    const size_t size = fixed[kFixed - 1];
    reader->consume(kFixed);

    const Bytes rest = CO_TRY(co_await reader->need(size + 1));
    request.flow = CO_TRY(read_flow(rest.first(size)));
    request.command = VlessCommand(rest[size]);
    reader->consume(size + 1);
    if (request.command != VlessCommand::Frames)
        request.destination = CO_TRY(co_await read_address(reader, kVmessAddrCodec));
    co_return request;
}

Result<std::optional<size_t>> read_vless_answer(Bytes bytes) {
    if (!bytes.empty() && bytes[0] != kVersion)
        return fail(ErrorKind::InvalidData, "unexpected response version");
    if (bytes.size() < 2 || bytes.size() < size_t{2} + bytes[1]) return std::nullopt;
    return size_t{2} + bytes[1];
}

Result<> VlessPacketFraming::add(const Datagram& datagram, std::vector<uint8_t>& frames) {
    const Bytes payload = datagram.data.data();
    const size_t size = AddrCodec::encoded_length(datagram.peer) + payload.size();
    if (size > UINT16_MAX) return fail(ErrorKind::InvalidInput, "datagram too long");
    frames.insert(frames.end(), {uint8_t(size >> 8), uint8_t(size)});
    TRY(kIpOnlyAddrCodec.append(datagram.peer, frames));
    frames.insert(frames.end(), payload.begin(), payload.end());
    return {};
}

Result<std::optional<DatagramFraming::Frame>> VlessPacketFraming::take(Bytes bytes) {
    if (bytes.size() < 2) return std::nullopt;
    const size_t size = big_endian<uint16_t>(bytes.first(2));
    if (bytes.size() < 2 + size) return std::nullopt;
    const Bytes packet = bytes.subspan(2, size);
    auto peer = TRY(kIpOnlyAddrCodec.decode(packet));
    if (!peer) return fail(ErrorKind::InvalidData, "short packet-addr packet");
    return Frame{2 + size, make_datagram(packet.subspan(peer->length), std::move(peer->address))};
}

}  // namespace torvale
