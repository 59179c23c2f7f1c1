#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "options/section_reader.h"
#include "proxy/shadowsocks/aead_stream.h"
#include "proxy/shadowsocks/old_key.h"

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

// What puts that layer over the streams of either end, if there is one.
class TrojanLayer {
  public:
    // Fails for methods that this core lacks.
    static Result<TrojanLayer> build(const std::optional<TrojanCipher>& cipher);

    // `admits` may refuse what a client begins with, where that proves that it knows the password.
    std::unique_ptr<Stream> over(std::unique_ptr<Stream> stream,
                                 std::function<bool(Bytes)> admits = nullptr) const;

  private:
    std::shared_ptr<const shadowsocks::AeadKey> key_;
    std::shared_ptr<const shadowsocks::OldKey> old_key_;
};

}  // namespace torvale
