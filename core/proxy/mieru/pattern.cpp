#include "proxy/mieru/pattern.h"

#include <fmt/format.h>

#include <optional>
#include <string>
#include <utility>

#include "base/base64.h"
#include "base/big_endian.h"
#include "base/byte_reader.h"
#include "base/hex.h"
#include "base/random.h"
#include "base/text.h"
#include "base/utf8.h"
#include "crypto/hash.h"

namespace torvale::mieru {
namespace {

constexpr uint32_t kNonceSize = 12;  // that may be shaped

// One of a protobuf message: a number, or bytes.
struct Field {
    uint64_t name;
    std::optional<uint64_t> number;
    Bytes bytes;

    template <class T>
    std::optional<T> as() const {
        return number ? std::optional(static_cast<T>(static_cast<uint32_t>(*number)))
                      : std::nullopt;
    }
    std::optional<bool> flag() const {
        return number ? std::optional(uint32_t(*number) != 0) : std::nullopt;
    }
};

uint64_t take_varint(ByteReader& reader) {
    uint64_t number = 0;
    for (int shift = 0; shift < 70; shift += 7) {
        const uint8_t byte = reader.byte();
        if (shift < 64) number |= uint64_t{byte & 0x7fu} << shift;
        if (byte < 0x80) return number;
    }
    (void)reader.bytes(UINT64_MAX);  // too long, which counts as cut off
    return 0;
}

Result<std::vector<Field>> read_fields(Bytes message) {
    std::vector<Field> fields;
    ByteReader reader(message);
    while (!reader.left().empty()) {
        const uint64_t key = take_varint(reader);
        Field field{key >> 3, {}, {}};
        switch (key & 7) {
            case 0:
                field.number = take_varint(reader);
                break;
            case 1:
            case 5:
                (void)reader.bytes((key & 7) == 1 ? 8 : 4);
                field.number = 0;
                break;
            case 2:
                field.bytes = reader.bytes(take_varint(reader));
                break;
            default:
                return fail(ErrorKind::InvalidData, "unsupported protobuf wire type");
        }
        if (reader.has_failed()) return fail(ErrorKind::InvalidData, "truncated protobuf");
        fields.push_back(field);
    }
    return fields;
}

struct Written {
    std::optional<int32_t> seed;
    bool varies_all = false;
    struct {
        std::optional<bool> enable;
        std::optional<int32_t> longest_pause;
    } cuts;
    struct {
        std::optional<uint32_t> kind;
        std::optional<bool> all_datagrams;
        std::optional<int32_t> least, most;
        std::vector<std::string> texts;
    } nonces;
    struct {
        std::optional<int32_t> before, behind;
    } padding;
    struct {
        std::optional<uint32_t> mode, rotation;
    } low_entropy;
};

// The values of a message within the message, in place of those of an earlier one.
template <class Part, class Take>
Result<> read_part(const Field& field, Part& part, Take take) {
    if (field.number) return {};
    part = {};
    for (const Field& inner : TRY(read_fields(field.bytes)))
        take(inner, part);
    return {};
}

Result<Written> read_message(Bytes message) {
    Written written;
    for (const Field& field : TRY(read_fields(message))) {
        if (field.name == 1 && field.number) written.seed = field.as<int32_t>();
        if (field.name == 2 && field.number) written.varies_all = *field.number != 0;
        if (field.name == 3)
            TRY(read_part(field, written.cuts, [](const Field& inner, auto& cuts) {
                if (inner.name == 1) cuts.enable = inner.flag();
                if (inner.name == 2 && inner.number) cuts.longest_pause = inner.as<int32_t>();
            }));
        if (field.name == 4)
            TRY(read_part(field, written.nonces, [](const Field& inner, auto& nonces) {
                if (inner.name == 1 && inner.number) nonces.kind = inner.as<uint32_t>();
                if (inner.name == 2) nonces.all_datagrams = inner.flag();
                if (inner.name == 3 && inner.number) nonces.least = inner.as<int32_t>();
                if (inner.name == 4 && inner.number) nonces.most = inner.as<int32_t>();
                if (inner.name == 5 && !inner.number)
                    nonces.texts.push_back(repair_utf8(std::string(as_text(inner.bytes))));
            }));
        if (field.name == 5)
            TRY(read_part(field, written.padding, [](const Field& inner, auto& padding) {
                if (inner.name == 1 && inner.number) padding.before = inner.as<int32_t>();
                if (inner.name == 2 && inner.number) padding.behind = inner.as<int32_t>();
            }));
        if (field.name == 6)
            TRY(read_part(field, written.low_entropy, [](const Field& inner, auto& low_entropy) {
                if (inner.name == 1 && inner.number) low_entropy.mode = inner.as<uint32_t>();
                if (inner.name == 2 && inner.number) low_entropy.rotation = inner.as<uint32_t>();
            }));
    }
    return written;
}

Result<> check(const Written& written) {
    // Negative numbers are out of range, too.
    const auto within = [](std::string_view what, auto number, uint32_t most) -> Result<> {
        if (!number || uint32_t(*number) <= most) return {};
        return fail(ErrorKind::InvalidData, fmt::format("{} {} is out of range", what, *number));
    };
    TRY(within("TCPFragment maxSleepMs", written.cuts.longest_pause, 100));
    const auto& [kind, all, least, most, texts] = written.nonces;
    TRY(within("NoncePattern minLen", least, kNonceSize));
    TRY(within("NoncePattern maxLen", most, kNonceSize));
    if (least && most && *most < *least)
        return fail(ErrorKind::InvalidData,
                    fmt::format("NoncePattern minLen {} is greater than maxLen {}", *least, *most));
    for (const std::string& text : texts) {
        const auto nonce = from_hex(text);
        if (!nonce)
            return fail(ErrorKind::InvalidData,
                        fmt::format("NoncePattern customHexStrings {} is not a valid hex string",
                                    quote(text)));
        if (nonce->size() > kNonceSize)
            return fail(ErrorKind::InvalidData,
                        "NoncePattern customHexStrings is longer than 12 bytes");
    }
    TRY(within("PaddingPattern maxMiddlePaddingLen", written.padding.before, 255));
    TRY(within("PaddingPattern maxEndPaddingLen", written.padding.behind, 255));
    const auto& [mode, rotation] = written.low_entropy;
    if (mode && *mode > 4)
        return fail(ErrorKind::InvalidData,
                    fmt::format("LowEntropyPattern mode {} is invalid", *mode));
    if (rotation && *rotation > 15 && (*rotation % 16 != 0 || *rotation > 240))
        return fail(ErrorKind::InvalidData,
                    fmt::format("LowEntropyPattern maskRotation {} is invalid", *rotation));
    return {};
}

// What a seed says about a value that isn't written: any number below `count`.
uint32_t pick(int32_t seed, std::string_view name, uint32_t count) {
    const Digest hash = hash_of(Hash::Sha256, as_bytes(fmt::format("{}:{}", seed, name)));
    return (big_endian<uint32_t>(Bytes(hash).first(4)) & 0x7fffffff) % count;
}

TrafficPattern settle(const Written& written) {
    const int32_t seed = written.seed ? *written.seed : int32_t(random_below(INT32_MAX));
    const auto pick = [seed](std::string_view name, uint32_t count) {
        return mieru::pick(seed, name, count);
    };
    const bool varies = written.varies_all;
    TrafficPattern pattern;

    const auto& cuts = written.cuts;
    pattern.cuts_writes = cuts.enable.value_or(varies && pick("tcpFragment.enable", 2) == 1);
    pattern.longest_pause = std::chrono::milliseconds(
        cuts.longest_pause.value_or(varies ? pick("tcpFragment.maxSleepMs", 100) + 1 : 0));

    using enum TrafficPattern::NonceKind;
    const auto& nonces = written.nonces;
    const uint32_t kind =
        nonces.kind.value_or(varies ? pick("nonce.type", 3) : 1 + (pick("nonce.type", 2) != 0));
    pattern.nonces = kind <= uint32_t(Fixed) ? TrafficPattern::NonceKind(kind) : Plain;
    const uint32_t least = nonces.least ? uint32_t(*nonces.least)
                           : varies     ? pick("nonce.minLen", kNonceSize + 1)
                                        : pick("nonce.minLen", 7) + 6;
    pattern.least_shaped = least;
    pattern.most_shaped =
        nonces.most ? uint32_t(*nonces.most) : pick("nonce.maxLen", kNonceSize + 1 - least) + least;
    pattern.shapes_all_datagrams =
        nonces.all_datagrams.value_or(pick("nonce.applyToAllUDPPacket", 2) == 1);
    for (const std::string& text : nonces.texts)
        pattern.fixed_nonces.push_back(from_hex(text).value());

    const uint32_t before = pick("padding.maxMiddlePaddingLen", 256);
    pattern.most_before = uint8_t(written.padding.before.value_or(before < 128 ? 0 : before - 128));
    pattern.most_behind = uint8_t(
        written.padding.behind.value_or(varies ? pick("padding.maxEndPaddingLen", 256) : 255));

    const auto& [mode, rotation] = written.low_entropy;
    pattern.low_entropy_mode = uint8_t(mode.value_or(varies ? pick("lowEntropy.mode", 5) : 0));
    const uint32_t turn = pick("lowEntropy.maskRotation", 31);
    pattern.mask_rotation = uint8_t(rotation.value_or(turn > 15 ? 16 * turn - 240 : turn));
    return pattern;
}

}  // namespace

Result<TrafficPattern> TrafficPattern::read(std::string_view text) {
    const auto message = from_base64(text);
    if (!message)
        return fail(ErrorKind::InvalidData,
                    "decode base64 string failed: " + message.error().text());
    const auto invalid = [](const Error& error) {
        return fail(ErrorKind::InvalidData, "TrafficPattern is invalid: " + error.text());
    };
    const auto written = read_message(*message);
    if (!written) return invalid(written.error());
    if (const auto checked = check(*written); !checked) return invalid(checked.error());
    return settle(*written);
}

}  // namespace torvale::mieru
