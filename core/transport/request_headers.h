#pragma once

#include <map>
#include <string>
#include <string_view>

#include "base/error.h"
#include "http/body.h"
#include "options/section_reader.h"

namespace torvale {

// A header's value as profiles say it: whatever could begin a line of its own becomes a space.
std::string clean_field_value(std::string_view value);

// Header fields by their canonical names.
using NamedFields = std::multimap<std::string, std::string>;

// A whole head in the order of usual programs, with a user agent unless it is set to nothing. Fails
// where no request can have these texts.
Result<std::string> write_usual_head(std::string_view method, std::string_view target,
                                     std::string_view host, const NamedFields& fields,
                                     const http::BodyFraming& framing);

// The headers of a request that has to look like one of a usual program: names in their canonical
// form, sorted. What profiles say is made harmless on the way, and a host without a name
// is none.
class RequestHeaders {
  public:
    RequestHeaders() = default;
    explicit RequestHeaders(const TextMap& headers);

    // In place of all others of this name. A name that no header can have is left out.
    void set(std::string_view name, std::string_view value);
    const std::string* find(std::string_view name) const;  // null: there is none

    // The whole head. `host` stands in for a header of that name.
    Result<std::string> write_head(std::string_view method, std::string_view target,
                                   std::string_view host,
                                   const http::BodyFraming& framing = {}) const;

  private:
    NamedFields fields_;
};

}  // namespace torvale
