#pragma once

#include <array>
#include <memory>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"
#include "crypto/hash.h"

// What stands above ShadowsocksR's cipher: it proves who the client is, and finds out whether
// somebody on the way has changed a stream.
namespace torvale::ssr {

enum class Protocol : uint8_t { Origin, AuthSha1, AuthAesMd5, AuthAesSha1, AuthChainA, AuthChainB };

// Of a node, for all of its connections.
struct Account {
    Protocol protocol;
    std::array<uint8_t, 4> user;
    std::vector<uint8_t> user_key;
    std::vector<uint8_t> server_key;
    size_t overhead;  // of a piece, as the peer reckons it
};

// Which of the account's connections it is.
struct Connection {
    std::vector<uint8_t> nonce;  // of the cipher below, for what the client says
    std::array<uint8_t, 4> client;
    uint32_t number;
    uint32_t time;
};

class Framing {
  public:
    virtual ~Framing() = default;

    // Where the connection leads to. This comes first, and once.
    virtual void begin(Bytes destination, std::vector<uint8_t>& out) = 0;
    virtual void add(Bytes data, std::vector<uint8_t>& out) = 0;

    // Gives the size of the frame that the bytes begin with, and adds its data; 0: it isn't whole.
    // After an error the stream is lost.
    virtual Result<size_t> take(Bytes frames, std::vector<uint8_t>& out) = 0;
};

std::unique_ptr<Framing> make_framing(std::shared_ptr<const Account> account,
                                      Connection connection);

// What datagrams carry behind their address and payload.
void add_suffix(const Account& account, std::vector<uint8_t>& packet);
Result<> take_suffix(const Account& account, std::vector<uint8_t>& packet);

}  // namespace torvale::ssr
