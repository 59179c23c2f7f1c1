#pragma once

#include <memory>
#include <string>

#include "net/stream.h"

struct ssl_st;
struct bio_method_st;

namespace torvale {

class RecordStream;

// TLS over another stream, for either end of a connection. Make it, let it shake hands, then use it
// like any other stream. A peer that goes without saying so ends the stream, unless it does so
// within a record.
class TlsStream final : public LayeredStream {
  public:
    using Session = std::unique_ptr<ssl_st, void (*)(ssl_st*)>;

    // `session` knows which end it is, and all that the handshake needs.
    TlsStream(std::unique_ptr<Stream> below, Session session);

    // What is wrong with the peer's certificate has its own way out, by the session's verifier.
    Task<Result<>> shake_hands();

    ssl_st* session() const { return session_.get(); }
    std::string alpn() const;  // empty when none was agreed

    // Gives the connection to our own records, once hands are shaken and before anything is read.
    // Fails where the library can't let go; either way this stream is of no more use.
    Result<std::unique_ptr<RecordStream>> hand_over();

    Task<Result<Buffer>> read() override;
    Task<Result<>> write(Bytes data) override;
    Task<Result<>> shutdown() override;

  private:
    static const bio_method_st* transport();
    int give(std::span<uint8_t> room);  // the session's way to the records that have come
    void take(Bytes records);           // and for those that have to go

    Task<Result<>> receive();
    Task<Result<>> send();

    Buffer incoming_;
    Buffer outgoing_;
    bool has_ended_ = false;  // the stream below
    bool is_between_records_ = true;
    bool got_all_ = true;  // that the session last asked for
    Session session_;
};

// The records of a TLS connection that nobody has read from yet, whoever shook hands for it.
Result<std::unique_ptr<RecordStream>> take_records(std::unique_ptr<Stream> stream);

}  // namespace torvale
