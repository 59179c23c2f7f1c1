#include <algorithm>
#include <utility>

#include "api/method.h"
#include "ipc/tun.h"

namespace torvale {
namespace {

using ipc::ApiResult;

Task<ApiResult<>> switch_device(ApiContext* api, TunPatch change) {
    CO_TRY(require_profile(*api->engine));
    CO_TRY(api_result(co_await api->engine->patch({.tun = std::move(change)}, kHost)));
    co_return ApiResult<>{};
}

Task<ApiResult<>> start(ApiContext* api, ipc::TunStartParams params) {
    CO_TRY(require_init(*api->engine));
    const auto* device = std::get_if<ipc::TunSource::Device>(&params.source);
    if (!device)
        co_return fail(ipc::ApiError(ipc::Unsupported{.capability = "tun.inherited"},
                                     "this platform has no descriptors to inherit"));
    CO_TRY(co_await switch_device(api, {.enable = true, .device = device->name}));
    const auto faults = api->engine->status().faults;
    const auto fault = std::ranges::find_if(faults, [](const ServiceFault& fault) {
        return fault.service == ServiceFault::Service::Tun &&
               fault.message != ServiceFault::kPassedBy;
    });
    if (fault != faults.end())
        co_return fail(ipc::ApiError(ipc::Unavailable{"tun"}, fault->message));
    co_return ApiResult<>{};
}

Task<ApiResult<>> stop(ApiContext* api, ipc::Nothing) {
    CO_TRY(require_init(*api->engine));
    co_return co_await switch_device(api, {.enable = false});
}

}  // namespace

SERVE(TunStart, start);
SERVE(TunStop, stop);

}  // namespace torvale
