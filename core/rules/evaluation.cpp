#include "rules/evaluation.h"

#include <algorithm>
#include <string>

#include "base/ascii_domain.h"
#include "base/domain_name.h"
#include "base/text.h"
#include "base/utf8.h"
#include "base/wildcard.h"
#include "regex/shared_time.h"

namespace torvale {
namespace {

using Side = AddressLookups::Side;

bool host_fits(const criterion::Host& test, std::string_view host) {
    switch (test.match) {
        case criterion::Host::Match::Exact:
            return host == test.text;
        case criterion::Host::Match::Suffix:
            return is_in_domain(host, test.text);
        case criterion::Host::Match::Keyword:
            return host.contains(test.text);
        case criterion::Host::Match::Wildcard:
            return wildcard_match(test.text, host);
    }
    return false;
}

// The test's text is in lower case.
bool process_fits(const criterion::Process& test, std::string_view text) {
    if (!is_ascii(text)) {
        std::string lower = to_lower_utf8(text);
        return test.match == criterion::Process::Match::Exact ? lower == test.text
                                                              : wildcard_match(test.text, lower);
    }
    return test.match == criterion::Process::Match::Exact
               ? equal_ignoring_case(text, test.text)
               : wildcard_match(test.text, text, TextCase::FoldText);
}

bool has_same_end(const IpNetwork& pattern, const IpAddress& address) {
    if (pattern.address.family != address.family) return false;
    const Bytes a = pattern.address.octets(), b = address.octets();
    size_t bits = std::min<size_t>(pattern.prefix_length, a.size() * 8);
    size_t whole = bits / 8;
    if (!std::ranges::equal(a.last(whole), b.last(whole))) return false;
    if (bits % 8 == 0) return true;
    size_t next = a.size() - whole - 1;
    return static_cast<uint8_t>((a[next] ^ b[next]) << (8 - bits % 8)) == 0;
}

class Evaluator {
  public:
    Evaluator(const RuleMatchInput& input, AddressLookups& lookups, uint32_t unanswered)
        : input_(input), lookups_(lookups), keep_(unanswered) {
        if (input.host.contains("xn--")) written_host_ = to_unicode_domain(input.host);
    }

    Evaluation evaluate(const RuleProgram& program, uint32_t lowest, const RulesOff& off) {
        bool is_open = false;    // a rule, for want of the request
        bool has_asked = false;  // one of those without an index
        const Found found = try_rules(program, lowest, off, [&](const Condition& condition) {
            out_.unanswered = 0;
            out_.lacks_request = false;
            const Answer answer = try_condition(condition);
            is_open |= answer == Answer::Unknown && out_.lacks_request;
            has_asked = answer == Answer::Ask;
            if (answer == Answer::Yes)
                out_.sub_rule = std::get_if<criterion::SubRule>(&condition.test);
            return answer;
        });
        out_.answer = found.answer == Answer::Unknown ? Answer::No : found.answer;
        out_.rule = std::min(found.rule, program.rules.size());
        if (!has_asked) out_.unanswered = 0;
        out_.lacks_request = is_open || lacks_url(program, lowest, out_.rule, off);
        return out_;
    }

    Answer evaluate(const RuleSet& set) {
        return std::visit([&](const auto& content) { return try_set(content); }, set.content);
    }

  private:
    static Answer answer(bool yes) { return yes ? Answer::Yes : Answer::No; }

    Answer ask(Evaluation::Question question) {
        out_.question = question;
        return Answer::Ask;
    }

    Answer lack_request() {
        out_.lacks_request = true;
        return Answer::Unknown;
    }

    struct Found {
        Answer answer = Answer::No;
        uint32_t rule = kNoRule;
    };

    // Goes through the rules in their order, though it looks at few of them: an index tells the
    // first match of all that need no address of the destination, and of those that do once it is
    // known. `try_other` tries a rule that no index holds.
    template <class TryOther>
    Found try_rules(const RuleProgram& program, uint32_t lowest, const RulesOff& off,
                    TryOther try_other) {
        uint32_t best =
            first_on(lowest, off, [&](uint32_t from) { return find_at_once(program, from); });
        auto other =
            std::ranges::lower_bound(program.others, lowest, {}, &RuleProgram::Other::rule);
        const auto is_next = [&] { return other != program.others.end() && other->rule < best; };
        NetworkWalk networks(program.networks, lowest, no_resolve_, off);
        bool waits_for_address = !swapped_;
        Answer all = Answer::No;
        for (;; ++other) {
            if (waits_for_address) {
                const Answer known =
                    pass_networks(networks, is_next() ? other->networks_before
                                                      : program.networks.first_from(best));
                if (known == Answer::Ask) return {known, networks.rule()};
                waits_for_address = known == Answer::No;
                if (known == Answer::Yes && input_.destination_ip)
                    best = first_on(networks.rule(), off, [&](uint32_t from) {
                        return program.networks.find(*input_.destination_ip, from, best);
                    });
            }
            if (!is_next()) break;
            if (off.contains(other->rule)) continue;
            const Answer one = try_other(other->test);
            if (one == Answer::Yes || one == Answer::Ask) return {one, other->rule};
            if (one == Answer::Unknown) all = one;
        }
        return best == kNoRule ? Found{all} : Found{Answer::Yes, best};
    }

    template <class Find>
    static uint32_t first_on(uint32_t lowest, const RulesOff& off, Find find) {
        uint32_t rule = find(lowest);
        while (off.contains(rule))
            rule = find(rule + 1);
        return rule;
    }

    uint32_t find_at_once(const RuleProgram& program, uint32_t lowest) {
        const NetworkIndex& of_source = swapped_ ? program.networks : program.source_networks;
        uint32_t best = of_source.find(input_.request->source.ip, lowest, kNoRule);
        if (swapped_ && input_.destination_ip)
            best = program.source_networks.find(*input_.destination_ip, lowest, best);
        best = program.hosts.find(input_.host, lowest, best, program.rules);
        if (!written_host_.empty())
            best = program.hosts.find(written_host_, lowest, best, program.rules);
        if (program.all_hosts.size() > 0)
            for_names(true, [&](std::string_view name) {
                best = program.all_hosts.find(name, lowest, best, program.rules);
                return false;
            });
        return input_.http ? program.urls.find(input_.http->url, lowest, best) : best;
    }

    // Rules about the destination's network that are tried before its address is there.
    struct NetworkWalk {
        NetworkWalk(const NetworkIndex& index, uint32_t lowest, bool no_resolve,
                    const RulesOff& off)
            : index(index), next(index.first_from(lowest)) {
            asking = no_resolve ? index.size() : index.next_that_resolves(next);
            while (asking < index.size() && off.contains(index.rule_at(asking)))
                asking = index.next_that_resolves(asking + 1);
        }
        uint32_t rule() const { return index.rule_at(next); }

        const NetworkIndex& index;
        uint32_t next;    // positions in the index
        uint32_t asking;  // the first that asks for the address
    };

    // No: they did without up to `end`. Yes: from the next one on they don't, or there is none.
    Answer pass_networks(NetworkWalk& walk, uint32_t end) {
        const uint32_t kept = std::min(keep_, end - walk.next);
        keep_ -= kept;
        walk.next += kept;
        out_.unanswered += kept;
        if (walk.next == end) return Answer::No;
        if (input_.destination_ip || input_.resolved || input_.host.empty()) return Answer::Yes;
        const uint32_t last = std::min(end, walk.asking);
        out_.unanswered += last - walk.next;
        walk.next = last;
        return last == end ? Answer::No : ask(Evaluation::Question::Address);
    }

    bool lacks_url(const RuleProgram& program, uint32_t first, uint32_t end,
                   const RulesOff& off) const {
        if (input_.http) return false;
        auto rule = std::ranges::lower_bound(program.urls.rules(), first);
        while (rule != program.urls.rules().end() && off.contains(*rule))
            ++rule;
        return rule != program.urls.rules().end() && *rule < end;
    }

    Answer try_condition(const Condition& condition) {
        return std::visit([&](const auto& test) { return try_test(test); }, condition.test);
    }

    // Whether the test holds for the name that routes the connection or, if wanted, for another.
    template <class Test>
    bool for_names(bool any_name, Test test) {
        if (test(input_.host) || (!written_host_.empty() && test(written_host_))) return true;
        if (!any_name) return false;
        std::string_view request_host = input_.http ? input_.http->host : std::string_view();
        for (std::string_view other : {input_.other_host, request_host})
            if (!other.empty() && other != input_.host && test(other)) return true;
        return false;
    }

    // Tests the address if there is one.
    template <class Test>
    Answer with_address(AddressChoice choice, Test test) {
        const IpAddress* source = &input_.request->source.ip;
        const IpAddress* destination = input_.destination_ip ? &*input_.destination_ip : nullptr;
        if (choice.src != swapped_) return test(Side::Source, *source);
        if (choice.src) return destination ? test(Side::Destination, *destination) : Answer::No;
        if (keep_ > 0)
            keep_--;
        else if (destination || input_.resolved || input_.host.empty())
            return destination ? test(Side::Destination, *destination) : Answer::No;
        else if (choice.resolve && !no_resolve_)
            return ask(Evaluation::Question::Address);
        out_.unanswered++;
        return Answer::No;
    }

    Answer try_test(const criterion::Always&) { return Answer::Yes; }

    Answer try_test(const criterion::Host& test) {
        return answer(
            for_names(test.any_name, [&](std::string_view name) { return host_fits(test, name); }));
    }
    Answer try_test(const criterion::HostPattern& test) {
        return answer(
            for_names(false, [&](std::string_view name) { return test.pattern.matches(name); }));
    }
    Answer try_test(const criterion::DomainList& test) {
        return answer(test.list->matches(input_.host));
    }

    Answer try_test(const criterion::Country& test) {
        return with_address(test.address, [&](Side side, const IpAddress& address) {
            bool is_there = test.code == "lan"
                                ? address.is_local_network()
                                : lookups_.countries(side, address).contains(test.code);
            return answer(is_there != test.negated);
        });
    }
    Answer try_test(const criterion::AsNumber& test) {
        if (!lookups_.has_as_numbers()) return Answer::Unknown;
        return with_address(test.address, [&](Side side, const IpAddress& address) {
            return answer(lookups_.as_number(side, address).number == test.number);
        });
    }
    Answer try_test(const criterion::InNetwork& test) {
        return with_address(test.address, [&](Side, const IpAddress& address) {
            return answer(test.network.contains(address));
        });
    }
    Answer try_test(const criterion::AddressEnd& test) {
        return with_address(test.address, [&](Side, const IpAddress& address) {
            return answer(has_same_end(test.pattern, address));
        });
    }

    Answer try_test(const criterion::Port& test) {
        const InboundRequest& request = *input_.request;
        uint16_t port = request.inbound_address ? request.inbound_address->port : 0;
        if (test.of != criterion::Port::Of::Inbound)
            port = (test.of == criterion::Port::Of::Source) != swapped_
                       ? request.source.port
                       : request.destination.port();
        return answer(test.ranges.empty() || contains(test.ranges, port));
    }
    Answer try_test(const criterion::Dscp& test) {
        return answer(test.ranges.empty() || contains(test.ranges, input_.request->dscp));
    }
    Answer try_test(const criterion::Transport& test) {
        return answer(test.network == input_.request->network);
    }

    Answer try_test(const criterion::InboundTypes& test) {
        const std::string_view own = input_.request->inbound->kind.name;
        return answer(std::ranges::any_of(
            test.names, [&](const std::string& name) { return equal_ignoring_case(name, own); }));
    }
    Answer try_test(const criterion::Names& test) {
        std::string_view name = input_.rematch_name;
        if (test.of == criterion::Names::Of::Inbound) name = input_.request->inbound->name;
        if (test.of == criterion::Names::Of::InboundUser) name = input_.request->inbound->user;
        return answer(std::ranges::find(test.names, name) != test.names.end());
    }

    Answer try_test(const criterion::Process& test) {
        if (!input_.process_looked_up) return ask(Evaluation::Question::Process);
        return answer(process_fits(test, process_text(test.by_path)));
    }
    Answer try_test(const criterion::ProcessPattern& test) {
        if (!input_.process_looked_up) return ask(Evaluation::Question::Process);
        return answer(test.pattern.matches(process_text(test.by_path)));
    }
    Answer try_test(const criterion::UserId& test) {
        if (!input_.process_looked_up) return ask(Evaluation::Question::Process);
        uint32_t uid = input_.process ? input_.process->uid.value_or(0) : 0;
        return answer(uid != 0 && contains(test.ranges, uid));
    }
    std::string_view process_text(bool path) const {
        if (!input_.process) return {};
        return path ? input_.process->path : input_.process->name;
    }

    Answer try_test(const criterion::Url& test) {
        return input_.http ? answer(test.pattern.matches(input_.http->url)) : lack_request();
    }
    Answer try_test(const criterion::UserAgent& test) {
        const std::string& agent =
            input_.http ? input_.http->user_agent : input_.request->user_agent;
        if (!input_.http && agent.empty()) return lack_request();
        return answer(!agent.empty() && wildcard_match(test.pattern, agent));
    }
    Answer try_test(const criterion::Script& test) {
        auto ignore = [](Side, const IpAddress&) { return Answer::No; };
        if (test.resolve_first && with_address({}, ignore) == Answer::Ask) return Answer::Ask;
        for (auto [number, matches] : input_.script_results)
            if (number == test.number) return answer(matches);
        out_.script = test.number;
        return ask(Evaluation::Question::Script);
    }

    Answer try_test(const criterion::RuleSet& test) {
        const bool swapped = swapped_, no_resolve = no_resolve_;
        swapped_ |= test.address.src;
        no_resolve_ |= test.address.src || !test.address.resolve;
        Answer answer = evaluate(test.set->get());
        swapped_ = swapped;
        no_resolve_ = no_resolve;
        return answer;
    }
    Answer try_set(const DomainSet& set) { return answer(set.matches(input_.host)); }
    Answer try_set(const IpRangeSet& set) {
        return with_address(
            {}, [&](Side, const IpAddress& address) { return answer(set.matches(address)); });
    }
    Answer try_set(const RuleSet::Mixed& set) {
        return set.domains.matches(input_.host) ? Answer::Yes : try_set(set.addresses);
    }
    Answer try_set(const RuleProgram& set) {
        static const RulesOff kNone;
        const auto found =
            try_rules(set, 0, kNone, [&](const Condition& rule) { return try_condition(rule); });
        const bool is_decided = found.answer == Answer::Yes || found.answer == Answer::Ask;
        return !is_decided && lacks_url(set, 0, kNoRule, kNone) ? lack_request() : found.answer;
    }

    // Without conditions neither these two nor their opposites match: nobody means "all" by that.
    Answer try_test(const criterion::And& test) {
        Answer all = test.conditions.empty() ? Answer::Unknown : Answer::Yes;
        for (const Condition& condition : test.conditions) {
            Answer one = try_condition(condition);
            if (one == Answer::No || one == Answer::Ask) return one;
            if (one == Answer::Unknown) all = one;
        }
        return all;
    }
    Answer try_test(const criterion::Or& test) {
        Answer any = test.conditions.empty() ? Answer::Unknown : Answer::No;
        for (const Condition& condition : test.conditions) {
            Answer one = try_condition(condition);
            if (one == Answer::Yes || one == Answer::Ask) return one;
            if (one == Answer::Unknown) any = one;
        }
        return any;
    }
    Answer try_test(const criterion::Not& test) {
        Answer one = try_condition(*test.condition);
        if (one == Answer::Yes) return Answer::No;
        return one == Answer::No ? Answer::Yes : one;
    }
    Answer try_test(const criterion::SubRule& test) { return try_condition(*test.condition); }

    const SharedTime time_;
    const RuleMatchInput& input_;
    std::string written_host_;  // as people write it; empty: as it is
    AddressLookups& lookups_;
    uint32_t keep_;         // tests that are still to do without the destination's address
    bool swapped_ = false;  // in a rule set that is tried on the source
    bool no_resolve_ = false;
    Evaluation out_;
};

}  // namespace

const Countries& AddressLookups::countries(Side side, const IpAddress& address) {
    auto& found = found_[static_cast<size_t>(side)].countries;
    if (!found) {
        if (!country_database_) country_database_ = geo_->country().share();
        found = country_database_ ? country_database_->find(address) : Countries();
    }
    return *found;
}

const AsNumber& AddressLookups::as_number(Side side, const IpAddress& address) {
    auto& found = found_[static_cast<size_t>(side)].as_number;
    if (!found) {
        if (!asn_database_) asn_database_ = geo_->asn().share();
        found = asn_database_->find(address).value_or(AsNumber());
    }
    return *found;
}

GeoLookups AddressLookups::texts() const {
    auto codes = [](const Found& found) {
        return found.countries ? found.countries->codes() : std::vector<std::string>();
    };
    auto system = [](const Found& found) {
        return found.as_number ? found.as_number->text() : std::string();
    };
    return {codes(found_[0]), codes(found_[1]), system(found_[0]), system(found_[1])};
}

Evaluation evaluate(const RuleProgram& program, uint32_t lowest, const RulesOff& off,
                    const RuleMatchInput& input, AddressLookups& lookups, uint32_t unanswered) {
    return Evaluator(input, lookups, unanswered).evaluate(program, lowest, off);
}

bool rule_set_matches(const RuleSet& set, std::string_view name, std::optional<IpAddress> address,
                      const std::shared_ptr<const GeoDatabases>& geo) {
    static const InboundRequest kNothingKnown{.inbound = std::make_shared<InboundInfo>(),
                                              .destination = DomainAddress()};
    RuleMatchInput input{.request = &kNothingKnown,
                         .host = name,
                         .destination_ip = address,
                         .resolved = true,
                         .process_looked_up = true};
    AddressLookups lookups(geo);
    return Evaluator(input, lookups, 0).evaluate(set) == Answer::Yes;
}

}  // namespace torvale
