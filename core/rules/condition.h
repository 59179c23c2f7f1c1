#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "base/address.h"
#include "base/number_ranges.h"
#include "geo/geosite.h"
#include "regex/pattern.h"

namespace torvale {

class RuleSetSlot;

struct Condition;

// Whose address a test is about, and whether a name may be resolved to get it.
struct AddressChoice {
    bool src = false;
    bool resolve = true;

    bool operator==(const AddressChoice&) const = default;
};

// What a compiled rule tests, one struct for each kind of test.
namespace criterion {

struct Always {};

struct Host {
    enum class Match : uint8_t { Exact, Suffix, Keyword, Wildcard };
    Match match;
    bool any_name;  // each name of the connection counts, not only the one that routes it
    std::string text;
};
struct HostPattern {
    Pattern pattern;
};
struct DomainList {
    std::shared_ptr<const GeoSite> list;
};
struct Country {
    std::string code;  // "lan" stands for local networks
    bool negated;
    AddressChoice address;
};
struct AsNumber {
    std::string number;
    AddressChoice address;
};
struct InNetwork {
    IpNetwork network;
    AddressChoice address;
};
struct AddressEnd {  // the last bits, as many as the prefix length says
    IpNetwork pattern;
    AddressChoice address;
};

struct Port {
    enum class Of : uint8_t { Source, Destination, Inbound };
    Of of;
    std::vector<NumberRange> ranges;
};
struct Dscp {
    std::vector<NumberRange> ranges;
};
struct Transport {
    Network network;
};

struct InboundTypes {
    std::vector<std::string> names;  // in any letters
};
struct Names {
    enum class Of : uint8_t { InboundUser, Inbound, Rematch };
    Of of;
    std::vector<std::string> names;
};

struct Process {
    enum class Match : uint8_t { Exact, Wildcard };
    Match match;
    bool by_path;
    std::string text;
};
struct ProcessPattern {
    bool by_path;
    Pattern pattern;
};
struct UserId {
    std::vector<NumberRange> ranges;
};

struct Url {
    Pattern pattern;
};
struct UserAgent {
    std::string pattern;
};
struct Script {
    uint32_t number;
    bool resolve_first;
};

struct RuleSet {
    std::shared_ptr<const RuleSetSlot> set;
    AddressChoice address;
};

struct And {
    std::vector<Condition> conditions;
};
struct Or {
    std::vector<Condition> conditions;
};
struct Not {
    std::unique_ptr<Condition> condition;
};
struct SubRule {
    std::unique_ptr<Condition> condition;
    uint32_t program;
};

}  // namespace criterion

struct Condition {
    std::variant<criterion::Always, criterion::Host, criterion::HostPattern, criterion::DomainList,
                 criterion::Country, criterion::AsNumber, criterion::InNetwork,
                 criterion::AddressEnd, criterion::Port, criterion::Dscp, criterion::Transport,
                 criterion::InboundTypes, criterion::Names, criterion::Process,
                 criterion::ProcessPattern, criterion::UserId, criterion::Url, criterion::UserAgent,
                 criterion::Script, criterion::RuleSet, criterion::And, criterion::Or,
                 criterion::Not, criterion::SubRule>
        test;
};

}  // namespace torvale
