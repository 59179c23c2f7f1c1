#include "proxy/hysteria2/protocol.h"

#include <algorithm>
#include <utility>

#include "base/big_endian.h"
#include "base/host_port.h"
#include "base/quic_number.h"
#include "base/quic_reader.h"
#include "base/random.h"
#include "base/utf8.h"
#include "dial/refusal.h"

namespace torvale::hysteria2 {
namespace {

constexpr size_t kLongestText = 2048;
constexpr size_t kLongestPadding = 4096;

void add_text(std::string_view text, std::vector<uint8_t>& out) {
    add_quic_number(text.size(), out);
    out.insert(out.end(), text.begin(), text.end());
}

Task<Result<std::string>> read_text(StreamReader* reader, size_t limit, const char* complaint,
                                    size_t least = 0) {
    const uint64_t size = CO_TRY(co_await read_quic_number(reader));
    if (size < least || size > limit) co_return fail(ErrorKind::InvalidData, complaint);
    std::string text(as_text(CO_TRY(co_await reader->need(size_t(size))).first(size_t(size))));
    reader->consume(size_t(size));
    co_return text;
}

Result<Address> parse_address(std::string text) {
    text = repair_utf8(std::move(text));
    const auto parts = parse_host_port(text);
    if (!parts) return fail(ErrorKind::InvalidData, "invalid address");
    return Address::from_host_port(parts->host, parts->port);
}

}  // namespace

std::string padding(size_t least, size_t limit) {
    return random_text(least + random_below(limit - least),
                       "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789");
}

Buffer connect_request(const Address& to) {
    std::vector<uint8_t> bytes;
    add_quic_number(kConnect, bytes);
    add_text(to.text(), bytes);
    add_text(padding(64, 512), bytes);
    return Buffer::copy_of(bytes);
}

Task<Result<Address>> read_connect_request(StreamReader* reader) {
    std::string address =
        CO_TRY(co_await read_text(reader, kLongestText, "invalid address length", 1));
    CO_TRY(co_await read_text(reader, kLongestPadding, "invalid padding length"));
    co_return parse_address(std::move(address));
}

Buffer connect_answer() {
    std::vector<uint8_t> bytes{0};  // it has worked
    add_text("", bytes);
    add_text(padding(128, 1024), bytes);
    return Buffer::copy_of(bytes);
}

Result<std::optional<size_t>> read_connect_answer(Bytes answer) {
    QuicReader bytes(answer);
    const bool is_refusal = bytes.byte() != 0;
    const uint64_t message_size = bytes.number();
    if (message_size > kLongestText) return fail(ErrorKind::InvalidData, "invalid message length");
    const std::string message(as_text(bytes.bytes(message_size)));
    const uint64_t padding_size = bytes.number();
    if (padding_size > kLongestPadding)
        return fail(ErrorKind::InvalidData, "invalid padding length");
    (void)bytes.bytes(padding_size);
    if (bytes.has_failed()) return std::nullopt;
    if (is_refusal)
        return fail(refuse_dial(DialRefusal::Reason::TargetRefused,
                                "remote error: " + repair_utf8(message)));
    return answer.size() - bytes.left().size();
}

std::vector<Buffer> pack(uint32_t session, uint16_t number, const Datagram& datagram,
                         size_t limit) {
    constexpr size_t kMostPieces = 255;
    const Bytes payload = datagram.data.data();
    std::vector<uint8_t> head(8);
    write_big_endian(session, std::span(head).first(4));
    write_big_endian(number, std::span(head).subspan(4, 2));
    add_text(datagram.peer.text(), head);
    if (payload.size() > kLongestPayload) return {};
    const size_t room = limit > head.size() ? limit - head.size() : 1;
    const size_t count = std::max<size_t>((payload.size() + room - 1) / room, 1);
    if (count > kMostPieces) return {};
    head[7] = uint8_t(count);
    std::vector<Buffer> messages;
    for (size_t i = 0; i < count; ++i) {
        const Bytes piece = payload.subspan(i * room, std::min(room, payload.size() - i * room));
        head[6] = uint8_t(i);
        Buffer& message = messages.emplace_back(Buffer::take(head.size() + piece.size()));
        std::ranges::copy(head, message.append(head.size()).begin());
        std::ranges::copy(piece, message.append(piece.size()).begin());
    }
    return messages;
}

Result<Fragment> read_message(Buffer message) {
    QuicReader reader(message.data());
    Fragment fragment;
    fragment.flow = reader.big(4);
    fragment.number = uint16_t(reader.big(2));
    fragment.index = reader.byte();
    fragment.count = reader.byte();
    const uint64_t size = reader.number();
    if (!reader.has_failed() && (size == 0 || size > kLongestText))
        return fail(ErrorKind::InvalidData, "invalid address length");
    const std::string text(as_text(reader.bytes(size)));
    if (reader.has_failed()) return fail(ErrorKind::InvalidData, "short udp message");
    if (auto peer = parse_address(text)) fragment.peer = std::move(*peer);
    message.consume(message.size() - reader.left().size());
    fragment.data = std::move(message);
    return fragment;
}

}  // namespace torvale::hysteria2
