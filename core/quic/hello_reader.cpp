#include "quic/hello_reader.h"

#include <algorithm>

#include "base/quic_reader.h"

namespace torvale::quic {
namespace {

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

std::optional<Bytes> HelloReader::add(Bytes datagram) {
    const auto packets = packets_.open(datagram);
    if (!packets) return {};
    for (const auto& frames : *packets)
        if (!read_frames(frames)) return {};
    return Bytes(hello_).first(complete_);
}

bool HelloReader::read_frames(Bytes frames) {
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

bool HelloReader::collect(uint64_t offset, Bytes data) {
    if (data.empty()) return true;
    if (offset > kLongest || offset + data.size() > kLongest) return false;
    const size_t end = offset + data.size();
    if (end > hello_.size()) {
        if (may_take_ && !may_take_(2 * (end - hello_.size()))) return false;
        hello_.resize(end);
        is_there_.resize(end);
    }
    std::ranges::copy(data, hello_.begin() + ptrdiff_t(offset));
    std::fill_n(is_there_.begin() + ptrdiff_t(offset), data.size(), true);
    while (complete_ < hello_.size() && is_there_[complete_])
        ++complete_;
    return true;
}

}  // namespace torvale::quic
