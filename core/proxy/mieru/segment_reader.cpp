#include "proxy/mieru/segment_reader.h"

#include <algorithm>

namespace torvale::mieru {

Task<Result<Segment>> SegmentReader::next(const Sealer* sealer) {
    const bool is_first = !nonces_;
    if (is_first) {
        Nonce first;
        std::ranges::copy(CO_TRY(co_await start()).first(first.size()), first.begin());
        reader_.consume(first.size());
        nonces_.emplace(first, NonceRun::Blocks::OfStream);
    }
    Segment segment;
    const Bytes sealed_head = CO_TRY(co_await reader_.need(Sealer::kSealedHead));
    segment.head = CO_TRY(sealer->open_head(sealed_head, *nonces_));
    reader_.consume(Sealer::kSealedHead);
    // Later ones may have waited for long, and nobody can send them again: their nonces go on.
    if (is_first) CO_TRY(segment.head.check_time());
    const size_t before = segment.head.before, behind = segment.head.behind;
    const size_t size = segment.head.size > 0 ? segment.head.size + Aead::kTagSize : 0;
    const Bytes rest = CO_TRY(co_await reader_.need(before + size + behind));
    if (size > 0)
        segment.payload =
            CO_TRY(sealer->open_payload(segment.head, rest.subspan(before, size), *nonces_));
    reader_.consume(before + size + behind);
    co_return segment;
}

}  // namespace torvale::mieru
