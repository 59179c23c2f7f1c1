#include "proxy/hysteria/protocol.h"

#include <algorithm>

#include "base/big_endian.h"
#include "base/byte_reader.h"
#include "base/random.h"
#include "base/utf8.h"
#include "dial/refusal.h"

namespace torvale::hysteria {
namespace {

constexpr size_t kLongestBlock = UINT16_MAX;

template <class Number>
void add(Number number, std::vector<uint8_t>& out) {
    out.resize(out.size() + sizeof number);
    write_big_endian(number, std::span(out).last(sizeof number));
}

void add_block(Bytes bytes, std::vector<uint8_t>& out) {
    add(uint16_t(bytes.size()), out);
    out.insert(out.end(), bytes.begin(), bytes.end());
}

}  // namespace

Result<Buffer> login_request(const Login& login) {
    if (login.proof.size() > kLongestBlock) return fail(ErrorKind::InvalidData, "auth too long");
    std::vector<uint8_t> request{3};
    add(login.up, request);
    add(login.down, request);
    add_block(login.proof, request);
    return Buffer::copy_of(request);
}

Task<Result<LoginAnswer>> read_login_answer(StreamReader* reader) {
    constexpr size_t kHead = 19;
    const Bytes head = CO_TRY(co_await reader->need(kHead));
    LoginAnswer answer{.is_accepted = head[0] == 1,
                       .down = big_endian<uint64_t>(head.subspan(9, 8))};
    const size_t size = kHead + big_endian<uint16_t>(head.subspan(17, 2));
    const Bytes whole = CO_TRY(co_await reader->need(size)).first(size);
    answer.message = repair_utf8(std::string(as_text(whole.subspan(kHead))));
    reader->consume(size);
    co_return answer;
}

Result<Buffer> connect_request(const Address& to) {
    const std::string host = to.host_text();
    if (host.size() > kLongestBlock) return fail(ErrorKind::InvalidData, "host too long");
    std::vector<uint8_t> request{0};
    add_block(as_bytes(host), request);
    add(to.port(), request);
    return Buffer::copy_of(request);
}

Buffer flow_request() {
    constexpr uint8_t kRequest[] = {1, 0, 0, 0, 0};
    return Buffer::copy_of(kRequest);
}

Result<std::optional<size_t>> read_answer(Bytes answer, uint32_t* flow) {
    ByteReader reader(answer);
    const bool is_accepted = reader.byte() == 1;
    const uint32_t number = reader.big(4);
    const std::string message(as_text(reader.block(2)));
    if (reader.has_failed()) return std::nullopt;
    if (!is_accepted)
        return fail(refuse_dial(DialRefusal::Reason::TargetRefused,
                                "connection rejected: " + repair_utf8(message)));
    if (flow) *flow = number;
    return answer.size() - reader.left().size();
}

std::vector<Buffer> pack(uint32_t flow, const Datagram& datagram, size_t limit) {
    constexpr size_t kMostPieces = 255;
    const Bytes payload = datagram.data.data();
    const std::string host = datagram.peer.host_text();
    std::vector<uint8_t> head;
    add(flow, head);
    add_block(as_bytes(host), head);
    add(datagram.peer.port(), head);
    const size_t head_size = head.size() + 6;
    if (head_size >= limit) return {};
    const size_t room = limit - head_size;
    const size_t count = std::max<size_t>((payload.size() + room - 1) / room, 1);
    if (count > kMostPieces) return {};
    add(uint16_t(count > 1 ? 1 + random_below(UINT16_MAX) : 0), head);
    std::vector<Buffer> messages;
    for (size_t i = 0; i < count; ++i) {
        const Bytes piece = payload.subspan(i * room, std::min(room, payload.size() - i * room));
        std::vector<uint8_t> message = head;
        message.push_back(uint8_t(i));
        message.push_back(uint8_t(count));
        add_block(piece, message);
        messages.push_back(Buffer::copy_of(message));
    }
    return messages;
}

Result<Fragment> read_message(Buffer message) {
    ByteReader reader(message.data());
    Fragment fragment;
    fragment.flow = reader.big(4);
    const std::string host(as_text(reader.block(2)));
    const auto port = uint16_t(reader.big(2));
    fragment.number = uint16_t(reader.big(2));
    fragment.index = reader.byte();
    fragment.count = reader.byte();
    const uint32_t size = reader.big(2);
    if (reader.has_failed()) return fail(ErrorKind::InvalidData, "short udp message");
    if (!is_utf8(host)) return fail(ErrorKind::InvalidData, "invalid host");
    if (size != reader.left().size()) return fail(ErrorKind::InvalidData, "invalid data length");
    fragment.peer = Address::from_host_port(host, port);
    message.consume(message.size() - size);
    fragment.data = std::move(message);
    return fragment;
}

}  // namespace torvale::hysteria
