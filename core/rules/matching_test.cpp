#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <random>

#include "base/text.h"
#include "geo/sample_files.h"
#include "rules/profile_rules.h"
#include "rules/rule_set_compiler.h"
#include "rules/testing.h"

// Compiled rules against a matcher so plain that it can be seen to be right: it tries one rule
// after the other, and gets what it needs on the spot instead of asking for it.
namespace torvale {
namespace {

const std::vector<std::pair<std::string, std::string>> kCountries = {
    {"10.0.0.0/15", "CN"}, {"10.2.0.0/16", "DE"}, {"2001:db8::/33", "CN"}};
const std::vector<std::string> kListedDomains = {"a.b", "c"};  // with all below them

// The rule sets, as lines of rules.
using RuleSetLines = std::map<std::string, std::vector<RuleLine>>;

struct Connection {
    InboundInfo inbound;
    InboundRequest request{.destination = DomainAddress()};
    std::string host, other_host;
    std::optional<IpAddress> address;   // known from the start
    std::optional<IpAddress> resolved;  // what the name resolves to
    std::optional<ProcessInfo> process;
    std::optional<HttpRequestInfo> http;
    bool script = false;
};

struct Outcome {
    std::string target = "none";
    uint32_t rule = 0;  // at the top
    bool resolved = false;
    bool looked_for_process = false;

    bool operator==(const Outcome&) const = default;
    friend std::ostream& operator<<(std::ostream& out, const Outcome& outcome) {
        return out << outcome.target << " by " << outcome.rule
                   << (outcome.resolved ? ", resolved" : "")
                   << (outcome.looked_for_process ? ", process" : "");
    }
};

struct TopRule {
    RuleLine line;
    bool disabled = false;
    uint64_t misses = 0;
};

class PlainMatcher {
  public:
    PlainMatcher(std::vector<TopRule>& rules, const std::vector<SubRuleList>& sub_rules,
                 const RuleSetLines& rule_sets, const Connection& connection)
        : rules_(rules),
          sub_rules_(sub_rules),
          rule_sets_(rule_sets),
          c_(connection),
          address_(connection.address) {}

    Outcome match() {
        for (uint32_t i = 0; i < rules_.size(); i++) {
            TopRule& rule = rules_[i];
            if (rule.disabled) continue;
            has_missed_ = false;
            auto target = try_rule(rule.line, true);
            rule.misses += has_missed_;
            if (target) return {*target, i, is_resolved_, looked_for_process_};
        }
        return {.resolved = is_resolved_, .looked_for_process = looked_for_process_};
    }

  private:
    enum Truth { No, Yes, Unknown };
    struct Leave {};  // back to the first list

    std::optional<std::string> try_rule(const RuleLine& rule, bool at_top) {
        if (test(rule.term, rule.extended_matching) != Yes) {
            has_missed_ |= at_top;
            return {};
        }
        if (rule.term.type == RuleType::SubRule) {
            auto list = std::ranges::find(sub_rules_, rule.target, &SubRuleList::name);
            if (list == sub_rules_.end()) return {};
            try {
                for (const RuleLine& inner : list->rules)
                    if (auto target = try_rule(inner, false)) return target;
            } catch (Leave) {
                if (!at_top) throw;
            }
            return {};
        }
        if (rule.target == "PASS") return at_top ? std::optional<std::string>() : throw Leave();
        if (rule.target == "PASS-RULE" && !at_top) return {};
        return rule.target;
    }

    const IpAddress* destination(bool resolve) {
        if (!address_ && !is_resolved_ && !c_.host.empty() && resolve && may_resolve_) {
            is_resolved_ = true;
            address_ = c_.resolved;
        }
        return address_ ? &*address_ : nullptr;
    }

    static Truth truth(bool yes) { return yes ? Yes : No; }

    static bool host_fits(const RuleTerm& term, std::string_view host) {
        if (term.type == RuleType::Domain) return host == term.payload;
        if (term.type == RuleType::DomainKeyword) return host.find(term.payload) != host.npos;
        if (term.type == RuleType::DomainWildcard) return fits(term.payload, host);
        if (term.type == RuleType::DomainRegex) {
            static std::map<std::string, Pattern> patterns;
            auto known = patterns.find(term.payload);
            if (known == patterns.end())
                known =
                    patterns.emplace(term.payload, Pattern::compile(term.payload).value()).first;
            return known->second.matches(host);
        }
        return ("." + std::string(host)).ends_with("." + term.payload);
    }
    static bool fits(std::string_view pattern, std::string_view text) {
        if (pattern.empty()) return text.empty();
        if (pattern[0] == '*')
            return fits(pattern.substr(1), text) ||
                   (!text.empty() && fits(pattern, text.substr(1)));
        return !text.empty() && (pattern[0] == '?' || pattern[0] == text[0]) &&
               fits(pattern.substr(1), text.substr(1));
    }

    Truth test(const RuleTerm& term, bool any_name = false) {
        using enum RuleType;
        auto ranges = [&](uint32_t number) {
            return truth(contains(std::get<std::vector<NumberRange>>(term.value), number));
        };
        switch (term.type) {
            case Match:
                return Yes;
            case Domain:
            case DomainSuffix:
            case DomainKeyword:
            case DomainWildcard:
            case DomainRegex:
                return truth(host_fits(term, c_.host) ||
                             (any_name && host_fits(term, c_.other_host)));
            case GeoSite:
                return truth(std::ranges::any_of(kListedDomains, [&](const std::string& domain) {
                    return ("." + c_.host).ends_with("." + domain);
                }));
            case GeoIp:
            case IpCidr:
            case SrcIpCidr:
            case IpSuffix: {
                const IpAddress* ip = &c_.request.source.ip;
                if (term.src == is_swapped_) ip = destination(!term.no_resolve);
                return truth(ip && address_fits(term, *ip));
            }
            case DstPort:
                return ranges(is_swapped_ ? c_.request.source.port : c_.request.destination.port());
            case RuleSet: {
                const bool was_swapped = is_swapped_, might_resolve = may_resolve_;
                is_swapped_ |= term.src;
                may_resolve_ &= !term.no_resolve;
                Truth any = No;
                for (const RuleLine& line : rule_sets_.at(term.payload)) {
                    Truth one = test(line.term);
                    if (one != No) any = one;
                    if (one == Yes) break;
                }
                is_swapped_ = was_swapped;
                may_resolve_ = might_resolve;
                return any;
            }
            case RuleType::Network:
                return truth(std::get<torvale::Network>(term.value) == c_.request.network);
            case InUser:
                return truth(c_.inbound.user == term.payload);
            case ProcessName:
                looked_for_process_ = true;
                return truth(c_.process && equal_ignoring_case(c_.process->name, term.payload));
            case UrlRegex:
                return c_.http ? truth(c_.http->url.find(term.payload) != std::string::npos)
                               : Unknown;
            case UserAgent:
                return c_.http ? truth(c_.http->user_agent == term.payload)
                       : c_.request.user_agent.empty()
                           ? Unknown
                           : truth(c_.request.user_agent == term.payload);
            case Script:
                if (term.requires_resolve) destination(true);
                return truth(c_.script);
            case And:
            case Or: {
                const Truth decides = term.type == And ? No : Yes;
                Truth all = term.type == And ? Yes : No;
                for (const RuleTerm& inner : term.terms) {
                    Truth one = test(inner);
                    if (one == decides) return one;
                    if (one == Unknown) all = one;
                }
                return all;
            }
            case Not: {
                Truth one = test(term.terms[0]);
                return one == Unknown ? one : truth(one == No);
            }
            case SubRule:
                return test(term.terms[0]);
            default:
                throw std::logic_error("not generated");
        }
    }

    static bool address_fits(const RuleTerm& term, const IpAddress& ip) {
        if (term.type == RuleType::IpSuffix) {
            const IpNetwork& end = std::get<IpNetwork>(term.value);
            for (int bit = 0; bit < end.prefix_length; bit++) {
                size_t byte = ip.octets().size() - 1 - bit / 8;
                if ((ip.bytes[byte] ^ end.address.bytes[byte]) >> (bit % 8) & 1) return false;
            }
            return ip.family == end.address.family;
        }
        if (term.type != RuleType::GeoIp) return std::get<IpNetwork>(term.value).contains(ip);
        std::string_view code = term.payload;
        bool negated = code.starts_with('!');
        code.remove_prefix(negated);
        bool is_there = std::ranges::any_of(kCountries, [&](const auto& country) {
            return equal_ignoring_case(country.second, code) &&
                   IpNetwork::parse(country.first)->contains(ip);
        });
        return is_there != negated;
    }

    std::vector<TopRule>& rules_;
    const std::vector<SubRuleList>& sub_rules_;
    const RuleSetLines& rule_sets_;
    const Connection& c_;
    std::optional<IpAddress> address_;
    bool is_resolved_ = false;
    bool looked_for_process_ = false;
    bool has_missed_ = false;  // the rule at the top
    bool is_swapped_ = false;  // in a rule set that is tried on the source
    bool may_resolve_ = true;
};

// Answers the questions of the real matcher and follows the same targets.
Outcome match(RuleProgramSet& rules, const Connection& c) {
    RuleMatchInput input{.request = &c.request,
                         .host = c.host,
                         .other_host = c.other_host,
                         .destination_ip = c.address,
                         .http = c.http ? &*c.http : nullptr};
    std::vector<std::pair<uint32_t, bool>> scripts;
    auto matcher = rules.start();
    while (true) {
        RuleVerdict verdict = matcher->next(input);
        if (auto* match = std::get_if<RuleMatch>(&verdict)) {
            if (match->target == "PASS")
                match->in_sub_rule ? matcher->leave_sub_rule() : matcher->skip_match();
            else if (match->target == "PASS-RULE" && match->in_sub_rule)
                matcher->skip_match();
            else
                return {match->target, match->rule.index, input.resolved, input.process_looked_up};
        } else if (std::holds_alternative<NeedResolve>(verdict)) {
            EXPECT_FALSE(input.resolved || input.destination_ip);
            input.resolved = true;
            input.destination_ip = c.resolved;
        } else if (std::holds_alternative<NeedProcess>(verdict)) {
            EXPECT_FALSE(input.process_looked_up);
            input.process_looked_up = true;
            input.process = c.process ? &*c.process : nullptr;
        } else if (auto* script = std::get_if<NeedScript>(&verdict)) {
            scripts.emplace_back(script->number, c.script);
            input.script_results = scripts;
        } else {
            return {.resolved = input.resolved, .looked_for_process = input.process_looked_up};
        }
    }
}

// Makes rules and connections that often meet.
class Generator {
  public:
    explicit Generator(uint32_t seed) : random_(seed) {}

    size_t below(size_t limit) { return random_() % limit; }
    template <class T>
    const T& one_of(const std::vector<T>& all) {
        return all[below(all.size())];
    }

    std::string name() {
        std::string out;
        for (size_t labels = 1 + below(4); labels > 0; labels--)
            out += std::string(1 + below(2), "abc"[below(3)]) + (labels > 1 ? "." : "");
        return out;
    }
    std::string agent() { return one_of<std::string>({"a", "b"}); }
    std::string address(bool v4) {
        if (!v4) return below(2) ? "2001:db8::" + std::to_string(below(4)) : "2001:db8:8000::1";
        return "10." + std::to_string(below(4)) + ".0." + std::to_string(below(4));
    }
    std::string network() {
        bool v4 = below(4);
        size_t length =
            v4 ? one_of<size_t>({8, 15, 16, 30, 32}) : one_of<size_t>({0, 33, 126, 128});
        return address(v4) + "/" + std::to_string(length);
    }

    // Type and payload, and maybe options behind where a target goes.
    std::pair<std::string, std::string> plain(size_t kind) {
        std::string option = one_of<std::string>({"", "", ",no-resolve", ",src"});
        std::string name_option = below(6) ? "" : ",extended-matching";
        switch (kind) {
            case 0:
                return {one_of<std::string>({"DOMAIN,", "DOMAIN-SUFFIX,"}) + name(), name_option};
            case 1:
                return {
                    one_of<std::string>({"DOMAIN,", "DOMAIN-SUFFIX,", "DOMAIN-KEYWORD,"}) + name(),
                    ""};
            case 2:
                return {"DOMAIN-WILDCARD," + one_of<std::string>({"*.", "?.", "a*.", "", "*"}) +
                            name() + one_of<std::string>({"", "", "*", ".?"}),
                        ""};
            case 3:
                return {"DOMAIN-REGEX," + one_of<std::string>({"^a+\\.", "b{2}", "c$"}), ""};
            case 4:
                return {"IP-CIDR," + network(), ""};
            case 5:
                return {"IP-CIDR," + network(), option};
            case 6:
                return {"SRC-IP-CIDR," + network(), ""};
            case 7:
                if (std::string text = name(); text.size() > 1) return {"URL-REGEX," + text, ""};
                return {"USER-AGENT,a", ""};
            case 8:
                return {"GEOIP," + one_of<std::string>({"cn", "DE", "!CN"}), option};
            case 9:
                return {"GEOSITE,listed", ""};
            case 10:
                return {"IP-SUFFIX," + address(true) + "/" + std::to_string(1 + below(10)), option};
            case 11:
                return {"DST-PORT," + std::to_string(below(4)) + "-" + std::to_string(below(4)),
                        ""};
            case 14:
                return {"RULE-SET," + one_of<std::string>({"domains", "networks", "rules"}),
                        option};
            case 12:
                return {one_of<std::string>({"NETWORK,udp", "NETWORK,tcp", "IN-USER,me"}), ""};
            case 13:
                return {"PROCESS-NAME," + name(), ""};
            case 15:
                return {"SCRIPT,s", one_of<std::string>({"", ",requires-resolve"})};
            default:
                return {"MATCH", ""};
        }
    }
    static constexpr size_t kRunKinds = 8;
    static constexpr size_t kKinds = 16;

    std::string logic(int depth) {
        std::string type = one_of<std::string>({"AND", "OR", "NOT"});
        std::string terms;
        for (size_t count = type == "NOT" ? 1 : 1 + below(4); count > 0; count--) {
            // Tests of addresses more often: those before the one that asks keep their answer.
            auto [rule, options] = plain(below(2) ? one_of<size_t>({5, 8, 10}) : below(kKinds));
            terms += "(" + (depth > 0 && below(3) == 0 ? logic(depth - 1) : rule + options) + ")";
        }
        return type + ",(" + terms + ")";
    }

    // Rules that enter none of the lists before `lowest_list`.
    std::vector<std::string> rules(size_t count, size_t lowest_list, size_t lists) {
        std::vector<std::string> out;
        while (out.size() < count) {
            std::string target = one_of<std::string>({"A", "B", "C", "PASS", "PASS-RULE"});
            if (lowest_list < lists && below(5) == 0) {
                size_t list = lowest_list + below(lists - lowest_list);
                out.push_back("SUB-RULE,(" + (below(2) ? logic(1) : plain(below(kKinds)).first) +
                              "),list" + std::to_string(list));
            } else if (below(4) == 0) {
                out.push_back(logic(3) + "," + target);
            } else if (below(2)) {
                auto [rule, options] = plain(below(kKinds));
                out.push_back(rule + "," + target + options);
            } else {
                size_t kind = below(kRunKinds);
                std::string same = plain(kind).second;
                for (size_t n = below(40); n > 0; n--)
                    out.push_back(plain(kind).first + "," +
                                  one_of<std::string>({"A", "B", "C", "PASS-RULE"}) + same);
            }
        }
        return out;
    }

    Connection connection() {
        auto ip = [&] { return IpAddress::parse(address(below(4))).value(); };
        Connection c;
        c.inbound.user = below(2) ? "me" : "";
        c.request.network = below(2) ? Network::Tcp : Network::Udp;
        c.request.source = {ip(), 1};
        c.host = below(8) ? name() : "";
        if (!c.host.empty() && below(2)) c.other_host = name();
        c.request.destination = Address(DomainAddress{c.host, static_cast<uint16_t>(below(4))});
        if (c.host.empty() || below(4) == 0) c.address = ip();
        if (below(4)) c.resolved = ip();
        if (below(2)) c.process = ProcessInfo{.name = to_upper(name())};
        if (below(2)) c.http = HttpRequestInfo{.url = "http://" + name(), .user_agent = agent()};
        if (below(2)) c.request.user_agent = agent();
        c.script = below(2);
        return c;
    }

  private:
    std::mt19937 random_;
};

class Matching : public RulesTest {
  protected:
    void add_rule_set(const std::string& name, std::optional<RuleSetBehavior> behavior,
                      const std::vector<std::string>& lines) {
        TextList entries;
        for (const std::string& line : lines) {
            entries.add(line);
            rule_set_lines[name].push_back(parse_rule_set_line(line).value());
        }
        auto compiled = compile_rule_set(entries, behavior, sources);
        EXPECT_TRUE(compiled.warnings.empty());
        rule_sets[name] = std::make_shared<RuleSetSlot>(compiled.set->behavior());
        rule_sets[name]->replace(compiled.set);
    }

    Matching() {
        std::vector<std::pair<std::string, std::string>> countries;
        for (const auto& [network, code] : kCountries)
            countries.emplace_back(network, sample::country(code));
        std::vector<GeoSiteDomain> domains;
        for (const std::string& domain : kListedDomains)
            domains.push_back({GeoSiteDomain::Domain, domain, {}});
        write("Country.mmdb", sample::mmdb(countries));
        write("GeoSite.dat", sample::geosite({{"listed", domains}}));

        Generator generate(0);
        std::vector<std::string> names, networks, rules;
        for (int i = 0; i < 10; i++) {
            names.push_back("DOMAIN-SUFFIX," + generate.name() + "." + generate.name());
            networks.push_back("IP-CIDR," + generate.network());
        }
        networks.resize(4);  // so few that some addresses are left
        add_rule_set("domains", {}, names);
        add_rule_set("networks", {}, networks);
        while (rules.size() < 12)
            rules.push_back("AND,((" + generate.plain(generate.below(14)).first + "),(" +
                            generate.plain(generate.below(15)).first + "))");
        for (int i = 0; i < 10; i++)
            rules.push_back("IP-CIDR," + generate.address(true) + "/32");
        add_rule_set("rules", RuleSetBehavior::Classical, rules);
    }

    RuleSetLines rule_set_lines;
};

TEST_F(Matching, EqualsAPlainMatcher) {
    constexpr size_t kLists = 3;
    size_t matched = 0, total = 0;
    for (uint32_t seed = 0; seed < 300; seed++) {
        Generator generate(seed);
        TextList rules;
        std::vector<TopRule> lines;
        for (const std::string& rule : generate.rules(generate.below(200), 0, kLists)) {
            rules.add(rule);
            lines.push_back({parse_rule_line(rule).value(), generate.below(10) == 0});
        }
        std::vector<SubRuleList> sub_rules;
        for (size_t i = 0; i < kLists; i++) {
            sub_rules.push_back({"list" + std::to_string(i)});
            for (const std::string& line : generate.rules(generate.below(30), i + 1, kLists + 1))
                sub_rules.back().rules.push_back(parse_rule_line(line).value());
        }
        auto compiled = compile_profile_rules(rules, sub_rules, sources);
        ASSERT_TRUE(compiled) << compiled.error().text();
        compiled->programs->count_hits(true);
        for (uint32_t rule = 0; rule < lines.size(); rule++)
            compiled->programs->disable(rule, lines[rule].disabled);
        for (int i = 0; i < 100; i++) {
            Connection connection = generate.connection();
            connection.request.inbound = std::make_shared<InboundInfo>(connection.inbound);
            Outcome expected = PlainMatcher(lines, sub_rules, rule_set_lines, connection).match();
            ASSERT_EQ(match(*compiled->programs, connection), expected)
                << "seed " << seed << ", host " << connection.host;
            matched += expected.target != "none";
            total++;
        }
        const std::vector<RuleView> views = compiled->programs->list();
        for (size_t i = 0; i < views.size(); i++)
            ASSERT_EQ(views[i].misses, lines[i].misses) << "seed " << seed << ", rule " << i;
    }
    EXPECT_GT(matched, total / 2);
}

}  // namespace
}  // namespace torvale
