#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/error.h"

namespace torvale::script_worker {

// What scripts and their host hand each other. Texts are UTF-8: half a surrogate pair, which
// scripts may have in theirs, arrives as U+FFFD.
using JsBytes = std::vector<uint8_t>;
using JsValue = std::variant<std::monostate, bool, double, std::string, JsBytes>;

// The JavaScript engine with one world of its own, in which one script runs. Errors have the text
// of what the script threw: "TypeError: a is undefined".
class JsEngine {
  public:
    // Before the first engine is made.
    static void start();

    // The script may take so much memory.
    static std::unique_ptr<JsEngine> make(uint64_t memory);

    virtual ~JsEngine() = default;

    // Makes a member of the global object `__native`. What it throws, the script catches.
    using Function = std::function<JsValue(std::span<const JsValue> arguments)>;
    virtual void offer(const char* name, Function function) = 0;

    virtual Result<> compile(std::string_view source) = 0;  // and nothing else
    virtual Result<> run(std::string_view source) = 0;      // `InvalidInput`: it didn't even begin
    virtual Result<> call(const char* function,
                          std::vector<JsValue> arguments) = 0;  // a global one
    virtual void run_jobs() = 0;                                // what promises have left to do
};

}  // namespace torvale::script_worker
