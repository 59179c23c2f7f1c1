#include "proxy/mieru/segment.h"

#include <algorithm>
#include <chrono>

#include "base/big_endian.h"
#include "base/byte_reader.h"
#include "base/clock_offset.h"
#include "proxy/mieru/broken.h"

namespace torvale::mieru {
namespace {

uint32_t minutes_now() {
    using std::chrono::minutes;
    const auto time = std::chrono::floor<minutes>(true_time().time_since_epoch());
    return uint32_t(std::clamp<int64_t>(time.count(), 0, UINT32_MAX));
}

class Writer {
  public:
    explicit Writer(std::span<uint8_t> out) : left_(out) {}

    template <class Number>
    Writer& add(Number number) {
        write_big_endian(uint64_t{number}, left_.first(sizeof(Number)));
        left_ = left_.subspan(sizeof(Number));
        return *this;
    }

  private:
    std::span<uint8_t> left_;
};

}  // namespace

void SegmentHead::write(std::span<uint8_t, kSize> out) const {
    std::ranges::fill(out, 0);
    Writer writer(out);
    writer.add(uint8_t(type)).add(low_entropy.mode).add(minutes_now()).add(session).add(number);
    if (is_of_session()) {
        constexpr uint8_t kStatus = 0;
        writer.add(kStatus).add(size).add(behind);
    } else {
        writer.add(next_wanted).add(window).add(pieces_left).add(before).add(size).add(behind);
        writer.add(low_entropy.mask).add(low_entropy.size).add(low_entropy.rotation);
    }
}

Result<SegmentHead> SegmentHead::read(std::span<const uint8_t, kSize> bytes) {
    ByteReader reader(bytes);
    SegmentHead head;
    head.type = SegmentType(reader.byte());
    const uint8_t mode = reader.byte();
    head.minute = reader.big(4);
    head.session = reader.big(4);
    head.number = reader.big(4);
    if (head.type < SegmentType::OpenRequest || head.type > SegmentType::LowEntropyToClient)
        return broken("unknown protocol type");
    if (head.is_of_session()) {
        (void)reader.byte();
        head.size = uint16_t(reader.big(2));
        head.behind = reader.byte();
        if (head.size > kMostAtOpening) return broken("session payload too large");
        return head;
    }
    head.next_wanted = reader.big(4);
    head.window = uint16_t(reader.big(2));
    head.pieces_left = reader.byte();
    head.before = reader.byte();
    head.size = uint16_t(reader.big(2));
    head.behind = reader.byte();
    if (head.has_low_entropy()) {
        const uint32_t mask = reader.big(4);
        const auto size = uint16_t(reader.big(2));
        head.low_entropy = {mode, reader.byte(), mask, size};
    }
    return head;
}

Result<> SegmentHead::check_time() const {
    if (std::abs(int64_t{minute} - int64_t{minutes_now()}) <= 1) return {};
    return broken("timestamp out of range");
}

}  // namespace torvale::mieru
