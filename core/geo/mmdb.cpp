/*
 * Reads the MaxMind database format. open() checks the metadata at the end and works out where the
 * search tree and the data lie, find() walks the tree bit by bit to a place in the data, and
 * values there are decoded on demand. header() reads one value's type and size within the
 * section's bounds, and at(), skip() and member() build on it. skip() counts what it reads against
 * a budget, which bounds the work on a damaged file.
 */
#include "geo/mmdb.h"

#include "base/big_endian.h"

namespace torvale {
namespace {

constexpr std::string_view kMetadataMark = "\xAB\xCD\xEFMaxMind.com";
constexpr size_t kGap = 16;  // between the search tree and the data

uint64_t to_number(std::string_view bytes) {
    return big_endian<uint64_t>(as_bytes(bytes));
}

}  // namespace

// Reads a value's type and size, without following pointers.
std::optional<MmdbValue> MmdbValue::header(std::string_view section, size_t position) {
    auto take = [&](size_t bytes) -> std::optional<uint32_t> {
        if (position > section.size() || section.size() - position < bytes) return {};
        position += bytes;
        return static_cast<uint32_t>(to_number(section.substr(position - bytes, bytes)));
    };
    auto control = take(1);
    if (!control) return {};
    MmdbValue value;
    value.section_ = section;
    value.type_ = static_cast<Type>(*control >> 5);
    value.size_ = *control & 31;
    if (value.type_ == Type::Pointer) {
        // Of the five size bits, the upper two tell how many bytes follow and the lower three are
        // the highest bits of the offset. 0x29 0x00 0x05 has two more bytes: 1 << 16 | 5, plus
        // 2048, leads to 67589.
        uint32_t extra_bytes = (value.size_ >> 3) + 1;
        auto low = take(extra_bytes);
        if (!low) return {};
        constexpr uint32_t kOffsets[] = {0, 2048, 526'336, 0};
        uint32_t high = extra_bytes == 4 ? 0 : (value.size_ & 7) << (8 * extra_bytes);
        value.size_ = (high | *low) + kOffsets[extra_bytes - 1];
    } else {
        if (*control >> 5 == 0) {
            auto extended = take(1);
            if (!extended || *extended > 8) return {};
            value.type_ = static_cast<Type>(7 + *extended);
        }
        if (value.size_ >= 29) {
            // Each offset goes on where the shorter form ends: 29 + 255 is 284, so two bytes start
            // at 285. A size of 30 followed by 0x01 0x00 means 256 + 285 = 541.
            constexpr uint32_t kOffsets[] = {29, 285, 65'821};
            uint32_t extra_bytes = value.size_ - 28;
            auto more = take(extra_bytes);
            if (!more) return {};
            value.size_ = *more + kOffsets[extra_bytes - 1];
        }
    }
    value.start_ = position;
    // Lets text() and number() cut out their bytes without a check of their own.
    if (section.size() - position < value.length()) return {};
    return value;
}

std::optional<MmdbValue> MmdbValue::at(std::string_view section, size_t position) {
    auto value = header(section, position);
    // One pointer is followed; a second one gives nothing, so pointers in a circle can't loop.
    if (value && value->type_ == Type::Pointer) value = header(section, value->size_);
    if (value && value->type_ == Type::Pointer) return {};
    return value;
}

// Of the content itself, without what a map or an array holds.
size_t MmdbValue::length() const {
    // For these the size is no number of bytes but a place, a count or, for Bool, the truth value
    // itself.
    switch (type_) {
        case Type::Pointer:
        case Type::Map:
        case Type::Array:
        case Type::Bool:
            return 0;
        default:
            return size_;
    }
}

// Moves the position behind the value that begins there.
bool MmdbValue::skip(size_t& position, size_t& budget) const {
    // Counts the values still to read instead of recursing, so deep nesting doesn't use up the
    // stack. A map of two members leaves four: two keys and two values. A pointer is one value,
    // and its target isn't walked. After a failure the position is somewhere inside, so callers
    // give up.
    for (size_t left = 1; left > 0; left--) {
        auto value = header(section_, position);
        if (!value || budget == 0) return false;
        budget--;
        position = value->start_ + value->length();
        if (value->type_ == Type::Map) left += 2 * size_t{value->size_};
        if (value->type_ == Type::Array) left += value->size_;
    }
    return true;
}

std::optional<std::string_view> MmdbValue::text() const {
    if (type_ != Type::Text) return {};
    return section_.substr(start_, size_);
}

std::optional<uint64_t> MmdbValue::number() const {
    bool is_number = type_ == Type::Uint16 || type_ == Type::Uint32 || type_ == Type::Uint64;
    if (!is_number || size_ > 8) return {};
    return to_number(section_.substr(start_, size_));
}

std::optional<MmdbValue> MmdbValue::member(std::string_view key) const {
    if (type_ != Type::Map) return {};
    std::optional<MmdbValue> found;
    size_t position = start_;
    // Shared by all skips of this call. A plain member costs two values, so a map of more than
    // 32768 members has none of its keys.
    size_t budget = kMostValues;
    for (uint32_t i = 0; i < size_; i++) {
        auto name = at(section_, position);
        if (!name || !skip(position, budget)) return {};
        if (name->text() == key) {
            if (found) return {};
            found = at(section_, position);
            if (!found) return {};
        }
        if (!skip(position, budget)) return {};
    }
    return found;
}

Result<Mmdb> Mmdb::open(std::string content) {
    auto invalid = [](const char* reason) { return fail(ErrorKind::InvalidData, reason); };
    Mmdb database;
    database.content_ = std::move(content);
    std::string_view bytes = database.content_;
    size_t mark = bytes.rfind(kMetadataMark);
    if (mark == bytes.npos) return invalid("no metadata found");

    auto metadata = MmdbValue::first_of(bytes.substr(mark + kMetadataMark.size()));
    auto number = [&](std::string_view key) -> uint64_t {
        auto value = metadata ? metadata->member(key) : std::nullopt;
        // Zero stands for a missing or unusable field, and the checks below refuse it.
        return value ? value->number().value_or(0) : 0;
    };
    auto type = metadata ? metadata->member("database_type") : std::nullopt;
    if (!type || !type->text()) return invalid("the metadata has no database type");
    database.type_ = *type->text();

    uint64_t version = number("ip_version");
    uint64_t bits = number("record_size");
    uint64_t nodes = number("node_count");
    if (version != 4 && version != 6) return invalid("unknown IP version");
    if (bits != 24 && bits != 28 && bits != 32) return invalid("unknown record size");
    if (nodes == 0 || nodes > UINT32_MAX) return invalid("bad node count");
    // A node is two records, so bits / 4 bytes: 6, 7 or 8. The limit on nodes above keeps the
    // product within 64 bits.
    if (nodes * bits / 4 + kGap > mark) return invalid("the search tree is cut short");
    database.data_start_ = nodes * bits / 4 + kGap;
    database.data_end_ = mark;
    database.nodes_ = static_cast<uint32_t>(nodes);
    database.record_bits_ = static_cast<uint32_t>(bits);
    database.has_v6_ = version == 6;
    // IPv4 addresses lie under 96 zero bits of an IPv6 tree. The walk may end early at a record
    // that is no node; find() then takes it as the result for every IPv4 address.
    for (int i = 0; database.has_v6_ && i < 96 && database.v4_start_ < nodes; i++)
        database.v4_start_ = database.next_node(database.v4_start_, false);
    return database;
}

uint32_t Mmdb::next_node(uint32_t node, bool bit) const {
    size_t record_bytes = record_bits_ / 4;  // of both records
    std::string_view pair = std::string_view(content_).substr(node * record_bytes, record_bytes);
    if (record_bits_ != 28)
        return to_number(pair.substr(bit ? record_bytes / 2 : 0, record_bytes / 2));
    // The middle byte has the highest bits of both.
    uint32_t middle = static_cast<uint8_t>(pair[3]);
    return bit ? (middle & 15) << 24 | to_number(pair.substr(4))
               : middle >> 4 << 24 | to_number(pair.substr(0, 3));
}

std::optional<MmdbValue> Mmdb::find(const IpAddress& address) const {
    if (!address.is_v4() && !has_v6_) return {};
    uint32_t node = address.is_v4() ? v4_start_ : 0;
    for (size_t i = 0; i < address.octets().size() * 8 && node < nodes_; i++)
        node = next_node(node, address.bytes[i / 8] >> (7 - i % 8) & 1);
    // A record equal to nodes_ means that nothing is known; greater ones count on through the gap
    // into the data. With 100 nodes, 121 leads to byte 5.
    if (node < nodes_ + kGap) return {};
    std::string_view content = content_;
    return MmdbValue::at(content.substr(data_start_, data_end_ - data_start_),
                         node - nodes_ - kGap);
}

}  // namespace torvale
