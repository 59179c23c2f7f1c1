#include "proxy/tuic/protocol.h"

#include <algorithm>
#include <utility>

#include "base/big_endian.h"
#include "base/byte_reader.h"
#include "dial/refusal.h"

namespace torvale::tuic {
namespace {

constexpr uint8_t kNoAddress = 0xff;

struct Head {
    Fragment fragment;
    size_t size;  // of the payload
};

size_t head_size(Version version) {
    return version == Version::V5 ? 8 : 6;
}

// Behind the command, up to the address.
Head read_head(Version version, Bytes bytes) {
    ByteReader reader(bytes);
    Head head;
    head.fragment.flow = reader.big(flow_number_size(version));
    if (version == Version::V5) {
        head.fragment.number = uint16_t(reader.big(2));
        head.fragment.count = reader.byte();
        head.fragment.index = reader.byte();
    }
    head.size = reader.big(2);
    return head;
}

std::vector<uint8_t> begin(Version version, Command command) {
    return {uint8_t(version), uint8_t(command)};
}

void add(uint32_t number, size_t size, std::vector<uint8_t>& out) {
    out.resize(out.size() + size);
    write_big_endian(number, std::span(out).last(size));
}

void add(Bytes bytes, std::vector<uint8_t>& out) {
    out.insert(out.end(), bytes.begin(), bytes.end());
}

struct Piece {
    uint8_t index = 0;
    uint8_t count = 1;
    Bytes data;
};

Result<Buffer> pack_piece(Version version, uint32_t flow, uint16_t number, const Address& peer,
                          Piece piece) {
    if (piece.data.size() > Buffer::kMaxDatagram)
        return fail(ErrorKind::InvalidData, "datagram too large");
    std::vector<uint8_t> head = begin(version, Command::Packet);
    add(flow, flow_number_size(version), head);
    if (version == Version::V5) {
        add(number, 2, head);
        head.push_back(piece.count);
        head.push_back(piece.index);
    }
    add(uint32_t(piece.data.size()), 2, head);
    if (piece.index == 0)
        TRY(kTuicAddrCodec.append(peer, head));
    else
        head.push_back(kNoAddress);
    Buffer message = Buffer::take(head.size() + piece.data.size());
    std::ranges::copy(head, message.append(head.size()).begin());
    std::ranges::copy(piece.data, message.append(piece.data.size()).begin());
    return message;
}

}  // namespace

Result<std::vector<uint8_t>> proof_of(const quic::Connection& connection, const Uuid& user,
                                      std::string_view password) {
    auto proof = connection.export_key(as_text(Bytes(user.bytes)), as_bytes(password), kProofSize);
    if (!proof) return fail(ErrorKind::Other, "tuic: exporting the keying material failed");
    return proof;
}

std::vector<uint8_t> login_by_token(Bytes proof) {
    std::vector<uint8_t> command = begin(Version::V4, Command::LogIn);
    add(proof, command);
    return command;
}

std::vector<uint8_t> login_of(const Uuid& user, Bytes proof) {
    std::vector<uint8_t> command = begin(Version::V5, Command::LogIn);
    add(user.bytes, command);
    add(proof, command);
    return command;
}

Task<Result<>> send_command(std::shared_ptr<quic::Connection> connection, Buffer command) {
    const auto stream = CO_TRY(co_await connection->open_one_way());
    CO_TRY(co_await stream->write_buffer(std::move(command)));
    co_return co_await stream->shutdown();
}

Result<Buffer> connect_request(Version version, const Address& to) {
    std::vector<uint8_t> command = begin(version, Command::Connect);
    TRY(kTuicAddrCodec.append(to, command));
    return Buffer::copy_of(command);
}

Result<std::optional<size_t>> read_connect_answer(Bytes answer) {
    constexpr uint8_t kRefused = 0xff;
    constexpr size_t kSize = sizeof kConnectAnswer;
    if (answer.size() < kSize) return std::nullopt;
    if (!std::ranges::equal(answer.first(2), Bytes(kConnectAnswer).first(2)))
        return fail(ErrorKind::InvalidData, "malformed tuic response");
    if (answer[2] == kRefused)
        return fail(refuse_dial(DialRefusal::Reason::TargetRefused, "connect failed"));
    return kSize;
}

size_t flow_number_size(Version version) {
    return version == Version::V5 ? 2 : 4;
}

std::vector<uint8_t> end_flow(Version version, uint32_t flow) {
    std::vector<uint8_t> command = begin(version, Command::EndFlow);
    add(flow, flow_number_size(version), command);
    return command;
}

std::vector<Buffer> pack(Version version, uint32_t flow, uint16_t number, const Datagram& datagram,
                         size_t piece, size_t largest) {
    constexpr size_t kMostPieces = 255;
    const size_t overhead = 2 + head_size(version) + AddrCodec::encoded_length(datagram.peer);
    const Bytes payload = datagram.data.data();
    if (version == Version::V4) {
        if (payload.size() > piece) return {};
        auto whole = pack_whole(version, flow, number, datagram);
        std::vector<Buffer> messages;
        if (whole) messages.push_back(std::move(*whole));
        return messages;
    }
    if (overhead >= largest) return {};
    const size_t room = std::min(piece, largest - overhead);
    const size_t count = std::max<size_t>(room ? (payload.size() + room - 1) / room : 1, 1);
    if (count > kMostPieces) return {};
    std::vector<Buffer> messages;
    for (size_t i = 0; i < count; ++i) {
        const size_t at = i * room;
        const Bytes part = payload.subspan(at, std::min(room, payload.size() - at));
        auto message =
            pack_piece(version, flow, number, datagram.peer, {uint8_t(i), uint8_t(count), part});
        if (!message) return {};
        messages.push_back(std::move(*message));
    }
    return messages;
}

Result<Buffer> pack_whole(Version version, uint32_t flow, uint16_t number,
                          const Datagram& datagram) {
    return pack_piece(version, flow, number, datagram.peer, {.data = datagram.data.data()});
}

Result<std::optional<Fragment>> read_datagram(Version version, Buffer datagram) {
    const auto too_short = [] { return fail(ErrorKind::InvalidData, "short tuic packet"); };
    const Bytes bytes = datagram.data();
    if (bytes.size() < 2) return fail(ErrorKind::InvalidData, "short tuic command");
    if (bytes[0] != uint8_t(version))
        return fail(ErrorKind::InvalidData, "unexpected tuic version");
    if (bytes[1] != uint8_t(Command::Packet)) return std::nullopt;
    const size_t address_at = 2 + head_size(version);
    if (bytes.size() <= address_at) return too_short();
    Head head = read_head(version, bytes.subspan(2));
    size_t length = 1;
    if (bytes[address_at] != kNoAddress) {
        auto peer = TRY(kTuicAddrCodec.decode(bytes.subspan(address_at)));
        if (!peer) return too_short();
        head.fragment.peer = std::move(peer->address);
        length = peer->length;
    }
    datagram.consume(address_at + length);
    if (datagram.size() < head.size) return too_short();
    datagram.shorten(datagram.size() - head.size);
    head.fragment.data = std::move(datagram);
    return std::move(head.fragment);
}

Task<Result<Fragment>> read_packet(StreamReader* reader, Version version) {
    const size_t size = head_size(version);
    const Bytes fixed = CO_TRY(co_await reader->need(size + 1));
    Head head = read_head(version, fixed);
    const bool has_address = fixed[size] != kNoAddress;
    reader->consume(has_address ? size : size + 1);
    if (has_address) head.fragment.peer = CO_TRY(co_await read_address(reader, kTuicAddrCodec));
    const Bytes payload = CO_TRY(co_await reader->need(head.size)).first(head.size);
    head.fragment.data = Buffer::copy_of(payload, Buffer::kDatagramHeadRoom);
    reader->consume(head.size);
    co_return std::move(head.fragment);
}

}  // namespace torvale::tuic
