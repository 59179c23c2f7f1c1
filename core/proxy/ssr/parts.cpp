#include "proxy/ssr/parts.h"

#include <zlib.h>

#include <algorithm>

#include "base/base64.h"
#include "base/random.h"
#include "crypto/aes.h"

namespace torvale::ssr {

void add_random(std::vector<uint8_t>& out, size_t count) {
    out.resize(out.size() + count);
    fill_random(std::span(out).last(count));
}

void add_number(std::vector<uint8_t>& out, uint32_t number, size_t size) {
    for (; size > 0; --size, number >>= 8)
        out.push_back(uint8_t(number));
}

uint32_t number_in(Bytes bytes) {
    uint32_t number = 0;
    for (size_t i = bytes.size(); i-- > 0;)
        number = number << 8 | bytes[i];
    return number;
}

uint32_t crc_of(Bytes bytes) {
    return uint32_t(crc32(0, bytes.data(), uInt(bytes.size())));
}

std::vector<uint8_t> join(Bytes first, Bytes second) {
    std::vector<uint8_t> joined(first.begin(), first.end());
    add(joined, second);
    return joined;
}

std::vector<uint8_t> frame_key(const Account& account, uint32_t frame) {
    std::vector<uint8_t> key = account.user_key;
    add_number(key, frame, 4);
    return key;
}

std::array<uint8_t, 16> seal_connection(const Account& account, std::string_view protocol,
                                        const Connection& connection, uint16_t one,
                                        uint16_t other) {
    std::vector<uint8_t> words;
    add_number(words, connection.time, 4);
    add(words, connection.client);
    add_number(words, connection.number, 4);
    add_number(words, one, 2);
    add_number(words, other, 2);
    std::array<uint8_t, 16> block;
    std::ranges::copy(words, block.begin());
    const std::string password = to_base64(account.user_key) + std::string(protocol);
    AesBlockCipher(key_of_password(password, 16)).encrypt(block);
    return block;
}

Rc4Cipher join_keys(Bytes user_key, Bytes other) {
    return Rc4Cipher(key_of_password(to_base64(user_key) + to_base64(other), 16));
}

Numbers::Numbers(Bytes seed) {
    const auto word = [&](size_t at) {
        uint64_t number = 0;
        for (size_t i = 8; i-- > 0;)
            number = number << 8 | (at + i < seed.size() ? seed[at + i] : 0);
        return number;
    };
    first_ = word(0);
    second_ = word(8);
}

Numbers::Numbers(Bytes seed, size_t length) : Numbers(seed) {
    first_ = (first_ & ~uint64_t{0xffff}) | uint16_t(length);
    for (int i = 0; i < 4; ++i)
        next();
}

uint64_t Numbers::next() {
    uint64_t x = first_;
    const uint64_t y = second_;
    first_ = y;
    x ^= x << 23;
    second_ = x ^ y ^ x >> 17 ^ y >> 26;
    return second_ + y;
}

}  // namespace torvale::ssr
