#include <utility>

#include "api/method.h"
#include "async/runtime.h"
#include "ipc/mitm.h"
#include "ipc/mitm_modules.h"
#include "mitm/modules/module.h"
#include "mitm/rules/views.h"
#include "yaml/json.h"

namespace torvale {
namespace {

using ipc::ApiResult;

Result<ipc::MitmValidateResult> check_section(const json::Raw& config) {
    return mitm::report_on(TRY(mitm::read_section(TRY(from_json(config.text)))));
}

Task<ApiResult<ipc::MitmValidateResult>> validate(ApiContext* api, ipc::MitmValidateParams params) {
    CO_TRY(require_init(*api->engine));
    auto report = co_await run_blocking(
        [config = std::move(params.config)] { return check_section(config); });
    if (!report) co_return fail(ipc::ApiError(ipc::InvalidParams{}, report.error().text()));
    co_return std::move(*report);
}

ipc::MitmModuleView view_module(const ipc::MitmModuleReadParams& params) {
    mitm::Module module =
        mitm::read_module(params.text, {params.arguments, params.attachments, params.language});
    ipc::MitmModuleView& view = module.view;
    std::ranges::move(module.first_hosts, std::back_inserter(module.section.hostname));
    ipc::MitmValidateResult report = mitm::report_on(module.section);
    mitm::Section forced{.hostname = std::move(module.force_http_hosts)};
    ipc::MitmValidateResult forced_report = mitm::report_on(forced);
    constexpr const char* kForced = "force-http-hostname";
    for (auto& [key, issues] : forced_report.issues)
        report.issues[kForced] = std::move(issues);
    for (auto& [key, views] : forced_report.views)
        report.views[kForced] = std::move(views);
    view.issues = std::move(report.issues);
    view.views = std::move(report.views);
    return std::move(view);
}

Task<ApiResult<ipc::MitmModuleView>> read_module(ApiContext* api,
                                                 ipc::MitmModuleReadParams params) {
    CO_TRY(require_init(*api->engine));
    co_return co_await run_blocking([params = std::move(params)] { return view_module(params); });
}

}  // namespace

SERVE(MitmValidate, validate);
SERVE(MitmReadModule, read_module);

}  // namespace torvale
