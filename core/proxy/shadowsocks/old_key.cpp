#include "proxy/shadowsocks/old_key.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/random.h"
#include "net/stream_reader.h"
#include "proxy/shadowsocks/packet.h"

namespace torvale::shadowsocks {
namespace {

// Each direction begins with a random nonce in the clear.
class CipherStream final : public LayeredStream {
  public:
    CipherStream(std::unique_ptr<Stream> below, std::shared_ptr<const OldKey> key,
                 std::vector<uint8_t> nonce)
        : LayeredStream(std::move(below)),
          key_(std::move(key)),
          nonce_(std::move(nonce)),
          reader_(*below_) {}

    Task<Result<Buffer>> read() override {
        if (!incoming_) {
            const auto start = co_await reader_.need(key_->nonce_size());
            if (!start && start.error().kind == ErrorKind::UnexpectedEof &&
                reader_.buffered().empty())
                co_return Buffer();
            const Bytes nonce = CO_TRY(start).first(key_->nonce_size());
            incoming_.emplace(*key_->method, key_->bytes, nonce);
            reader_.consume(nonce.size());
        }
        Buffer data = reader_.take_rest();
        if (data.empty()) data = CO_TRY(co_await below_->read());
        incoming_->decrypt(data.mutable_data());
        co_return data;
    }

    Task<Result<>> write(Bytes data) override { return write_buffer(Buffer::copy_of(data)); }

    Task<Result<>> write_buffer(Buffer data) override {
        if (outgoing_) {
            outgoing_->encrypt(data.mutable_data());
            co_return co_await below_->write_buffer(std::move(data));
        }
        outgoing_.emplace(*key_->method, key_->bytes, nonce_);
        Buffer first = Buffer::take(nonce_.size() + data.size());
        std::ranges::copy(nonce_, first.append(nonce_.size()).begin());
        const auto text = first.append(data.size());
        std::ranges::copy(data.data(), text.begin());
        outgoing_->encrypt(text);
        co_return co_await below_->write_buffer(std::move(first));
    }

    Task<Result<>> shutdown() override { return below_->shutdown(); }

  private:
    const std::shared_ptr<const OldKey> key_;
    const std::vector<uint8_t> nonce_;
    StreamReader reader_;
    std::optional<StreamCipher> incoming_;
    std::optional<StreamCipher> outgoing_;
};

}  // namespace

std::shared_ptr<const OldKey> read_old_key(std::string_view method, std::string_view password) {
    if (method == "none") return std::make_shared<const OldKey>(OldKey{nullptr, {}});
    const auto* known = StreamCipher::find(method);
    if (!known) return nullptr;
    return std::make_shared<const OldKey>(
        OldKey{known, key_of_password(password, known->key_size)});
}

std::vector<uint8_t> draw_nonce(const OldKey& key) {
    std::vector<uint8_t> nonce(key.nonce_size());
    fill_random(nonce);
    return nonce;
}

std::unique_ptr<Stream> encrypt(std::unique_ptr<Stream> stream, std::shared_ptr<const OldKey> key,
                                std::vector<uint8_t> nonce) {
    if (!key->method) return stream;
    return std::make_unique<CipherStream>(std::move(stream), std::move(key), std::move(nonce));
}

void encrypt_packet(const OldKey& key, Buffer& data) {
    if (!key.method) return;
    const auto nonce = prepend(data, key.nonce_size());
    fill_random(nonce);
    StreamCipher(*key.method, key.bytes, nonce)
        .encrypt(data.mutable_data().subspan(key.nonce_size()));
}

Result<> decrypt_packet(const OldKey& key, Buffer& data) {
    if (data.size() < key.nonce_size()) return fail(ErrorKind::InvalidData, "short packet");
    if (!key.method) return {};
    const auto all = data.mutable_data();
    StreamCipher(*key.method, key.bytes, all.first(key.nonce_size()))
        .decrypt(all.subspan(key.nonce_size()));
    data.consume(key.nonce_size());
    return {};
}

Result<> seal_packet(const OldKey& key, const Address& peer, Buffer& data) {
    TRY(add_address(peer, data));
    encrypt_packet(key, data);
    return {};
}

Result<Address> open_packet(const OldKey& key, Buffer& data) {
    TRY(decrypt_packet(key, data));
    return take_address(data);
}

}  // namespace torvale::shadowsocks
