#include "tunnel/tls_sniff.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "base/big_endian.h"
#include "base/utf8.h"

namespace torvale {
namespace {

constexpr size_t kRecordHeader = 5;
constexpr uint8_t kHandshakeRecord = 22;
constexpr size_t kLongestRecord = 16 * 1024;
constexpr uint8_t kClientHello = 1;
constexpr size_t kVersionAndRandom = 34;
constexpr size_t kLongestSessionId = 32;

// Takes a field that begins with its length off the front. Nothing when the data ends before it.
std::optional<Bytes> take_field(Bytes& data, size_t length_size) {
    if (data.size() < length_size) return {};
    const size_t length = big_endian<size_t>(data.first(length_size));
    if (data.size() - length_size < length) return {};
    const Bytes field = data.subspan(length_size, length);
    data = data.subspan(length_size + length);
    return field;
}

std::optional<Bytes> find_extension(Bytes extensions, size_t wanted) {
    while (extensions.size() >= 2) {
        const size_t type = big_endian<size_t>(extensions.first(2));
        extensions = extensions.subspan(2);
        const auto extension = take_field(extensions, 2);
        if (!extension || type == wanted) return extension;
    }
    return {};
}

}  // namespace

SniffedName server_name_of_hello(Bytes handshake) {
    if (!handshake.empty() && handshake[0] != kClientHello) return NoName{};
    if (handshake.size() < 4) return NeedMore{4};
    const size_t size = 4 + big_endian<size_t>(handshake.subspan(1, 3));
    if (size < 4 + kVersionAndRandom) return NoName{};
    if (handshake.size() < size) return NeedMore{size};

    Bytes hello = handshake.first(size).subspan(4 + kVersionAndRandom);
    const auto session_id = take_field(hello, 1);
    const auto ciphers = take_field(hello, 2);
    const auto compressions = take_field(hello, 1);
    const auto extensions = take_field(hello, 2);
    if (!session_id || session_id->size() > kLongestSessionId || !ciphers ||
        ciphers->size() % 2 != 0 || !compressions || !extensions || !hello.empty())
        return NoName{};

    auto server_name = find_extension(*extensions, 0);
    auto names = server_name ? take_field(*server_name, 2) : std::nullopt;
    while (names && !names->empty()) {
        const uint8_t type = (*names)[0];
        *names = names->subspan(1);
        const auto name = take_field(*names, 2);
        if (!name) break;
        if (type != 0) continue;  // not a host name
        if (name->empty() || name->back() == '.') break;
        return repair_utf8(std::string(as_text(*name)));
    }
    return NoName{};
}

SniffedName sniff_tls(Bytes data) {
    std::vector<uint8_t> handshake;
    size_t needed = 1;  // of the handshake
    for (size_t start = 0;;) {
        const Bytes record = data.subspan(start);
        if (!record.empty() && record[0] != kHandshakeRecord) return NoName{};
        if (record.size() < kRecordHeader) return NeedMore{start + kRecordHeader};
        const size_t length = big_endian<size_t>(record.subspan(3, 2));
        if (record[1] != 3 || length == 0 || length > kLongestRecord) return NoName{};

        const Bytes rest = record.subspan(kRecordHeader);
        const Bytes payload = rest.first(std::min(length, rest.size()));
        handshake.insert(handshake.end(), payload.begin(), payload.end());
        if (handshake.size() >= needed) {
            SniffedName name = server_name_of_hello(handshake);
            const auto* more = std::get_if<NeedMore>(&name);
            if (!more) return name;
            needed = more->bytes;
        }
        const size_t missing = length - payload.size();
        if (missing) return NeedMore{data.size() + std::min(needed - handshake.size(), missing)};
        start += kRecordHeader + length;
    }
}

}  // namespace torvale
