#include "datagram/mux_datagrams.h"

#include <algorithm>
#include <utility>

#include "base/random.h"
#include "crypto/hash.h"

namespace torvale {
namespace {

using Status = MuxFrame::Status;

// The same for a source as long as this process lives. It doesn't tell the address.
void write_flow_id(const SocketAddress& source, std::span<uint8_t, 8> out) {
    static const auto kKey = [] {
        std::array<uint8_t, 16> key;
        fill_random(key);
        return key;
    }();
    const Digest digest = hmac_of(Hash::Sha256, kKey, as_bytes(source.text()));
    std::ranges::copy(Bytes(digest).first(out.size()), out.begin());
}

}  // namespace

MuxClientFraming::MuxClientFraming(Address destination, std::optional<SocketAddress> source)
    : destination_(std::move(destination)), has_flow_id_(source && source->port != 0) {
    if (has_flow_id_) write_flow_id(*source, flow_id_);
}

Result<> MuxClientFraming::add(const Datagram& datagram, std::vector<uint8_t>& frames) {
    MuxFrame frame{.status = has_begun_ ? Status::Keep : Status::New,
                   .carries = MuxFrame::Carries::Datagrams,
                   .address = datagram.peer,
                   .data = datagram.data.data()};
    if (!has_begun_ && has_flow_id_) frame.flow_id = flow_id_;
    TRY(frame.append_to(frames));
    has_begun_ = true;
    return {};
}

Result<std::optional<DatagramFraming::Frame>> MuxClientFraming::take(Bytes bytes) {
    auto read = TRY(read_mux_frame(bytes));
    if (!read) return std::nullopt;
    MuxFrame& frame = read->frame;
    if (frame.has_failed) return fail(ErrorKind::ConnectionReset, "remote closed");
    if (frame.status == Status::New) return fail(ErrorKind::InvalidData, "unexpected frame new");
    if (frame.status == Status::End) return fail(ErrorKind::UnexpectedEof);
    Frame taken{.length = read->length};
    if (frame.data && frame.status != Status::KeepAlive)
        taken.datagram =
            make_datagram(*frame.data, std::move(frame.address).value_or(destination_));
    return taken;
}

}  // namespace torvale
