#include "proxy/shadowquic/protocol.h"

#include "base/addr_codec.h"
#include "base/big_endian.h"

namespace torvale::shadowquic {

Result<Buffer> request(Command command, const Address& to) {
    std::vector<uint8_t> bytes{uint8_t(command)};
    TRY(kSocksAddrCodec.append(to, bytes));
    return Buffer::copy_of(bytes);
}

std::vector<uint8_t> write_rates(RateWord word) {
    std::vector<uint8_t> bytes{1, word.declines, 0, sizeof word.rate};
    bytes.resize(bytes.size() + sizeof word.rate);
    write_big_endian(word.rate, std::span(bytes).last(sizeof word.rate));
    return bytes;
}

Task<Result<RateWord>> read_rates(StreamReader* reader) {
    constexpr size_t kHead = 4, kLongest = 64;
    const Bytes head = CO_TRY(co_await reader->need(kHead)).first(kHead);
    if (head[0] != 1)
        co_return fail(ErrorKind::InvalidData, "unsupported brutal negotiation version");
    const bool declines = head[1] & 1;
    const auto size = big_endian<uint16_t>(head.subspan(2));
    if (size < sizeof(uint64_t) || size > kLongest)
        co_return fail(ErrorKind::InvalidData, "invalid brutal negotiation");
    const Bytes whole = CO_TRY(co_await reader->need(kHead + size));
    const RateWord word{big_endian<uint64_t>(whole.subspan(kHead, sizeof(uint64_t))), declines};
    reader->consume(kHead + size);
    co_return word;
}

}  // namespace torvale::shadowquic
