#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "dns/message.h"

namespace torvale::dns {

// The fields that the data of a record type begins with, one letter for each:
//     1 2 4  a number of so many bytes     n  a name
//     a A    an IPv4 or IPv6 address       s  a text behind its length, S  any number of them
//     T      a record type                 w  a word behind its length
//     m      a set of record types         x y bytes behind their length
//     t      a time                        h b q  the rest, written in base 16, base 64 or quotes
//     p      service parameters
// Empty for types that nobody needs to look into.
std::string_view fields_of(Type type);

// How much of the data the field takes that it begins with; absent when it doesn't fit.
std::optional<size_t> field_size(char field, Bytes data);

bool is_known(Type type);          // has a name
std::string type_text(Type type);  // "AAAA", or "TYPE999"
std::optional<Type> parse_type(std::string_view text);
std::string code_text(Code code);  // "NXDOMAIN", or "RCODE999"

// The data as zone files write it.
std::string data_text(const Record& record);

enum class ServiceKey : uint16_t { Ipv4Hint = 4, Ech = 5, Ipv6Hint = 6 };

// Of the first parameter with this key in the data of an HTTPS or SVCB record.
std::optional<Bytes> service_parameter(const Record& record, ServiceKey key);
void remove_service_parameters(Record& record, std::span<const ServiceKey> keys);

}  // namespace torvale::dns
