#include "tls13/client_handshake.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/byte_reader.h"
#include "net/stream_reader.h"
#include "tls13/key_schedule.h"
#include "tls13/server_hello.h"
#include "tls13/writer.h"

namespace torvale {
namespace {

constexpr size_t kLongestMessage = 65536;
constexpr size_t kLongestCertificate = 262144;
constexpr uint8_t kBadCertificate = 42;

std::unexpected<Error> refuse(const char* why) {
    return fail(ErrorKind::InvalidData, why);
}

std::unexpected<Error> alert_error(Bytes alert) {
    return fail(ErrorKind::ConnectionReset,
                "server sent tls alert " + std::to_string(alert.size() < 2 ? 0 : alert[1]));
}

Result<std::string> read_alpn(Bytes body) {
    ByteReader whole(body);
    const HelloExtensions extensions(whole.block(2));
    if (!whole.is_done() || !extensions.are_sound()) return refuse("malformed EncryptedExtensions");
    const auto found = extensions.find(HelloExtension::Alpn);
    if (!found) return std::string();
    ByteReader list(*found);
    ByteReader names(list.block(2));
    const Bytes name = names.block(1);
    if (!list.is_done() || !names.is_done() || name.empty())
        return refuse("malformed ALPN extension");
    return std::string(as_text(name));
}

Result<std::vector<uint8_t>> expand(Bytes body, HelloLayout::Numbers offered) {
    ByteReader whole(body);
    const auto algorithm = uint16_t(whole.big(2));
    const size_t size = whole.big(3);
    const Bytes data = whole.block(3);
    if (!whole.is_done()) return refuse("truncated tls message");
    if (std::ranges::find(offered, algorithm) == offered.end())
        return refuse("unsolicited certificate compression");
    if (size > kLongestCertificate) return refuse("handshake message too large");
    std::vector<uint8_t> certificate(size);
    if (!expand_certificate(algorithm, data, certificate))
        return refuse("certificate length mismatch");
    return certificate;
}

class ClientHandshake {
  public:
    ClientHandshake(Stream* stream, OwnHello hello, JudgeServer judge)
        : stream_(*stream), reader_(*stream), hello_(std::move(hello)), judge_(std::move(judge)) {}

    Task<Result<ClientSession>> run() {
        TlsWriter first;
        first.number(1, uint8_t(RecordType::Handshake));
        first.number(2, 0x0301);
        first.block(2, hello_.message);
        CO_TRY(co_await stream_.write(first.take()));
        CO_TRY(co_await read_hello());
        CO_TRY(co_await read_flight());
        const Result<> verdict = judge_(flight_);
        CO_TRY(co_await answer(verdict.has_value()));
        CO_TRY(verdict);
        co_return ClientSession{
            {keys_->application_keys(TlsSide::Client), keys_->application_keys(TlsSide::Server)},
            reader_.take_rest(),
            std::move(flight_.alpn)};
    }

  private:
    // The next record. It holds until the reader is asked for more.
    Task<Result<Bytes>> next_record() {
        const Bytes start = CO_TRY(co_await reader_.need(RecordHead::kSize));
        const auto head = CO_TRY(RecordHead::read(start.first<RecordHead::kSize>()));
        const Bytes bytes = CO_TRY(co_await reader_.need(head.record_size()));
        co_return bytes.first(head.record_size());
    }

    Task<Result<>> read_hello() {
        while (!has_message()) {
            const Bytes record = CO_TRY(co_await next_record());
            const Bytes content = record.subspan(RecordHead::kSize);
            const auto type = RecordType(record[0]);
            if (type == RecordType::Alert) co_return alert_error(content);
            if (type == RecordType::Handshake)
                messages_.insert(messages_.end(), content.begin(), content.end());
            else if (type != RecordType::ChangeCipherSpec)
                co_return refuse("TLS: expected a handshake record");
            reader_.consume(record.size());
            if (messages_.size() > kLongestMessage) break;
        }
        const auto hello = CO_TRY(ServerHello::read(messages_));
        const auto* suite = RecordSuite::find(0x0304, hello.suite);
        if (!std::ranges::equal(hello.session_id,
                                Bytes(hello_.message).subspan(ClientHello::kSessionIdAt, 32)))
            co_return refuse("server did not echo the session id");
        if (!suite) co_return refuse("unsupported cipher suite");
        const auto secret = hello_.keys.agree(hello.group, hello.key_share);
        if (!secret) co_return refuse("server selected an unoffered key share");
        keys_.emplace(*suite, *secret, hello_.message, messages_);
        receiving_.emplace(keys_->handshake_keys(TlsSide::Server));
        flight_.hello = std::exchange(messages_, {});
        co_return Result<>{};
    }

    Task<Result<>> read_flight() {
        while (expected_) {
            while (!has_message()) {
                const Bytes record = CO_TRY(co_await next_record());
                CO_TRY(open(record));
                reader_.consume(record.size());
            }
            const size_t size = 4 + big_endian<size_t>(Bytes(messages_).subspan(1, 3));
            CO_TRY(take(Bytes(messages_).first(size)));
            messages_.erase(messages_.begin(), messages_.begin() + ptrdiff_t(size));
        }
        if (!messages_.empty()) co_return refuse("server Finished mismatch");
        co_return Result<>{};
    }

    bool has_message() const {
        return messages_.size() >= 4 &&
               messages_.size() - 4 >= big_endian<size_t>(Bytes(messages_).subspan(1, 3));
    }

    // Adds what an encrypted record holds to the messages.
    Result<> open(Bytes record) {
        const auto outer = RecordType(record[0]);
        if (outer == RecordType::ChangeCipherSpec) return {};
        if (outer == RecordType::Alert) return alert_error(record.subspan(RecordHead::kSize));
        if (outer != RecordType::ApplicationData) return refuse("expected an encrypted record");
        std::vector<uint8_t> content(record.size());
        const auto opened = TRY(receiving_->open(record, content));
        content.resize(opened.size);
        if (opened.type == RecordType::Alert) return alert_error(content);
        if (opened.type != RecordType::Handshake) return refuse("unexpected record in handshake");
        messages_.insert(messages_.end(), content.begin(), content.end());
        if (messages_.size() > kLongestCertificate + RecordHead::kLargestContent)
            return refuse("handshake message too large");
        return {};
    }

    Result<> take(Bytes message) {
        const auto type = HandshakeType(message[0]);
        const Bytes body = message.subspan(4);
        const bool is_compressed = type == HandshakeType::CompressedCertificate;
        if (type != *expected_ && !(is_compressed && *expected_ == HandshakeType::Certificate))
            return refuse("unexpected handshake message");
        switch (*expected_) {
            case HandshakeType::EncryptedExtensions:
                flight_.alpn = TRY(read_alpn(body));
                expected_ = HandshakeType::Certificate;
                break;
            case HandshakeType::Certificate:
                flight_.certificates = TRY(read_certificates(
                    is_compressed ? TRY(expand(body, hello_.layout.certificate_compressions))
                                  : std::vector(body.begin(), body.end())));
                expected_ = HandshakeType::CertificateVerify;
                break;
            case HandshakeType::CertificateVerify:
                flight_.proof = TRY(ServerProof::read(body, keys_->transcript()));
                expected_ = HandshakeType::Finished;
                break;
            default:
                if (!is_equal_secret(body, keys_->finished(TlsSide::Server)))
                    return refuse("server Finished mismatch");
                expected_.reset();
        }
        keys_->add(message);
        return {};
    }

    // The end of the handshake.
    Task<Result<>> answer(bool accepts) {
        RecordProtection sending = keys_->handshake_keys(TlsSide::Client);
        TlsWriter out;
        out.bytes(kChangeCipherSpec);
        if (accepts) {
            TlsWriter finished;
            finished.number(1, uint8_t(HandshakeType::Finished));
            finished.block(3, keys_->finished(TlsSide::Client));
            out.bytes(sending.seal(RecordType::Handshake, finished.take()));
        } else {
            out.bytes(sending.seal(RecordType::Alert, std::array<uint8_t, 2>{2, kBadCertificate}));
        }
        co_return co_await stream_.write(out.take());
    }

    Stream& stream_;
    StreamReader reader_;
    const OwnHello hello_;
    const JudgeServer judge_;
    std::vector<uint8_t> messages_;  // not taken yet
    std::optional<KeySchedule> keys_;
    std::optional<RecordProtection> receiving_;
    std::optional<HandshakeType> expected_ = HandshakeType::EncryptedExtensions;
    ServerFlight flight_;
};

}  // namespace

Task<Result<ClientSession>> shake_hands(Stream* stream, OwnHello hello, JudgeServer judge) {
    ClientHandshake handshake(stream, std::move(hello), std::move(judge));
    co_return co_await handshake.run();
}

}  // namespace torvale
