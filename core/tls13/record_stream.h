#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "net/stream.h"
#include "net/stream_reader.h"
#include "tls13/client_hello.h"
#include "tls13/record_protection.h"

namespace torvale {

// What two ends have agreed on once their hands are shaken: all that it takes to go on without
// whoever shook them.
struct RecordKeys {
    RecordProtection sending;
    RecordProtection receiving;
};

// TLS behind the handshake, for either end. It is there for those who need more of a connection
// than a library gives: our own handshakes, and protocols that stop sealing what is sealed already.
// A peer that goes without saying so ends the stream, unless it does so within a record.
class RecordStream final : public LayeredStream {
  public:
    // `early` was read behind the handshake.
    RecordStream(TlsSide side, std::unique_ptr<Stream> below, RecordKeys keys, Buffer early = {})
        : LayeredStream(std::move(below)),
          side_(side),
          sending_(std::move(keys.sending)),
          receiving_(std::move(keys.receiving)),
          reader_(*below_, std::move(early)) {}

    bool is_tls13() const { return sending_.suite().is_tls13(); }

    // Lets each read give one record, and open none before it has to: what follows may not be one.
    void read_singly(bool singly = true) { reads_singly_ = singly; }

    // From here on that direction goes on without records: reads give what comes below, and writes
    // leave as they are. Reading may stop being opened only between two reads that are single.
    void stop_opening() { is_opening_ = false; }
    void stop_sealing() { is_sealing_ = false; }

    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> write_buffer(Buffer buffer) override;
    Task<Result<>> shutdown() override;

    FrameHint frame_hint() const override {
        return is_sealing_ ? FrameHint() : below_->frame_hint();
    }
    void shape_reads(FrameHint hint) override {
        if (!is_opening_) below_->shape_reads(hint);
    }
    Fd* tcp_socket() override;

  private:
    Task<Result<Buffer>> read_below();
    Task<Result<Buffer>> open_records();
    size_t next_record() const;
    Result<> open_next(Buffer& plain);
    Result<> take_alert(Bytes alert);
    Result<> take_messages(Bytes content);
    Result<> take_message(HandshakeType type, Bytes body, bool is_last);
    Result<> ignore();

    Result<> seal(RecordType type, Bytes content, Buffer& records);
    void update_keys(Buffer& records);

    const TlsSide side_;
    RecordProtection sending_;
    RecordProtection receiving_;
    StreamReader reader_;
    std::vector<uint8_t> messages_;  // of which the end is still to come
    std::optional<Error> fault_;     // that ended reading
    bool has_ended_ = false;
    uint8_t ignored_ = 0;  // records in a row
    uint8_t updates_ = 0;
    bool owes_update_ = false;
    bool has_shut_ = false;
    bool reads_singly_ = false;
    bool is_opening_ = true;
    bool is_sealing_ = true;
};

}  // namespace torvale
