#include "proxy/wireguard/packet_template.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <array>
#include <optional>
#include <string>

#include "base/big_endian.h"
#include "base/character.h"
#include "base/hex.h"
#include "base/number.h"
#include "base/random.h"
#include "base/text.h"

namespace torvale::wireguard {
namespace {

using Part = PacketTemplate::Part;

constexpr std::string_view kDigits = "0123456789";
constexpr size_t kCounterSize = 8;
constexpr size_t kMostTimestamp = 8;

std::unexpected<Error> refuse(std::string message) {
    return fail(ErrorKind::InvalidInput, std::move(message));
}

template <class... F>
struct Overloaded : F... {
    using F::operator()...;
};

Result<PacketTemplate> check_size(PacketTemplate found) {
    if (found.size() > 65535) return refuse("the packet is larger than a UDP datagram");
    return found;
}

struct Tag {
    std::string_view name;
    std::string_view argument;
};

Tag split_tag(std::string_view text) {
    text.remove_prefix(size_t(std::ranges::find_if(text, is_letter) - text.begin()));
    const auto end = size_t(std::ranges::find_if_not(text, is_letter) - text.begin());
    return {text.substr(0, end), trim(text.substr(end))};
}

Result<Part> read_part(const Tag& tag) {
    constexpr uint64_t kMostRandom = 1000;
    constexpr uint32_t kMostWait = 5000;
    constexpr std::string_view kCharacters =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
    const auto& [name, argument] = tag;
    if (name == "b") {
        if (!argument.starts_with("0x") && !argument.starts_with("0X"))
            return refuse(fmt::format("not correct hex: {}", argument));
        std::string digits(argument.substr(2));
        if (digits.size() % 2) digits.insert(0, 1, '0');
        auto bytes = from_hex(digits);
        if (!bytes) return fail(bytes.error().while_doing("hexToBytes"));
        return std::move(*bytes);
    }
    if (name == "c") {
        if (!argument.empty())
            return refuse(fmt::format("packet counter param needs to be empty: {}", argument));
        return PacketTemplate::Counter();
    }
    if (name == "t") {
        if (!argument.empty())
            return refuse(fmt::format("timestamp param needs to be empty: {}", argument));
        return PacketTemplate::Timestamp{kMostTimestamp};
    }
    if (name == "r")
        return PacketTemplate::RandomBytes{TRY(parse_size(argument, kMostRandom, "random bytes"))};
    if (name == "rc")
        return PacketTemplate::RandomCharacters{
            TRY(parse_size(argument, kMostRandom, "random ascii")), kCharacters};
    if (name == "rd")
        return PacketTemplate::RandomCharacters{
            TRY(parse_size(argument, kMostRandom, "random digit")), kDigits};
    if (name == "wt") {
        const auto time = parse_written_number<uint32_t>(argument);
        if (!time) return refuse(fmt::format("timeout parse int: {}", argument));
        if (*time > kMostWait) return refuse("timeout must be less than 5000ms");
        return PacketTemplate::Wait{std::chrono::milliseconds(*time)};
    }
    return refuse(fmt::format("invalid tag: {}", name));
}

Result<Part> read_part_v3(std::string_view name, std::string_view argument) {
    constexpr uint64_t kMostSize = 65535;
    constexpr std::string_view kLetters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
    const auto size = [&] { return parse_size(argument, kMostSize, name); };
    if (name == "b") {
        if (argument.starts_with("0x")) argument.remove_prefix(2);
        if (argument.empty()) return refuse("empty argument");
        if (argument.size() % 2) return refuse("odd amount of symbols");
        return TRY(from_hex(argument));
    }
    if (name == "t") return PacketTemplate::Timestamp{4};
    if (name == "r") return PacketTemplate::RandomBytes{TRY(size())};
    if (name == "rc") return PacketTemplate::RandomCharacters{TRY(size()), kLetters};
    if (name == "rd") return PacketTemplate::RandomCharacters{TRY(size()), kDigits};
    if (name == "dz") return std::vector<uint8_t>(TRY(size()));
    if (name == "d" || name == "ds") return std::vector<uint8_t>();
    return refuse(fmt::format("unknown tag <{}>", name));
}

}  // namespace

size_t PacketTemplate::size() const {
    size_t size = 0;
    for (const Part& part : parts)
        size +=
            std::visit(Overloaded{[](const std::vector<uint8_t>& bytes) { return bytes.size(); },
                                  [](const Counter&) { return kCounterSize; },
                                  [](const Wait&) { return size_t{0}; },
                                  [](const auto& sized) { return sized.size; }},
                       part);
    return size;
}

std::chrono::milliseconds PacketTemplate::wait() const {
    std::chrono::milliseconds time{0};
    for (const Part& part : parts)
        if (const auto* wait = std::get_if<Wait>(&part)) time += wait->time;
    return time;
}

Buffer PacketTemplate::render(uint64_t counter, std::chrono::system_clock::time_point time) const {
    const auto seconds = std::chrono::floor<std::chrono::seconds>(time.time_since_epoch()).count();
    Buffer packet = Buffer::take(size());
    const auto add = [&packet](Bytes bytes) {
        std::ranges::copy(bytes, packet.append(bytes.size()).begin());
    };
    for (const Part& part : parts)
        std::visit(
            Overloaded{
                [&](const std::vector<uint8_t>& bytes) { add(bytes); },
                [&](const Counter&) { write_big_endian(counter, packet.append(kCounterSize)); },
                [&](const Timestamp& stamp) {
                    write_big_endian(std::max<int64_t>(seconds, 0), packet.append(stamp.size));
                },
                [&](const RandomBytes& random) { fill_random(packet.append(random.size)); },
                [&](const RandomCharacters& random) {
                    add(as_bytes(random_text(random.size, random.alphabet)));
                },
                [](const Wait&) {}},
            part);
    return packet;
}

Result<uint64_t> parse_size(std::string_view text, uint64_t most, std::string_view label) {
    const auto size = parse_written_number<uint64_t>(trim(text));
    if (!size) return refuse(fmt::format("{}: {} is not a size", label, quote(text)));
    if (*size > most) return refuse(fmt::format("{}: size must not exceed {}", label, most));
    return *size;
}

Result<PacketTemplate> parse_packet_template(std::string_view text) {
    const size_t first = text.find('<');
    if (first == text.npos) return refuse(fmt::format("empty input: {}", text));
    PacketTemplate found;
    std::vector<std::string_view> only_once;
    for (const std::string_view piece : Split(text.substr(first + 1), '<')) {
        if (piece.size() < 2) return refuse(fmt::format("empty tag in input: {}", text));
        if (std::ranges::count(piece, '>') != 1)
            return refuse(fmt::format("ill formated input: {}", text));
        const Tag tag = split_tag(piece.substr(0, piece.find('>')));
        found.parts.push_back(TRY(read_part(tag)));
        if (!is_one_of(tag.name, {"c", "t"})) continue;
        if (std::ranges::find(only_once, tag.name) != only_once.end())
            return refuse(fmt::format("tag {} needs to be unique", tag.name));
        only_once.push_back(tag.name);
    }
    return check_size(std::move(found));
}

Result<PacketTemplate> parse_packet_template_v3(std::string_view text) {
    PacketTemplate found;
    std::vector<std::string> errors;
    for (size_t at = text.find('<'); at != text.npos; at = text.find('<', at)) {
        const size_t end = text.find('>', at);
        if (end == text.npos) return refuse("missing enclosing >");
        const std::string_view tag = trim(text.substr(at + 1, end - at - 1));
        at = end + 1;
        if (tag.empty()) {
            errors.emplace_back("empty tag");
            continue;
        }
        const size_t space = std::min(tag.find_first_of(" \t\r\n"), tag.size());
        const std::string_view name = tag.substr(0, space);
        auto part = read_part_v3(name, trim(tag.substr(space)));
        if (part)
            found.parts.push_back(std::move(*part));
        else
            errors.push_back(fmt::format("failed to build <{}>: {}", name, part.error().text()));
    }
    if (!errors.empty()) return refuse(fmt::format("{}", fmt::join(errors, "; ")));
    return check_size(std::move(found));
}

}  // namespace torvale::wireguard
