#include "dns/message.h"

#include <algorithm>
#include <array>
#include <utility>

#include "base/big_endian.h"
#include "base/random.h"
#include "base/text.h"
#include "dns/record_data.h"

namespace torvale::dns {
namespace {

constexpr size_t kShortestQuestion = 5;
constexpr size_t kMostPointers = 127;  // as many as a name can have labels
constexpr uint8_t kPointer = 0xC0;

enum Flag : uint16_t {
    kResponse = 0x8000,
    kAuthoritative = 0x0400,
    kTruncated = 0x0200,
    kRecursionDesired = 0x0100,
    kRecursionAvailable = 0x0080,
    kAuthenticData = 0x0020,
    kCheckingDisabled = 0x0010,
};
constexpr int kOpcodeShift = 11;
constexpr uint32_t kDnssecOk = 0x8000;

// Goes through a message. What lies beyond its end reads as nothing, and is remembered.
class Reader {
  public:
    explicit Reader(Bytes message) : message_(message) {}

    bool has_failed() const { return failed_; }

    uint32_t number(size_t size) { return big_endian<uint32_t>(bytes(size)); }

    Bytes bytes(size_t size) {
        if (size > message_.size() - at_) {
            failed_ = true;
            at_ = message_.size();
            return {};
        }
        return message_.subspan(std::exchange(at_, at_ + size), size);
    }

    Name name() {
        std::string wire;
        size_t at = at_;
        size_t pointers = 0;
        for (;;) {
            const size_t left = message_.size() - at;
            const uint8_t length = left ? message_[at] : 0xFF;
            if (length >= kPointer && left >= 2) {
                const size_t target = size_t(length & ~kPointer) << 8 | message_[at + 1];
                if (pointers++ == 0) at_ = at + 2;
                if (target >= at || pointers > kMostPointers) break;
                at = target;
                continue;
            }
            const size_t size = 1 + size_t{length};
            if (length >= 64 || size > left || wire.size() + size > Name::kLongest) break;
            wire.append(as_text(message_.subspan(at, size)));
            at += size;
            if (length) continue;
            if (!pointers) at_ = at;
            return Name::from_wire(std::move(wire));
        }
        failed_ = true;
        return {};
    }

    Record record() {
        Record record{.name = name(), .type = Type(number(2)), .name_class = uint16_t(number(2))};
        record.ttl = number(4);
        const size_t size = number(2);
        const std::string_view fields = fields_of(record.type);
        if (fields.find('n') == fields.npos) {
            const Bytes data = bytes(size);
            record.data.assign(data.begin(), data.end());
        } else {
            record.data = data_with_names(fields, size);
        }
        return record;
    }

  private:
    std::vector<uint8_t> data_with_names(std::string_view fields, size_t size) {
        std::vector<uint8_t> data;
        if (size > message_.size() - at_) failed_ = true;
        const size_t end = at_ + size;
        for (const char field : fields) {
            if (failed_) break;
            if (field == 'n') {
                const std::string wire = name().wire();
                data.insert(data.end(), wire.begin(), wire.end());
            } else {
                const auto taken = field_size(field, message_.subspan(at_, end - at_));
                const Bytes copied = bytes(taken.value_or(SIZE_MAX));
                data.insert(data.end(), copied.begin(), copied.end());
            }
            if (at_ > end) failed_ = true;
        }
        if (at_ != end) failed_ = true;
        return data;
    }

    Bytes message_;
    size_t at_ = 0;
    bool failed_ = false;
};

// Larger numbers can't be meant: RFC 2181 has them count as none.
uint32_t sound_ttl(uint32_t ttl) {
    return ttl > INT32_MAX ? 0 : ttl;
}

void read_edns(const Record& record, Message& message) {
    message.edns = Edns{.payload_size = record.name_class,
                        .version = uint8_t(record.ttl >> 16),
                        .dnssec_ok = (record.ttl & kDnssecOk) != 0,
                        .options = record.data};
    message.code = Code(uint16_t(message.code) | (record.ttl >> 24) << 4);
}

class Writer {
  public:
    explicit Writer(std::vector<uint8_t>& out) : out_(out) {}

    void number(uint32_t value, size_t size) {
        while (size-- > 0)
            out_.push_back(uint8_t(value >> 8 * size));
    }

    void bytes(Bytes bytes) { out_.insert(out_.end(), bytes.begin(), bytes.end()); }

    // Points to the end of an earlier name where that is the same. The names must outlive this.
    void name(std::string_view wire) {
        while (wire.size() > 1) {
            for (const auto& [end, at] : written_)
                if (end == wire) return number(uint32_t{kPointer} << 8 | at, 2);
            if (out_.size() <= kFarthest && written_.size() < kMostWritten)
                written_.emplace_back(wire, uint16_t(out_.size()));
            const size_t label = 1 + size_t(uint8_t(wire[0]));
            bytes(as_bytes(wire.substr(0, label)));
            wire.remove_prefix(label);
        }
        out_.push_back(0);
    }

    void record(const Record& record) {
        name(record.name.wire());
        number(uint16_t(record.type), 2);
        number(record.name_class, 2);
        number(record.ttl, 4);
        const size_t start = out_.size();
        number(0, 2);
        data(record);
        const size_t size = out_.size() - start - 2;
        out_[start] = uint8_t(size >> 8);
        out_[start + 1] = uint8_t(size);
    }

    // What was written since the message had this size has gone.
    void take_back_to(size_t size) {
        out_.resize(size);
        while (!written_.empty() && written_.back().second >= size)
            written_.pop_back();
    }

  private:
    // More names in one message would make the search for an earlier one slow.
    static constexpr size_t kMostWritten = 64;
    static constexpr size_t kFarthest = 0x3FFF;  // that a pointer reaches

    void data(const Record& record) {
        Bytes left = record.data;
        // Only the first types may be shortened: whoever doesn't know a type copies its data.
        if (record.type < Type::Txt)
            for (const char field : fields_of(record.type)) {
                const auto size = field_size(field, left);
                if (!size) break;
                const Bytes value = left.first(*size);
                field == 'n' ? name(as_text(value)) : bytes(value);
                left = left.subspan(*size);
            }
        bytes(left);
    }

    std::vector<uint8_t>& out_;
    std::vector<std::pair<std::string_view, uint16_t>> written_;
};

Record edns_record(const Edns& edns, Code code) {
    return {.type = Type::Opt,
            .name_class = edns.payload_size,
            .ttl = uint32_t{uint16_t(code)} >> 4 << 24 | uint32_t{edns.version} << 16 |
                   (edns.dnssec_ok ? kDnssecOk : 0),
            .data = edns.options};
}

constexpr size_t kPlainEdnsSize = 11;

uint16_t flags_of(const Message& message) {
    return uint16_t(
        (message.is_response ? kResponse : 0) | message.opcode << kOpcodeShift |
        (message.authoritative ? kAuthoritative : 0) | (message.truncated ? kTruncated : 0) |
        (message.recursion_desired ? kRecursionDesired : 0) |
        (message.recursion_available ? kRecursionAvailable : 0) |
        (message.authentic_data ? kAuthenticData : 0) |
        (message.checking_disabled ? kCheckingDisabled : 0) | (uint16_t(message.code) & 0xF));
}

}  // namespace

Header decode_header(Bytes bytes) {
    Reader in(bytes);
    Message message{.id = uint16_t(in.number(2))};
    const uint32_t flags = in.number(2);
    message.is_response = flags & kResponse;
    message.opcode = flags >> kOpcodeShift & 0xF;
    message.authoritative = flags & kAuthoritative;
    message.truncated = flags & kTruncated;
    message.recursion_desired = flags & kRecursionDesired;
    message.recursion_available = flags & kRecursionAvailable;
    message.authentic_data = flags & kAuthenticData;
    message.checking_disabled = flags & kCheckingDisabled;
    message.code = Code(flags & 0xF);
    return {std::move(message), uint16_t(in.number(2))};
}

Result<Message> decode(Bytes bytes) {
    if (bytes.size() < kHeaderSize)
        return fail(ErrorKind::InvalidData, "dns message is shorter than its header");
    auto [message, questions] = decode_header(bytes);
    if (questions > (bytes.size() - kHeaderSize) / kShortestQuestion)
        return fail(ErrorKind::InvalidData, "dns question count exceeds message length");

    Reader in(bytes);
    in.bytes(6);
    std::array<uint32_t, 3> counts;
    for (uint32_t& count : counts)
        count = in.number(2);
    for (uint32_t i = 0; i < questions && !in.has_failed(); ++i)
        message.questions.push_back({in.name(), Type(in.number(2)), uint16_t(in.number(2))});
    std::vector<Record>* const sections[] = {&message.answers, &message.authorities,
                                             &message.additionals};
    for (size_t i = 0; i < std::size(sections); ++i)
        for (uint32_t left = counts[i]; left && !in.has_failed(); --left) {
            Record record = in.record();
            if (record.type == Type::Opt && sections[i] == &message.additionals) {
                read_edns(record, message);
            } else {
                record.ttl = sound_ttl(record.ttl);
                sections[i]->push_back(std::move(record));
            }
        }
    if (in.has_failed()) return fail(ErrorKind::InvalidData, "dns message is damaged");
    return message;
}

std::vector<uint8_t> encode(const Message& message, size_t limit) {
    std::vector<uint8_t> out;
    out.reserve(std::min<size_t>(limit, 512));
    Writer writer(out);
    writer.number(message.id, 2);
    writer.number(flags_of(message), 2);
    writer.number(uint32_t(message.questions.size()), 2);
    for (int section = 0; section < 3; ++section)
        writer.number(0, 2);
    for (const Question& question : message.questions) {
        writer.name(question.name.wire());
        writer.number(uint16_t(question.type), 2);
        writer.number(question.name_class, 2);
    }

    bool is_whole = true;
    std::optional<Record> edns;
    size_t edns_size = 0;
    if (message.edns) {
        edns = edns_record(*message.edns, message.code);
        edns_size = kPlainEdnsSize + edns->data.size();
        if (out.size() + edns_size > limit) {
            is_whole = false;
            edns->data.clear();
            edns->name_class = std::max<uint16_t>(edns->name_class, 512);
            edns_size = kPlainEdnsSize;
            if (out.size() + edns_size > limit) {
                edns.reset();
                edns_size = 0;
            }
        }
    }

    std::array<uint16_t, 3> counts{};
    bool has_room = true;
    const std::vector<Record>* const sections[] = {&message.answers, &message.authorities,
                                                   &message.additionals};
    for (size_t i = 0; i < std::size(sections); ++i)
        for (const Record& record : *sections[i]) {
            if (!has_room) break;
            const size_t before = out.size();
            writer.record(record);
            has_room = out.size() + edns_size <= limit;
            if (has_room) {
                ++counts[i];
            } else {
                writer.take_back_to(before);
            }
        }
    if (edns) {
        writer.record(*edns);
        ++counts[2];
    }
    for (size_t i = 0; i < counts.size(); ++i) {
        out[6 + 2 * i] = uint8_t(counts[i] >> 8);
        out[7 + 2 * i] = uint8_t(counts[i]);
    }
    if (!is_whole || !has_room) out[2] |= kTruncated >> 8;
    return out;
}

std::optional<Message> make_query(std::string_view host, Type type) {
    auto name = Name::parse(host);
    if (!name) return {};
    // Rules have seen the host as it is written.
    const std::string text = name->text();
    if (host.contains('\\') && host != text && host != text + '.') return {};
    Message query{.id = uint16_t(random_below(0x10000)), .recursion_desired = true};
    query.questions.push_back({std::move(*name), type});
    return query;
}

void address_to(const Message& query, Message& response) {
    response.id = query.id;
    response.is_response = true;
    response.opcode = query.opcode;
    response.recursion_desired = query.recursion_desired;
    response.checking_disabled = query.checking_disabled;
    response.questions = query.questions;
}

Message respond(const Message& query, Code code) {
    Message response{.code = code};
    address_to(query, response);
    return response;
}

Message respond_empty(const Message& query) {
    Message response = respond(query, Code::NoError);
    response.authoritative = response.recursion_available = true;
    return response;
}

std::string question_key(const Question& question) {
    std::string key = to_lower(question.name.wire());
    for (const uint16_t number : {uint16_t(question.type), question.name_class}) {
        key.push_back(char(number >> 8));
        key.push_back(char(number));
    }
    return key;
}

size_t memory_of(const Message& message) {
    constexpr size_t kHeap = 16;  // what each allocation costs besides
    size_t bytes = sizeof(Message);
    for_each_record(message, [&](const Record& record) {
        bytes += sizeof(Record) + record.name.wire().size() + record.data.size() + 2 * kHeap;
    });
    return bytes;
}

uint32_t least_ttl(const Message& message) {
    std::optional<uint32_t> least;
    for_each_record(message, [&](const Record& record) {
        least = std::min(least.value_or(record.ttl), record.ttl);
    });
    return least.value_or(0);
}

std::optional<IpAddress> address_in(const Record& record) {
    const bool fits = (record.type == Type::A && record.data.size() == 4) ||
                      (record.type == Type::Aaaa && record.data.size() == 16);
    return fits ? std::optional(IpAddress::from_bytes(record.data)) : std::nullopt;
}

std::vector<IpAddress> addresses_in(const std::vector<Record>& records) {
    std::vector<IpAddress> addresses;
    for (const Record& record : records)
        if (const auto address = address_in(record)) addresses.push_back(*address);
    return addresses;
}

Record address_record(const Name& name, const IpAddress& address, uint32_t ttl) {
    const Bytes octets = address.octets();
    return {.name = name,
            .type = address.is_v4() ? Type::A : Type::Aaaa,
            .ttl = ttl,
            .data = {octets.begin(), octets.end()}};
}

}  // namespace torvale::dns
