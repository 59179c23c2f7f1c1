#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/matchers.h"
#include "base/slot.h"
#include "geo/domain_set.h"
#include "geo/geosite_file.h"
#include "geo/keyword_set.h"
#include "regex/pattern_set.h"

namespace torvale {

// Which list a rule means: "cn", "!cn" for the names that are not on it, "cn@ads@video" for those
// of its lines that have all of these attributes. Lower case throughout.
struct GeoSiteChoice {
    std::string code;
    std::vector<std::string> attributes;
    bool negated = false;

    static Result<GeoSiteChoice> parse(std::string_view text);
};

// One domain list, ready to be searched. Immutable.
class GeoSiteList {
  public:
    static Result<GeoSiteList> build(const GeoSiteChoice& choice,
                                     const std::vector<GeoSiteDomain>& domains);

    bool matches(std::string_view name) const;

    size_t memory() const { return domains_.memory(); }  // the rest is little

  private:
    DomainSet domains_;
    KeywordSet keywords_;
    PatternSet patterns_;
    bool negated_ = false;
};

// A domain list as rules refer to it: it follows when the file is replaced.
class GeoSite final : public DomainMatcher {
  public:
    bool matches(std::string_view name) const override { return list.get()->matches(name); }

    Slot<GeoSiteList> list;  // never empty
};

}  // namespace torvale
