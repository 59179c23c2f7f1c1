#include "base/base64.h"

#include <fmt/format.h>

#include <array>

namespace torvale {
namespace {

constexpr std::string_view kCharacters[] = {
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/",
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_",
};

constexpr std::array<int8_t, 256> invert(std::string_view characters) {
    std::array<int8_t, 256> values;
    values.fill(-1);
    for (size_t i = 0; i < characters.size(); ++i)
        values[static_cast<uint8_t>(characters[i])] = static_cast<int8_t>(i);
    return values;
}

constexpr std::array<int8_t, 256> kValues[] = {invert(kCharacters[0]), invert(kCharacters[1])};

}  // namespace

std::string to_base64(Bytes bytes, Base64 alphabet) {
    const std::string_view characters = kCharacters[static_cast<size_t>(alphabet)];
    std::string text;
    text.reserve((bytes.size() + 2) / 3 * 4);
    uint32_t bits = 0;
    int count = 0;
    for (uint8_t byte : bytes) {
        bits = bits << 8 | byte;
        for (count += 8; count >= 6; count -= 6)
            text += characters[bits >> (count - 6) & 63];
    }
    if (count > 0) text += characters[bits << (6 - count) & 63];
    if (alphabet == Base64::Standard) text.append((4 - text.size() % 4) % 4, '=');
    return text;
}

Result<std::vector<uint8_t>> from_base64(std::string_view text, Base64 alphabet, Base64Form form) {
    auto& values = kValues[static_cast<size_t>(alphabet)];
    std::string_view data = text.substr(0, text.find_last_not_of('=') + 1);
    std::vector<uint8_t> bytes;
    bytes.reserve(data.size() * 3 / 4);
    uint32_t bits = 0;
    int count = 0;
    for (size_t i = 0; i < data.size(); ++i) {
        const int value = values[static_cast<uint8_t>(data[i])];
        if (value < 0)
            return fail(ErrorKind::InvalidData, fmt::format("wrong character at position {}", i));
        bits = bits << 6 | static_cast<uint32_t>(value);
        count += 6;
        if (count >= 8) bytes.push_back(static_cast<uint8_t>(bits >> (count -= 8)));
    }
    if (data.size() % 4 == 1) return fail(ErrorKind::InvalidData, "the last character is missing");

    const size_t padding = text.size() - data.size(), full_padding = (4 - data.size() % 4) % 4;
    const bool wants_padding = form == Base64Form::Canonical && alphabet == Base64::Standard;
    if (form == Base64Form::Lenient ? padding > full_padding
                                    : padding != (wants_padding ? full_padding : 0))
        return fail(ErrorKind::InvalidData, "wrong padding");
    if (form == Base64Form::Canonical && (bits & ((1u << count) - 1)) != 0)
        return fail(ErrorKind::InvalidData, "bits are left over in the last character");
    return bytes;
}

}  // namespace torvale
