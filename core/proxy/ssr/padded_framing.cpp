#include <fmt/format.h>
#include <zlib.h>

#include <algorithm>
#include <utility>

#include "base/big_endian.h"
#include "base/random.h"
#include "proxy/ssr/parts.h"

// Frames with random padding in front of the data. The framings differ in how they check them.
namespace torvale::ssr {
namespace {

uint32_t adler_of(Bytes bytes) {
    return uint32_t(adler32(1, bytes.data(), uInt(bytes.size())));
}

// What precedes the padding tells how long it is, itself included.
constexpr size_t kLongLead = 255;
constexpr size_t lead_size(size_t padding) {
    return padding < 128 ? 1 : 3;
}

class PaddedFraming : public Framing {
  public:
    void add(Bytes data, std::vector<uint8_t>& out) override {
        const size_t whole = data.size();
        while (!data.empty()) {
            const Bytes piece = data.first(std::min(data.size(), kLongestPiece));
            data = data.subspan(piece.size());
            add_frame(piece, padding_for(piece.size(), whole), out);
        }
    }

    Result<size_t> take(Bytes frames, std::vector<uint8_t>& out) override {
        if (frames.size() <= 4) return 0;
        if (!is_head_good(frames.first(4))) return wrong(checks_.head);
        const size_t size = length_in(frames.first(2));
        if (size <= 4 + 2 || size > kLongestFrame) return wrong("length");
        if (frames.size() < size) return 0;
        const Bytes frame = frames.first(size), text = frame.first(size - 4);
        if (!is_whole(text, frame.last(4))) return wrong(checks_.frame);
        const size_t lead = frame[4] == kLongLead ? length_in(frame.subspan(5, 2)) : frame[4];
        if (4 + lead > text.size()) return wrong("length");
        ssr::add(out, text.subspan(4 + lead));
        return size;
    }

  protected:
    struct Checks {
        const char* framing;
        const char* head;
        const char* frame;
    };
    PaddedFraming(std::string name, Checks checks) : name_(std::move(name)), checks_(checks) {}

    virtual size_t padding_for(size_t piece, size_t whole) const = 0;
    virtual void add_frame(Bytes piece, size_t padding, std::vector<uint8_t>& out) = 0;

    virtual void add_length(std::vector<uint8_t>& out, size_t length) const = 0;
    virtual size_t length_in(Bytes bytes) const = 0;
    virtual bool is_head_good(Bytes head) const = 0;
    virtual bool is_whole(Bytes text, Bytes sum) = 0;  // asked once for each frame

    void add_padding(std::vector<uint8_t>& out, size_t padding) const {
        if (lead_size(padding) == 1) {
            out.push_back(uint8_t(padding + 1));
        } else {
            out.push_back(kLongLead);
            add_length(out, padding + 3);
        }
        add_random(out, padding);
    }

    const std::string name_;

  private:
    static constexpr size_t kLongestFrame = 8191;

    std::unexpected<Error> wrong(const char* what) const {
        return fail(ErrorKind::InvalidData,
                    fmt::format("{} decode data wrong {}", checks_.framing, what));
    }

    const Checks checks_;
};

class AuthSha1 final : public PaddedFraming {
  public:
    AuthSha1(const Account& account, Connection connection)
        : PaddedFraming("auth_sha1_v4", {"auth_sha1_v4", "crc32", "adler32"}),
          key_(account.server_key),
          connection_(std::move(connection)) {}

    void begin(Bytes destination, std::vector<uint8_t>& out) override {
        const size_t padding = random_below(destination.size() < 389 ? 512 : 256);
        std::vector<uint8_t> frame;
        add_length(frame, 2 + 4 + lead_size(padding) + padding + 12 + destination.size() + 10);
        add_number(frame, crc_of(join(join(frame, as_bytes(name_)), key_)), 4);
        add_padding(frame, padding);
        add_number(frame, connection_.time, 4);
        ssr::add(frame, connection_.client);
        add_number(frame, connection_.number, 4);
        ssr::add(frame, destination);
        const Digest sum = hmac_of(Hash::Sha1, join(connection_.nonce, key_), frame);
        ssr::add(frame, Bytes(sum).first(10));
        ssr::add(out, frame);
    }

  private:
    size_t padding_for(size_t piece, size_t) const override {
        if (piece > 1200) return 0;
        return random_below(piece <= 400 ? 512 : 256);
    }

    void add_frame(Bytes piece, size_t padding, std::vector<uint8_t>& out) override {
        const size_t start = out.size();
        add_length(out, 4 + lead_size(padding) + padding + piece.size() + 4);
        add_number(out, crc_of(Bytes(out).subspan(start)), 2);
        add_padding(out, padding);
        ssr::add(out, piece);
        add_number(out, adler_of(Bytes(out).subspan(start)), 4);
    }

    void add_length(std::vector<uint8_t>& out, size_t length) const override {
        out.push_back(uint8_t(length >> 8));
        out.push_back(uint8_t(length));
    }
    size_t length_in(Bytes bytes) const override { return big_endian<uint16_t>(bytes); }
    bool is_head_good(Bytes head) const override {
        return uint16_t(crc_of(head.first(2))) == number_in(head.last(2));
    }
    bool is_whole(Bytes text, Bytes sum) override { return adler_of(text) == number_in(sum); }

    const std::vector<uint8_t> key_;
    const Connection connection_;
};

class AuthAes final : public PaddedFraming {
  public:
    AuthAes(std::shared_ptr<const Account> account, Connection connection, bool is_md5)
        : PaddedFraming(is_md5 ? "auth_aes128_md5" : "auth_aes128_sha1",
                        {"auth_aes128", "mac", "checksum"}),
          account_(std::move(account)),
          connection_(std::move(connection)),
          hash_(is_md5 ? Hash::Md5 : Hash::Sha1) {}

    void begin(Bytes destination, std::vector<uint8_t>& out) override {
        const size_t padding = random_below(destination.size() <= 400 ? 1024 : 512);
        const size_t size = 7 + 4 + 16 + 4 + padding + destination.size() + 4;
        const std::vector<uint8_t> key = join(connection_.nonce, account_->server_key);
        std::vector<uint8_t> frame;
        add_random(frame, 1);
        add_sum(frame, key, frame, 6);
        const std::vector<uint8_t> who =
            join(account_->user,
                 seal_connection(*account_, name_, connection_, uint16_t(size), uint16_t(padding)));
        ssr::add(frame, who);
        add_sum(frame, key, who, 4);
        add_random(frame, padding);
        ssr::add(frame, destination);
        add_sum(frame, account_->user_key, frame, 4);
        ssr::add(out, frame);
    }

  private:
    size_t padding_for(size_t piece, size_t whole) const override {
        constexpr size_t kOne = 1451, kTwo = 2911;  // fill so many packets
        if (piece == kOne || whole >= 32768 - account_->overhead) return 0;
        if (piece < kOne) return random_below(kOne - piece);
        return random_below(piece < kTwo ? kTwo - piece : 32);
    }

    void add_frame(Bytes piece, size_t padding, std::vector<uint8_t>& out) override {
        const std::vector<uint8_t> key = frame_key(*account_, next_out_++);
        const size_t start = out.size();
        add_length(out, 4 + lead_size(padding) + padding + piece.size() + 4);
        add_sum(out, key, Bytes(out).subspan(start), 2);
        add_padding(out, padding);
        ssr::add(out, piece);
        add_sum(out, key, Bytes(out).subspan(start), 4);
    }

    void add_length(std::vector<uint8_t>& out, size_t length) const override {
        add_number(out, uint32_t(length), 2);
    }
    size_t length_in(Bytes bytes) const override { return number_in(bytes); }
    bool is_head_good(Bytes head) const override { return has_sum(head.first(2), head.last(2)); }
    bool is_whole(Bytes text, Bytes sum) override {
        const bool is_good = has_sum(text, sum);
        ++next_in_;
        return is_good;
    }

    bool has_sum(Bytes text, Bytes sum) const {
        const Digest expected = hmac_of(hash_, frame_key(*account_, next_in_), text);
        return is_equal_secret(Bytes(expected).first(sum.size()), sum);
    }

    // `text` may lie in `out`.
    void add_sum(std::vector<uint8_t>& out, Bytes key, Bytes text, size_t size) const {
        const Digest sum = hmac_of(hash_, key, text);
        ssr::add(out, Bytes(sum).first(size));
    }

    const std::shared_ptr<const Account> account_;
    const Connection connection_;
    const Hash hash_;
    uint32_t next_out_ = 1;
    uint32_t next_in_ = 1;
};

}  // namespace

std::unique_ptr<Framing> make_padded_framing(std::shared_ptr<const Account> account,
                                             Connection connection) {
    if (account->protocol == Protocol::AuthSha1)
        return std::make_unique<AuthSha1>(*account, std::move(connection));
    const bool is_md5 = account->protocol == Protocol::AuthAesMd5;
    return std::make_unique<AuthAes>(std::move(account), std::move(connection), is_md5);
}

}  // namespace torvale::ssr
