#include "mux/requests.h"

#include <fmt/format.h>

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "base/addr_codec.h"
#include "base/big_endian.h"
#include "base/random.h"
#include "base/utf8.h"

namespace torvale {
namespace {

enum Flag : uint16_t { kDatagrams = 1, kAddressed = 2 };

constexpr size_t kLongestText = 32 * 1024;  // of a refusal; the rest says nothing new

}  // namespace

Buffer MuxSessionRequest::write() const {
    if (!padding) return Buffer::copy_of(std::vector<uint8_t>{0, uint8_t(protocol)});
    std::vector<uint8_t> bytes(5 + 256 + random_below(512));
    bytes[0] = 1;
    bytes[1] = uint8_t(protocol);
    bytes[2] = 1;
    write_big_endian(bytes.size() - 5, std::span(bytes).subspan(3, 2));
    return Buffer::copy_of(bytes);
}

Task<Result<MuxSessionRequest>> MuxSessionRequest::read(StreamReader* reader) {
    const Bytes head = CO_TRY(co_await reader->need(2));
    const uint8_t version = head[0], protocol = head[1];
    if (version > 1)
        co_return fail(ErrorKind::InvalidData, fmt::format("unsupported version: {}", version));
    reader->consume(2);
    MuxSessionRequest request{.protocol = MuxProtocol(protocol)};
    if (version == 1) {
        request.padding = CO_TRY(co_await reader->need(1))[0] != 0;
        reader->consume(1);
    }
    if (request.padding) {
        size_t length = big_endian<uint16_t>(CO_TRY(co_await reader->need(2)).first(2));
        reader->consume(2);
        while (length > 0) {
            const Buffer skipped = CO_TRY(co_await reader->read(length));
            if (skipped.empty()) co_return fail(ErrorKind::UnexpectedEof);
            length -= skipped.size();
        }
    }
    if (protocol > uint8_t(MuxProtocol::H2Mux))
        co_return fail(ErrorKind::InvalidData, fmt::format("unexpected protocol {}", protocol));
    co_return request;
}

Result<Buffer> MuxStreamRequest::write() const {
    std::vector<uint8_t> bytes{0, 0};
    if (carries != Carries::Bytes) bytes[1] |= kDatagrams;
    if (carries == Carries::AddressedDatagrams) bytes[1] |= kAddressed;
    TRY(kSocksAddrCodec.append(destination, bytes));
    return Buffer::copy_of(bytes);
}

Task<Result<MuxStreamRequest>> MuxStreamRequest::read(StreamReader* reader) {
    const auto flags = big_endian<uint16_t>(CO_TRY(co_await reader->need(2)).first(2));
    reader->consume(2);
    MuxStreamRequest request{.destination = CO_TRY(co_await read_address(reader, kSocksAddrCodec))};
    if (flags & kDatagrams)
        request.carries = flags & kAddressed ? Carries::AddressedDatagrams : Carries::Datagrams;
    co_return request;
}

Result<std::optional<SmallNumber>> SmallNumber::read(Bytes bytes) {
    SmallNumber number{};
    for (const uint8_t byte : bytes) {
        const size_t shift = 7 * number.length++;
        if (shift == 63 && byte > 1)
            return fail(ErrorKind::InvalidData, "error message length overflow");
        number.value |= uint64_t(byte & 0x7f) << shift;
        if (byte < 0x80) return number;
    }
    return std::nullopt;
}

Result<std::optional<size_t>> read_mux_answer(Bytes bytes) {
    constexpr uint8_t kRefused = 1;
    if (bytes.empty()) return std::nullopt;
    if (bytes[0] != kRefused) return 1;
    const auto length = TRY(SmallNumber::read(bytes.subspan(1)));
    if (!length) return std::nullopt;
    const Bytes text = bytes.subspan(1 + length->length);
    const size_t size = std::min<uint64_t>(length->value, kLongestText);
    if (text.size() < size) return std::nullopt;
    return fail(ErrorKind::Other,
                "remote error: " + repair_utf8(std::string(as_text(text.first(size)))));
}

}  // namespace torvale
