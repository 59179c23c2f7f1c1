/*
 * Finds one list in a file of many and decodes it. read_geosite_list() reads up to 256 bytes at
 * the head of each list, compares the code and jumps ahead by the length, so lists before the
 * wanted one are never decoded. The wanted one is read whole and passed down through
 * decode_list(), decode_domain() and decode_attribute(), which each walk their bytes with a
 * Message. The views they pass on point into that one buffer; texts are copied out of it.
 */
#include "geo/geosite_file.h"

#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <optional>

#include "base/byte_budget.h"
#include "base/utf8.h"

namespace torvale {
namespace {

// In bytes: 128 MiB.
constexpr uint64_t kLongestFile = 128 << 20;

std::unexpected<Error> invalid(const char* message = "invalid geodata file") {
    return fail(ErrorKind::InvalidData, message);
}

// Seven bits a byte: nine bytes hold 63 bits, so 64 take a tenth.
constexpr size_t kLongestVarint = 10;

// Takes a number off the bytes; absent when they end inside it or it is longer than 64 bits.
std::optional<uint64_t> take_varint(std::string_view& bytes) {
    uint64_t number = 0;
    for (size_t i = 0; i < kLongestVarint && i < bytes.size(); i++) {
        auto byte = static_cast<uint8_t>(bytes[i]);
        // The tenth byte lands on bit 63 and has room for a single bit; more would overflow or go
        // on.
        if (i + 1 == kLongestVarint && byte > 1) break;
        // The lowest seven bits come first: AC 02 gives 0x2C + (2 << 7) = 300.
        number |= uint64_t{byte & 0x7Fu} << (7 * i);
        if (byte >= 0x80) continue;
        // The bytes are shortened on success only. take_length() relies on this to tell why a
        // number couldn't be read.
        bytes.remove_prefix(i + 1);
        return number;
    }
    return {};
}

// The fields of a message in the wire format of protocol buffers.
class Message {
  public:
    struct Field {
        uint32_t number;
        std::optional<uint64_t> value;          // of a varint
        std::optional<std::string_view> bytes;  // of texts and messages
    };

    explicit Message(std::string_view bytes) : rest_(bytes) {}

    // Absent at the end, and when the rest can't be read; is_valid() tells the two apart.
    std::optional<Field> next() {
        while (!rest_.empty() && valid_) {
            uint64_t tag = varint();
            // The low three bits say how the field is stored, the rest is its number: tag 0x12 is
            // field 2 with a length and bytes.
            Field field{.number = static_cast<uint32_t>(tag >> 3)};
            valid_ = valid_ && tag <= UINT32_MAX && field.number > 0;
            switch (tag & 7) {
                case 0:
                    field.value = varint();
                    break;
                case 2:
                    field.bytes = take(varint());
                    break;
                // Fields of fixed width are returned with neither value nor bytes, so callers that
                // need one of these refuse them.
                case 1:
                    take(8);
                    break;
                case 5:
                    take(4);
                    break;
                case 3:
                    depth_++;
                    break;
                case 4:
                    depth_--;
                    break;
                default:
                    valid_ = false;
            }
            // Below 0, a group ends that never began; the upper bound limits the nesting. Once
            // false, valid_ stays false.
            valid_ = valid_ && depth_ >= 0 && depth_ <= 100;
            // Fields inside a group, and the tags that open and close it, are passed over.
            if (depth_ == 0 && valid_ && (tag & 7) != 4) return field;
        }
        // Bytes that end inside a group are invalid too.
        valid_ = valid_ && depth_ == 0;
        return {};
    }

    bool is_valid() const { return valid_; }

  private:
    uint64_t varint() {
        auto number = take_varint(rest_);
        valid_ = valid_ && number;
        return number.value_or(0);
    }

    std::string_view take(uint64_t size) {
        // The size comes from the file and may be any 64-bit number, so it is compared before use.
        if (size > rest_.size()) {
            valid_ = false;
            return {};
        }
        std::string_view bytes = rest_.substr(0, size);
        rest_.remove_prefix(size);
        return bytes;
    }

    std::string_view rest_;
    int depth_ = 0;  // inside groups, which are only skipped
    bool valid_ = true;
};

Result<std::string> read_text(const Message::Field& field) {
    if (!field.bytes || !is_utf8(*field.bytes)) return invalid();
    return std::string(*field.bytes);
}

Result<std::string> decode_attribute(std::string_view bytes) {
    std::string key;  // its value, if it has one, is of no use here
    Message message(bytes);
    while (auto field = message.next())
        if (field->number == 1) key = TRY(read_text(*field));
    // The loop also ends at bytes that can't be read, so this has to be asked after it.
    if (!message.is_valid()) return invalid();
    return key;
}

Result<GeoSiteDomain> decode_domain(std::string_view bytes) {
    GeoSiteDomain domain;
    Message message(bytes);
    while (auto field = message.next()) {
        if (field->number == 1) {
            if (!field->value) return invalid();
            // Stored unchecked, so that an unknown kind doesn't stop the decoding; check_kind()
            // refuses it later. If a field is repeated, the last one counts, except that
            // attributes add up.
            domain.kind = *field->value;
        } else if (field->number == 2) {
            domain.value = TRY(read_text(*field));
        } else if (field->number == 3) {
            if (!field->bytes) return invalid();
            domain.attributes.push_back(TRY(decode_attribute(*field->bytes)));
        }
    }
    if (!message.is_valid()) return invalid();
    return domain;
}

Result<std::vector<GeoSiteDomain>> decode_list(std::string_view bytes) {
    std::vector<GeoSiteDomain> domains;
    Message message(bytes);
    while (auto field = message.next()) {
        if (field->number != 2) continue;
        if (!field->bytes) return invalid();
        domains.push_back(TRY(decode_domain(*field->bytes)));
    }
    if (!message.is_valid()) return invalid();
    return domains;
}

Result<std::string> read_at(int file, uint64_t position, size_t length) {
    std::string bytes(length, 0);
    for (size_t done = 0; done < length;) {
        ssize_t got =
            pread(file, bytes.data() + done, length - done, static_cast<off_t>(position + done));
        if (got < 0 && errno == EINTR) continue;
        // Zero means that the file ends before `length` bytes, and without this check the loop
        // would never finish.
        if (got <= 0) return invalid("failed to read bytes");
        done += got;
    }
    return bytes;
}

// Takes the tag and the length off the bytes that a list, and the code in it, begin with.
Result<uint64_t> take_length(std::string_view& bytes) {
    auto cut = [] {
        return fail(ErrorKind::UnexpectedEof, "failed to read expected length of bytes");
    };
    if (bytes.empty()) return cut();
    if (bytes[0] != '\n') return invalid();
    bytes.remove_prefix(1);
    auto length = take_varint(bytes);
    if (length) return *length;
    // Nothing was taken off, so with fewer than ten bytes left the number ran into the end;
    // otherwise it is too long.
    if (bytes.size() < kLongestVarint) return cut();
    return invalid("invalid geodata varint length");
}

}  // namespace

Result<> GeoSiteDomain::check_kind() const {
    if (kind <= Full) return {};
    return fail(ErrorKind::InvalidData, fmt::format("unsupported domain type {}", kind));
}

Result<std::vector<GeoSiteDomain>> read_geosite_list(int file, std::string_view code) {
    struct stat status;
    if (fstat(file, &status) != 0) return invalid("failed to read bytes");
    const uint64_t size = status.st_size;
    TRY(ByteBudget(kLongestFile).spend(size));

    const std::string wanted = to_lower_utf8(code);
    for (uint64_t position = 0; position < size;) {
        // Two tags with their lengths take at most 22 bytes, so only the end of the file can cut
        // them short here.
        const std::string front =
            TRY(read_at(file, position, std::min<uint64_t>(size - position, 256)));
        std::string_view rest = front;
        const uint64_t length = TRY(take_length(rest));
        // `rest` is the tail of `front`, so the difference is what was taken: 2 bytes at position
        // 100 make the start 102.
        const uint64_t start = position + front.size() - rest.size();
        // Written as a subtraction because start + length could wrap around.
        if (length > size - start) return invalid();
        const uint64_t end = start + length;

        const uint64_t code_length = TRY(take_length(rest));
        const uint64_t code_start = position + front.size() - rest.size();
        if (code_start > end || code_length > end - code_start) return invalid();
        std::string found(rest.substr(0, code_length));
        // The code reaches beyond what was read at the head, so it is fetched by itself.
        if (found.size() < code_length) found = TRY(read_at(file, code_start, code_length));
        // The first list with this code wins.
        if (to_lower_utf8(repair_utf8(std::move(found))) == wanted)
            return decode_list(TRY(read_at(file, start, length)));
        position = end;
    }
    return fail(ErrorKind::NotFound, "code not found");
}

}  // namespace torvale
