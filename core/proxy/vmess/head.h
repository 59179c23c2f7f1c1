#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <optional>
#include <vector>

#include "base/address.h"
#include "base/error.h"
#include "crypto/aes.h"
#include "crypto/uuid.h"
#include "net/stream_reader.h"
#include "proxy/vmess/keys.h"

// What both ends of VMess say before any payload. A client proves by the time that it knows a
// user's id, and says how the payload will travel and where it wants to go.
namespace torvale::vmess {

enum class Cipher : uint8_t { AesFeedback = 1, AesGcm = 3, ChaCha20 = 4, None = 5 };
enum class Command : uint8_t { Connect = 1, Datagrams = 2, Frames = 3 };

struct Options {
    static constexpr uint8_t kChunks = 1, kMaskedLengths = 4, kPadding = 8, kSealedLengths = 16;

    uint8_t bits = 0;  // without chunks, the payload travels as it is

    bool has(uint8_t option) const { return (bits & option) != 0; }
};

// How the payload travels, both ways.
struct Body {
    Key key;  // the client's
    Options options;
    Cipher cipher = Cipher::AesGcm;
};

struct Request {
    Body body;
    uint8_t echo = 0;  // the first byte of the server's answer
    Command command = Command::Connect;
    std::optional<Address> destination;  // mux frames have their own
};

using Time = std::chrono::system_clock::time_point;

// The 16 bytes at the front, by which a server finds the user: they hold the time, and are never
// the same twice.
using Proof = std::array<uint8_t, 16>;
AesBlockDecipher proof_cipher(const Secret<16>& user_key);
std::optional<Time> read_proof(const AesBlockDecipher& cipher, Proof proof);  // absent: not his

// A request as it goes over the wire. The old way is for servers that know no other.
Result<std::vector<uint8_t>> write_request(const Request& request, const Uuid& user, Time now);
Result<std::vector<uint8_t>> write_old_request(const Request& request, const Uuid& user, Time now);

// Takes the request of the user with this key, proof included, and nothing of what follows.
Task<Result<Request>> read_request(StreamReader* reader, const Secret<16>* user_key);

std::vector<uint8_t> write_answer(const Request& request);

// The length of the answer at the front of the bytes; absent while they end before it does.
Result<std::optional<size_t>> read_answer(const Key& answer_key, Bytes bytes);

// The same in the old way, where the answer goes through this cipher, which is fresh until then.
Result<std::optional<size_t>> read_old_answer(uint8_t echo, Bytes bytes, AesFeedbackCipher& cipher);

}  // namespace torvale::vmess
