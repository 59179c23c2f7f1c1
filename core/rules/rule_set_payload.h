#pragma once

#include <optional>
#include <string_view>

#include "base/error.h"
#include "rules/rule_set_kind.h"
#include "yaml/document.h"

namespace torvale {

// The entries of a rule-set file, whatever they are: domains, networks or rule lines.
struct RuleSetPayload {
    RuleSetFormat format;
    TextList entries;  // of the compact format none: it isn't made of texts
};

// Without a format, finds out which it is. A damaged file gives what can be read of it; fails on a
// web page, and on YAML that has neither `payload` nor `rules`.
Result<RuleSetPayload> read_rule_set_payload(std::string_view bytes,
                                             std::optional<RuleSetFormat> format);

}  // namespace torvale
