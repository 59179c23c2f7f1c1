#include "script_worker/jq.h"

extern "C" {
#include <jq.h>
}

#include <list>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "base/text.h"
#include "script_worker/jq_conditions.h"
#include "script_worker/jq_numbers.h"
#include "script_worker/jq_problems.h"

namespace torvale::script_worker {
namespace {

constexpr size_t kKept = 1000;  // programs of 40 kB, as compiling one takes 20 ms
constexpr int kDeepest = 127;

// What authors rely on and this version of the library lacks, or does otherwise: "|= empty" takes
// out every element that it meets, not every other one. In one line, which errors don't count.
constexpr const char* kDefinitions =
    "def _modify(paths; update): reduce path(paths) as $path ([., []];"
    " [.[0] | getpath($path) | first(update)] as $new"
    " | if $new == [] then .[1] += [$path] else setpath([0] + $path; $new[0]) end)"
    " | .[1] as $emptied | .[0] | delpaths($emptied);"
    "def map_values(update): .[] |= update;"
    "def pick(paths): . as $all"
    " | reduce path(paths) as $path (null; setpath($path; $all | getpath($path)));"
    "def ltrim: sub(\"^\\\\s+\"; \"\"); def rtrim: sub(\"\\\\s+$\"; \"\"); def trim: ltrim | rtrim;"
    "def abs: if . < 0 then -. else . end;"
    "def toarray: if type == \"array\" then . else [.] end; ";

// What the library is given. Directives come first in a program; there is nothing for them to find.
std::string complete(const std::string& text) {
    const bool is_import = is_one_of(text.substr(0, text.find(' ')), {"import", "include"});
    return (is_import ? "" : kDefinitions) + complete_conditions(text);
}

std::string take_text(jv value) {
    std::string text(jv_string_value(value), size_t(jv_string_length_bytes(jv_copy(value))));
    jv_free(value);
    return text;
}

class Program {
  public:
    explicit Program(const std::string& text) : state_(jq_init()) {
        jq_set_error_cb(
            state_,
            [](void* problems, jv message) {
                static_cast<std::vector<std::string>*>(problems)->push_back(take_text(message));
            },
            &problems_);
        // The library leaves these to chance.
        jq_set_input_cb(state_, nullptr, nullptr);
        jq_set_debug_cb(state_, nullptr, nullptr);
        jq_set_nomem_handler(state_, nullptr, nullptr);
        jq_set_attr(state_, jv_string("JQ_LIBRARY_PATH"), jv_array());  // it aborts without one
        if (!jq_compile(state_, complete(text).c_str())) problem_ = explain_jq(text, problems_);
    }
    Program(const Program&) = delete;
    ~Program() { jq_teardown(&state_); }

    const std::string& problem() const { return problem_; }  // empty: it can run

    jv first_output(jv input) {
        jq_start(state_, input, 0);
        const jv output = jq_next(state_);
        // Else the library keeps the input, and frees twice what "halt_error" was given.
        jq_start(state_, jv_null(), 0);
        jq_halt(state_, jv_invalid(), jv_invalid());
        return output;
    }

  private:
    jq_state* state_;
    std::vector<std::string> problems_;
    std::string problem_;
};

Program& find_program(const std::string& text) {
    static std::list<std::pair<std::string, std::unique_ptr<Program>>> programs;  // latest first
    const auto known =
        std::ranges::find_if(programs, [&](const auto& entry) { return entry.first == text; });
    if (known != programs.end()) {
        programs.splice(programs.begin(), programs, known);
    } else {
        programs.emplace_front(text, std::make_unique<Program>(text));
        if (programs.size() > kKept) programs.pop_back();
    }
    return *programs.front().second;
}

Message answer(Message::Kind kind, Message::Failure failure, std::string text) {
    Message message{.kind = kind, .number = uint64_t(failure)};
    message.contents.emplace_back(std::move(text));
    return message;
}

Message fail_with(Message::Failure failure, std::string why) {
    return answer(Message::Kind::Failed, failure, std::move(why));
}

bool is_deep(std::string_view json) {
    int depth = 0;
    bool is_text = false;
    for (size_t i = 0; i < json.size(); ++i) {
        const char c = json[i];
        if (is_text && c == '\\')
            ++i;
        else if (c == '"')
            is_text = !is_text;
        else if (!is_text && (c == '[' || c == '{') && ++depth > kDeepest)
            return true;
        else if (!is_text && (c == ']' || c == '}'))
            --depth;
    }
    return false;
}

}  // namespace

Message check_jq(Message order) {
    const Program program(order.contents[0].take().value());
    if (program.problem().empty()) return {.kind = Message::Kind::Done};
    return fail_with(Message::Failure::Other, program.problem());
}

Message run_jq(Message order) {
    Program& program = find_program(order.contents[0].take().value());
    if (!program.problem().empty())
        return fail_with(Message::Failure::Evaluation, program.problem());
    const std::string input = hold_large_numbers(order.contents[1].take().value());
    const jv value = jv_parse_sized(input.data(), int(input.size()));
    if (!jv_is_valid(value)) {
        jv_free(value);
        return fail_with(Message::Failure::NotJson, "the body is not JSON");
    }
    const jv output = program.first_output(value);
    if (!jv_is_valid(output)) {
        const bool has_failed = jv_invalid_has_msg(output);
        if (has_failed) return fail_with(Message::Failure::Evaluation, "filter evaluation failed");
        return {.kind = Message::Kind::Done};
    }
    std::string text = release_large_numbers(take_text(jv_dump_string(output, 0)));
    if (text.size() > order.number || is_deep(text))
        return fail_with(Message::Failure::TooLong, "the output is too long or too deep");
    return answer(Message::Kind::Done, {}, std::move(text));
}

}  // namespace torvale::script_worker
