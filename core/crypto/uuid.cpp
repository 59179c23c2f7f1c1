#include "crypto/uuid.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/hex.h"
#include "base/random.h"
#include "crypto/hash.h"

namespace torvale {
namespace {

constexpr size_t kHyphens[] = {8, 13, 18, 23};  // where they stand in the text

Uuid marked(Bytes from, int version) {
    Uuid uuid;
    std::ranges::copy(from.first(16), uuid.bytes.begin());
    uuid.bytes[6] = static_cast<uint8_t>((uuid.bytes[6] & 0x0f) | version << 4);
    uuid.bytes[8] = (uuid.bytes[8] & 0x3f) | 0x80;
    return uuid;
}

}  // namespace

Uuid Uuid::random() {
    // One system call serves many: every connection has one of these.
    thread_local std::array<uint8_t, 64 * 16> stock;
    thread_local size_t used = stock.size();
    if (used == stock.size()) {
        fill_random(stock);
        used = 0;
    }
    return marked(Bytes(stock).subspan(std::exchange(used, used + 16), 16), 4);
}

std::optional<Uuid> Uuid::parse(std::string_view text) {
    if (text.size() == 45 && text.starts_with("urn:uuid:"))
        text.remove_prefix(9);
    else if (text.size() == 38 && text.front() == '{' && text.back() == '}')
        text = text.substr(1, 36);

    std::string digits(text);
    if (text.size() == 36) {
        auto is_hyphen = [&](size_t at) { return text[at] == '-'; };
        if (!std::ranges::all_of(kHyphens, is_hyphen)) return {};
        std::erase(digits, '-');
    }
    Uuid uuid;
    if (!from_hex(digits, uuid.bytes)) return {};
    return uuid;
}

Uuid Uuid::from_user_text(std::string_view text) {
    if (auto uuid = parse(text)) return *uuid;
    return marked(Hasher(Hash::Sha1).add(Uuid{}.bytes).add(as_bytes(text)).finish(), 5);
}

std::string Uuid::text() const {
    std::string text = to_hex(bytes);
    for (size_t at : kHyphens)
        text.insert(at, 1, '-');
    return text;
}

}  // namespace torvale
