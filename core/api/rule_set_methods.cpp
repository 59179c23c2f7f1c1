#include <algorithm>
#include <utility>

#include "api/method.h"
#include "api/named_files.h"
#include "async/runtime.h"
#include "base/character.h"
#include "http/status.h"
#include "providers/provider.h"
#include "providers/staged_file.h"
#include "rules/rule_set_compiler.h"
#include "rules/rule_set_dump.h"

namespace torvale {
namespace {

using ipc::ApiResult;

constexpr uint64_t kLongestFile = 64 << 20;

ApiResult<std::string> dump(const Home* home, const std::string& path) {
    return api_result(dump_rule_set(TRY(read_callers_file(home, path, kLongestFile))),
                      ipc::ApiError::rejected);
}

Task<ApiResult<ipc::TextResult>> dump_file(ApiContext* api, ipc::ReadFileParams params) {
    std::string text =
        CO_TRY(co_await run_blocking([home = api->engine->home(), path = params.profile.path] {
            return dump(home.get(), path);
        }));
    co_return co_await deliver(api, std::move(params.output), std::move(text));
}

// A rule set that the GUI keeps in the home directory, or brings there.
struct Job {
    std::shared_ptr<const Home> home;
    std::string path;
    std::shared_ptr<const StagedFile> download;  // null: the file is there
    bool compile;                                // or just look what it is
};

Result<std::string> read(const Job& job) {
    if (job.download) return job.download->read();
    return job.home->read(TRY(job.home->resolve(job.path)), kLongestFile);
}

ApiResult<InspectedRuleSet> examine(const Job& job, std::string_view file) {
    const bool may_be_empty = !job.download;
    auto found =
        job.compile ? convert_rule_set(file, may_be_empty) : inspect_rule_set(file, may_be_empty);
    if (found) return *std::move(found);
    const std::string text = found.error().text();
    ipc::Rejected about{.issues = {{.message = text}}};
    if (const auto* fault = found.error().find<RuleSetFault>())
        about.reason = "rule_set_" + std::string(word_of(fault->reason));
    return fail(ipc::ApiError(std::move(about), text));
}

Result<> keep(const Job& job, std::string_view compact) {
    if (job.download) TRY(job.home->save(TRY(job.home->resolve(job.path)), job.download->file()));
    if (!compact.empty())
        TRY(job.home->save(TRY(job.home->resolve(job.path + ".ors")), as_bytes(compact)));
    return {};
}

ApiResult<ipc::RuleSetInfo> run(const Job& job) {
    const InspectedRuleSet found = TRY(examine(job, TRY(api_result(read(job)))));
    TRY(api_result(keep(job, found.compact)));
    return ipc::RuleSetInfo{std::string(word_of(found.behavior)),
                            std::string(word_of(found.format))};
}

bool is_plain_name(std::string_view name) {
    return !name.empty() && name[0] != '.' && std::ranges::all_of(name, [](char c) {
        return is_letter_or_digit(c) || c == '-' || c == '.' || c == '_';
    });
}

Task<Result<std::shared_ptr<const StagedFile>>> fetch(ApiContext* api, std::string url) {
    const auto failed = [](Error error) {
        const ErrorKind kind = error.kind;
        return fail(Error(kind, std::make_shared<DownloadFailed>(std::move(error), "")));
    };
    const auto fetched =
        co_await download(api->engine->home(), api->engine->fetcher(), {.url = std::move(url)});
    if (!fetched) co_return failed(fetched.error());
    if (const auto fine = http::expect_success(fetched->response.status); !fine)
        co_return failed(fine.error());
    co_return fetched->body;
}

Task<ApiResult<ipc::RuleSetInfo>> process(ApiContext* api, ipc::RuleSetCompileParams params,
                                          bool compile) {
    CO_TRY(require_init(*api->engine));
    if (!is_plain_name(params.name))
        co_return fail(ipc::ApiError(ipc::InvalidParams{}, "invalid rule set name"));
    Job job{api->engine->home(), "providers/rules/" + params.name, nullptr, compile};
    if (params.url) job.download = CO_TRY(api_result(co_await fetch(api, *std::move(params.url))));
    co_return co_await run_heavy([job = std::move(job)] { return run(job); });
}

Task<ApiResult<ipc::RuleSetInfo>> compile(ApiContext* api, ipc::RuleSetCompileParams params) {
    return process(api, std::move(params), true);
}

Task<ApiResult<ipc::RuleSetInfo>> inspect(ApiContext* api, ipc::RuleSetCompileParams params) {
    return process(api, std::move(params), false);
}

}  // namespace

SERVE(RuleSetCompile, compile);
SERVE(RuleSetInspect, inspect);
SERVE(RuleSetDump, dump_file);

}  // namespace torvale
