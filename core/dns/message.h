#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/address.h"
#include "base/bytes.h"
#include "base/error.h"
#include "dns/name.h"

namespace torvale::dns {

// Any other number is a valid type too.
enum class Type : uint16_t {
    A = 1,
    Ns = 2,
    Cname = 5,
    Txt = 16,
    Aaaa = 28,
    Opt = 41,
    Svcb = 64,
    Https = 65,
};

enum class Code : uint16_t {
    NoError = 0,
    FormatError = 1,
    ServerFailure = 2,
    NameError = 3,
    NotImplemented = 4,
    Refused = 5,
};

inline constexpr uint16_t kInternet = 1;  // the class of all names that matter

struct Question {
    Name name;
    Type type = Type::A;
    uint16_t name_class = kInternet;

    bool operator==(const Question&) const = default;
};

struct Record {
    Name name;
    Type type = Type::A;
    uint16_t name_class = kInternet;
    uint32_t ttl = 0;                // seconds
    std::vector<uint8_t> data = {};  // names in it are written out

    bool operator==(const Record&) const = default;
};

// What RFC 6891 adds to a message. It is between two neighbours and never passed on.
struct Edns {
    uint16_t payload_size = 1232;  // of the longest datagram that the sender takes
    uint8_t version = 0;
    bool dnssec_ok = false;
    std::vector<uint8_t> options = {};

    bool operator==(const Edns&) const = default;
};

struct Message {
    uint16_t id = 0;
    bool is_response = false;
    uint8_t opcode = 0;  // 0: a query
    bool authoritative = false;
    bool truncated = false;
    bool recursion_desired = false;
    bool recursion_available = false;
    bool authentic_data = false;
    bool checking_disabled = false;
    Code code = Code::NoError;
    std::vector<Question> questions = {};
    std::vector<Record> answers = {};
    std::vector<Record> authorities = {};
    std::vector<Record> additionals = {};
    std::optional<Edns> edns = {};

    bool operator==(const Message&) const = default;
};

inline constexpr size_t kHeaderSize = 12;

Result<Message> decode(Bytes bytes);

// Just the id, the flags and how many questions follow, of bytes that hold this much.
struct Header {
    Message message;
    uint16_t questions;
};
Header decode_header(Bytes bytes);

// Leaves out the records that would go beyond the limit, from the first of them on, and marks the
// message as truncated.
std::vector<uint8_t> encode(const Message& message, size_t limit = SIZE_MAX);

// A question for the servers, with an id that nobody can guess. Absent for what is no name.
std::optional<Message> make_query(std::string_view host, Type type);

// What a response owes to its query: the id, some flags and the questions.
void address_to(const Message& query, Message& response);
Message respond(const Message& query, Code code);
Message respond_empty(const Message& query);  // with authority: there is nothing of that type

std::optional<IpAddress> address_in(const Record& record);
std::vector<IpAddress> addresses_in(const std::vector<Record>& records);
Record address_record(const Name& name, const IpAddress& address, uint32_t ttl);

inline bool asks_for_address(const Question& question) {
    return question.name_class == kInternet &&
           (question.type == Type::A || question.type == Type::Aaaa ||
            question.type == Type::Cname);
}

// Equal for questions that have the same answers.
std::string question_key(const Question& question);

// The memory that it takes, estimated.
size_t memory_of(const Message& message);

// Of all records; 0 when there are none.
uint32_t least_ttl(const Message& message);

// Calls `visit` with each record, whatever its section.
template <class Message, class Visit>
void for_each_record(Message& message, Visit visit) {
    for (auto* section : {&message.answers, &message.authorities, &message.additionals})
        for (auto& record : *section)
            visit(record);
}

}  // namespace torvale::dns
