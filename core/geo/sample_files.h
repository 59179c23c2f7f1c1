/*
 * Builds small databases in memory for tests. The functions for single values return encoded bytes
 * and nest by concatenation; mmdb() puts such values under the networks of a search tree and adds
 * the metadata, and geosite() writes lists of domains in protobuf encoding. Contents aren't
 * checked, so a test can also write what a proper file wouldn't have, such as a map with a key
 * twice.
 */
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/address.h"
#include "geo/geosite_file.h"

// Geo databases for tests.
namespace torvale::sample {

// Highest byte first: 258 in two bytes is 0x01 0x02. Bits that don't fit are dropped, which the
// 28-bit records of mmdb() rely on.
inline std::string big_endian(uint64_t number, size_t bytes) {
    std::string out;
    while (bytes > 0)
        out += static_cast<char>(number >> 8 * --bytes);
    return out;
}

// Values of a MaxMind database, as they are written.
inline std::string value(int type, size_t size, std::string_view content = {}) {
    // Bigger types and sizes than the first byte has room for follow in bytes of their own.
    int size_bytes = size < 29 ? 0 : size < 285 ? 1 : 2;
    // 29 and 30 announce one or two more bytes. A size of 300 is written as 30, then 300 - 285 =
    // 15 in two bytes, which reach up to 65820.
    int first = size_bytes ? 28 + size_bytes : static_cast<int>(size);
    std::string out(1, static_cast<char>((type < 8 ? type : 0) << 5 | first));
    if (type >= 8) out += static_cast<char>(type - 7);
    // Without extra bytes the difference wraps around, but then none of it is written.
    out += big_endian(size - (size_bytes == 1 ? 29 : 285), size_bytes);
    return out.append(content);
}
inline std::string text(std::string_view content) {
    return value(2, content.size(), content);
}
inline std::string number(uint32_t number) {
    return value(6, 4, big_endian(number, 4));
}
inline std::string short_number(uint16_t number) {
    return value(5, 2, big_endian(number, 2));
}
// The size counts members, not bytes. A vector keeps their order and allows equal keys.
inline std::string map(const std::vector<std::pair<std::string, std::string>>& members) {
    std::string content;
    for (const auto& [key, member] : members)
        content += text(key) + member;
    return value(7, members.size(), content);
}
inline std::string array(const std::vector<std::string>& elements) {
    std::string content;
    for (const std::string& element : elements)
        content += element;
    return value(11, elements.size(), content);
}
// The continent comes first, so a reader has to skip a nested map to get to the country.
inline std::string country(std::string_view code) {
    return map(
        {{"continent", map({{"code", text("EU")}})}, {"country", map({{"iso_code", text(code)}})}});
}

struct MmdbOptions {
    std::string type = "GeoLite2-Country";
    int ip_version = 6;
    int record_size = 24;
};

// No network may lie inside another one.
inline std::string mmdb(const std::vector<std::pair<std::string, std::string>>& values_by_network,
                        const MmdbOptions& options = {}) {
    // A record is the number of a node, or minus one minus the place of a value in the data.
    constexpr int64_t kNothing = INT64_MAX;
    std::vector<std::array<int64_t, 2>> nodes = {{kNothing, kNothing}};
    std::string data;
    for (const auto& [text, value] : values_by_network) {
        IpNetwork network = IpNetwork::parse(text).value();
        bool is_mapped = network.address.is_v4() && options.ip_version == 6;
        int length = network.prefix_length + (is_mapped ? 96 : 0);
        size_t node = 0;
        for (int i = 0; i < length; i++) {
            int at = is_mapped ? i - 96 : i;
            int bit = at < 0 ? 0 : network.address.bytes[at / 8] >> (7 - at % 8) & 1;
            if (i + 1 == length) {
                // Place 0 becomes -1, which tells it from node 0.
                nodes[node][bit] = -1 - static_cast<int64_t>(data.size());
            } else {
                if (nodes[node][bit] == kNothing) {
                    nodes[node][bit] = static_cast<int64_t>(nodes.size());
                    nodes.push_back({kNothing, kNothing});
                }
                node = nodes[node][bit];
            }
        }
        data += value;
    }
    std::string out;
    for (auto pair : nodes) {
        for (int64_t& record : pair) {
            auto count = static_cast<int64_t>(nodes.size());
            if (record == kNothing) record = count;
            // Of 100 nodes, the value at place 5 was kept as -6 and becomes 100 + 16 - 1 + 6 =
            // 121; Mmdb::find() takes the 116 off again.
            if (record < 0) record = count + 16 - 1 - record;
        }
        if (options.record_size == 28) {
            out += big_endian(pair[0], 3);
            // The two calls around this write only the lower 24 bits; the upper four of each
            // record go here, the left one's first.
            out += static_cast<char>(pair[0] >> 24 << 4 | pair[1] >> 24);
            out += big_endian(pair[1], 3);
        } else {
            out += big_endian(pair[0], options.record_size / 8);
            out += big_endian(pair[1], options.record_size / 8);
        }
    }
    return out + std::string(16, 0) + data + "\xAB\xCD\xEFMaxMind.com" +
           map({{"node_count", number(static_cast<uint32_t>(nodes.size()))},
                {"record_size", short_number(options.record_size)},
                {"ip_version", short_number(options.ip_version)},
                {"database_type", text(options.type)}});
}

// Seven bits a byte, lowest first, with the top bit set on all but the last: 300 becomes 0xAC
// 0x02.
inline std::string varint(uint64_t number) {
    std::string out;
    for (; number >= 0x80; number >>= 7)
        out += static_cast<char>(number | 0x80);
    return out + static_cast<char>(number);
}
// Two is protobuf's wire type for content with a length, so field 1 starts with 0x0A.
inline std::string field(int number, std::string_view content) {
    return varint(number * 8 + 2) + varint(content.size()) + std::string(content);
}

inline std::string geosite(
    const std::vector<std::pair<std::string, std::vector<GeoSiteDomain>>>& lists) {
    std::string out;
    for (const auto& [code, domains] : lists) {
        std::string list = field(1, code);
        for (const GeoSiteDomain& domain : domains) {
            // varint(8) announces field 1 as a plain number, as varint(16) does below for field 2.
            std::string line = varint(8) + varint(domain.kind) + field(2, domain.value);
            for (const std::string& attribute : domain.attributes)
                line += field(3, field(1, attribute) + varint(16) + varint(1));
            list += field(2, line);
        }
        out += field(1, list);
    }
    return out;
}

}  // namespace torvale::sample
