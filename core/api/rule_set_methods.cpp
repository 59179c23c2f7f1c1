#include <utility>

#include "api/method.h"
#include "api/named_files.h"
#include "async/runtime.h"
#include "rules/rule_set_dump.h"

namespace torvale {
namespace {

using ipc::ApiResult;

constexpr uint64_t kLongestFile = 64 << 20;

ApiResult<std::string> dump(const Home* home, const std::string& path) {
    const auto file = read_callers_file(home, path, kLongestFile);
    if (!file) return file;
    auto text = dump_rule_set(*file);
    if (!text) return std::unexpected(ipc::ApiError::rejected(text.error().text()));
    return *std::move(text);
}

Task<ApiResult<ipc::TextResult>> dump_file(ApiContext* api, ipc::ReadFileParams params) {
    auto text = co_await run_blocking([home = api->engine->home(), path = params.profile.path] {
        return dump(home.get(), path);
    });
    if (!text) co_return std::unexpected(text.error());
    co_return co_await deliver(api, std::move(params.output), *std::move(text));
}

}  // namespace

void add_rule_set_methods(Methods& methods) {
    methods["ruleSet.dump"] = method(dump_file);
}

}  // namespace torvale
