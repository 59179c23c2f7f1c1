/*
 * Carries application data over sealed records once the handshake is done. Reads gather bytes in
 * `reader_`, open up to two records into one buffer and deal with alerts and handshake messages on
 * the way; writes cut data into records and send several at once. A KeyUpdate that was received
 * renews the receiving key at once, and an answer that it asks for waits in `owes_update_` until
 * something is next sealed. Faults are kept in `fault_`, so data opened before them is still
 * delivered and later reads fail alike. Each direction can go over to bare bytes by itself.
 */
#include "tls13/record_stream.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/big_endian.h"

namespace torvale {
namespace {

constexpr uint8_t kMostIgnored = 16;
constexpr uint8_t kMostUpdates = 32;
constexpr size_t kLongestMessage = 65536;
constexpr size_t kLargestRecord = RecordHead::kSize + RecordHead::kMostProtected;

// So many full records go to the stream below at once; they fill the largest pooled buffer.
constexpr size_t kRecordsAtOnce = 3;

// A type, a length of three bytes that says 1, and a body of one byte.
constexpr std::array<uint8_t, 5> kOwnUpdate = {uint8_t(HandshakeType::KeyUpdate), 0, 0, 1,
                                               0};  // asks for none in return
constexpr std::array<uint8_t, 2> kCloseNotify = {1, 0};
constexpr uint8_t kUserCanceled = 90;

std::unexpected<Error> refuse(std::string why) {
    return fail(ErrorKind::InvalidData, "tls: " + std::move(why));
}

}  // namespace

// Gives the socket away only when both directions are bare and nothing is left in `reader_`, since
// bytes read ahead would be missed by whoever reads the socket directly.
Fd* RecordStream::tcp_socket() {
    const bool is_bare = !is_opening_ && !is_sealing_ && reader_.buffered().empty();
    return is_bare ? below_->tcp_socket() : nullptr;
}

Task<Result<Buffer>> RecordStream::read() {
    return is_opening_ ? open_records() : read_below();
}

Task<Result<Buffer>> RecordStream::read_below() {
    return [this]() -> Task<Result<Buffer>> {
        // Bytes that came in behind the last record were read ahead into `reader_` and must go out
        // before anything newer.
        if (!reader_.buffered().empty()) return reader_.take_rest();
        return below_->read();
    };
}

// The size of the record that comes next; 0: it isn't whole yet.
size_t RecordStream::next_record() const {
    const Bytes bytes = reader_.buffered();
    if (bytes.size() < RecordHead::kSize) return 0;
    const auto head = RecordHead::read(bytes.first<RecordHead::kSize>());
    if (!head) return RecordHead::kSize;  // the fault shows when it is opened
    return bytes.size() < head->record_size() ? 0 : head->record_size();
}

// Returns data, an empty buffer at the end, or the fault. It goes on reading while records bring
// nothing for the application, such as a session ticket.
Task<Result<Buffer>> RecordStream::open_records() {
    while (!fault_ && !has_ended_) {
        if (next_record() == 0) {
            const auto more = co_await reader_.more();
            if (more) continue;
            // Other errors from below are passed on without being kept in `fault_`, so a later
            // read asks the stream below again.
            if (more.error().kind != ErrorKind::UnexpectedEof) co_return fail(more.error());
            if (reader_.buffered().empty() && messages_.empty())
                has_ended_ = true;
            else
                fault_ = Error(ErrorKind::UnexpectedEof,
                               "tls: transport closed inside a record or handshake message");
            continue;
        }
        constexpr size_t kMostRecords = 2;
        Buffer plain = Buffer::take(kMostRecords * kLargestRecord);
        // The second record is opened only if it is already whole, so data at hand doesn't wait
        // for the network.
        for (size_t i = 0; i < kMostRecords && !fault_ && !has_ended_ && next_record() > 0; ++i) {
            // Tests for data, not for records: one that held only a ticket leaves `plain` empty,
            // and the next is opened still.
            if (reads_singly_ && !plain.empty()) break;
            if (const auto opened = open_next(plain); !opened) fault_ = opened.error();
        }
        // Data comes before a fault or the end found in the same round; the next read reports
        // those.
        if (!plain.empty()) co_return plain;
    }
    if (fault_) co_return fail(*fault_);
    co_return Buffer();
}

// Adds what the next record holds for the application.
Result<> RecordStream::open_next(Buffer& plain) {
    // Opens straight into the free space of `plain`. Only application data is then counted by
    // `fill`; alerts and handshake messages are used from there and later overwritten.
    const Bytes bytes = reader_.buffered();
    const auto head = TRY(RecordHead::read(bytes.first<RecordHead::kSize>()));
    if (is_tls13() && head.type != RecordType::ApplicationData)
        return refuse("unencrypted record after the handshake");
    const auto record = TRY(receiving_.open(bytes.first(head.record_size()), plain.free_space()));
    reader_.consume(head.record_size());
    // The head allows 2048 bytes more than the largest content, so the limit on content can be
    // tested only after opening.
    if (record.size > RecordHead::kLargestContent) return refuse("record overflow");
    const Bytes content = plain.free_space().first(record.size);
    if (!messages_.empty() && record.type != RecordType::Handshake)
        return refuse("record interleaved with incomplete handshake message");

    switch (record.type) {
        case RecordType::ApplicationData:
            if (content.empty()) return ignore();
            // Only data resets `updates_`, so empty records or tickets between KeyUpdates don't
            // restart that count.
            ignored_ = updates_ = 0;
            plain.fill(content.size());
            return {};
        case RecordType::Alert:
            return take_alert(content);
        case RecordType::Handshake:
            if (content.empty()) return ignore();
            ignored_ = 0;
            return take_messages(content);
        default:
            return refuse("unexpected record type");
    }
}

Result<> RecordStream::ignore() {
    // Sixteen in a row pass and the seventeenth is refused, so a peer can't keep us busy forever
    // with records that carry nothing.
    if (++ignored_ > kMostIgnored) return refuse("too many ignored records");
    return {};
}

Result<> RecordStream::take_alert(Bytes alert) {
    if (alert.size() != 2) return refuse("bad alert");
    const auto [level, description] = std::pair(alert[0], alert[1]);
    if (description == kCloseNotify[1]) {
        has_ended_ = true;
        return {};
    }
    // TLS 1.3 goes by the description alone and passes over 90; TLS 1.2 passes over whatever has
    // level 1, a warning. What remains ends the stream as a reset.
    if (is_tls13() ? description == kUserCanceled : level == 1) return ignore();
    return fail(ErrorKind::ConnectionReset, "tls: peer sent alert " + std::to_string(description));
}

// Messages may be split over records or share one, so they are joined in `messages_`. With 5 bytes
// of a message whose head says 2, 5 is less than 4 + 2 and the loop stops; the sixth byte
// completes it next time.
Result<> RecordStream::take_messages(Bytes content) {
    constexpr size_t kHead = 4;
    messages_.insert(messages_.end(), content.begin(), content.end());
    Bytes left = messages_;
    while (left.size() >= kHead) {
        const auto length = big_endian<uint32_t>(left.subspan(1, 3));
        if (length > kLongestMessage) return refuse("handshake message too long");
        if (left.size() < kHead + length) break;
        const size_t size = kHead + length;
        TRY(take_message(HandshakeType(left[0]), left.subspan(kHead, length), left.size() == size));
        left = left.subspan(size);
    }
    // `left` points into `messages_`, so what was handled is removed only after the loop, leaving
    // the unfinished tail.
    messages_.erase(messages_.begin(), messages_.end() - ptrdiff_t(left.size()));
    if (messages_.empty()) messages_.shrink_to_fit();  // idle streams keep no storage
    return {};
}

Result<> RecordStream::take_message(HandshakeType type, Bytes body, bool is_last) {
    if (is_tls13() && type == HandshakeType::NewSessionTicket && side_ == TlsSide::Client)
        return {};
    if (!is_tls13() || type != HandshakeType::KeyUpdate || body.size() != 1)
        return refuse("unexpected handshake message");
    // Whatever follows in the same record would have been sealed with the old key, but the peer
    // changes keys right behind this message.
    if (!is_last) return refuse("KeyUpdate not at a record boundary");
    if (++updates_ > kMostUpdates) return refuse("too many consecutive KeyUpdates");
    if (body[0] > 1) return refuse("bad KeyUpdate");
    if (body[0] == 1) owes_update_ = true;
    receiving_.renew();
    return {};
}

Result<> RecordStream::seal(RecordType type, Bytes content, Buffer& records) {
    // An owed answer or a worn-out key puts a KeyUpdate in front of the record, so `records` needs
    // room for both. TLS 1.2 can't renew and fails below instead.
    if (std::exchange(owes_update_, false) || (is_tls13() && sending_.is_used_up()))
        update_keys(records);
    if (sending_.is_used_up())
        return fail(ErrorKind::Other, "tls: record limit of the cipher suite reached");
    sending_.seal(type, content, records.append(sending_.sealed_size(content.size())));
    return {};
}

// The update is still sealed with the old key, as the peer can't yet know the new one.
void RecordStream::update_keys(Buffer& records) {
    const auto record = records.append(sending_.sealed_size(kOwnUpdate.size()));
    sending_.seal(RecordType::Handshake, kOwnUpdate, record);
    sending_.renew();
}

Task<Result<>> RecordStream::write(Bytes data) {
    if (!is_sealing_) co_return co_await below_->write(data);
    if (has_shut_) co_return fail(ErrorKind::BrokenPipe, "tls: write after close_notify");
    while (!data.empty()) {
        const size_t most = std::min(data.size(), kRecordsAtOnce * RecordHead::kLargestContent);
        // Rounds up without a special case: 16384 bytes give 1 record and 16385 give 2. Of 50000
        // bytes, the first round takes 49152 in 3 records and the second the other 848.
        const size_t count = 1 + (most - 1) / RecordHead::kLargestContent;
        // With a key update, which is shorter than a head and a tag for each of three records.
        Buffer records = Buffer::take(most + (count + 1) * sending_.sealed_size(kOwnUpdate.size()));
        for (size_t i = 0; i < count; ++i) {
            const Bytes piece = data.first(std::min(data.size(), RecordHead::kLargestContent));
            CO_TRY(seal(RecordType::ApplicationData, piece, records));
            data = data.subspan(piece.size());
        }
        CO_TRY(co_await below_->write_buffer(std::move(records)));
    }
    co_return Result<>{};
}

Task<Result<>> RecordStream::write_buffer(Buffer buffer) {
    if (!is_sealing_) co_return co_await below_->write_buffer(std::move(buffer));
    co_return co_await write(buffer.data());
}

Task<Result<>> RecordStream::shutdown() {
    if (is_sealing_ && !has_shut_) {
        // Room for a KeyUpdate and the alert, which is shorter by three bytes.
        Buffer records = Buffer::take(2 * sending_.sealed_size(kOwnUpdate.size()));
        CO_TRY(seal(RecordType::Alert, kCloseNotify, records));
        // Set before the write, so a shutdown tried again after a failure doesn't send a second
        // alert.
        has_shut_ = true;
        CO_TRY(co_await below_->write_buffer(std::move(records)));
    }
    co_return co_await below_->shutdown();
}

}  // namespace torvale
