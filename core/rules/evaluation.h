#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <set>

#include "geo/geo_databases.h"
#include "rules/matching.h"
#include "rules/program.h"
#include "rules/rule_set.h"

namespace torvale {

// What was looked up about a connection's two addresses: each of them once, for all rules that ask
// and for the connection's views.
class AddressLookups {
  public:
    enum class Side : uint8_t { Source, Destination };

    explicit AddressLookups(std::shared_ptr<const GeoDatabases> geo) : geo_(std::move(geo)) {}

    const Countries& countries(Side side, const IpAddress& address);

    bool has_as_numbers() const { return geo_->asn().get(); }
    const AsNumber& as_number(Side side, const IpAddress& address);  // empty when there is none

    GeoLookups texts() const;

  private:
    struct Found {
        std::optional<Countries> countries;
        std::optional<AsNumber> as_number;
    };

    std::shared_ptr<const GeoDatabases> geo_;
    std::shared_ptr<const CountryDatabase> country_database_;  // what was found points into these
    std::shared_ptr<const AsnDatabase> asn_database_;
    Found found_[2];
};

// Unknown is a No that rests on missing information, so that its opposite is no Yes either. Ask
// means that the rule can't be decided before a question is answered.
enum class Answer : uint8_t { No, Yes, Unknown, Ask };

using RulesOff = std::set<uint32_t>;  // those of a list that are switched off

// Where trying the rules of a list came to.
struct Evaluation {
    enum class Question : uint8_t { Address, Process, Script };

    Answer answer = Answer::No;  // never Unknown
    uint32_t rule = 0;           // that matches or asks; behind the last one if none does
    const criterion::SubRule* sub_rule = nullptr;  // if the match leads into one
    Question question = Question::Address;
    uint32_t script = 0;
    uint32_t unanswered = 0;
    bool lacks_request = false;  // a rule stayed open for want of the HTTP request
};

// Tries the rules of a list from `lowest` on, but for those in `off`.
//
// After a question trying goes on with the rule that asked, from its beginning. But then the
// destination may have got an address, and tests of that rule that were answered before, for want
// of one, must keep their answer. `unanswered` says how many did without; handed back, it makes as
// many do without again.
Evaluation evaluate(const RuleProgram& program, uint32_t lowest, const RulesOff& off,
                    const RuleMatchInput& input, AddressLookups& lookups, uint32_t unanswered);

// Whether a rule set holds a name or an address, of which nothing else is known.
bool rule_set_matches(const RuleSet& set, std::string_view name, std::optional<IpAddress> address,
                      const std::shared_ptr<const GeoDatabases>& geo);

}  // namespace torvale
