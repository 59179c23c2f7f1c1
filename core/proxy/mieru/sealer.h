#pragma once

#include <memory>
#include <string>
#include <vector>

#include "crypto/aead.h"
#include "proxy/mieru/keys.h"
#include "proxy/mieru/padding.h"
#include "proxy/mieru/pattern.h"
#include "proxy/mieru/segment.h"

namespace torvale::mieru {

// Seals and opens the segments of one link, whose two ends have the same key.
class Sealer {
  public:
    static constexpr size_t kSealedHead = SegmentHead::kSize + Aead::kTagSize;

    // The longest datagram, and what remains of it for a payload beside all but the padding.
    static constexpr size_t kDatagram = 1400;
    static constexpr size_t kMostInDatagram =
        kDatagram - sizeof(Nonce) - kSealedHead - Aead::kTagSize;

    Sealer(const Key& key, std::string user, std::shared_ptr<const TrafficPattern> pattern);

    const Key& key() const { return key_; }
    const std::string& user() const { return user_; }
    const TrafficPattern& pattern() const { return *pattern_; }

    bool has_low_entropy() const { return pattern_->low_entropy_mode != 0; }

    // The longest payload of a segment.
    size_t most_in_stream(bool in_low_entropy) const;
    size_t most_in_datagram(bool in_low_entropy) const;

    // Adds a segment to a stream, the first one with a nonce in front; `nonces` is this direction's
    // own. The head needs neither sizes nor the form of the payload.
    void add(SegmentHead head, Bytes payload, bool in_low_entropy, std::optional<NonceRun>& nonces,
             std::vector<uint8_t>& out);

    Buffer seal_datagram(SegmentHead head, Bytes payload, bool in_low_entropy);

    // These fail with `PermissionDenied` for what this key hasn't sealed.
    Result<SegmentHead> open_head(Bytes sealed, NonceRun& nonces) const;
    Result<Buffer> open_payload(const SegmentHead& head, Bytes sealed, NonceRun& nonces) const;
    Result<Segment> open_datagram(Bytes datagram) const;

  private:
    Nonce draw_nonce(bool is_shaped);
    void add(SegmentHead head, Bytes payload, bool in_low_entropy, size_t room, size_t overhead,
             NonceRun& nonces, std::vector<uint8_t>& out);

    const Key key_;
    const std::string user_;
    const std::shared_ptr<const TrafficPattern> pattern_;
    const Aead cipher_;
    const SessionPadding session_padding_;
    RandomStock random_;
    bool has_sent_datagram_ = false;
    std::vector<uint8_t> datagram_;  // kept for its storage
};

}  // namespace torvale::mieru
