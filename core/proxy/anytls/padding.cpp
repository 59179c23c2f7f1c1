#include "proxy/anytls/padding.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/hex.h"
#include "base/number.h"
#include "base/random.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "proxy/anytls/frame.h"

namespace torvale::anytls {
namespace {

void add_waste(size_t size, std::vector<uint8_t>& out) {
    add_frames(Command::Waste, 0, std::vector<uint8_t>(size), out);
}

}  // namespace

std::shared_ptr<const PaddingScheme> PaddingScheme::parse(std::string_view text) {
    PaddingScheme scheme;
    scheme.text_ = text;
    scheme.digest_ = to_hex(hash_of(Hash::Md5, as_bytes(text)));
    std::optional<int64_t> stop;
    for (const std::string_view line : Split(text, '\n')) {
        const auto parts = split_once(line, "=");
        if (!parts) continue;
        const auto& [key, value] = *parts;
        if (key == "stop") {
            stop = parse_written_number<int64_t>(value);
            continue;
        }
        std::vector<Range>& ranges = scheme.lines_[std::string(key)];
        ranges.clear();  // the last line with a key counts
        for (const std::string_view part : Split(value, ',')) {
            if (part == "c") ranges.push_back({0, 0});
            const auto ends = split_once(part, "-");
            if (!ends) continue;
            const auto one = parse_written_number<int64_t>(ends->first);
            const auto other = parse_written_number<int64_t>(ends->second);
            if (!one || !other || std::min(*one, *other) < 1) continue;
            const auto bounded = [](int64_t size) { return std::min(size_t(size), kMost); };
            ranges.push_back({bounded(std::min(*one, *other)), bounded(std::max(*one, *other))});
        }
    }
    if (!stop) return nullptr;
    scheme.stop_ = uint32_t(*stop);
    return std::make_shared<const PaddingScheme>(std::move(scheme));
}

std::vector<size_t> PaddingScheme::sizes(uint32_t write) const {
    std::vector<size_t> sizes;
    const auto line = lines_.find(std::to_string(write));
    if (line == lines_.end()) return sizes;
    size_t left = kMost;
    for (const auto& [low, high] : line->second) {
        const size_t size = low == high ? low : low + random_below(high - low);
        if (size > left) break;
        left -= size;
        sizes.push_back(size);
    }
    return sizes;
}

std::vector<std::vector<uint8_t>> PaddingScheme::cut(uint32_t write,
                                                     std::vector<uint8_t> frames) const {
    std::vector<std::vector<uint8_t>> records;
    auto next = frames.begin();
    for (const size_t size : sizes(write)) {
        const size_t left = size_t(frames.end() - next);
        if (size == 0) {
            if (left == 0) break;
            continue;
        }
        std::vector<uint8_t> record(next, next + std::ptrdiff_t(std::min(size, left)));
        next += std::ptrdiff_t(record.size());
        if (left == 0)
            add_waste(size, record);
        else if (record.size() + kFrameHeader < size)
            add_waste(size - record.size() - kFrameHeader, record);
        records.push_back(std::move(record));
    }
    if (next != frames.end()) records.emplace_back(next, frames.end());
    return records;
}

}  // namespace torvale::anytls
