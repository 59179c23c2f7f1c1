#include "rules/evaluation.h"

#include <algorithm>

#include "base/domain_name.h"
#include "base/text.h"
#include "base/utf8.h"
#include "base/wildcard.h"

namespace torvale {
namespace {

using Side = AddressLookups::Side;

bool host_fits(const test::Host& test, std::string_view host) {
    switch (test.match) {
        case test::Host::Match::Exact:
            return host == test.text;
        case test::Host::Match::Suffix:
            return is_in_domain(host, test.text);
        case test::Host::Match::Keyword:
            return host.contains(test.text);
        case test::Host::Match::Wildcard:
            return wildcard_match(test.text, host);
    }
    return false;
}

// The test's text is in lower case.
bool process_fits(const test::Process& test, std::string_view text) {
    if (!is_ascii(text)) {
        std::string lower = to_lower_utf8(text);
        return test.match == test::Process::Match::Exact ? lower == test.text
                                                         : wildcard_match(test.text, lower);
    }
    return test.match == test::Process::Match::Exact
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
        : input_(input), lookups_(lookups), keep_(unanswered) {}

    Evaluation evaluate(const RuleProgram& program, const RuleProgram::Entry& entry,
                        uint32_t lowest) {
        out_.answer = std::visit(
            [&](const auto& test) { return try_entry(test, program.rules, lowest); }, entry.test);
        if (std::holds_alternative<Condition>(entry.test)) out_.rule = entry.first;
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

    Answer found(uint32_t rule) {
        out_.rule = rule;
        return answer(rule != kNoRule);
    }

    Answer try_entry(const Condition& condition, const RuleListing&, uint32_t) {
        return try_condition(condition);
    }
    Answer try_entry(const std::unique_ptr<DomainRun>& run, const RuleListing& rules,
                     uint32_t lowest) {
        uint32_t best = kNoRule;
        for_names(run->any_name(), [&](std::string_view name) {
            best = std::min(best, run->find(name, lowest, rules));
            return false;
        });
        return found(best);
    }
    Answer try_entry(const std::unique_ptr<NetworkRun>& run, const RuleListing&, uint32_t lowest) {
        return with_address(run->address(), [&](Side, const IpAddress& address) {
            return found(run->find(address, lowest));
        });
    }
    Answer try_entry(const std::unique_ptr<UrlRun>& run, const RuleListing&, uint32_t lowest) {
        if (!input_.http) return lack_request();
        return found(run->find(input_.http->url, lowest));
    }

    Answer try_condition(const Condition& condition) {
        return std::visit([&](const auto& test) { return try_test(test); }, condition.test);
    }

    // Whether the test holds for the name that routes the connection or, if wanted, for another.
    template <class Test>
    bool for_names(bool any_name, Test test) {
        if (test(input_.host)) return true;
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

    Answer try_test(const test::Always&) { return Answer::Yes; }

    Answer try_test(const test::Host& test) {
        return answer(
            for_names(test.any_name, [&](std::string_view name) { return host_fits(test, name); }));
    }
    Answer try_test(const test::HostPattern& test) {
        return answer(test.pattern.matches(input_.host));
    }
    Answer try_test(const test::DomainList& test) {
        return answer(test.list->matches(input_.host));
    }

    Answer try_test(const test::Country& test) {
        return with_address(test.address, [&](Side side, const IpAddress& address) {
            bool is_there = test.code == "lan"
                                ? address.is_local_network()
                                : lookups_.countries(side, address).contains(test.code);
            return answer(is_there != test.negated);
        });
    }
    Answer try_test(const test::AsNumber& test) {
        if (!lookups_.has_as_numbers()) return Answer::Unknown;
        return with_address(test.address, [&](Side side, const IpAddress& address) {
            return answer(lookups_.as_number(side, address).number == test.number);
        });
    }
    Answer try_test(const test::InNetwork& test) {
        return with_address(test.address, [&](Side, const IpAddress& address) {
            return answer(test.network.contains(address));
        });
    }
    Answer try_test(const test::AddressEnd& test) {
        return with_address(test.address, [&](Side, const IpAddress& address) {
            return answer(has_same_end(test.pattern, address));
        });
    }

    Answer try_test(const test::Port& test) {
        const InboundRequest& request = *input_.request;
        uint16_t port = request.inbound_address ? request.inbound_address->port : 0;
        if (test.of != test::Port::Of::Inbound)
            port = (test.of == test::Port::Of::Source) != swapped_ ? request.source.port
                                                                   : request.destination.port();
        return answer(test.ranges.empty() || contains(test.ranges, port));
    }
    Answer try_test(const test::Dscp& test) {
        return answer(test.ranges.empty() || contains(test.ranges, input_.request->dscp));
    }
    Answer try_test(const test::Transport& test) {
        return answer(test.network == input_.request->network);
    }

    Answer try_test(const test::InboundTypes& test) {
        return answer(test.kinds >> static_cast<int>(input_.request->inbound->kind) & 1);
    }
    Answer try_test(const test::Names& test) {
        std::string_view name = input_.rematch_name;
        if (test.of == test::Names::Of::Inbound) name = input_.request->inbound->name;
        if (test.of == test::Names::Of::InboundUser) name = input_.request->inbound->user;
        return answer(std::ranges::find(test.names, name) != test.names.end());
    }

    Answer try_test(const test::Process& test) {
        if (!input_.process_looked_up) return ask(Evaluation::Question::Process);
        return answer(process_fits(test, process_text(test.by_path)));
    }
    Answer try_test(const test::ProcessPattern& test) {
        if (!input_.process_looked_up) return ask(Evaluation::Question::Process);
        return answer(test.pattern.matches(process_text(test.by_path)));
    }
    Answer try_test(const test::UserId& test) {
        if (!input_.process_looked_up) return ask(Evaluation::Question::Process);
        uint32_t uid = input_.process ? input_.process->uid.value_or(0) : 0;
        return answer(uid != 0 && contains(test.ranges, uid));
    }
    std::string_view process_text(bool path) const {
        if (!input_.process) return {};
        return path ? input_.process->path : input_.process->name;
    }

    Answer try_test(const test::Url& test) {
        return input_.http ? answer(test.pattern.matches(input_.http->url)) : lack_request();
    }
    Answer try_test(const test::UserAgent& test) {
        const std::string& agent =
            input_.http ? input_.http->user_agent : input_.request->user_agent;
        if (!input_.http && agent.empty()) return lack_request();
        return answer(!agent.empty() && wildcard_match(test.pattern, agent));
    }
    Answer try_test(const test::Script& test) {
        auto ignore = [](Side, const IpAddress&) { return Answer::No; };
        if (test.resolve_first && with_address({}, ignore) == Answer::Ask) return Answer::Ask;
        for (auto [number, matches] : input_.script_results)
            if (number == test.number) return answer(matches);
        out_.script = test.number;
        return ask(Evaluation::Question::Script);
    }

    Answer try_test(const test::RuleSet& test) {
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
        Answer all = Answer::No;
        for (const RuleProgram::Entry& entry : set.entries) {
            Answer one = std::visit(
                [&](const auto& test) { return try_entry(test, set.rules, entry.first); },
                entry.test);
            if (one == Answer::Yes || one == Answer::Ask) return one;
            if (one == Answer::Unknown) all = one;
        }
        return all;
    }

    Answer try_test(const test::And& test) {
        Answer all = Answer::Yes;
        for (const Condition& condition : test.conditions) {
            Answer one = try_condition(condition);
            if (one == Answer::No || one == Answer::Ask) return one;
            if (one == Answer::Unknown) all = one;
        }
        return all;
    }
    Answer try_test(const test::Or& test) {
        Answer any = Answer::No;
        for (const Condition& condition : test.conditions) {
            Answer one = try_condition(condition);
            if (one == Answer::Yes || one == Answer::Ask) return one;
            if (one == Answer::Unknown) any = one;
        }
        return any;
    }
    Answer try_test(const test::Not& test) {
        Answer one = try_condition(*test.condition);
        if (one == Answer::Yes) return Answer::No;
        return one == Answer::No ? Answer::Yes : one;
    }
    Answer try_test(const test::SubRule& test) { return try_condition(*test.condition); }

    const RuleMatchInput& input_;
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

Evaluation evaluate(const RuleProgram& program, const RuleProgram::Entry& entry, uint32_t lowest,
                    const RuleMatchInput& input, AddressLookups& lookups, uint32_t unanswered) {
    return Evaluator(input, lookups, unanswered).evaluate(program, entry, lowest);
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
