#include "netstack/fragments.h"

#include <algorithm>
#include <array>
#include <chrono>

#include "base/big_endian.h"
#include "netstack/checksum.h"

namespace torvale::netstack {
namespace {

constexpr size_t kMostEntries = 8;
constexpr size_t kMostRanges = 8;
constexpr auto kPatience = std::chrono::seconds(3);

void set_v4_checksum(std::span<uint8_t> header) {
    header[10] = header[11] = 0;
    Checksum sum;
    sum.add(header);
    write_big_endian(sum.value(), header.subspan(10, 2));
}

}  // namespace

Bytes Reassembler::add(const IpFragment& fragment, Clock::time_point now) {
    std::erase_if(entries_, [now](const Entry& entry) { return now >= entry.started + kPatience; });
    auto entry = std::ranges::find_if(entries_, [&](const Entry& one) {
        return one.id == fragment.id && one.protocol == fragment.protocol &&
               one.source == fragment.source && one.destination == fragment.destination;
    });
    const bool is_cut_wrongly =
        !fragment.source.is_v4() && fragment.more_follow && fragment.data.size() % 8 != 0;
    if (is_cut_wrongly) return {};
    if (entry == entries_.end()) {
        if (entries_.size() == kMostEntries) entries_.erase(entries_.begin());
        entries_.push_back(
            {fragment.protocol, fragment.source, fragment.destination, fragment.id, now});
        entry = entries_.end() - 1;
    }
    if (!insert(*entry, fragment)) {
        entries_.erase(entry);
        return {};
    }
    const bool is_whole = entry->total && entry->ranges.size() == 1 &&
                          entry->ranges[0].begin == 0 && entry->ranges[0].end == entry->total &&
                          !entry->header.empty();
    if (!is_whole) return {};
    const size_t most = fragment.source.is_v4() ? 65535 - entry->header.size() : 65535;
    if (entry->total > most) {
        entries_.erase(entry);
        return {};
    }
    build(*entry);
    entries_.erase(entry);
    return whole_;
}

bool Reassembler::insert(Entry& entry, const IpFragment& fragment) {
    const size_t begin = fragment.offset;
    const size_t end = begin + fragment.data.size();
    if (end > 65535) return false;
    if (begin == 0 || (entry.header.empty() && !fragment.source.is_v4()))
        entry.header.assign(fragment.header.begin(), fragment.header.end());
    if (begin == end) return true;
    if (entry.total && (fragment.more_follow ? end > entry.total : end != entry.total))
        return false;

    auto& ranges = entry.ranges;
    const auto first = std::ranges::find_if(ranges, [&](Range r) { return r.end >= begin; });
    const auto last = std::find_if(first, ranges.end(), [&](Range r) { return r.begin > end; });
    if (first == last) {
        if (ranges.size() == kMostRanges) return false;
        ranges.insert(first, {begin, end});
    } else {
        *first = {std::min(begin, first->begin), std::max(end, (last - 1)->end)};
        ranges.erase(first + 1, last);
    }
    if (!fragment.more_follow) {
        if (ranges.back().end > end) return false;
        entry.total = end;
    }
    if (entry.data.size() < end) entry.data.resize(end);
    std::ranges::copy(fragment.data, entry.data.begin() + static_cast<ptrdiff_t>(begin));
    return true;
}

void Reassembler::build(const Entry& entry) {
    whole_.assign(entry.header.begin(), entry.header.end());
    const std::span header(whole_);
    if (entry.source.is_v4()) {
        write_big_endian(header.size() + entry.total, header.subspan(2, 2));
        header[6] &= 0xC0;
        header[7] = 0;
        set_v4_checksum(header);
    } else {
        write_big_endian(entry.total, header.subspan(4, 2));
        header[6] = entry.protocol;
    }
    whole_.insert(whole_.end(), entry.data.begin(),
                  entry.data.begin() + static_cast<ptrdiff_t>(entry.total));
}

bool send_in_fragments(Bytes packet, size_t mtu, uint32_t id, Link& link) {
    constexpr uint8_t kIpv6Fragment = 44;
    const bool is_v4 = packet[0] >> 4 == 4;
    const size_t old_size = is_v4 ? 20 : 40;
    const size_t header_size = is_v4 ? 20 : 48;
    const Bytes payload = packet.subspan(old_size);
    const size_t step = (mtu - header_size) / 8 * 8;

    std::array<uint8_t, 48> buffer{};
    const std::span header = std::span(buffer).first(header_size);
    std::ranges::copy(packet.first(old_size), header.begin());
    for (size_t offset = 0; offset < payload.size(); offset += step) {
        const Bytes data = payload.subspan(offset, std::min(step, payload.size() - offset));
        const bool more_follow = offset + data.size() < payload.size();
        if (is_v4) {
            write_big_endian(header_size + data.size(), header.subspan(2, 2));
            write_big_endian(id, header.subspan(4, 2));
            write_big_endian(offset / 8 | (more_follow ? 0x2000 : 0), header.subspan(6, 2));
            set_v4_checksum(header);
        } else {
            write_big_endian(8 + data.size(), header.subspan(4, 2));
            header[6] = kIpv6Fragment;
            header[40] = packet[6];
            write_big_endian(offset | (more_follow ? 1 : 0), header.subspan(42, 2));
            write_big_endian(id, header.subspan(44, 4));
        }
        const std::array<Bytes, 2> pieces{header, data};
        const auto size = static_cast<uint8_t>(header_size);
        if (!link.send({pieces, header_size + data.size(), packet[is_v4 ? 9 : 6], size, size, {}}))
            return false;
    }
    return true;
}

}  // namespace torvale::netstack
