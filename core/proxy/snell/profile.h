#pragma once

#include <array>
#include <cstdint>
#include <string_view>

// How both ends of version 6 shape what they say, each connection to a server like the others. All
// of it follows from the key, so every constant here belongs to the protocol.
namespace torvale::snell {

// What a number is drawn for.
enum class Draw : uint64_t {
    TagSpace = 1,
    Padding,
    Target,
    TargetJitter,
    TargetSwing,
    LargerTarget,
    Size,
    SizeJitter,
    SaltPlace,
    SaltMask,
    Exchange,
    Density,
    FirstOfSeeds = 64,
    FirstOfFields = 128,
};

uint64_t mix(uint64_t number);

// A seed for one or two places.
uint64_t seed_at(uint64_t seed, uint64_t place);
uint64_t seed_at(uint64_t seed, uint64_t place, uint64_t other);

uint32_t draw(uint64_t seed, Draw purpose);

// The next one of a row of random numbers.
uint64_t next_number(uint64_t& state);

struct Profile {
    explicit Profile(std::string_view psk);

    struct Seeds {
        uint64_t fill, group, salt, exchange, size, target;
    } seeds;

    struct Sizes {  // of the data in a record
        uint32_t mode, most, jitter;
        std::array<uint32_t, 8> choices;
        uint32_t first, least, step;  // of a burst, which begins anew after a while
        uint32_t pause;               // seconds
    } sizes;

    struct Targets {  // of whole records that would fit into a packet
        std::array<uint32_t, 8> opening, later;
        uint32_t opening_records;
        uint32_t mode, jitter, swing;
    } targets;

    struct Padding {
        uint32_t least, most;
        uint32_t opening_records, every, small_record;  // which have some in any case
        uint32_t least_space, most_space;               // in front of the head
    } padding;

    struct Filler {
        uint32_t style;
        uint32_t least_density, most_density;
        std::array<uint32_t, 3> text;
        uint32_t digit, key_step, group;
    } filler;

    struct Exchange {
        uint32_t mode, stride, offset, block, rounds;
    } exchange;

    struct SaltPlaces {
        uint32_t prefix;  // of the first record, in which it hides
        uint32_t rounds;
        uint8_t mask_step;
    } salt;
};

}  // namespace torvale::snell
