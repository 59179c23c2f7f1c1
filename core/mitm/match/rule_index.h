#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "mitm/rules/records.h"

namespace torvale::mitm {

// A rule that can be put to use, with the label of the module that brought it. Empty: the profile's
// own. Its record names no file any more that has to be read as a whole: `BodyRewrite` has the
// program of a jq file, `Mock` the bytes of a small file or one that says it is base64.
template <class Rule>
struct ActiveRule : Rule {
    std::string module;
    size_t line = 0;  // of its text
};

struct ActiveScript : ActiveRule<Script> {
    std::shared_ptr<const std::string> source;  // never null; shared by scripts of one text
};

// All rules of an engine, in the order of the settings.
struct RuleLists {
    std::vector<ActiveRule<UrlRewrite>> url_rewrites;
    std::vector<ActiveRule<HeaderRewrite>> header_rewrites;
    std::vector<ActiveRule<BodyRewrite>> body_rewrites;
    std::vector<ActiveRule<Mock>> map_locals;
    std::vector<ActiveRule<Mock>> request_body_mocks;
    std::vector<ActiveScript> scripts;
};

// The rules whose URL pattern matches, in their order. Whether one applies, its conditions about
// heads decide. The pointers hold as long as the index.
struct MatchingRules {
    std::vector<const ActiveRule<HeaderRewrite>*> header_rewrites;
    std::vector<const ActiveRule<BodyRewrite>*> body_rewrites;
    std::vector<const ActiveScript*> scripts;

    // For requests alone.
    std::vector<const ActiveRule<UrlRewrite>*> url_rewrites;
    std::vector<const ActiveRule<Mock>*> map_locals;
    std::vector<const ActiveRule<Mock>*> request_body_mocks;

    bool is_empty() const {
        return header_rewrites.empty() && body_rewrites.empty() && scripts.empty() &&
               url_rewrites.empty() && map_locals.empty() && request_body_mocks.empty();
    }
};

// Finds the few of thousands of rules that a URL has to do with. One pass over the URL rules out
// the others. Copies share what they know.
class RuleIndex {
  public:
    RuleIndex();  // no rules
    explicit RuleIndex(RuleLists rules);

    // Empty lists, without allocating, when no rule has to do with the URL.
    MatchingRules find(Phase phase, std::string_view url) const;

    const RuleLists& rules() const;
    bool has_exchange_rules() const;  // else exchanges pass as they are

    // The first script of this kind with this name. Null: there is none.
    const ActiveScript* find_script(Script::Kind kind, std::string_view name) const;

  private:
    struct Tables;
    std::shared_ptr<const Tables> tables_;
};

}  // namespace torvale::mitm
