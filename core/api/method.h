#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string_view>
#include <utility>

#include "api/context.h"
#include "ipc/message.h"
#include "rpc/api.h"

namespace torvale {

// A method as the API calls it: params in, outcome out.
using Method = std::function<Task<rpc::Outcome>(ApiContext*, std::optional<json::Raw>)>;
using Methods = std::map<std::string_view, Method>;

namespace detail {

template <class Params, class Result>
Task<rpc::Outcome> run_method(Task<ipc::ApiResult<Result>> (*function)(ApiContext*, Params),
                              ApiContext* api, std::optional<json::Raw> given) {
    auto params = ipc::read_params<Params>(given);
    if (!params) co_return std::move(params).error();
    auto result = co_await function(api, *std::move(params));
    if (!result) co_return std::move(result).error();
    if constexpr (std::is_void_v<Result>)
        co_return std::string("{}");
    else if constexpr (std::is_same_v<Result, rpc::Subscription>)
        co_return std::move(*result);
    else
        co_return json::write(*result);
}

}  // namespace detail

// Makes a method of a function over the records that it takes and gives.
template <class Params, class Result>
Method method(Task<ipc::ApiResult<Result>> (*function)(ApiContext*, Params)) {
    return [function](ApiContext* api, std::optional<json::Raw> params) {
        return detail::run_method(function, api, std::move(params));
    };
}

// The methods of each subject.
void add_core_methods(Methods& methods);
void add_config_methods(Methods& methods);
void add_proxy_methods(Methods& methods);
void add_profile_methods(Methods& methods);
void add_provider_methods(Methods& methods);
void add_rule_set_methods(Methods& methods);
void add_network_methods(Methods& methods);
void add_dns_query_method(Methods& methods);
void add_ping_method(Methods& methods);

}  // namespace torvale
