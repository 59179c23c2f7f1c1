#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"
#include "crypto/hash.h"

namespace torvale::quic {

// One end of a handshake of TLS 1.3 that is made otherwise than by the TLS library. It takes the
// peer's messages and gives its own, with the keys for what follows.
class Handshake {
  public:
    enum class Level : uint8_t { Initial, Handshake, Data };

    // The connection that carries it.
    class Carrier {
      public:
        virtual void say(Level level, Bytes messages) = 0;
        virtual void read_with(Level level, const Digest& secret) = 0;
        virtual void write_with(Level level, const Digest& secret) = 0;

      protected:
        ~Carrier() = default;
    };

    virtual ~Handshake() = default;

    // What this end says of itself as part of the handshake. It comes before `start`, or to a
    // server when it takes the keys to write its handshake with.
    virtual void set_parameters(Bytes own) = 0;
    virtual Bytes peer_parameters() const = 0;  // there before the first keys

    virtual void start(Carrier&) {}  // for a client: says the first message

    // Bytes of messages, in order but in any pieces. True: it is done. An error ends the
    // connection, with an alert for the peer.
    virtual Result<bool> take(Level level, Bytes messages, Carrier& carrier) = 0;
    virtual uint8_t alert() const { return 40; }  // "handshake failure"

    virtual uint16_t suite() const = 0;  // as TLS numbers it; 0: not chosen yet
    virtual std::string alpn() const = 0;
    virtual std::string peer_name() const { return {}; }  // of a user who has proved to be one
};

}  // namespace torvale::quic
