#include "proxy/snell/filler.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <numeric>
#include <utility>

namespace torvale::snell {
namespace {

// As many ones in each as the row has for its number.
constexpr uint8_t kOnes[8][16] = {
    {},
    {0x01, 0x02, 0x04, 0x08, 0x10, 0x20, 0x40, 0x80, 0x01, 0x02, 0x04, 0x08, 0x10, 0x20, 0x40,
     0x80},
    {0x03, 0x05, 0x09, 0x11, 0x21, 0x41, 0x81, 0x06, 0x0a, 0x12, 0x22, 0x42, 0x82, 0x0c, 0x18,
     0x24},
    {0x07, 0x0b, 0x13, 0x23, 0x43, 0x83, 0x0d, 0x19, 0x31, 0x61, 0xc1, 0x0e, 0x1c, 0x38, 0x70,
     0xe0},
    {0x0f, 0x17, 0x27, 0x47, 0x87, 0x1b, 0x33, 0x63, 0xc3, 0x1d, 0x39, 0x71, 0xe1, 0x3c, 0x78,
     0xf0},
    {0xf8, 0xf4, 0xec, 0xdc, 0xbc, 0x7c, 0xf2, 0xe6, 0xce, 0x9e, 0x3e, 0xf1, 0xe3, 0xc7, 0x8f,
     0x1f},
    {0xfc, 0xfa, 0xf6, 0xee, 0xde, 0xbe, 0x7e, 0xf9, 0xf5, 0xed, 0xdd, 0xbd, 0x7d, 0xf3, 0xe7,
     0xdb},
    {0xfe, 0xfd, 0xfb, 0xf7, 0xef, 0xdf, 0xbf, 0x7f, 0xfe, 0xfd, 0xfb, 0xf7, 0xef, 0xdf, 0xbf,
     0x7f},
};

void make_dense(const Profile& profile, uint32_t record, std::span<uint8_t> out) {
    const auto& [style, least, most, text, digit, key_step, group] = profile.filler;
    const uint32_t density =
        8 * (least + draw(seed_at(profile.seeds.fill, record), Draw::Density) % (most - least + 1));
    const auto& row = kOnes[std::clamp((density / 4 + 12) / 25, 1u, 7u)];
    for (size_t i = 0; i < out.size(); ++i) {
        const uint8_t byte = out[i], moved = uint8_t(byte + i);
        out[i] = std::rotl(row[(moved ^ byte) & 15], (byte >> 4 ^ moved) & 7);
    }
}

void make_text(const Profile& profile, std::span<uint8_t> out) {
    const auto& [plain, later, first] = profile.filler.text;
    for (size_t i = 0; i < out.size(); ++i) {
        const uint8_t byte = out[i];
        const uint32_t kind = byte % (plain + later + first);
        if (kind < plain)
            out[i] = uint8_t(uint8_t(byte + i) % 95 + 32);
        else if (kind < plain + later)
            out[i] = uint8_t((byte ^ i) & 0x3f) | 0x80;
        else
            out[i] = uint8_t(byte + 7 * i) | 0xc0;
    }
}

void make_digits(const Profile& profile, std::span<uint8_t> out) {
    for (size_t i = 0; i < out.size(); ++i)
        out[i] = uint8_t(((out[i] + 48 + 16 * (i % 4)) & 0xf0) |
                         ((out[i] & 15) + i % 2 + profile.filler.digit) % 10);
}

void make_groups(const Profile& profile, uint32_t record, std::span<uint8_t> out) {
    const auto& filler = profile.filler;
    uint64_t state = seed_at(profile.seeds.group, record);
    std::array<uint64_t, 4> words;
    for (uint64_t& word : words)
        word = next_number(state);
    std::array<uint8_t, 32> key;
    std::memcpy(key.data(), words.data(), key.size());
    uint8_t mask = 0;
    for (size_t i = 0; i < out.size(); ++i) {
        const size_t place = i % filler.group;
        if (place < filler.group - 3)
            out[i] = key[i % (4 * filler.key_step)] ^ mask;
        else if (place < filler.group - 1)
            out[i] = out[i] % 10 | 0x30;
        mask = uint8_t(mask + filler.key_step + 3);
    }
}

std::vector<uint32_t> salt_places(const Profile& profile) {
    std::vector<uint32_t> places(profile.salt.prefix);
    std::iota(places.begin(), places.end(), 0);
    for (uint32_t round = 0; round < profile.salt.rounds; ++round)
        for (uint32_t i = 0; i < places.size(); ++i) {
            const uint64_t seed = seed_at(profile.seeds.salt, round, i);
            std::swap(places[i], places[i + draw(seed, Draw::SaltPlace) % (places.size() - i)]);
        }
    return places;
}

uint8_t salt_mask(const Profile& profile, size_t i) {
    return uint8_t(draw(seed_at(profile.seeds.salt, i), Draw::SaltMask)) ^
           uint8_t(i * profile.salt.mask_step);
}

}  // namespace

void fill(const Profile& profile, uint32_t record, std::span<uint8_t> out) {
    uint64_t state = seed_at(profile.seeds.fill, record, out.size());
    for (auto left = out; !left.empty();) {
        const uint64_t word = next_number(state);
        const auto piece = left.first(std::min(left.size(), sizeof word));
        std::memcpy(piece.data(), &word, piece.size());
        left = left.subspan(piece.size());
    }
    switch (profile.filler.style) {
        case 0:
            return make_dense(profile, record, out);
        case 1:
            return make_text(profile, out);
        case 2:
            return make_digits(profile, out);
        default:
            return make_groups(profile, record, out);
    }
}

void hide_salt(const Profile& profile, const Salt& salt, std::span<uint8_t> prefix) {
    const auto places = salt_places(profile);
    for (size_t i = 0; i < salt.size(); ++i)
        prefix[places[i]] = salt[i] ^ salt_mask(profile, i);
}

Salt find_salt(const Profile& profile, Bytes prefix) {
    const auto places = salt_places(profile);
    Salt salt;
    for (size_t i = 0; i < salt.size(); ++i)
        salt[i] = prefix[places[i]] ^ salt_mask(profile, i);
    return salt;
}

void exchange(const Profile& profile, uint32_t record, std::span<uint8_t> padding,
              std::span<uint8_t> sealed) {
    const auto& how = profile.exchange;
    const size_t size = std::min(padding.size(), sealed.size());
    for (uint32_t round = 0; round < how.rounds; ++round) {
        if (how.mode == 1) {
            for (size_t i = round % 2 * how.block; i + how.block <= size; i += 2 * how.block)
                std::swap_ranges(padding.begin() + std::ptrdiff_t(i),
                                 padding.begin() + std::ptrdiff_t(i + how.block),
                                 sealed.begin() + std::ptrdiff_t(i));
            continue;
        }
        const uint32_t stride = how.stride + round % 3;
        uint64_t first = how.offset;
        if (how.mode == 2)
            first += draw(seed_at(profile.seeds.exchange, record, round), Draw::Exchange);
        for (size_t i = first % stride; i < size; i += stride)
            std::swap(padding[i], sealed[i]);
    }
}

}  // namespace torvale::snell
