#include <utility>

#include "api/method.h"
#include "async/runtime.h"
#include "ipc/mitm.h"
#include "ipc/mitm_modules.h"
#include "mitm/control.h"
#include "mitm/modules/module.h"
#include "mitm/resources/store.h"
#include "mitm/script_services/user_scripts.h"
#include "yaml/json.h"

namespace torvale {
namespace {

using ipc::ApiResult;

Result<mitm::Section> read_section(const json::Raw& config) {
    return mitm::read_section(TRY(from_json(config.text)));
}

Task<ApiResult<ipc::MitmValidateResult>> validate(ApiContext* api, ipc::MitmValidateParams params) {
    auto section =
        co_await run_blocking([config = std::move(params.config)] { return read_section(config); });
    if (!section) co_return fail(ipc::ApiError(ipc::InvalidParams{}, section.error().text()));
    CO_TRY(require_init(*api->engine));
    co_return co_await api->engine->interception().control()->try_rules(std::move(*section));
}

Task<ApiResult<ipc::MitmModuleView>> read_module(ApiContext* api,
                                                 ipc::MitmModuleReadParams params) {
    CO_TRY(require_init(*api->engine));
    mitm::Module module = co_await run_blocking([params = std::move(params)] {
        return mitm::read_module(params.text,
                                 {params.arguments, params.attachments, params.language});
    });
    std::ranges::move(module.first_hosts, std::back_inserter(module.section.hostname));
    mitm::use_copies(module.section, api->engine->interception().module_resources()->index());
    const auto interception = api->engine->interception().control();
    ipc::MitmValidateResult report = co_await interception->try_rules(std::move(module.section));
    ipc::MitmValidateResult forced =
        co_await interception->try_rules({.hostname = std::move(module.force_http_hosts)});
    constexpr const char* kForced = "force-http-hostname";
    for (auto& [key, issues] : forced.issues)
        report.issues[kForced] = std::move(issues);
    for (auto& [key, views] : forced.views)
        report.views[kForced] = std::move(views);
    module.view.issues = std::move(report.issues);
    module.view.views = std::move(report.views);
    co_return std::move(module.view);
}

Task<ApiResult<ipc::MitmModuleStatusResult>> show_modules(ApiContext* api, ipc::Nothing) {
    CO_TRY(require_init(*api->engine));
    co_return ipc::MitmModuleStatusResult{api->engine->interception().module_resources()->states()};
}

Task<ApiResult<void>> fetch_module(ApiContext* api, ipc::MitmFetchModuleParams params) {
    CO_TRY(require_init(*api->engine));
    co_return api_result(api->engine->interception().module_resources()->refresh(params.name));
}

Task<ApiResult<ipc::MitmScriptResult>> run_script(ApiContext* api, ipc::MitmScriptParams params) {
    CO_TRY(require_init(*api->engine));
    auto output = CO_TRY(api_result(
        co_await api->engine->interception().scripts()->run_now(std::move(params.name))));
    co_return ipc::MitmScriptResult{std::move(output)};
}

}  // namespace

SERVE(MitmRunScript, run_script);
SERVE(MitmValidate, validate);
SERVE(MitmReadModule, read_module);
SERVE(MitmModuleStatus, show_modules);
SERVE(MitmFetchModule, fetch_module);

}  // namespace torvale
