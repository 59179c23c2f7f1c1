#include "proxy/mieru/sealer.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "proxy/mieru/broken.h"

namespace torvale::mieru {
namespace {

constexpr size_t kTag = Aead::kTagSize;

std::unexpected<Error> not_ours() {
    return fail(ErrorKind::PermissionDenied, "decryption failed");
}

uint32_t draw_mask(uint8_t mode, RandomStock& random) {
    uint32_t mask = 0;
    while (size_t(std::popcount(mask)) < 4 * LowEntropy::bytes_in_word(mode))
        mask |= 1u << random.up_to(31);
    return mask;
}

}  // namespace

Sealer::Sealer(const Key& key, std::string user, std::shared_ptr<const TrafficPattern> pattern)
    : key_(key),
      user_(std::move(user)),
      pattern_(std::move(pattern)),
      cipher_(Aead::Kind::XChaCha20Poly1305, key),
      session_padding_(user_) {}

Nonce Sealer::draw_nonce(bool is_shaped) {
    Nonce nonce;
    random_.fill(nonce);
    const TrafficPattern& pattern = *pattern_;
    if (is_shaped) {
        size_t shaped = pattern.most_shaped;
        if (pattern.least_shaped < shaped)
            shaped = pattern.least_shaped + random_.up_to(shaped - pattern.least_shaped);
        const auto front = std::span(nonce).first(shaped);
        switch (pattern.nonces) {
            case TrafficPattern::NonceKind::Plain:
                break;
            case TrafficPattern::NonceKind::Printable:
                for (uint8_t& byte : front) {
                    byte &= 0x7f;
                    if (byte < ' ' || byte > '~') byte = uint8_t(' ' + random_.up_to(94));
                }
                break;
            case TrafficPattern::NonceKind::Alphanumeric:
                for (uint8_t& byte : front)
                    byte = uint8_t(
                        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789aA"[byte &
                                                                                           0x3f]);
                break;
            case TrafficPattern::NonceKind::Fixed:
                if (!pattern.fixed_nonces.empty())
                    std::ranges::copy(
                        pattern.fixed_nonces[random_.up_to(pattern.fixed_nonces.size() - 1)],
                        nonce.begin());
        }
    }
    add_hint(user_, nonce);
    return nonce;
}

size_t Sealer::most_in_stream(bool in_low_entropy) const {
    constexpr size_t kMost = 32 * 1024;
    if (!in_low_entropy) return kMost;
    return std::min(kMost,
                    LowEntropy::kMostWords * LowEntropy::bytes_in_word(pattern_->low_entropy_mode));
}

size_t Sealer::most_in_datagram(bool in_low_entropy) const {
    if (!in_low_entropy) return kMostInDatagram;
    return kMostInDatagram / sizeof(uint64_t) *
           LowEntropy::bytes_in_word(pattern_->low_entropy_mode);
}

void Sealer::add(SegmentHead head, Bytes payload, bool in_low_entropy, size_t room, size_t overhead,
                 NonceRun& nonces, std::vector<uint8_t>& out) {
    head.size = uint16_t(payload.size());
    if (in_low_entropy && !payload.empty()) {
        const uint8_t mode = pattern_->low_entropy_mode;
        head.type = Role::in_low_entropy(head.type);
        head.low_entropy = {mode, pattern_->mask_rotation, draw_mask(mode, random_), head.size};
        head.size = uint16_t(head.low_entropy.length());
    }
    // What a segment may still get longer by; an empty payload counts with its tag.
    const size_t size = head.size + overhead;
    size_t left = room > size ? room - size : 0;
    std::vector<uint8_t> session_padding;
    if (head.is_of_session()) {
        session_padding =
            session_padding_.make(std::min<size_t>(left, pattern_->most_behind), size, random_);
        head.behind = uint8_t(session_padding.size());
    } else {
        head.before = uint8_t(random_.skewed_up_to(std::min<size_t>(left, pattern_->most_before)));
        left -= head.before;
        head.behind = uint8_t(random_.skewed_up_to(std::min<size_t>(left, pattern_->most_behind)));
    }

    const size_t start = out.size();
    out.resize(start + kSealedHead + head.before + (payload.empty() ? 0 : head.size + kTag) +
               head.behind);
    std::span<uint8_t> place = std::span(out).subspan(start);
    const auto take = [&place](size_t count) {
        const auto taken = place.first(count);
        place = place.subspan(count);
        return taken;
    };
    const auto sealed_head = take(kSealedHead);
    head.write(sealed_head.first<SegmentHead::kSize>());
    cipher_.seal(nonces.next(), {}, sealed_head);
    random_.fill(take(head.before));
    if (head.has_low_entropy()) {
        std::vector<uint8_t> text(payload.begin(), payload.end());
        const auto form = take(head.size);
        cipher_.seal(nonces.next(), {}, text, take(kTag).first<kTag>());
        head.low_entropy.spread(text, form);
    } else if (!payload.empty()) {
        const auto sealed = take(head.size + kTag);
        std::ranges::copy(payload, sealed.begin());
        cipher_.seal(nonces.next(), {}, sealed);
    }
    if (head.is_of_session())
        std::ranges::copy(session_padding, place.begin());
    else
        random_.fill(place);
}

void Sealer::add(SegmentHead head, Bytes payload, bool in_low_entropy,
                 std::optional<NonceRun>& nonces, std::vector<uint8_t>& out) {
    constexpr size_t kOverhead = SegmentHead::kSize + 2 * kTag;
    if (!nonces) {
        const Nonce first = draw_nonce(true);
        nonces.emplace(first, NonceRun::Blocks::OfStream);
        out.insert(out.end(), first.begin(), first.end());
    }
    add(head, payload, in_low_entropy, SIZE_MAX, kOverhead, *nonces, out);
}

Buffer Sealer::seal_datagram(SegmentHead head, Bytes payload, bool in_low_entropy) {
    const Nonce nonce =
        draw_nonce(pattern_->shapes_all_datagrams || !std::exchange(has_sent_datagram_, true));
    datagram_.assign(nonce.begin(), nonce.end());
    NonceRun nonces(nonce, NonceRun::Blocks::OfDatagram);
    add(head, payload, in_low_entropy, kDatagram, kDatagram - kMostInDatagram, nonces, datagram_);
    return Buffer::copy_of(datagram_, Buffer::kDatagramHeadRoom);
}

Result<SegmentHead> Sealer::open_head(Bytes sealed, NonceRun& nonces) const {
    std::array<uint8_t, SegmentHead::kSize> head;
    if (!cipher_.open_into(head, nonces.next(), {}, sealed.first(kSealedHead))) return not_ours();
    return SegmentHead::read(head);
}

Result<Buffer> Sealer::open_payload(const SegmentHead& head, Bytes sealed, NonceRun& nonces) const {
    if (!head.has_low_entropy()) {
        Buffer payload = Buffer::take(head.size);
        if (!cipher_.open_into(payload.append(head.size), nonces.next(), {}, sealed))
            return not_ours();
        return payload;
    }
    TRY(head.low_entropy.check(head.size));
    const size_t size = head.low_entropy.size;
    Buffer payload = Buffer::take(size);
    const auto text = payload.append(size);
    TRY(head.low_entropy.gather(sealed.first(head.size), text));
    if (!cipher_.open(nonces.next(), {}, text, sealed.last<kTag>())) return not_ours();
    return payload;
}

Result<Segment> Sealer::open_datagram(Bytes datagram) const {
    if (datagram.size() < sizeof(Nonce) + kSealedHead) return broken("short datagram");
    Nonce nonce;
    std::ranges::copy(datagram.first(nonce.size()), nonce.begin());
    NonceRun nonces(nonce, NonceRun::Blocks::OfDatagram);
    Segment segment{TRY(open_head(datagram.subspan(nonce.size()), nonces)), {}};
    const SegmentHead& head = segment.head;
    TRY(head.check_time());
    const Bytes rest = datagram.subspan(nonce.size() + kSealedHead);
    if (head.before > rest.size()) return broken("padding prefix exceeds the datagram");
    const size_t payload = head.size > 0 ? head.size + kTag : 0;
    if (rest.size() != head.before + payload + head.behind)
        return broken(payload ? "payload size does not match" : "padding size does not match");
    if (payload)
        segment.payload = TRY(open_payload(head, rest.subspan(head.before, payload), nonces));
    return segment;
}

}  // namespace torvale::mieru
