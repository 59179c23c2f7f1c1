#include "tls13/server_handshake.h"

#include <utility>

#include "base/byte_reader.h"
#include "net/stream_reader.h"
#include "tls13/client_hello.h"
#include "tls13/writer.h"

namespace torvale {
namespace {

constexpr size_t kMostIgnored = 32;

enum class Alert : uint8_t {
    UnexpectedMessage = 10,
    BadRecord = 20,
    DecodeError = 50,
    DecryptError = 51,
};

struct Fault {
    Alert alert;
    const char* text;
};

// Reads up to the client's Finished. No fault: it is right.
class FinishedReader {
  public:
    FinishedReader(StreamReader* reader, const KeySchedule& keys)
        : reader_(*reader),
          receiving_(keys.handshake_keys(TlsSide::Client)),
          expected_(keys.finished(TlsSide::Client)) {}

    Task<Result<std::optional<Fault>>> read() {
        for (size_t ignored = 0; ignored <= kMostIgnored;) {
            const Bytes start = CO_TRY(co_await reader_.need(RecordHead::kSize));
            const auto head = RecordHead::read(start.first<RecordHead::kSize>());
            if (!head) co_return Fault{Alert::DecodeError, "TLS 1.3: client record"};
            const Bytes record =
                CO_TRY(co_await reader_.need(head->record_size())).first(head->record_size());
            if (head->type == RecordType::ChangeCipherSpec) {
                if (!message_.empty()) break;
                ++ignored;
            } else if (head->type != RecordType::ApplicationData) {
                break;
            } else if (const auto fault = CO_TRY(take(record))) {
                co_return fault;
            }
            reader_.consume(record.size());
            if (is_done_) co_return std::nullopt;
        }
        co_return kUnexpected;
    }

  private:
    static constexpr Fault kUnexpected{Alert::UnexpectedMessage,
                                       "TLS 1.3: unexpected client record"};

    Result<std::optional<Fault>> take(Bytes record) {
        std::vector<uint8_t> content(record.size());
        const auto opened = receiving_.open(record, content);
        if (!opened) return Fault{Alert::BadRecord, "TLS 1.3: client record decrypt"};
        content.resize(opened->size);
        if (opened->type == RecordType::Alert && content.size() == 2)
            return fail(ErrorKind::ConnectionReset,
                        "TLS 1.3: client alert " + std::to_string(content[1]));
        if (opened->type != RecordType::Handshake || content.empty()) return kUnexpected;
        message_.insert(message_.end(), content.begin(), content.end());
        const size_t size = 4 + expected_.length;
        if (message_.size() > size) return kUnexpected;
        if (message_.size() < size) return std::nullopt;
        ByteReader message(message_);
        const auto type = HandshakeType(message.byte());
        if (type != HandshakeType::Finished) return kUnexpected;
        if (!is_equal_secret(message.block(3), expected_))
            return Fault{Alert::DecryptError, "TLS 1.3: client Finished"};
        is_done_ = true;
        return std::nullopt;
    }

    StreamReader& reader_;
    RecordProtection receiving_;
    const Digest expected_;
    std::vector<uint8_t> message_;
    bool is_done_ = false;
};

}  // namespace

std::vector<std::vector<uint8_t>> write_server_flight(KeySchedule* keys, Bytes extensions,
                                                      const ServerIdentity& identity) {
    std::vector<std::vector<uint8_t>> messages;
    const auto add = [&](HandshakeType type, Bytes body) {
        TlsWriter message;
        message.number(1, uint8_t(type));
        message.block(3, body);
        keys->add(messages.emplace_back(message.take()));
    };
    TlsWriter list;
    list.block(2, extensions);
    add(HandshakeType::EncryptedExtensions, list.take());
    add(HandshakeType::Certificate, write_certificate(identity.certificate));
    add(HandshakeType::CertificateVerify,
        write_proof(identity.algorithm, identity.key, keys->transcript()));
    add(HandshakeType::Finished, keys->finished(TlsSide::Server));
    return messages;
}

Task<Result<std::unique_ptr<RecordStream>>> finish_handshake(std::unique_ptr<Stream> client,
                                                             Buffer early, KeySchedule keys,
                                                             RecordProtection sending) {
    StreamReader reader(*client, std::move(early));
    FinishedReader finished(&reader, keys);
    if (const auto fault = CO_TRY(co_await finished.read())) {
        const std::array<uint8_t, 2> alert = {2, uint8_t(fault->alert)};
        if (co_await client->write(sending.seal(RecordType::Alert, alert)))
            (void)co_await client->shutdown();
        co_return fail(ErrorKind::InvalidData, fault->text);
    }
    co_return std::make_unique<RecordStream>(
        TlsSide::Server, std::move(client),
        RecordKeys{std::move(sending), keys.application_keys(TlsSide::Client)}, reader.take_rest());
}

}  // namespace torvale
