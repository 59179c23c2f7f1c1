#include "proxy/vless/encryption_options.h"

#include <algorithm>
#include <numeric>
#include <string>
#include <utility>

#include "base/base64.h"
#include "base/number.h"
#include "base/random.h"
#include "base/text.h"

namespace torvale {
namespace {

constexpr size_t kShortestKey = 20;  // in letters; what is shorter is a rule

uint32_t draw_between(uint32_t a, uint32_t b) {
    const auto [low, high] = std::minmax(a, b);
    return low == high ? low : low + uint32_t(random_below(high - low));
}

Result<EncryptionLook> parse_look(std::string_view word) {
    if (word == "native") return EncryptionLook::Records;
    if (word == "xorpub") return EncryptionLook::MaskedKeys;
    if (word == "random") return EncryptionLook::Noise;
    return encryption_error("invalid appearance mode");
}

Result<PaddingRule> parse_rule(std::string_view text) {
    std::vector<uint32_t> numbers;
    for (std::string_view piece : Split(text, '-')) {
        if (numbers.size() == 3) break;
        const auto number = parse_written_number<uint32_t>(piece);
        if (!number) return encryption_error("invalid padding length/gap");
        numbers.push_back(*number);
    }
    if (numbers.size() < 3) return encryption_error("invalid padding length/gap");
    return PaddingRule{numbers[0], numbers[1], numbers[2]};
}

Result<> check_padding(const std::vector<PaddingRule>& rules) {
    constexpr uint32_t kShortest = 35;
    constexpr uint64_t kLongest = 65553;
    const PaddingRule& first = rules.front();
    if (first.percent < 100 || std::min(first.low, first.high) < kShortest)
        return encryption_error("first padding length must not be smaller than 35");
    uint64_t total = 0;
    for (size_t i = 0; i < rules.size(); i += 2)
        total += std::max(rules[i].low, rules[i].high);
    if (total > kLongest)
        return encryption_error("total padding length must not be larger than 65553");
    return {};
}

struct Parts {
    EncryptionLook look = EncryptionLook::Records;
    std::string_view tickets;
    std::vector<std::vector<uint8_t>> keys;
    std::vector<std::string_view> padding;
};

Result<Parts> parse_parts(std::string_view text, std::string_view what) {
    std::vector<std::string_view> words;
    for (std::string_view word : Split(text, '.'))
        words.push_back(word);
    if (words.size() < 4 || words[0] != "mlkem768x25519plus")
        return encryption_error("invalid " + std::string(what) + " value");
    Parts parts{.look = TRY(parse_look(words[1])), .tickets = words[2]};
    for (std::string_view word : std::span(words).subspan(3)) {
        if (word.size() >= kShortestKey) {
            std::string text(word);
            std::erase_if(text, [](char c) { return c == '\r' || c == '\n'; });
            auto key = from_base64(text, Base64::UrlSafe, Base64Form::Unpadded);
            if (!key) return encryption_error(key.error().text());
            parts.keys.push_back(std::move(*key));
        } else if (!word.empty()) {
            parts.padding.push_back(word);
        }
    }
    return parts;
}

Result<std::vector<PaddingRule>> parse_padding(const std::vector<std::string_view>& words) {
    std::vector<PaddingRule> rules;
    for (std::string_view word : words)
        rules.push_back(TRY(parse_rule(word)));
    if (rules.empty()) rules = {{100, 111, 1111}, {75, 0, 111}, {50, 0, 3333}};
    TRY(check_padding(rules));
    return rules;
}

template <size_t kSize>
std::array<uint8_t, kSize> array_of(const std::vector<uint8_t>& bytes) {
    std::array<uint8_t, kSize> array;
    std::ranges::copy(bytes, array.begin());
    return array;
}

}  // namespace

uint32_t PaddingRule::draw() const {
    return random_below(100) > percent ? 0 : draw_between(low, high);
}

size_t PaddingPlan::total() const {
    return std::accumulate(pieces.begin(), pieces.end(), size_t{0});
}

PaddingPlan PaddingPlan::draw(const std::vector<PaddingRule>& rules) {
    PaddingPlan plan;
    for (size_t i = 0; i < rules.size(); ++i) {
        const uint32_t number = rules[i].draw();
        if (i % 2 == 0)
            plan.pieces.push_back(number);
        else
            plan.pauses.emplace_back(number);
    }
    return plan;
}

Bytes bytes_of(const EncryptionPublicKey& key) {
    return std::visit([](const auto& bytes) { return Bytes(bytes); }, key);
}

EncryptionPublicKey public_key_of(const EncryptionPrivateKey& key) {
    return std::visit([](const auto& own) { return EncryptionPublicKey(own.public_key()); }, key);
}

Result<ClientEncryption> ClientEncryption::parse(std::string_view text) {
    Parts parts = TRY(parse_parts(text, "encryption"));
    ClientEncryption encryption{.look = parts.look, .resumes = parts.tickets == "0rtt"};
    if (!is_one_of(parts.tickets, {"0rtt", "1rtt"})) return encryption_error("invalid RTT mode");
    for (const std::vector<uint8_t>& key : parts.keys) {
        if (key.size() == sizeof(X25519PublicKey)) {
            encryption.keys.emplace_back(array_of<sizeof(X25519PublicKey)>(key));
        } else if (key.size() == sizeof(MlKemPublicKey)) {
            const MlKemPublicKey public_key = array_of<sizeof(MlKemPublicKey)>(key);
            if (!ml_kem_seal(public_key))
                return encryption_error("non-canonical ML-KEM-768 public key");
            encryption.keys.emplace_back(public_key);
        } else {
            return encryption_error("invalid public key length");
        }
    }
    if (encryption.keys.empty()) return encryption_error("empty public keys");
    encryption.padding = TRY(parse_padding(parts.padding));
    return encryption;
}

uint16_t ServerEncryption::draw_ticket_lifetime() const {
    if (ticket_to == 0) return uint16_t(ticket_from * (50 + random_below(50)) / 100);
    return uint16_t(draw_between(ticket_from, ticket_to));
}

Result<ServerEncryption> ServerEncryption::parse(std::string_view text) {
    constexpr size_t kX25519 = 32, kMlKem = 64;
    Parts parts = TRY(parse_parts(text, "decryption"));
    ServerEncryption encryption{.look = parts.look};
    if (parts.tickets.ends_with('s')) parts.tickets.remove_suffix(1);
    const auto range = split_once(parts.tickets, "-");
    const auto from = parse_written_number<uint16_t>(range ? range->first : parts.tickets),
               to = parse_written_number<uint16_t>(range ? range->second : "0");
    if (!from || !to) return encryption_error("decryption ticket seconds must be in 0..=65535");
    encryption.ticket_from = *from;
    encryption.ticket_to = *to;
    for (std::vector<uint8_t>& key : parts.keys) {
        if (key.size() == kX25519)
            encryption.keys.emplace_back(X25519PrivateKey(std::span(key).first<kX25519>()));
        else if (key.size() == kMlKem)
            encryption.keys.emplace_back(MlKemPrivateKey(std::span(key).first<kMlKem>()));
        else
            return encryption_error("invalid secret key length");
        wipe(key);
    }
    if (encryption.keys.empty()) return encryption_error("empty secret keys");
    encryption.padding = TRY(parse_padding(parts.padding));
    return encryption;
}

std::unexpected<Error> encryption_error(std::string_view what) {
    return fail(ErrorKind::InvalidData, "VLESS encryption: " + std::string(what));
}

}  // namespace torvale
