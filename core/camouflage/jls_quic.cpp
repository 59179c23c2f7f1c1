#include "camouflage/jls_quic.h"

#include <optional>
#include <utility>

#include "base/byte_reader.h"
#include "base/random.h"
#include "camouflage/jls.h"
#include "camouflage/jls_choice.h"
#include "crypto/secret.h"
#include "tls/certified_key.h"
#include "tls13/hello_layout.h"
#include "tls13/server_handshake.h"
#include "tls13/server_hello.h"
#include "tls13/writer.h"

namespace torvale {
namespace {

constexpr size_t kLongestMessage = 64 * 1024;

// What both ends do alike. Messages are taken one by one, however they come.
class JlsHandshake : public quic::Handshake {
  public:
    void set_parameters(Bytes own) override { own_.assign(own.begin(), own.end()); }
    Bytes peer_parameters() const override { return peer_; }
    uint16_t suite() const override { return suite_ ? suite_->code : 0; }
    std::string alpn() const override { return alpn_; }

    Result<bool> take(Level, Bytes messages, Carrier& carrier) final {
        received_.insert(received_.end(), messages.begin(), messages.end());
        while (received_.size() >= kHead) {
            const size_t size = kHead + big_endian<uint32_t>(Bytes(received_).subspan(1, 3));
            if (size > kLongestMessage) return fail(ErrorKind::InvalidData, "jls: long message");
            if (received_.size() < size) break;
            const std::vector<uint8_t> message(received_.begin(),
                                               received_.begin() + ptrdiff_t(size));
            received_.erase(received_.begin(), received_.begin() + ptrdiff_t(size));
            if (!is_done_) TRY(take_message(message, carrier));
        }
        return is_done_;
    }

  protected:
    static constexpr size_t kHead = 4;

    virtual Result<> take_message(Bytes message, Carrier& carrier) = 0;

    Result<> check_finished(TlsSide side, Bytes message) const {
        if (HandshakeType(message[0]) == HandshakeType::Finished &&
            is_equal_secret(message.subspan(kHead), keys_->finished(side)))
            return {};
        return fail(ErrorKind::InvalidData, "TLS 1.3: Finished does not verify");
    }

    std::vector<uint8_t> own_;
    std::vector<uint8_t> peer_;
    const RecordSuite* suite_ = nullptr;
    std::string alpn_;
    std::optional<KeySchedule> keys_;
    bool is_done_ = false;

  private:
    std::vector<uint8_t> received_;
};

class Client final : public JlsHandshake {
  public:
    explicit Client(JlsQuicClient options) : options_(std::move(options)) {}

    void start(Carrier& carrier) override {
        std::array<uint8_t, 32> random;
        fill_random(random);
        const std::string_view name =
            IpAddress::parse(options_.server_name) ? "" : std::string_view(options_.server_name);
        auto hello = write_client_hello({.layout = kQuicHello,
                                         .server_name = name,
                                         .alpn = options_.alpn,
                                         .random = random,
                                         .quic_parameters = own_});
        if (!hello) return;  // no answer will fit
        prove_jls(options_.user, hello->message);
        carrier.say(Level::Initial, hello->message);
        hello_.emplace(std::move(*hello));
    }

  private:
    Result<> take_message(Bytes message, Carrier& carrier) override {
        if (!keys_) return take_hello(message, carrier);
        switch (HandshakeType(message[0])) {
            case HandshakeType::EncryptedExtensions:
                TRY(take_extensions(message.subspan(kHead)));
                break;
            case HandshakeType::Finished:
                return finish(message, carrier);
            default:
                break;  // a certificate: that of anybody
        }
        keys_->add(message);
        return {};
    }

    Result<> take_hello(Bytes message, Carrier& carrier) {
        const auto refuse = [] {
            return fail(ErrorKind::InvalidData, "jls authentication failed");
        };
        if (!hello_ || !is_proven_jls(options_.user, message)) return refuse();
        const auto server = ServerHello::read(message);
        if (!server) return refuse();
        const auto secret = hello_->keys.agree(server->group, server->key_share);
        suite_ = RecordSuite::find(0x0304, server->suite);
        if (!secret || !suite_) return refuse();
        keys_.emplace(*suite_, *secret, hello_->message, message);
        carrier.read_with(Level::Handshake, keys_->handshake_secret(TlsSide::Server));
        carrier.write_with(Level::Handshake, keys_->handshake_secret(TlsSide::Client));
        return {};
    }

    Result<> take_extensions(Bytes body) {
        const HelloExtensions extensions(ByteReader(body).block(2));
        const auto parameters = extensions.find(HelloExtension::QuicParameters);
        if (!parameters) return fail(ErrorKind::InvalidData, "quic: no transport parameters");
        peer_.assign(parameters->begin(), parameters->end());
        if (const auto alpn = extensions.find(HelloExtension::Alpn)) {
            ByteReader names(ByteReader(*alpn).block(2));
            alpn_ = as_text(names.block(1));
        }
        return check_jls_protocol(options_.alpn, alpn_);
    }

    Result<> finish(Bytes message, Carrier& carrier) {
        TRY(check_finished(TlsSide::Server, message));
        keys_->add(message);
        TlsWriter finished;
        finished.number(1, uint8_t(HandshakeType::Finished));
        finished.block(3, keys_->finished(TlsSide::Client));
        carrier.say(Level::Handshake, finished.take());
        carrier.read_with(Level::Data, keys_->application_secret(TlsSide::Server));
        carrier.write_with(Level::Data, keys_->application_secret(TlsSide::Client));
        is_done_ = true;
        return {};
    }

    const JlsQuicClient options_;
    std::optional<OwnHello> hello_;
};

class Server final : public JlsHandshake {
  public:
    Server(std::shared_ptr<const JlsListener> options, std::shared_ptr<const CertifiedKey> pair)
        : options_(std::move(options)), pair_(std::move(pair)) {}

    std::string peer_name() const override { return user_; }
    uint8_t alert() const override { return alert_; }

  private:
    Result<> take_message(Bytes message, Carrier& carrier) override {
        if (!keys_) return take_hello(message, carrier);
        TRY(check_finished(TlsSide::Client, message));
        carrier.read_with(Level::Data, *client_data_);
        carrier.say(Level::Data, write_jls_ticket(*suite_));
        is_done_ = true;
        return {};
    }

    Result<> take_hello(Bytes message, Carrier& carrier) {
        const auto client = ClientHello::read(message);
        auto user = client && JlsChoice::is_possible(*options_, *client)
                        ? JlsChoice::find_user(*options_, message)
                        : std::nullopt;
        const auto made =
            user ? JlsChoice::make(*options_, *client, JlsChoice::Carrier::Quic, std::move(*user))
                 : std::nullopt;
        if (!made) return fail(ErrorKind::InvalidData, "JLS client unauthenticated");
        if (!*made) {
            alert_ = made->error().alert;
            return fail(ErrorKind::InvalidData, made->error().why);
        }
        const JlsChoice& choice = **made;
        const Bytes parameters = *client->extensions.find(HelloExtension::QuicParameters);
        peer_.assign(parameters.begin(), parameters.end());
        user_ = choice.user.user;
        alpn_ = choice.alpn;
        suite_ = choice.suite;

        const auto hello = choice.write_hello(*client);
        keys_.emplace(*suite_, choice.share.secret, message, hello);
        carrier.say(Level::Initial, hello);
        carrier.read_with(Level::Handshake, keys_->handshake_secret(TlsSide::Client));
        carrier.write_with(Level::Handshake, keys_->handshake_secret(TlsSide::Server));

        const Bytes certificate = pair_->certificate();
        const auto flight = write_server_flight(
            &*keys_, choice.write_extensions(*client, own_),
            {{certificate.begin(), certificate.end()}, kEcdsaP256Sha256, pair_->key()});
        for (const auto& part : flight)
            carrier.say(Level::Handshake, part);
        carrier.write_with(Level::Data, keys_->application_secret(TlsSide::Server));
        client_data_ = keys_->application_secret(TlsSide::Client);
        return {};
    }

    const std::shared_ptr<const JlsListener> options_;
    const std::shared_ptr<const CertifiedKey> pair_;
    std::string user_;
    uint8_t alert_ = Handshake::alert();
    std::optional<Digest> client_data_;  // for when it has finished
};

}  // namespace

std::unique_ptr<quic::Handshake> start_jls_client(const JlsQuicClient& options) {
    return std::make_unique<Client>(options);
}

std::unique_ptr<quic::Handshake> start_jls_server(std::shared_ptr<const JlsListener> options,
                                                  std::shared_ptr<const CertifiedKey> pair) {
    return std::make_unique<Server>(std::move(options), std::move(pair));
}

}  // namespace torvale
