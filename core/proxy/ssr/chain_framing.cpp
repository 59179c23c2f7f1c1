#include <algorithm>
#include <array>
#include <optional>
#include <utility>

#include "proxy/ssr/chain_sizes.h"
#include "proxy/ssr/parts.h"

// Frames whose length is hidden by the one before, with the padding around the data.
namespace torvale::ssr {
namespace {

// One direction. Both ends draw the same numbers from the last frame's sum.
struct Chain {
    struct Place {
        size_t padding;
        size_t start;  // of the data within it
    };

    Place next_place(const Account& account, const std::optional<ChainSizes>& sizes,
                     size_t data) const {
        Numbers numbers(last, data);
        const size_t padding = sizes ? sizes->padding(numbers, data, account.overhead)
                                     : plain_chain_padding(numbers, data);
        if (data == 0 || padding == 0) return {padding, 0};
        return {padding, numbers.next() % 8589934609 % padding};
    }

    uint16_t length_mask() const { return uint16_t(number_in(Bytes(last).subspan(14, 2))); }

    // Of all but the sum at the end.
    void close(const Account& account, Bytes frame) {
        last = hmac_of(Hash::Md5, frame_key(account, number++), frame);
    }

    Digest last;
    uint32_t number = 1;
    std::optional<Rc4Cipher> cipher;
};

class ChainFraming final : public Framing {
  public:
    ChainFraming(std::shared_ptr<const Account> account, Connection connection)
        : account_(std::move(account)), connection_(std::move(connection)) {
        if (account_->protocol == Protocol::AuthChainB) sizes_.emplace(account_->server_key);
    }

    void begin(Bytes destination, std::vector<uint8_t>& out) override {
        std::vector<uint8_t> start;
        add_random(start, 4);
        outgoing_.last = hmac_of(Hash::Md5, join(connection_.nonce, account_->server_key), start);
        const Bytes proof = outgoing_.last;
        std::vector<uint8_t> who;
        for (size_t i = 0; i < account_->user.size(); ++i)
            who.push_back(account_->user[i] ^ proof[8 + i]);
        ssr::add(who, seal_connection(*account_, sizes_ ? "auth_chain_b" : "auth_chain_a",
                                      connection_, uint16_t(account_->overhead), 0));
        incoming_.last = hmac_of(Hash::Md5, account_->user_key, who);
        outgoing_.cipher = incoming_.cipher = join_keys(account_->user_key, proof);

        ssr::add(out, start);
        ssr::add(out, proof.first(8));
        ssr::add(out, who);
        ssr::add(out, Bytes(incoming_.last).first(4));
        add(destination, out);
    }

    void add(Bytes data, std::vector<uint8_t>& out) override {
        constexpr size_t kLongest = 2800;
        while (!data.empty()) {
            const Bytes piece = data.first(std::min(data.size(), kLongest));
            data = data.subspan(piece.size());
            add_frame(piece, out);
        }
    }

    Result<size_t> take(Bytes frames, std::vector<uint8_t>& out) override {
        constexpr size_t kLongest = 4095;
        if (frames.size() <= 4) return 0;
        const size_t data = number_in(frames.first(2)) ^ incoming_.length_mask();
        const auto [padding, start] = incoming_.next_place(*account_, sizes_, data);
        const size_t size = 2 + data + padding + 2;
        if (data + padding > kLongest)
            return fail(ErrorKind::InvalidData, "auth_chain decode data wrong length");
        if (frames.size() < size) return 0;
        const Bytes text = frames.first(size - 2);
        const bool is_first = incoming_.number == 1;
        incoming_.close(*account_, text);
        if (!is_equal_secret(Bytes(incoming_.last).first(2), frames.subspan(size - 2, 2)))
            return fail(ErrorKind::InvalidData, "auth_chain decode data wrong checksum");
        const size_t place = out.size();
        ssr::add(out, text.subspan(2 + start, data));
        incoming_.cipher->apply(std::span(out).subspan(place));
        // The server begins with a size that only it can use.
        if (is_first)
            out.erase(out.begin() + std::ptrdiff_t(place),
                      out.begin() + std::ptrdiff_t(place + std::min<size_t>(data, 2)));
        return size;
    }

  private:
    void add_frame(Bytes piece, std::vector<uint8_t>& out) {
        const size_t begin = out.size();
        const auto [padding, start] = outgoing_.next_place(*account_, sizes_, piece.size());
        add_number(out, uint32_t(piece.size()) ^ outgoing_.length_mask(), 2);
        add_random(out, start);
        const size_t place = out.size();
        ssr::add(out, piece);
        outgoing_.cipher->apply(std::span(out).subspan(place));
        add_random(out, padding - start);
        outgoing_.close(*account_, Bytes(out).subspan(begin));
        ssr::add(out, Bytes(outgoing_.last).first(2));
    }

    const std::shared_ptr<const Account> account_;
    const Connection connection_;
    std::optional<ChainSizes> sizes_;  // absent: the simpler padding
    Chain outgoing_;
    Chain incoming_;
};

}  // namespace

std::unique_ptr<Framing> make_chain_framing(std::shared_ptr<const Account> account,
                                            Connection connection) {
    return std::make_unique<ChainFraming>(std::move(account), std::move(connection));
}

}  // namespace torvale::ssr
