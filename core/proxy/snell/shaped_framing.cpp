#include <algorithm>
#include <utility>

#include "base/big_endian.h"
#include "base/clock.h"
#include "proxy/snell/filler.h"
#include "proxy/snell/sealing.h"

namespace torvale::snell {
namespace {

constexpr size_t kPlainHead = 7;
constexpr size_t kHead = kPlainHead + kTag;
constexpr uint8_t kForm = 4;
constexpr size_t kLongest = 0xffff;
constexpr size_t kMostAdded = 730;  // of padding, to reach a target

struct Head {
    size_t padding, data;

    void write(std::span<uint8_t> out) const {
        out[0] = kForm;
        out[1] = out[2] = 0;
        write_big_endian(padding, out.subspan(3, 2));
        write_big_endian(data, out.subspan(5, 2));
    }

    static Result<Head> read(Bytes bytes, bool is_shaped) {
        if (bytes[0] != kForm || (!is_shaped && (bytes[1] || bytes[2])))
            return fail(ErrorKind::InvalidData, "snell v6 invalid record header");
        const Head head{big_endian<uint16_t>(bytes.subspan(3, 2)),
                        big_endian<uint16_t>(bytes.subspan(5, 2))};
        if (head.padding != 0 && !is_shaped)
            return fail(ErrorKind::InvalidData, "snell v6 unexpected record padding");
        return head;
    }
};

size_t space_of(const Profile& profile, uint32_t record) {
    const auto& [least, most, opening, every, small, least_space, most_space] = profile.padding;
    return least_space + draw(seed_at(profile.seeds.fill, record), Draw::TagSpace) %
                             (most_space - least_space + 1);
}

size_t base_padding(const Profile& profile, uint32_t record, size_t data) {
    const auto& padding = profile.padding;
    const bool is_small = data > 0 && data <= padding.small_record;
    if (record >= padding.opening_records && !is_small && record % padding.every != 0) return 0;
    return padding.least + draw(seed_at(profile.seeds.fill, record, data), Draw::Padding) %
                               (padding.most - padding.least + 1);
}

// How long a record of this size shall become.
size_t target_of(const Profile& profile, uint32_t record, size_t size) {
    constexpr size_t kPacket = 1459;
    if (size > kPacket) return std::min(size, kLongest);
    const auto& targets = profile.targets;
    const uint64_t seed = profile.seeds.target;
    const auto choose = [&](size_t than, Draw purpose) -> size_t {
        return targets.later[draw(seed_at(seed, record, than), purpose) % 8];
    };
    size_t target =
        record < targets.opening_records ? targets.opening[record] : choose(size, Draw::Target);
    if (targets.mode == 2) {
        target += draw(seed_at(seed, record), Draw::TargetJitter) % (2 * targets.jitter + 1);
        target = target > targets.jitter ? target - targets.jitter : 1;
    }
    const size_t swing = std::min(size * targets.swing / 100, kMostAdded);
    if (draw(seed_at(seed, record, swing), Draw::TargetSwing) % 2 == 0)
        target = std::min(target + swing, kLongest);
    else if (target > swing / 2)
        target -= swing / 2;
    while (target < size) {
        const size_t other = choose(target, Draw::LargerTarget);
        target = other > target ? other : std::min(target + profile.padding.most, kLongest);
    }
    return target;
}

// `before` stands in front of the head, and has no salt in this many of its bytes.
size_t padding_of(const Profile& profile, uint32_t record, size_t before, bool is_first,
                  size_t data) {
    const size_t sealed = data == 0 ? 0 : data + kTag;
    size_t padding = base_padding(profile, record, data);
    const size_t size = padding + before + kHead + sealed;
    const size_t target = target_of(profile, record, size);
    if (target > size) padding += std::min(target - size, kMostAdded);
    if (is_first) {
        // Of what is sealed, so many bytes must look like something else.
        const size_t least = std::max<size_t>((sealed + 39 + 2) / 3, 192);
        const size_t filled = before - Salt().size();
        if (padding + filled < least)
            padding = std::min(least - filled, profile.padding.most + kMostAdded);
    }
    return std::min(padding, kLongest);
}

// Records that are sealed, and shaped too where there is a profile.
class RecordFraming final : public Framing {
  public:
    explicit RecordFraming(Sealing sealing) : sealing_(std::move(sealing)) {
        if (sealing_.keys().mode == SnellMode::Default) profile_.emplace(sealing_.keys().psk);
    }

    void add(Bytes data, std::vector<uint8_t>& out) override {
        const auto now = Clock::now();
        while (!data.empty()) {
            const Bytes piece = data.first(std::min(data.size(), next_size(now)));
            data = data.subspan(piece.size());
            add_record(piece, out);
        }
    }

    void add_whole(Bytes datagram, std::vector<uint8_t>& out) override {
        next_size(Clock::now());
        add_record(datagram, out);
    }

    void add_end(std::vector<uint8_t>& out) override { add_whole({}, out); }

    Result<std::optional<Frame>> take(Bytes bytes) override {
        if (!sealing_.has_heard()) {
            if (!profile_) return sealing_.take_salt(bytes);
            const size_t size = profile_->salt.prefix;
            if (bytes.size() < size) return std::nullopt;
            sealing_.hear(find_salt(*profile_, bytes));
            return Frame{size, {}};
        }
        if (!next_) return take_head(bytes);
        const size_t sealed = next_->data == 0 ? 0 : next_->data + kTag;
        const size_t size = next_->padding + sealed;
        if (bytes.size() < size) return std::nullopt;
        Buffer data = Buffer::take(next_->data);
        const auto text = data.append(next_->data);
        if (next_->padding == 0 && sealed != 0) {
            TRY(sealing_.open_into(text, bytes.first(size)));
        } else if (sealed != 0) {
            std::vector<uint8_t> body(bytes.begin(), bytes.begin() + std::ptrdiff_t(size));
            const auto padding = std::span(body).first(next_->padding);
            const auto rest = std::span(body).subspan(next_->padding);
            exchange(*profile_, heard_ - 1, padding, rest);
            TRY(sealing_.open(rest, padding));
            std::ranges::copy(rest.first(text.size()), text.begin());
        }
        next_.reset();
        return Frame{size, std::move(data)};
    }

    bool is_within_frame() const override { return next_.has_value(); }

  private:
    size_t next_size(Clock::time_point now) {
        if (!profile_) return kLongest;
        const auto& sizes = profile_->sizes;
        if (burst_ == 0 || now - last_time_ > std::chrono::seconds(sizes.pause))
            burst_ = sizes.least;
        size_t size = burst_;
        const uint64_t seed = seed_at(profile_->seeds.size, said_, uint32_t(size));
        if (sizes.mode == 1) size = sizes.choices[draw(seed, Draw::Size) % 8];
        if (sizes.mode == 2)
            size = size + draw(seed, Draw::SizeJitter) % (2 * sizes.jitter + 1) - sizes.jitter;
        size = std::clamp<size_t>(size, 64, sizes.most);
        if (said_ == 0) size = std::min<size_t>(size, sizes.first);
        burst_ = std::min<size_t>(burst_ + sizes.step, sizes.most);
        last_time_ = now;
        return size;
    }

    void add_record(Bytes data, std::vector<uint8_t>& out) {
        const bool is_first = !sealing_.has_begun();
        const size_t prefix = !is_first  ? 0
                              : profile_ ? profile_->salt.prefix
                                         : sealing_.salt().size();
        const size_t space = profile_ ? space_of(*profile_, said_) : 0;
        const size_t padding =
            profile_ ? padding_of(*profile_, said_, prefix + space, is_first, data.size()) : 0;
        const size_t sealed = data.empty() ? 0 : data.size() + kTag;
        const size_t start = out.size();
        out.resize(start + prefix + space + kHead + padding + sealed);
        auto left = std::span(out).subspan(start);
        const auto cut = [&](size_t size) {
            const auto part = left.first(size);
            left = left.subspan(size);
            return part;
        };
        const auto before = cut(prefix), tag_space = cut(space), head = cut(kHead);
        const auto filled = cut(padding), text = cut(sealed);

        if (profile_) {
            fill(*profile_, kPrefix, before);
            if (is_first) hide_salt(*profile_, sealing_.salt(), before);
            fill(*profile_, said_, tag_space);
            fill(*profile_, said_, filled);
        } else if (is_first) {
            std::ranges::copy(sealing_.salt(), before.begin());
        }
        Head{padding, data.size()}.write(head);
        sealing_.outgoing().seal(head, tag_space);
        if (!data.empty()) {
            std::ranges::copy(data, text.begin());
            sealing_.outgoing().seal(text, filled);
            if (profile_) exchange(*profile_, said_, filled, text);
        }
        ++said_;
    }

    Result<std::optional<Frame>> take_head(Bytes bytes) {
        const size_t space = profile_ ? space_of(*profile_, heard_) : 0;
        if (bytes.size() < space + kHead) return std::nullopt;
        std::array<uint8_t, kHead> head;
        std::ranges::copy(bytes.subspan(space, kHead), head.begin());
        TRY(sealing_.open(head, bytes.first(space)));
        const Head sizes = TRY(Head::read(head, profile_.has_value()));
        ++heard_;
        next_ = sizes;
        return Frame{space + kHead, {}};
    }

    Sealing sealing_;
    std::optional<Profile> profile_;
    uint32_t said_ = 0;  // records
    uint32_t heard_ = 0;
    size_t burst_ = 0;
    Clock::time_point last_time_;
    std::optional<Head> next_;  // whose record follows
};

// Nothing is sealed.
class BareFraming final : public Framing {
  public:
    void add(Bytes data, std::vector<uint8_t>& out) override {
        while (!data.empty()) {
            const Bytes piece = data.first(std::min(data.size(), kLongest));
            data = data.subspan(piece.size());
            add_whole(piece, out);
        }
    }

    void add_whole(Bytes data, std::vector<uint8_t>& out) override {
        out.resize(out.size() + kPlainHead);
        Head{0, data.size()}.write(std::span(out).last(kPlainHead));
        out.insert(out.end(), data.begin(), data.end());
    }

    void add_end(std::vector<uint8_t>& out) override { add_whole({}, out); }

    Result<std::optional<Frame>> take(Bytes bytes) override {
        if (bytes.size() < kPlainHead) return std::nullopt;
        const Head head = TRY(Head::read(bytes, false));
        if (bytes.size() < kPlainHead + head.data) return std::nullopt;
        return Frame{kPlainHead + head.data, Buffer::copy_of(bytes.subspan(kPlainHead, head.data))};
    }

    bool is_within_frame() const override { return false; }
};

}  // namespace

std::unique_ptr<Framing> make_shaped_framing(Sealing sealing) {
    if (sealing.keys().mode == SnellMode::UnsafeRaw) return std::make_unique<BareFraming>();
    return std::make_unique<RecordFraming>(std::move(sealing));
}

}  // namespace torvale::snell
