#pragma once

#include "mitm/modules/builder.h"
#include "mitm/modules/condition.h"
#include "mitm/modules/tokens.h"

namespace torvale::mitm {

// The rules of "action(...) | action(...)", which is all that is left of a statement.
Taken<std::vector<Record>> read_actions(Tokens& tokens, const Arguments& arguments,
                                        const Condition& condition, Phase phase);

}  // namespace torvale::mitm
