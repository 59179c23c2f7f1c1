/*
 * Builds the client's opening message and derives the session's keys from the server's answer. The
 * constructor draws random bytes, request sends them, and finish mixes the same ones with the
 * server's, so both calls have to be made on the same object. finish can be called again as more
 * text arrives: until the answer is there it leaves the text as it is and returns no keys, and
 * then it removes just the answer, so that what follows stays for the next reader.
 */
#include "proxy/openvpn/key_exchange.h"

#include <algorithm>

#include "base/big_endian.h"
#include "base/random.h"
#include "crypto/hash.h"

namespace torvale::openvpn {
namespace {

constexpr uint8_t kMethod = 2;
constexpr size_t kRandoms = 5;   // where they begin in the server's message
constexpr size_t kStrings = 69;  // and the strings behind them

void append(std::vector<uint8_t>& out, Bytes bytes) {
    out.insert(out.end(), bytes.begin(), bytes.end());
}

// With its length, in which a last zero byte counts.
void append_string(std::vector<uint8_t>& out, std::string_view text) {
    // With the zero byte the length comes to 65535 at most, which is all that two bytes hold;
    // longer texts are cut.
    constexpr size_t kLongest = 65534;
    text = text.substr(0, kLongest);
    // "abc" gets length 4; an empty text gets length 0 and no zero byte.
    const size_t size = text.empty() ? 0 : text.size() + 1;
    out.push_back(uint8_t(size >> 8));
    out.push_back(uint8_t(size));
    append(out, as_bytes(text));
    if (size) out.push_back(0);
}

// The pseudo-random function of TLS 1.0: each half of the secret goes through a hash of its own.
void expand(Bytes secret, std::initializer_list<Bytes> seeds, std::span<uint8_t> out) {
    std::vector<uint8_t> seed;
    for (const Bytes piece : seeds)
        append(seed, piece);
    // The pieces of both hashes are XORed into the output, so it has to start from zeros.
    std::ranges::fill(out, uint8_t{0});
    for (const auto& [hash, half] : {std::pair(Hash::Md5, secret.first(secret.size() / 2)),
                                     {Hash::Sha1, secret.last(secret.size() / 2)}}) {
        const Hmac keyed(hash, half);
        const auto next = [&](Bytes data) { return Hmac(keyed).add(data).finish(); };
        Digest link = next(seed);
        for (size_t at = 0; at < out.size();) {
            const Digest piece = Hmac(keyed).add(link).add(seed).finish();
            // The last piece is cut to fit: 48 bytes take three MD5 pieces of 16, and SHA1 pieces
            // of 20, 20 and 8.
            for (size_t i = 0; i < piece.length && at < out.size(); ++i)
                out[at++] ^= piece.bytes[i];
            link = next(link);
        }
    }
}

// Whether the next message of the server stands there, maybe behind zeros.
bool is_next_message(Bytes bytes) {
    std::string_view text = as_text(bytes);
    text.remove_prefix(std::min(text.find_first_not_of('\0'), text.size()));
    return std::ranges::any_of(
        std::initializer_list<std::string_view>{"PUSH_REPLY", "PUSH_REQUEST", "AUTH_FAILED",
                                                "AUTH_PENDING", "INFO", "RESTART", "HALT", "EXIT",
                                                "CR_RESPONSE"},
        [text](std::string_view word) { return text.starts_with(word); });
}

// Servers may leave out any string but the first. All that they say at once is there at once, so
// nothing is waited for behind it.
size_t end_of_message(Bytes message) {
    // Stays 0 until the first string is complete, which finish takes as a sign to wait.
    size_t end = 0;
    for (size_t at = kStrings, count = 0; count < 4 && at + 2 <= message.size(); ++count) {
        // Without this, the letters PU of a PUSH_REPLY that follows would be read as a length of
        // 20565. The first string is exempt, as it can't be left out.
        if (count && is_next_message(message.subspan(at))) break;
        at += 2 + big_endian<uint16_t>(message.subspan(at, 2));
        if (at > message.size()) break;
        end = at;
    }
    return end;
}

}  // namespace

KeyExchange::KeyExchange() {
    fill_random(secret_);
    fill_random(first_random_);
    fill_random(second_random_);
}

std::vector<uint8_t> KeyExchange::request(std::string_view options, const Credentials& credentials,
                                          std::string_view peer_info) const {
    std::vector<uint8_t> message{0, 0, 0, 0, kMethod};
    for (const Bytes random : {Bytes(secret_), Bytes(first_random_), Bytes(second_random_)})
        append(message, random);
    append_string(message, options);
    append_string(message, credentials.username);
    append_string(message, credentials.password);
    append_string(message, peer_info);
    return message;
}

Result<std::optional<KeyBlock>> KeyExchange::finish(std::string& text, const SessionId& own,
                                                    const SessionId& server) const {
    const Bytes message = as_bytes(text);
    if (message.size() < kStrings) return std::nullopt;
    if (big_endian<uint32_t>(message.first(4)) != 0)
        return fail(ErrorKind::InvalidData, "malformed OpenVPN key method 2 prefix");
    if ((message[4] & 0x0F) != kMethod)
        return fail(ErrorKind::InvalidData,
                    "unsupported OpenVPN key method " + std::to_string(message[4]));
    const size_t end = end_of_message(message);
    if (end == 0) return std::nullopt;

    const Bytes first = message.subspan(kRandoms, 32);
    const Bytes second = message.subspan(kRandoms + 32, 32);
    Secret<48> master;
    // Two steps: the client's secret and the first random bytes of both sides make the master
    // secret; that, the second random bytes and both session ids make the keys.
    expand(secret_, {as_bytes("OpenVPN master secret"), first_random_, first}, master);
    KeyBlock keys;
    expand(master, {as_bytes("OpenVPN key expansion"), second_random_, second, own, server},
           keys.bytes);
    // Has to come after both expansions, because the server's random bytes are views into this
    // text.
    text.erase(0, end);
    return keys;
}

}  // namespace torvale::openvpn
