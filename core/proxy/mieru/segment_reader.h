#pragma once

#include <memory>
#include <optional>

#include "net/stream_reader.h"
#include "proxy/mieru/sealer.h"

namespace torvale::mieru {

// Takes the segments of one direction off a stream.
class SegmentReader {
  public:
    explicit SegmentReader(Stream& stream) : reader_(stream) {}

    // What a peer begins with, for those who have to find out whose key it has used. It stays
    // there.
    Task<Result<Bytes>> start() { return reader_.need(sizeof(Nonce) + Sealer::kSealedHead); }

    // Fails with `PermissionDenied` where something wasn't sealed with the key.
    Task<Result<Segment>> next(const Sealer* sealer);

    size_t unread() const { return reader_.buffered().size(); }

  private:
    StreamReader reader_;
    std::optional<NonceRun> nonces_;
};

}  // namespace torvale::mieru
