#include "dns/record_data.h"

#include <fmt/chrono.h>
#include <fmt/format.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "base/base64.h"
#include "base/big_endian.h"
#include "base/hex.h"
#include "base/number.h"
#include "base/text.h"

namespace torvale::dns {
namespace {

struct TypeInfo {
    uint16_t number;
    std::string_view name;
    std::string_view fields = {};
};

constexpr TypeInfo kTypes[] = {
    {0, "ZERO"},
    {1, "A", "a"},
    {2, "NS", "n"},
    {3, "MD", "n"},
    {4, "MF", "n"},
    {5, "CNAME", "n"},
    {6, "SOA", "nn44444"},
    {7, "MB", "n"},
    {8, "MG", "n"},
    {9, "MR", "n"},
    {10, "NULL"},
    {12, "PTR", "n"},
    {13, "HINFO", "ss"},
    {14, "MINFO", "nn"},
    {15, "MX", "2n"},
    {16, "TXT", "S"},
    {24, "SIG", "T114tt2nb"},
    {25, "KEY", "211b"},
    {28, "AAAA", "A"},
    {33, "SRV", "222n"},
    {35, "NAPTR", "22sssn"},
    {37, "CERT", "221b"},
    {39, "DNAME", "n"},
    {41, "OPT"},
    {43, "DS", "211h"},
    {44, "SSHFP", "11h"},
    {46, "RRSIG", "T114tt2nb"},
    {47, "NSEC", "nm"},
    {48, "DNSKEY", "211b"},
    {50, "NSEC3", "112xym"},
    {51, "NSEC3PARAM", "112x"},
    {52, "TLSA", "111h"},
    {53, "SMIMEA", "111h"},
    {59, "CDS", "211h"},
    {60, "CDNSKEY", "211b"},
    {61, "OPENPGPKEY", "b"},
    {62, "CSYNC", "42m"},
    {64, "SVCB", "2np"},
    {65, "HTTPS", "2np"},
    {250, "TSIG"},
    {251, "IXFR"},
    {252, "AXFR"},
    {255, "ANY"},
    {257, "CAA", "1wq"},
    {65305, "ANAME", "n"},
};

const TypeInfo* find_type(Type type) {
    const auto found = std::ranges::lower_bound(kTypes, uint16_t(type), {}, &TypeInfo::number);
    return found != std::end(kTypes) && found->number == uint16_t(type) ? found : nullptr;
}

constexpr std::pair<uint16_t, std::string_view> kCodes[] = {
    {0, "NOERROR"},  {1, "FORMERR"},  {2, "SERVFAIL"},  {3, "NXDOMAIN"},   {4, "NOTIMPL"},
    {5, "REFUSED"},  {6, "YXDOMAIN"}, {7, "YXRRSET"},   {8, "NXRRSET"},    {9, "NOTAUTH"},
    {10, "NOTZONE"}, {16, "BADSIG"},  {17, "BADKEY"},   {18, "BADTIME"},   {19, "BADMODE"},
    {20, "BADNAME"}, {21, "BADALG"},  {22, "BADTRUNC"}, {23, "BADCOOKIE"},
};

uint32_t to_number(Bytes bytes) {
    return big_endian<uint32_t>(bytes);
}

// A name with its dot at the end, which tells it from a text.
std::string absolute_name(Bytes wire) {
    return Name::from_wire(std::string(as_text(wire))).text() + ".";
}

std::string escaped(std::string_view bytes, std::string_view special) {
    std::string text;
    append_escaped(text, bytes, special);
    return text;
}

std::string in_quotes(std::string_view bytes) {
    return '"' + escaped(bytes, "\"\\") + '"';
}

std::string quoted_texts(Bytes data) {
    std::string text;
    while (const auto size = data.empty() ? std::nullopt : field_size('s', data)) {
        if (!text.empty()) text += ' ';
        text += in_quotes(as_text(data.subspan(1, *size - 1)));
        data = data.subspan(*size);
    }
    return text;
}

std::string base32_hex(Bytes bytes) {
    std::string text;
    uint32_t bits = 0;
    int count = 0;
    for (const uint8_t byte : bytes) {
        bits = bits << 8 | byte;
        for (count += 8; count >= 5; count -= 5)
            text += "0123456789ABCDEFGHIJKLMNOPQRSTUV"[bits >> (count - 5) & 31];
    }
    if (count) text += "0123456789ABCDEFGHIJKLMNOPQRSTUV"[bits << (5 - count) & 31];
    return text;
}

// Blocks of 256 types, each with its number and one bit for each type.
std::string type_set(Bytes data) {
    std::vector<std::string> types;
    while (data.size() >= 2 && data.size() - 2 >= data[1]) {
        for (size_t bit = 0; bit < size_t{8} * data[1]; ++bit)
            if (data[2 + bit / 8] & 0x80 >> bit % 8)
                types.push_back(type_text(Type(data[0] << 8 | uint16_t(bit))));
        data = data.subspan(size_t{2} + data[1]);
    }
    return fmt::format("{}", fmt::join(types, " "));
}

struct ServiceParameter {
    uint16_t key;
    Bytes value;
    Bytes whole;
};

// Takes a parameter off the front. Nothing at the end, or when the rest is damaged.
std::optional<ServiceParameter> take_parameter(Bytes& data) {
    if (data.size() < 4) return {};
    const size_t size = to_number(data.subspan(2, 2));
    if (data.size() - 4 < size) return {};
    const ServiceParameter parameter{uint16_t(to_number(data.first(2))), data.subspan(4, size),
                                     data.first(4 + size)};
    data = data.subspan(4 + size);
    return parameter;
}

std::string parameter_text(const ServiceParameter& parameter) {
    constexpr std::string_view kKeys[] = {"mandatory", "alpn", "no-default-alpn", "port",
                                          "ipv4hint",  "ech",  "ipv6hint",        "dohpath"};
    const Bytes value = parameter.value;
    const std::string key = parameter.key < std::size(kKeys) ? std::string(kKeys[parameter.key])
                                                             : fmt::format("key{}", parameter.key);
    std::vector<std::string> items;
    switch (parameter.key) {
        case 0:
            for (size_t i = 0; i + 2 <= value.size(); i += 2) {
                const uint32_t named = to_number(value.subspan(i, 2));
                items.push_back(named < std::size(kKeys) ? std::string(kKeys[named])
                                                         : fmt::format("key{}", named));
            }
            break;
        case 1:
            for (Bytes rest = value; !rest.empty();) {
                const auto size = field_size('s', rest);
                if (!size) break;
                items.emplace_back(as_text(rest.subspan(1, *size - 1)));
                rest = rest.subspan(*size);
            }
            break;
        case 2:
            return key;
        case 3:
            items.push_back(fmt::format("{}", to_number(value)));
            break;
        case 4:
        case 6: {
            const size_t size = parameter.key == 4 ? 4 : 16;
            for (size_t i = 0; i + size <= value.size(); i += size)
                items.push_back(IpAddress::from_bytes(value.subspan(i, size)).text());
            break;
        }
        case 5:
            items.push_back(to_base64(value));
            break;
        default:
            items.emplace_back(as_text(value));
    }
    const std::string text = fmt::format("{}", fmt::join(items, ","));
    const bool is_free_text = parameter.key == 1 || parameter.key > 6;
    return fmt::format("{}={}", key, is_free_text ? in_quotes(text) : text);
}

std::string parameters_text(Bytes data) {
    std::vector<std::string> parameters;
    while (const auto parameter = take_parameter(data))
        parameters.push_back(parameter_text(*parameter));
    return fmt::format("{}", fmt::join(parameters, " "));
}

std::string field_text(char field, Bytes value) {
    switch (field) {
        case '1':
        case '2':
        case '4':
            return fmt::format("{}", to_number(value));
        case 'a':
        case 'A':
            return IpAddress::from_bytes(value).text();
        case 'n':
            return absolute_name(value);
        case 's':
        case 'S':
            return quoted_texts(value);
        case 'w':
            return escaped(as_text(value.subspan(1)), " \"\\");
        case 'T':
            return type_text(Type(to_number(value)));
        case 't':
            return fmt::format("{:%Y%m%d%H%M%S}", fmt::gmtime(time_t{to_number(value)}));
        case 'x':
            return value.size() == 1 ? "-" : to_hex(value.subspan(1));
        case 'y':
            return base32_hex(value.subspan(1));
        case 'h':
            return to_hex(value);
        case 'b':
            return to_base64(value);
        case 'q':
            return in_quotes(as_text(value));
        case 'm':
            return type_set(value);
        default:
            return parameters_text(value);
    }
}

// Where the parameters begin in the data of an HTTPS or SVCB record.
size_t start_of_parameters(Bytes data) {
    const size_t name = std::min<size_t>(2, data.size());
    return name + field_size('n', data.subspan(name)).value_or(data.size() - name);
}

}  // namespace

std::string_view fields_of(Type type) {
    const TypeInfo* info = find_type(type);
    return info ? info->fields : std::string_view();
}

std::optional<size_t> field_size(char field, Bytes data) {
    size_t size = data.size();
    switch (field) {
        case '1':
            size = 1;
            break;
        case '2':
        case 'T':
            size = 2;
            break;
        case '4':
        case 't':
        case 'a':
            size = 4;
            break;
        case 'A':
            size = 16;
            break;
        case 's':
        case 'w':
        case 'x':
        case 'y':
            size = data.empty() ? 1 : size_t{1} + data[0];
            break;
        case 'n':
            for (size = 0; size < data.size() && data[size];)
                size += size_t{1} + data[size];
            ++size;
            break;
        default:
            break;
    }
    return size <= data.size() ? std::optional(size) : std::nullopt;
}

bool is_known(Type type) {
    return find_type(type) != nullptr;
}

std::string type_text(Type type) {
    const TypeInfo* info = find_type(type);
    return info ? std::string(info->name) : fmt::format("TYPE{}", uint16_t(type));
}

std::optional<Type> parse_type(std::string_view text) {
    for (const TypeInfo& info : kTypes)
        if (info.name == text) return Type(info.number);
    if (!text.starts_with("TYPE")) return {};
    const auto number = parse_number<uint16_t>(text.substr(4));
    return number ? std::optional(Type(*number)) : std::nullopt;
}

std::string code_text(Code code) {
    for (const auto& [number, name] : kCodes)
        if (number == uint16_t(code)) return std::string(name);
    return fmt::format("RCODE{}", uint16_t(code));
}

std::string data_text(const Record& record) {
    const std::string_view fields = fields_of(record.type);
    std::vector<std::string> texts;
    Bytes left = record.data;
    for (const char field : fields) {
        const auto size = field_size(field, left);
        if (!size) break;
        texts.push_back(field_text(field, left.first(*size)));
        left = left.subspan(*size);
    }
    const bool is_whole = texts.size() == fields.size() && !fields.empty() && left.empty();
    std::erase(texts, "");
    if (is_whole) return fmt::format("{}", fmt::join(texts, " "));
    return fmt::format("\\# {} {}", record.data.size(), to_hex(record.data));
}

std::optional<Bytes> service_parameter(const Record& record, ServiceKey key) {
    const Bytes data = record.data;
    Bytes left = data.subspan(start_of_parameters(data));
    while (const auto parameter = take_parameter(left))
        if (parameter->key == uint16_t(key)) return parameter->value;
    return {};
}

void remove_service_parameters(Record& record, std::span<const ServiceKey> keys) {
    const Bytes data = record.data;
    Bytes left = data.subspan(start_of_parameters(data));
    std::vector<uint8_t> kept(data.begin(), data.end() - ptrdiff_t(left.size()));
    while (const auto parameter = take_parameter(left))
        if (std::ranges::find(keys, ServiceKey(parameter->key)) == keys.end())
            kept.insert(kept.end(), parameter->whole.begin(), parameter->whole.end());
    kept.insert(kept.end(), left.begin(), left.end());
    record.data = std::move(kept);
}

}  // namespace torvale::dns
