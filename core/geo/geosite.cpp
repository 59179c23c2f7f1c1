/*
 * Turns the words of a rule into a searchable domain list. GeoSiteChoice::parse() splits them into
 * code, attributes and negation; build() takes the decoded lines that have those attributes and
 * sorts them by kind into a set of domains, one of keywords and one of patterns. matches() asks
 * the three in turn and applies the negation last. The first bad line that is taken fails the
 * whole list.
 */
#include "geo/geosite.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "base/utf8.h"

namespace torvale {

Result<GeoSiteChoice> GeoSiteChoice::parse(std::string_view text) {
    const std::string lower = to_lower_utf8(text);
    // `rest` and the pieces are views into this string, so it has to live until the choice has
    // copied them.
    std::string_view rest = lower;
    GeoSiteChoice choice{.negated = rest.starts_with('!')};
    // The flag counts as 0 or 1, so this drops the "!" just when there is one.
    rest.remove_prefix(choice.negated);
    if (rest.empty()) return fail(ErrorKind::InvalidInput, "country code could not be empty");
    Split pieces(rest, '@');
    for (std::string_view piece : pieces) {
        piece = trim(piece);
        // An empty code marks the first piece, which must not be empty; later empty ones are
        // skipped: "cn@@ads" gives "cn" and "ads".
        if (choice.code.empty()) {
            if (piece.empty())
                return fail(ErrorKind::InvalidInput,
                            fmt::format("empty listname in rule: {}", rest));
            choice.code = piece;
        } else if (!piece.empty()) {
            choice.attributes.emplace_back(piece);
        }
    }
    return choice;
}

Result<GeoSiteList> GeoSiteList::build(const GeoSiteChoice& choice,
                                       const std::vector<GeoSiteDomain>& domains) {
    GeoSiteList list;
    list.negated_ = choice.negated;
    DomainSetBuilder names;
    std::vector<KeywordSet::Keyword> keywords;
    std::vector<PatternSet::Member> patterns;
    uint32_t record = 0;
    for (const GeoSiteDomain& domain : domains) {
        // Counts lines that are passed over too, so that messages give the position in the list,
        // from 1.
        record++;
        auto invalid = [&](std::string_view field, std::string_view reason) {
            return fail(ErrorKind::InvalidData, fmt::format("{} record {}: invalid {}: {}",
                                                            choice.code, record, field, reason));
        };
        auto has = [&](const std::string& attribute) {
            return std::ranges::any_of(domain.attributes, [&](const std::string& own) {
                return to_lower_utf8(own) == attribute;
            });
        };
        // Comes before the checks, so a bad line without the wanted attributes does no harm.
        if (!std::ranges::all_of(choice.attributes, has)) continue;
        TRY(domain.check_kind());
        switch (domain.kind) {
            case GeoSiteDomain::Keyword:
                keywords.push_back({to_lower_utf8(domain.value), record});
                break;
            case GeoSiteDomain::Regex: {
                auto pattern = Pattern::compile(domain.value);
                if (!pattern) return invalid("Regex", "syntax error");
                patterns.push_back({domain.value, std::move(*pattern)});
                break;
            }
            case GeoSiteDomain::Domain:
                // The "+." makes the set match the domain itself and the names below it.
                if (auto added = names.add("+." + domain.value); !added)
                    return invalid("Domain", added.error().text());
                break;
            case GeoSiteDomain::Full:
                if (auto added = names.add(domain.value); !added)
                    return invalid("Full", added.error().text());
                break;
        }
    }
    list.domains_ = std::move(names).build();
    list.keywords_ = KeywordSet(std::move(keywords));
    list.patterns_ = PatternSet(std::move(patterns), Letters::Exact);
    return list;
}

bool GeoSiteList::matches(std::string_view name) const {
    // Has to come before the negation, which would turn "not found" into a match.
    if (name.empty()) return false;
    bool found = domains_.matches(name) || keywords_.find_in(name) != KeywordSet::kNone ||
                 patterns_.find(name) != PatternSet::kNone;
    return found != negated_;
}

}  // namespace torvale
