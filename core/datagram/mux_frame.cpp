#include "datagram/mux_frame.h"

#include <utility>

#include "base/addr_codec.h"
#include "base/big_endian.h"

namespace torvale {
namespace {

constexpr uint8_t kHasData = 1, kHasFailed = 2;

// The session, the status and the options.
constexpr size_t kShortestHead = 4, kLongestHead = 512;

void append_number(uint16_t number, std::vector<uint8_t>& out) {
    out.push_back(uint8_t(number >> 8));
    out.push_back(uint8_t(number));
}

}  // namespace

Result<> MuxFrame::append_to(std::vector<uint8_t>& frames) const {
    if (data && data->size() > UINT16_MAX) return fail(ErrorKind::InvalidData, "datagram too long");
    size_t head_length = kShortestHead;
    if (address) head_length += 1 + AddrCodec::encoded_length(*address) + flow_id.size();
    append_number(uint16_t(head_length), frames);
    append_number(session, frames);
    frames.push_back(uint8_t(status));
    frames.push_back((data ? kHasData : 0) | (has_failed ? kHasFailed : 0));
    if (address) {
        frames.push_back(uint8_t(carries));
        TRY(kVmessAddrCodec.append(*address, frames));
        frames.insert(frames.end(), flow_id.begin(), flow_id.end());
    }
    if (data) {
        append_number(uint16_t(data->size()), frames);
        frames.insert(frames.end(), data->begin(), data->end());
    }
    return {};
}

Result<std::optional<ReadMuxFrame>> read_mux_frame(Bytes bytes, MuxEnd end) {
    const bool is_listener = end == MuxEnd::Listener;
    if (bytes.size() < 2) return std::nullopt;
    const size_t head_length = big_endian<uint16_t>(bytes.first(2));
    if (end == MuxEnd::Plugin && (head_length < kShortestHead || head_length > kLongestHead))
        return fail(ErrorKind::InvalidData, "invalid metalen");
    if (head_length < kShortestHead)
        return fail(ErrorKind::InvalidData,
                    is_listener ? "short mux.cool frame" : "short xudp frame");
    if (head_length > kLongestHead) return fail(ErrorKind::InvalidData, "long xudp frame");
    size_t length = 2 + head_length;
    if (bytes.size() < length) return std::nullopt;
    const Bytes head = bytes.subspan(2, head_length);

    MuxFrame frame{.session = big_endian<uint16_t>(head.first(2)),
                   .status = MuxFrame::Status(head[2]),
                   .has_failed = (head[3] & kHasFailed) != 0};
    if (frame.status < MuxFrame::Status::New || frame.status > MuxFrame::Status::KeepAlive)
        return fail(ErrorKind::InvalidData,
                    is_listener ? "bad mux.cool session status" : "unexpected xudp frame");
    if (head.size() > kShortestHead && frame.status != MuxFrame::Status::KeepAlive) {
        frame.carries = MuxFrame::Carries(head[kShortestHead]);
        auto address = TRY(kVmessAddrCodec.decode(head.subspan(kShortestHead + 1)));
        if (!address)
            return fail(ErrorKind::InvalidData,
                        is_listener ? "short mux.cool address" : "short xudp address");
        frame.address = std::move(address->address);
    }
    if (head[3] & kHasData) {
        const Bytes rest = bytes.subspan(length);
        if (rest.size() < 2) return std::nullopt;
        const size_t size = big_endian<uint16_t>(rest.first(2));
        if (rest.size() < 2 + size) return std::nullopt;
        frame.data = rest.subspan(2, size);
        length += 2 + size;
    }
    return ReadMuxFrame{std::move(frame), length};
}

}  // namespace torvale
