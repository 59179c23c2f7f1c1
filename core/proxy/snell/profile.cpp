#include "proxy/snell/profile.h"

#include <sodium/crypto_generichash_blake2b.h>

#include <algorithm>
#include <bit>
#include <cstring>

namespace torvale::snell {
namespace {

constexpr uint64_t kStep = 0x9e3779b97f4a7c15;
constexpr std::string_view kPurpose = "snell 6 traffic profile.";
static_assert(kPurpose.size() == 24);

uint64_t label(Draw purpose) {
    return uint64_t(purpose) * 0xd1342543de82ef95;
}

uint64_t root_of(std::string_view psk) {
    crypto_generichash_blake2b_state state;
    std::array<uint64_t, 4> words;
    const auto add = [&](std::string_view text) {
        crypto_generichash_blake2b_update(&state, reinterpret_cast<const uint8_t*>(text.data()),
                                          text.size());
    };
    crypto_generichash_blake2b_init(&state, nullptr, 0, sizeof words);
    add(kPurpose);
    add(psk);
    crypto_generichash_blake2b_final(&state, reinterpret_cast<uint8_t*>(words.data()),
                                     sizeof words);
    return (words[0] + kStep) ^ std::rotl(words[1], 17) ^ std::rotl(words[2], 41) ^ words[3];
}

// One after the other, each for a purpose of its own.
class Fields {
  public:
    explicit Fields(uint64_t seed) : seed_(seed) {}

    uint32_t between(uint32_t least, uint32_t most) {
        return least + draw(seed_, Draw(next_++)) % (most - least + 1);
    }

    template <size_t kCount>
    std::array<uint32_t, kCount> all_between(uint32_t least, uint32_t most) {
        std::array<uint32_t, kCount> all;
        for (uint32_t& one : all)
            one = between(least, most);
        return all;
    }

  private:
    const uint64_t seed_;
    uint64_t next_ = uint64_t(Draw::FirstOfFields);
};

}  // namespace

uint64_t mix(uint64_t x) {
    x = (x ^ x >> 30) * 0xbf58476d1ce4e5b9;
    x = (x ^ x >> 27) * 0x94d049bb133111eb;
    return x ^ x >> 31;
}

uint64_t seed_at(uint64_t seed, uint64_t place) {
    return seed ^ (place * 0xa0761d6478bd642f + 0xe7037ed1a0b428db);
}

uint64_t seed_at(uint64_t seed, uint64_t place, uint64_t other) {
    return seed_at(seed, place) ^ (other * 0x8ebc6af09c88c6e3 + 0x589965cc75374cc3);
}

uint32_t draw(uint64_t seed, Draw purpose) {
    const uint64_t x = mix(seed ^ label(purpose));
    return uint32_t(x ^ x >> 32);
}

uint64_t next_number(uint64_t& state) {
    state += kStep;
    return mix(state);
}

Profile::Profile(std::string_view psk) {
    const uint64_t root = root_of(psk);
    uint64_t next = uint64_t(Draw::FirstOfSeeds);
    const auto seed = [&] { return mix(root ^ label(Draw(next++))); };
    seeds = {seed(), seed(), seed(), seed(), seed(), seed()};
    Fields fields(seed());

    sizes.mode = fields.between(0, 2);
    sizes.most = fields.between(8192, 16383);
    sizes.choices = fields.all_between<8>(4096, sizes.most);
    sizes.least = fields.between(512, 1460);
    sizes.first = std::min(sizes.least, fields.between(256, 768));
    sizes.step = 1024 + std::min(fields.between(0, 3072), 1896u);
    sizes.jitter = 16 + std::min(fields.between(0, 176), 166u);
    sizes.pause = fields.between(12, 90);

    targets.opening = fields.all_between<8>(360, 1460);
    targets.later = fields.all_between<8>(320, 1460);
    targets.opening_records = fields.between(4, 8);
    targets.mode = fields.between(0, 2);
    targets.jitter = fields.between(8, 96);
    targets.swing = fields.between(8, 48);

    padding.least = fields.between(24, 160);
    padding.most = std::min(padding.least + fields.between(160, 960), 730u);
    padding.opening_records = fields.between(2, 8);
    padding.every = fields.between(2, 11);
    padding.small_record = fields.between(96, 768);
    padding.least_space = fields.between(8, 80);
    padding.most_space = std::min(padding.least_space + fields.between(16, 160), 128u);

    filler.style = fields.between(0, 3);
    filler.least_density = fields.between(24, 41);
    filler.most_density = fields.between(58, 76);
    filler.text = {fields.between(24, 128), fields.between(16, 96), fields.between(16, 96)};
    filler.digit = fields.between(0, 9);
    filler.key_step = fields.between(1, 8);
    filler.group = fields.between(7, 23);

    exchange.mode = fields.between(0, 2);
    exchange.stride = fields.between(2, 13);
    exchange.offset = fields.between(0, 15);
    exchange.block = fields.between(8, 64);
    exchange.rounds = fields.between(1, 3);

    const uint32_t least = fields.between(16, 96);
    const uint32_t most = std::min(least + fields.between(16, 160), 128u);
    salt.prefix = 16 + fields.between(least, most);
    salt.rounds = fields.between(1, 4);
    salt.mask_step = uint8_t(fields.between(17, 251));
}

}  // namespace torvale::snell
