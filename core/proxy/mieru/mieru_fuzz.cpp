#include <cstdlib>

#include "base/byte_reader.h"
#include "proxy/mieru/datagrams.h"
#include "proxy/mieru/delivery.h"
#include "proxy/mieru/pattern.h"

using namespace torvale;
using namespace torvale::mieru;

namespace {

// Whatever a user's segments say about their order, windows and ends.
void take_segments(Bytes data, const Role& role) {
    ByteReader reader(data);
    Inbox inbox;
    Clock::time_point now{std::chrono::hours(1)};
    Delivery delivery({.role = role,
                       .session = 1,
                       .has_low_entropy = false,
                       .most_in_segment = 1312,
                       .most_in_low_entropy = 1312,
                       .round_trip = {}},
                      inbox, now);
    const std::string text(3000, 'x');
    if (!role.is_server()) delivery.write(as_bytes(text));
    while (!reader.left().empty()) {
        const SegmentHead head{.type = SegmentType(2 + reader.byte() % 10),
                               .session = 1,
                               .number = reader.big(1 + reader.byte() % 4),
                               .next_wanted = reader.big(1 + reader.byte() % 4),
                               .window = uint16_t(reader.big(2))};
        delivery.take(head, Buffer::copy_of(reader.bytes(reader.byte())), now);
        now += std::chrono::milliseconds(reader.big(2));
        if (delivery.is_open() && delivery.has_room()) delivery.write(as_bytes(text));
        size_t sent = 0;
        delivery.send_due(now, [&](const SegmentHead&, Bytes payload, bool) {
            if (payload.size() > text.size()) std::abort();
            ++sent;
        });
        if (sent > 2 * SegmentHead::kMostWindow) std::abort();
        if (delivery.is_open() && delivery.due() < now) std::abort();
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const Bytes said{data, size};
    (void)TrafficPattern::read(as_text(said));
    if (const auto frame = SessionFraming().take(said); frame && *frame && (*frame)->length > size)
        std::abort();
    take_segments(said, kClientRole);
    take_segments(said, kServerRole);
    if (size < 8) return 0;
    const LowEntropy form{data[0], data[1], uint32_t(data[2] << 24 | data[3] << 16 | data[4] << 8),
                          uint16_t(data[5] << 8 | data[6])};
    std::vector<uint8_t> text(form.size);
    if (form.check(size - 7)) (void)form.gather(said.subspan(7), text);
    return 0;
}
