#include "camouflage/shadow_tls_client.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "async/race.h"
#include "camouflage/own_client.h"
#include "camouflage/shadow_tls.h"

namespace torvale {
namespace {

constexpr size_t kHead = RecordHead::kSize;

// Lends a stream to a handshake, after which it goes on without TLS.
class LentStream : public Stream {
  public:
    explicit LentStream(Stream* stream) : stream_(*stream) {}

    Task<Result<Buffer>> read() override { return stream_.read(); }
    Task<Result<>> write(Bytes data) override { return stream_.write(data); }
    Task<Result<>> write_buffer(Buffer buffer) override {
        return stream_.write_buffer(std::move(buffer));
    }
    Task<Result<>> shutdown() override { return stream_.shutdown(); }

  private:
    Stream& stream_;
};

// Looks at what the site says, record by record.
class Listener final : public LentStream {
  public:
    Listener(Stream* stream, const ShadowTlsSettings& settings)
        : LentStream(stream),
          settings_(settings),
          reader_(*stream),
          heard_(Hash::Sha1, as_bytes(settings.password)) {}

    Task<Result<Buffer>> read() override {
        const Bytes record = CO_TRY(co_await need_record(&reader_));
        Buffer heard = Buffer::copy_of(record);
        reader_.consume(record.size());
        if (settings_.version == 2)
            heard_.add(heard.data());
        else
            CO_TRY(unmask(&heard));
        co_return heard;
    }

    // The client's connection. `keys` are those that the site will still use.
    Task<Result<std::unique_ptr<Stream>>> take_over(std::unique_ptr<Stream> stream,
                                                    RecordKeys keys) {
        if (settings_.version == 3) {
            if (!site_) co_return fail(ErrorKind::InvalidData, "shadow-tls: no server random");
            co_return make_tagged_stream(std::move(stream),
                                         {keys_->of_client(), keys_->of_server(), *site_},
                                         reader_.take_rest());
        }
        // The server may have passed on more by now; what is there belongs to the proof.
        std::vector<uint8_t> early;
        for (;;) {
            auto next = co_await race(read(), Task<>(std::monostate{}));
            if (next.index() == 1 || !std::get<0>(next)) break;
            const Bytes record = std::get<0>(next)->data();
            early.insert(early.end(), record.begin(), record.end());
        }
        const Bytes rest = reader_.buffered();
        early.insert(early.end(), rest.begin(), rest.end());
        ClientProof proof{{}, std::move(keys.receiving)};
        std::copy_n(heard_.finish().bytes.begin(), proof.prefix.size(), proof.prefix.begin());
        co_return make_framed_stream(std::move(stream), std::move(proof), Buffer::copy_of(early));
    }

  private:
    Result<> unmask(Buffer* record) {
        const Bytes data = record->data();
        if (RecordType(data[0]) == RecordType::Handshake && !site_ &&
            data.size() >= kHead + ClientHello::kRandomAt + 32) {
            keys_.emplace(settings_.password, data.subspan(kHead + ClientHello::kRandomAt, 32));
            site_.emplace(keys_->of_site());
        }
        if (RecordType(data[0]) != RecordType::ApplicationData || !site_) return {};
        constexpr size_t kTag = sizeof(ShadowTag);
        if (data.size() < kHead + kTag ||
            !is_equal_secret(tag_of(site_->add(data.subspan(kHead + kTag))),
                             data.subspan(kHead, kTag)))
            return fail(ErrorKind::InvalidData,
                        "shadow-tls v3: HMAC mismatch, possible data corruption");
        record->consume(kTag);
        const auto shown = record->mutable_data();
        std::ranges::copy(RecordHead::write(RecordType::ApplicationData, shown.size() - kHead),
                          shown.begin());
        keys_->mask(shown.subspan(kHead));
        return {};
    }

    const ShadowTlsSettings& settings_;
    StreamReader reader_;
    Hmac heard_;                      // version 2
    std::optional<ShadowKeys> keys_;  // version 3, from the site's hello on
    std::optional<Hmac> site_;
};

class ShadowTlsConnector final : public TlsConnector {
  public:
    ShadowTlsConnector(const TlsClientOptions& options, const HelloLayout& layout,
                       CertificatePolicy policy)
        : options_(options), layout_(layout), policy_(std::move(policy)) {}

    Task<Result<TlsConnection>> connect(std::unique_ptr<Stream> stream, std::string host,
                                        DialContext) override {
        const ServerName name = CO_TRY(ServerName::choose(options_.server_name, host));
        OwnHello hello = CO_TRY(write_hello(options_, layout_, name));
        set_session_id(&hello, prove_shadow_tls(options_.shadow_tls->password, hello.message));
        Listener listener(stream.get(), *options_.shadow_tls);
        auto session = co_await shake_hands(
            &listener, std::move(hello),
            [&](const ServerFlight& flight) { return judge_site(policy_, flight, name); });
        if (!session) co_return fail(session.error().while_doing("shadow-tls"));
        co_return TlsConnection{
            CO_TRY(co_await listener.take_over(std::move(stream), std::move(session->keys))), {}};
    }

  private:
    const TlsClientOptions options_;
    const HelloLayout& layout_;
    const CertificatePolicy policy_;
};

class FirstVersion final : public TlsConnector {
  public:
    explicit FirstVersion(std::shared_ptr<TlsConnector> library) : library_(std::move(library)) {}

    Task<Result<TlsConnection>> connect(std::unique_ptr<Stream> stream, std::string host,
                                        DialContext context) override {
        CO_TRY(co_await library_->connect(std::make_unique<LentStream>(stream.get()),
                                          std::move(host), std::move(context)));
        co_return TlsConnection{std::move(stream), {}};
    }

  private:
    const std::shared_ptr<TlsConnector> library_;
};

}  // namespace

std::shared_ptr<TlsConnector> make_shadow_tls_connector(const TlsClientOptions& options,
                                                        const HelloLayout& layout,
                                                        CertificatePolicy policy) {
    return std::make_shared<ShadowTlsConnector>(options, layout, std::move(policy));
}

std::shared_ptr<TlsConnector> make_shadow_tls_connector(std::shared_ptr<TlsConnector> library) {
    return std::make_shared<FirstVersion>(std::move(library));
}

}  // namespace torvale
