#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "async/loop.h"
#include "async/sync.h"
#include "async/task.h"
#include "net/stream_reader.h"
#include "ssh/message.h"
#include "ssh/packet_cipher.h"
#include "ssh/public_key.h"

namespace torvale::ssh {

class KeyExchange;

// Decides whether this is the server's key, before anything secret is said.
using CheckHostKey = std::function<Task<Result<>>(PublicKey)>;

// Carries messages to and from a server, encrypted by keys that change from time to time. One task
// reads and another one runs `write_messages`; both end with the connection.
class Transport {
  public:
    struct Options {
        std::string name;                              // that this end greets with: "SSH-2.0-..."
        std::vector<std::string> host_key_algorithms;  // in the order of preference
        CheckHostKey check_host_key;
    };

    Transport(std::unique_ptr<Stream> below, Options options);
    ~Transport();

    // Up to the first keys. Must be through before the first `read`.
    Task<Result<>> begin();

    // The next message that isn't about the transport itself, never an empty one.
    Task<Result<Buffer>> read();

    // Leaves as soon as it may, in order. A peer that makes this end answer without reading
    // anything itself is given up.
    void send(Buffer message);
    void send(Writer message) { send(Buffer::copy_of(message.take())); }
    Task<Result<>> write_messages();

    // Bytes that wait to leave; `sent` wakes whenever some have left.
    size_t waiting() const { return waiting_; }
    WaitList& sent() { return sent_; }

    // How many messages were given to `send`, and how many of those the stream below has taken.
    uint64_t given_count() const { return given_count_; }
    uint64_t sent_count() const { return sent_count_; }

    Clock::time_point last_heard() const { return last_heard_; }
    Bytes session() const { return session_; }            // what only both ends know of
    bool knows_signature(std::string_view method) const;  // as far as the server has said

  private:
    struct Direction {
        std::unique_ptr<PacketCipher> cipher = PacketCipher::none();
        uint32_t number = 0;  // of the next packet
        uint64_t bytes = 0;   // under these keys
    };
    struct Choice {
        std::string_view method, host_key, ciphers[2], macs[2];  // to the server, and from there
        bool skips_guess = false;
    };
    struct Secrets;

    Task<Result<std::string>> read_greeting();
    Task<Result<Buffer>> read_packet();
    Task<Result<Buffer>> expect(Message kind);
    Result<> take_own(Message kind, Bytes message);

    void begin_exchange();
    Task<Result<>> exchange_keys(Buffer proposal);
    Result<Choice> choose(Bytes proposal) const;
    void say(Writer message, std::unique_ptr<PacketCipher> next = nullptr);

    void seal(Bytes message, Buffer& batch);
    bool wants_new_keys() const;

    const std::unique_ptr<Stream> below_;
    const Options options_;
    StreamReader reader_;
    std::string server_name_;
    Clock::time_point last_heard_;

    Direction in_, out_;
    Clock::time_point keys_since_;
    std::vector<uint8_t> session_;
    std::optional<PublicKey> host_key_;  // that was found to be right
    std::vector<uint8_t> proposal_;      // this end's; nothing but the exchange may leave meanwhile
    bool is_strict_ = false;  // foreign messages end the first exchange, and numbers restart
    std::string signature_methods_;

    struct Step {
        std::vector<uint8_t> message;
        std::unique_ptr<PacketCipher> next;  // for all that follows
    };
    std::deque<Step> exchange_;
    std::deque<Buffer> messages_;
    size_t waiting_ = 0;
    uint64_t given_count_ = 0, sent_count_ = 0;
    WaitList to_write_, sent_;
};

}  // namespace torvale::ssh
