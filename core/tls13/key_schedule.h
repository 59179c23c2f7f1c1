#pragma once

#include <cstdint>

#include "crypto/hash.h"
#include "tls13/record_protection.h"

namespace torvale {

// The secrets of one handshake, and the messages that they depend on (RFC 8446, 7.1). It begins
// with both hellos; whoever shakes hands adds every later message, up to the server's Finished.
class KeySchedule {
  public:
    KeySchedule(const RecordSuite& suite, Bytes shared_secret, Bytes client_hello,
                Bytes server_hello);

    void add(Bytes message) { messages_.add(message); }
    Digest transcript() const { return messages_.finish(); }

    // What a Finished of that side says here.
    Digest finished(TlsSide side) const;

    const Digest& handshake_secret(TlsSide side) const {
        return side == TlsSide::Client ? client_ : server_;
    }
    Digest application_secret(TlsSide side) const;  // behind the server's Finished

    // The same for records.
    RecordProtection handshake_keys(TlsSide side) const { return {suite_, handshake_secret(side)}; }
    RecordProtection application_keys(TlsSide side) const {
        return {suite_, application_secret(side)};
    }

  private:
    Digest derive(const Digest& secret, std::string_view label, const Digest& context) const;

    const RecordSuite& suite_;
    Hasher messages_;
    Digest client_;
    Digest server_;
    Digest master_;
};

}  // namespace torvale
