#include "tls/tls_stream.h"

#include <openssl/bio.h>
#include <openssl/err.h>
#include <openssl/ssl.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "tls/library.h"
#include "tls13/record_stream.h"

namespace torvale {
namespace {

constexpr size_t kRecordHeader = 5;
constexpr size_t kLargestPayload = SSL3_RT_MAX_PLAIN_LENGTH;

// So many full records go to the stream below at once. With what is added to each they fill the
// largest pooled buffer.
constexpr size_t kRecordsAtOnce = 3;
constexpr size_t kLargestBatch = 64 * 1024;

// The keys of a session, out of which the library went with all that has come.
Result<RecordKeys> keys_of(SSL* session) {
    const auto* suite =
        RecordSuite::find(uint16_t(SSL_version(session)),
                          SSL_CIPHER_get_protocol_id(SSL_get_current_cipher(session)));
    if (!suite || SSL_has_pending(session) || SSL_get_shutdown(session) != 0)
        return fail(ErrorKind::Unsupported, "the TLS library can't hand over this connection");
    const uint64_t written = SSL_get_write_sequence(session), read = SSL_get_read_sequence(session);
    if (suite->is_tls13()) {
        bssl::Span<const uint8_t> reading, writing;
        if (!bssl::SSL_get_traffic_secrets(session, &reading, &writing))
            return fail(take_library_error(ErrorKind::Unsupported));
        return RecordKeys{{*suite, {writing.data(), writing.size()}, written},
                          {*suite, {reading.data(), reading.size()}, read}};
    }
    // The keys of the client and of the server, then what begins their nonces.
    const size_t key_size = Aead::key_size(suite->aead), iv_size = suite->iv_size();
    Secret<2 * (32 + 12)> block;
    if (SSL_get_key_block_len(session) != 2 * (key_size + iv_size) ||
        !SSL_generate_key_block(session, block.data(), 2 * (key_size + iv_size)))
        return fail(ErrorKind::InvalidData, "tls: key block does not match the suite");
    const auto side = [&](bool is_server, uint64_t number) {
        return RecordProtection(*suite, Bytes(block).subspan(is_server * key_size, key_size),
                                Bytes(block).subspan(2 * key_size + is_server * iv_size, iv_size),
                                number);
    };
    const bool is_server = SSL_is_server(session);
    return RecordKeys{side(is_server, written), side(!is_server, read)};
}

// A client that refuses the server's certificate may have no keys yet to say so with, and from
// TLS 1.3 on the library understands no other way.
std::optional<Error> refusal_in(Bytes records) {
    constexpr uint8_t kAlert = 21, kMajorVersion = 3;
    if (records.size() < kRecordHeader + 2) return {};
    const Bytes last = records.last(kRecordHeader + 2);
    if (last[0] != kAlert || last[1] != kMajorVersion || last[3] != 0 || last[4] != 2) return {};
    const int reason = SSL_AD_REASON_OFFSET + last.back();
    return Error(ErrorKind::Other,
                 std::make_shared<LibraryError>(uint32_t(ERR_PACK(ERR_LIB_SSL, reason))));
}

}  // namespace

const bio_method_st* TlsStream::transport() {
    static const BIO_METHOD* method = [] {
        BIO_METHOD* made = BIO_meth_new(BIO_TYPE_SOURCE_SINK, "stream");
        BIO_meth_set_read(made, [](BIO* bio, char* out, int size) {
            BIO_clear_retry_flags(bio);
            auto* self = static_cast<TlsStream*>(BIO_get_data(bio));
            const int count = self->give({reinterpret_cast<uint8_t*>(out), size_t(size)});
            if (count < 0) BIO_set_retry_read(bio);
            return count;
        });
        BIO_meth_set_write(made, [](BIO* bio, const char* data, int size) {
            static_cast<TlsStream*>(BIO_get_data(bio))
                ->take({reinterpret_cast<const uint8_t*>(data), size_t(size)});
            return size;
        });
        BIO_meth_set_ctrl(
            made, [](BIO*, int command, long, void*) -> long { return command == BIO_CTRL_FLUSH; });
        return made;
    }();
    return method;
}

TlsStream::TlsStream(std::unique_ptr<Stream> below, Session session)
    : LayeredStream(std::move(below)), session_(std::move(session)) {
    BIO* bio = BIO_new(transport());
    BIO_set_data(bio, this);
    BIO_set_init(bio, 1);
    SSL_set_bio(session_.get(), bio, bio);
    // Relayed connections live long, and most of them idle.
    SSL_set_shed_handshake_config(session_.get(), 1);
}

int TlsStream::give(std::span<uint8_t> room) {
    if (incoming_.empty()) {
        // The session asks for a record's header first, and never for more than it needs.
        is_between_records_ = got_all_ && room.size() == kRecordHeader;
        return has_ended_ ? 0 : -1;
    }
    const size_t count = std::min(room.size(), incoming_.size());
    std::memcpy(room.data(), incoming_.data().data(), count);
    incoming_.consume(count);
    if (incoming_.empty()) incoming_ = {};  // idle streams keep no storage
    got_all_ = count == room.size();
    return int(count);
}

void TlsStream::take(Bytes records) {
    if (outgoing_.free_space().size() < records.size()) {
        Buffer larger =
            Buffer::take(std::max(std::bit_ceil(outgoing_.size() + records.size()), size_t{512}));
        std::ranges::copy(outgoing_.data(), larger.free_space().data());
        larger.fill(outgoing_.size());
        outgoing_ = std::move(larger);
    }
    std::ranges::copy(records, outgoing_.free_space().data());
    outgoing_.fill(records.size());
}

Task<Result<>> TlsStream::receive() {
    incoming_ = CO_TRY(co_await below_->read());
    has_ended_ = incoming_.empty();
    co_return Result<>{};
}

// While it waits, a reader may add an answer to the peer, which leaves in the next round.
Task<Result<>> TlsStream::send() {
    while (!outgoing_.empty()) {
        Buffer records = std::exchange(outgoing_, {});
        CO_TRY(co_await below_->write_buffer(std::move(records)));
    }
    co_return Result<>{};
}

Task<Result<>> TlsStream::shake_hands() {
    std::optional<Error> refusal;
    for (;;) {
        ERR_clear_error();
        const int outcome = SSL_do_handshake(session_.get());
        const int wish = SSL_get_error(session_.get(), outcome);
        std::optional<Error> error;
        if (outcome != 1 && wish != SSL_ERROR_WANT_READ)
            error = has_ended_ ? Error(ErrorKind::UnexpectedEof, "tls handshake eof")
                               : take_library_error(ErrorKind::Other);
        if (error && refusal) error = refusal;
        const Result<> sent = co_await send();  // also what went wrong
        if (error) co_return fail(*error);
        CO_TRY(sent);
        if (outcome == 1) co_return Result<>{};
        CO_TRY(co_await receive());
        refusal = refusal_in(incoming_.data());
    }
}

std::string TlsStream::alpn() const {
    const uint8_t* name = nullptr;
    unsigned size = 0;
    SSL_get0_alpn_selected(session_.get(), &name, &size);
    return std::string(as_text({name, size}));
}

Result<std::unique_ptr<RecordStream>> TlsStream::hand_over() {
    auto keys = TRY(keys_of(session_.get()));
    const auto end = SSL_is_server(session_.get()) ? TlsSide::Server : TlsSide::Client;
    return std::make_unique<RecordStream>(end, std::move(below_), std::move(keys),
                                          std::move(incoming_));
}

Task<Result<Buffer>> TlsStream::read() {
    for (;;) {
        {
            Buffer plain = Buffer::take(Buffer::kStreamRead);
            int count = 1;
            ERR_clear_error();
            while (count > 0 && !plain.free_space().empty()) {
                const auto room = plain.free_space();
                count = SSL_read(session_.get(), room.data(), int(room.size()));
                if (count > 0) plain.fill(size_t(count));
            }
            if (!plain.empty()) co_return plain;  // an error comes back with the next call
            const int reason = SSL_get_error(session_.get(), count);
            if (reason == SSL_ERROR_ZERO_RETURN) co_return Buffer();
            if (reason != SSL_ERROR_WANT_READ) {
                if (!has_ended_) co_return fail(take_library_error(ErrorKind::InvalidData));
                if (is_between_records_) co_return Buffer();
                co_return fail(ErrorKind::UnexpectedEof,
                               "tls: the peer closed the connection within a record");
            }
        }
        CO_TRY(co_await receive());
    }
}

Task<Result<>> TlsStream::write(Bytes data) {
    while (!data.empty()) {
        ERR_clear_error();
        if (outgoing_.empty() && data.size() > kLargestPayload)
            outgoing_ = Buffer::take(kLargestBatch);
        for (size_t i = 0; i < kRecordsAtOnce && !data.empty(); ++i) {
            const size_t size = std::min(data.size(), kLargestPayload);
            if (SSL_write(session_.get(), data.data(), int(size)) != int(size))
                co_return fail(take_library_error(ErrorKind::BrokenPipe));
            data = data.subspan(size);
        }
        CO_TRY(co_await send());
    }
    co_return Result<>{};
}

Task<Result<>> TlsStream::shutdown() {
    ERR_clear_error();
    if (!(SSL_get_shutdown(session_.get()) & SSL_SENT_SHUTDOWN)) SSL_shutdown(session_.get());
    ERR_clear_error();
    CO_TRY(co_await send());
    co_return co_await below_->shutdown();
}

Result<std::unique_ptr<RecordStream>> take_records(std::unique_ptr<Stream> stream) {
    if (auto* library = dynamic_cast<TlsStream*>(stream.get())) return library->hand_over();
    auto* records = dynamic_cast<RecordStream*>(stream.get());
    if (!records) return fail(ErrorKind::Unsupported, "this connection has no TLS of its own");
    (void)stream.release();
    return std::unique_ptr<RecordStream>(records);
}

}  // namespace torvale
