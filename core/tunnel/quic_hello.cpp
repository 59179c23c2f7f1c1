#include "tunnel/quic_hello.h"

#include <algorithm>

#include "base/quic_reader.h"
#include "tunnel/tls_sniff.h"

namespace torvale {
namespace {

constexpr size_t kLongestHello = 64 * 1024;

enum Frame : uint64_t {
    Padding = 0,
    Ping = 1,
    Ack = 2,
    AckWithCounts = 3,
    Crypto = 6,
    Close = 0x1c
};

void skip_ack(QuicReader& reader, bool has_counts) {
    reader.number();  // largest
    reader.number();  // delay
    const uint64_t ranges = reader.number();
    reader.number();
    for (uint64_t i = 0; i < 2 * ranges + 3 * has_counts && !reader.has_failed(); ++i)
        reader.number();
}

}  // namespace

SniffedName QuicHello::add(Bytes datagram) {
    const auto packets = packets_.open(datagram);
    if (!packets) return NoName{};
    for (const auto& frames : *packets)
        if (!read_frames(frames)) return NoName{};
    SniffedName name = server_name_of_hello(Bytes(hello_).first(complete_));
    const auto* more = std::get_if<NeedMore>(&name);
    if (more && more->bytes > kLongestHello) return NoName{};
    return name;
}

bool QuicHello::read_frames(Bytes frames) {
    QuicReader reader(frames);
    while (!reader.left().empty()) {
        switch (const uint64_t type = reader.number()) {
            case Padding:
            case Ping:
                break;
            case Ack:
            case AckWithCounts:
                skip_ack(reader, type == AckWithCounts);
                break;
            case Crypto: {
                const uint64_t offset = reader.number();
                const Bytes data = reader.bytes(reader.number());
                if (reader.has_failed() || !collect(offset, data)) return false;
                break;
            }
            case Close:
                reader.number();  // error
                reader.number();  // type of the frame
                reader.bytes(reader.number());
                break;
            default:
                return false;
        }
    }
    return !reader.has_failed();
}

bool QuicHello::collect(uint64_t offset, Bytes data) {
    if (data.empty()) return true;
    if (offset > kLongestHello || offset + data.size() > kLongestHello) return false;
    const size_t end = offset + data.size();
    if (end > hello_.size()) {
        if (!share_.grow(2 * (end - hello_.size()))) return false;
        hello_.resize(end);
        is_there_.resize(end);
    }
    std::ranges::copy(data, hello_.begin() + ptrdiff_t(offset));
    std::fill_n(is_there_.begin() + ptrdiff_t(offset), data.size(), true);
    while (complete_ < hello_.size() && is_there_[complete_])
        ++complete_;
    return true;
}

}  // namespace torvale
