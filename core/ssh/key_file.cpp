#include "ssh/key_file.h"

#include <algorithm>

#include "base/base64.h"
#include "base/hex.h"
#include "base/text.h"
#include "crypto/aes.h"
#include "crypto/hash.h"

namespace torvale::ssh {
namespace {

constexpr std::string_view kBegin = "-----BEGIN ", kEnd = "-----END ", kRule = "-----";

std::unexpected<Error> refuse(std::string why) {
    return fail(ErrorKind::InvalidData, std::move(why));
}

// One hash after the other, each over the last one, the passphrase and the salt.
Secret<32> derive_key(std::string_view passphrase, Bytes salt) {
    const auto next = [&](Bytes last) {
        return Hasher(Hash::Md5).add(last).add(as_bytes(passphrase)).add(salt).finish();
    };
    const Digest first = next({}), second = next(first);
    Secret<32> key;
    std::ranges::copy(Bytes(second), std::ranges::copy(Bytes(first), key.begin()).out);
    return key;
}

}  // namespace

Result<KeyBlock> KeyBlock::read(std::string_view text) {
    KeyBlock block;
    std::string body;
    bool is_inside = false;
    for (std::string_view line : Split(text, '\n')) {
        line = trim(line);
        if (!is_inside) {
            if (line.size() < kBegin.size() + kRule.size() || !line.starts_with(kBegin) ||
                !line.ends_with(kRule))
                continue;
            block.label = line.substr(kBegin.size(), line.size() - kBegin.size() - kRule.size());
            is_inside = true;
        } else if (line.starts_with(kEnd)) {
            break;
        } else if (constexpr std::string_view kInfo = "DEK-Info:"; line.starts_with(kInfo)) {
            const auto info = split_once(line.substr(kInfo.size()), ",");
            if (!info) return refuse("a broken header");
            block.cipher = trim(info->first);
            block.start = TRY(from_hex(trim(info->second)));
        } else if (!line.contains(':')) {
            body += line;
        }
    }
    if (!is_inside) return refuse("no key");
    block.data = TRY(from_base64(body));
    return block;
}

Result<> KeyBlock::decrypt(std::string_view passphrase) {
    const size_t key_size = cipher == "AES-128-CBC"   ? 16
                            : cipher == "AES-192-CBC" ? 24
                            : cipher == "AES-256-CBC" ? 32
                                                      : 0;
    if (key_size == 0) return refuse("unsupported PEM encryption");
    const auto wrong = [] { return refuse("x509: decryption password incorrect"); };
    if (start.size() != 16 || data.empty() || data.size() % 16 != 0) return wrong();
    const Secret<32> key = derive_key(passphrase, Bytes(start).first(8));
    AesChainCipher(Bytes(key).first(key_size)).decrypt(std::span(start).first<16>(), data);
    const size_t padding = data.back();
    if (padding == 0 || padding > 16 ||
        !std::ranges::all_of(std::span(data).last(padding),
                             [&](uint8_t byte) { return byte == padding; }))
        return wrong();
    data.resize(data.size() - padding);
    cipher.clear();
    return {};
}

}  // namespace torvale::ssh
