#include <algorithm>
#include <utility>

#include "base/big_endian.h"
#include "proxy/snell/sealing.h"

namespace torvale::snell {
namespace {

// The length, sealed by itself, and the data.
class ChunkFraming final : public Framing {
  public:
    explicit ChunkFraming(Sealing sealing) : sealing_(std::move(sealing)) {}

    void add(Bytes data, std::vector<uint8_t>& out) override {
        out.reserve(out.size() + sealing_.salt().size() + data.size() +
                    (data.size() / kLongest + 1) * (kHead + kTag));
        while (!data.empty()) {
            const Bytes piece = data.first(std::min(data.size(), kLongest));
            data = data.subspan(piece.size());
            add_whole(piece, out);
        }
    }

    void add_whole(Bytes data, std::vector<uint8_t>& out) override {
        if (!sealing_.has_begun())
            out.insert(out.end(), sealing_.salt().begin(), sealing_.salt().end());
        const size_t start = out.size();
        out.resize(start + kHead + (data.empty() ? 0 : data.size() + kTag));
        const auto frame = std::span(out).subspan(start);
        write_big_endian(data.size(), frame.first(2));
        sealing_.outgoing().seal(frame.first(kHead));
        if (data.empty()) return;
        std::ranges::copy(data, frame.begin() + kHead);
        sealing_.outgoing().seal(frame.subspan(kHead));
    }

    void add_end(std::vector<uint8_t>& out) override { add_whole({}, out); }

    Result<std::optional<Frame>> take(Bytes bytes) override {
        if (!sealing_.has_heard()) return sealing_.take_salt(bytes);
        if (next_ == 0) {
            if (bytes.size() < kHead) return std::nullopt;
            std::array<uint8_t, 2> length;
            TRY(sealing_.open_into(length, bytes.first(kHead)));
            next_ = big_endian<uint16_t>(length) & kLongest;
            if (next_ == 0) return Frame{kHead, Buffer()};
            return Frame{kHead, {}};
        }
        const size_t size = next_ + kTag;
        if (bytes.size() < size) return std::nullopt;
        Buffer data = Buffer::take(next_);
        TRY(sealing_.open_into(data.append(next_), bytes.first(size)));
        next_ = 0;
        return Frame{size, std::move(data)};
    }

    bool is_within_frame() const override { return next_ != 0; }

  private:
    static constexpr size_t kHead = 2 + kTag;
    static constexpr size_t kLongest = 0x3fff;

    Sealing sealing_;
    size_t next_ = 0;  // bytes of data that follow
};

}  // namespace

std::unique_ptr<Framing> make_chunk_framing(Sealing sealing) {
    return std::make_unique<ChunkFraming>(std::move(sealing));
}

}  // namespace torvale::snell
