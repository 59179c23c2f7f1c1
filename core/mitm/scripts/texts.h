#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "mitm/scripts/runner.h"

// What a script and the core tell each other, as the JSON texts that it travels in.
namespace torvale::mitm {

// `is_other`: the script was written for the other set of functions.
std::string describe_call(const Script& rule, const ScriptCall& call, bool is_other);

Result<ScriptOutcome> read_outcome(std::string_view text);  // but for the body

struct AskedRequest {
    ScriptRequest request;
    bool wants_bytes = false;  // as the body of the answer
};
Result<AskedRequest> read_request(std::string_view text);

std::string describe_answer(const Result<ScriptAnswer>& answer);

}  // namespace torvale::mitm
