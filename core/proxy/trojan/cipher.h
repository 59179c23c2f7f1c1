#pragma once

#include <memory>
#include <optional>
#include <string>

#include "options/section_reader.h"
#include "proxy/shadowsocks/aead_stream.h"

namespace torvale {

// A layer of Shadowsocks inside Trojan.
struct TrojanCipher {
    std::string method;  // empty: the default
    std::string password;
};

// Absent: there is no such block, or it is off.
inline std::optional<TrojanCipher> read_trojan_cipher(SectionReader& reader, std::string_view key) {
    auto block = reader.section(key);
    if (!block) return {};
    const bool enabled = block->flag("enabled");
    TrojanCipher cipher{block->text("method"), block->text("password")};
    if (!enabled) return {};
    return cipher;
}

// Null where there is no such layer. Fails for methods that this core lacks.
Result<std::shared_ptr<const shadowsocks::AeadKey>> make_trojan_key(
    const std::optional<TrojanCipher>& cipher);

}  // namespace torvale
