#include "crypto/age.h"

#include <algorithm>
#include <array>
#include <optional>

#include "base/base64.h"
#include "base/byte_budget.h"
#include "base/text.h"
#include "crypto/aead.h"
#include "crypto/hkdf.h"

namespace torvale {
namespace {

constexpr std::string_view kBegin = "-----BEGIN AGE ENCRYPTED FILE-----";
constexpr std::string_view kEnd = "-----END AGE ENCRYPTED FILE-----";
constexpr std::string_view kVersion = "age-encryption.org/v1\n";
constexpr size_t kLineLength = 64;  // of all encoded text
constexpr size_t kChunkSize = 64 * 1024 + Aead::kTagSize;
constexpr size_t kNonceSize = 16;

using FileKey = Secret<16>;

std::unexpected<Error> refuse(std::string_view what) {
    return fail(ErrorKind::InvalidData, std::string(what));
}

// The 32 bytes in "AGE-SECRET-KEY-1...", which is Bech32 in capitals.
std::optional<Secret<32>> decode_identity(std::string_view text) {
    constexpr std::string_view kPrefix = "age-secret-key-";
    constexpr std::string_view kAlphabet = "qpzry9x8gf2tvdw0s3jn54khce6mua7l";
    constexpr size_t kChecksumLength = 6;
    constexpr uint32_t kGenerator[] = {0x3b6a57b2, 0x26508e6d, 0x1ea119fa, 0x3d4233dd, 0x2a1462b3};

    const std::string lower = to_lower(text);
    if ((text != lower && text != to_upper(text)) || !lower.starts_with(kPrefix) ||
        lower.size() != kPrefix.size() + 1 + 52 + kChecksumLength || lower[kPrefix.size()] != '1')
        return {};

    uint32_t checksum = 1;
    auto feed = [&](uint32_t value) {
        const uint32_t top = checksum >> 25;
        checksum = (checksum & 0x1ffffff) << 5 ^ value;
        for (int i = 0; i < 5; ++i)
            if (top >> i & 1) checksum ^= kGenerator[i];
    };
    for (char c : kPrefix)
        feed(static_cast<uint32_t>(c) >> 5);
    feed(0);
    for (char c : kPrefix)
        feed(static_cast<uint32_t>(c) & 31);

    Secret<32> key;
    uint32_t bits = 0;
    int bit_count = 0;
    size_t filled = 0;
    const std::string_view data = std::string_view(lower).substr(kPrefix.size() + 1);
    for (size_t i = 0; i < data.size(); ++i) {
        const size_t value = kAlphabet.find(data[i]);
        if (value == kAlphabet.npos) return {};
        feed(static_cast<uint32_t>(value));
        if (i >= data.size() - kChecksumLength) continue;
        bits = bits << 5 | static_cast<uint32_t>(value);
        bit_count += 5;
        if (bit_count >= 8 && filled < key.size()) {
            bit_count -= 8;
            key[filled++] = static_cast<uint8_t>(bits >> bit_count);
        }
    }
    const bool has_stray_bits = bits & ((1u << bit_count) - 1);
    if (checksum != 1 || has_stray_bits) return {};
    return key;
}

Result<std::vector<uint8_t>> remove_armor(std::string_view text) {
    text = trim(text);
    if (!text.starts_with(kBegin) || !text.ends_with(kEnd) ||
        text.size() < kBegin.size() + kEnd.size())
        return refuse("invalid armor: the last line is missing");
    text.remove_prefix(kBegin.size());
    text.remove_suffix(kEnd.size());

    std::string encoded;
    encoded.reserve(text.size());
    bool ended = false;
    for (std::string_view line : Split(trim(text), '\n')) {
        if (line.ends_with('\r')) line.remove_suffix(1);
        if (ended || line.size() > kLineLength) return refuse("invalid armor: wrong line length");
        ended = line.size() < kLineLength;
        encoded += line;
    }
    auto bytes = from_base64(encoded);
    if (!bytes) return refuse("invalid armor: not Base64");
    return bytes;
}

std::optional<std::string_view> take_line(std::string_view& text) {
    auto parts = split_once(text, "\n");
    if (!parts) return {};
    text = parts->second;
    return parts->first;
}

// One recipient's way to the file key.
struct Stanza {
    std::vector<std::string_view> arguments;
    std::vector<uint8_t> body;
};

struct Header {
    std::vector<Stanza> stanzas;
    std::string_view text;  // what the checksum covers
    std::vector<uint8_t> mac;
    std::string_view payload;
};

Result<Header> read_header(std::string_view file) {
    if (!file.starts_with(kVersion)) return refuse("unknown format version");
    Header header;
    std::string_view rest = file.substr(kVersion.size());
    while (auto line = take_line(rest)) {
        if (line->starts_with("--- ")) {
            const size_t end = static_cast<size_t>(line->data() - file.data()) + 3;
            header.text = file.substr(0, end);
            header.mac = TRY(from_base64(line->substr(4), Base64::Standard, Base64Form::Lenient));
            header.payload = rest;
            return header;
        }
        if (!line->starts_with("-> ")) break;

        Stanza stanza;
        for (std::string_view argument : Split(line->substr(3), ' '))
            stanza.arguments.push_back(argument);
        std::string body;
        do {
            line = take_line(rest);
            if (!line || line->size() > kLineLength) return refuse("invalid header");
            body += *line;
        } while (line->size() == kLineLength);
        stanza.body = TRY(from_base64(body, Base64::Standard, Base64Form::Lenient));
        header.stanzas.push_back(std::move(stanza));
    }
    return refuse("invalid header");
}

std::optional<FileKey> unwrap(const Stanza& stanza, const X25519PrivateKey& identity) {
    if (stanza.arguments.size() != 2 || stanza.arguments[0] != "X25519" ||
        stanza.body.size() != FileKey().size() + Aead::kTagSize)
        return {};
    auto share = from_base64(stanza.arguments[1], Base64::Standard, Base64Form::Lenient);
    X25519PublicKey sender;
    if (!share || share->size() != sender.size()) return {};
    std::ranges::copy(*share, sender.begin());
    auto secret = identity.agree(sender);
    if (!secret) return {};

    std::array<uint8_t, 64> salt;
    std::ranges::copy(identity.public_key(), std::ranges::copy(sender, salt.begin()).out);
    Secret<32> wrap_key;
    hkdf(Hash::Sha256, salt, *secret, as_bytes("age-encryption.org/v1/X25519"), wrap_key);

    Secret<32> opened;  // the key and its tag
    std::ranges::copy(stanza.body, opened.begin());
    constexpr std::array<uint8_t, 12> kNonce{};
    if (!Aead(Aead::Kind::ChaCha20Poly1305, wrap_key).open(kNonce, {}, opened)) return {};
    FileKey key;
    std::copy_n(opened.begin(), key.size(), key.begin());
    return key;
}

std::optional<FileKey> find_key(const Header& header,
                                const std::vector<X25519PrivateKey>& identities) {
    for (const X25519PrivateKey& identity : identities)
        for (const Stanza& stanza : header.stanzas)
            if (auto key = unwrap(stanza, identity)) return key;
    return {};
}

// The payload is a row of chunks, the last of them marked in its nonce.
Result<std::string> decrypt_payload(std::string_view payload, const FileKey& key, uint64_t most) {
    if (payload.size() < kNonceSize + Aead::kTagSize) return refuse("the payload is cut short");
    Secret<32> stream_key;
    hkdf(Hash::Sha256, as_bytes(payload.substr(0, kNonceSize)), key, as_bytes("payload"),
         stream_key);
    const Aead aead(Aead::Kind::ChaCha20Poly1305, stream_key);
    payload.remove_prefix(kNonceSize);

    ByteBudget budget(most);
    std::string text;
    std::vector<uint8_t> chunk;
    for (uint64_t number = 0; !payload.empty(); ++number) {
        const std::string_view sealed = payload.substr(0, kChunkSize);
        payload.remove_prefix(sealed.size());
        if (sealed.size() < Aead::kTagSize || (sealed.size() == Aead::kTagSize && number > 0))
            return refuse("the payload is cut short");
        std::array<uint8_t, 12> nonce{};
        for (int i = 0; i < 8; ++i)
            nonce[10 - i] = static_cast<uint8_t>(number >> 8 * i);
        nonce[11] = payload.empty();

        TRY(budget.spend(sealed.size() - Aead::kTagSize));
        chunk.assign(sealed.begin(), sealed.end());
        if (!aead.open(nonce, {}, chunk)) return refuse("the payload is damaged");
        text.append(chunk.begin(), chunk.end() - Aead::kTagSize);
    }
    return text;
}

}  // namespace

bool is_age_file(std::string_view bytes) {
    return bytes.starts_with(kBegin);
}

Result<std::vector<X25519PrivateKey>> parse_age_identities(std::string_view text) {
    constexpr std::string_view kPostQuantum = "AGE-SECRET-KEY-PQ-";
    std::vector<X25519PrivateKey> identities;
    size_t number = 0;
    for (std::string_view line : Split(text, '\n')) {
        ++number;
        line = trim(line);
        if (to_upper(line).starts_with(kPostQuantum))
            return refuse("post-quantum (AGE-SECRET-KEY-PQ-1) keys are not supported by this core");
        if (line.empty() || line.starts_with('#')) continue;
        auto key = decode_identity(line);
        if (!key) return refuse("no age secret key on line " + std::to_string(number));
        identities.emplace_back(*key);
    }
    if (identities.empty()) return refuse("no age secret key");
    return identities;
}

Result<std::string> decrypt_age_file(std::string_view armored, std::string_view identities,
                                     uint64_t most) {
    std::vector<X25519PrivateKey> keys;
    if (!identities.empty()) keys = TRY(parse_age_identities(identities));
    const std::vector<uint8_t> file = TRY(remove_armor(armored));
    const Header header = TRY(read_header(as_text(file)));
    auto key = find_key(header, keys);
    if (!key) return refuse("no key opens this file");

    Secret<32> mac_key;
    hkdf(Hash::Sha256, {}, *key, as_bytes("header"), mac_key);
    if (!is_equal_secret(hmac_of(Hash::Sha256, mac_key, as_bytes(header.text)), header.mac))
        return refuse("the header is damaged");
    return decrypt_payload(header.payload, *key, most);
}

}  // namespace torvale
