#pragma once

#include <concepts>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>

#include "api/context.h"
#include "ipc/message.h"
#include "ipc/method.h"
#include "rpc/api.h"

namespace torvale {

// Answers a call of the method with a result of at most `room` bytes. The core doesn't link while a
// method of ipc/method_list.h has no answer.
template <class Method>
Task<rpc::Outcome> answer(ApiContext* api, std::optional<json::Raw> params, size_t room);

// Lets a function over the method's records answer it: SERVE(ProxySelect, select);
//
//     Task<ApiResult<ipc::ProxySelectResult>> select(ApiContext* api, ipc::ProxySelectParams
//     params)
//
// That of a stream gives an rpc::Subscription. One that can give less takes the room as well.
#define SERVE(method, function)                                                               \
    template <>                                                                               \
    Task<rpc::Outcome> answer<ipc::method>(ApiContext * api, std::optional<json::Raw> params, \
                                           size_t room) {                                     \
        return detail::serve<ipc::method>(function, api, std::move(params), room);            \
    }                                                                                         \
    static_assert(true)

// A result that was written away from the main loop, because it is long.
template <class Result>
struct Written {
    explicit Written(const Result& result) : json(json::write(result)) {}

    std::string json;
};

namespace detail {

template <class Method>
concept Stream = requires { typename Method::Item; };

template <class Method, class Result>
consteval bool gives() {
    if constexpr (Stream<Method>)
        return std::same_as<Result, rpc::Subscription>;
    else
        return std::same_as<Result, typename Method::Result> ||
               std::same_as<Result, Written<typename Method::Result>>;
}

template <class Method, class Result, class... Room>
Task<rpc::Outcome> serve(Task<ipc::ApiResult<Result>> (*function)(ApiContext*,
                                                                  typename Method::Params, Room...),
                         ApiContext* api, std::optional<json::Raw> given, size_t room) {
    static_assert(gives<Method, Result>(), "the method has another result");
    auto params = ipc::read_params<typename Method::Params>(given);
    if (!params) co_return std::move(params).error();
    ipc::StreamCredit credit;
    if constexpr (Stream<Method>) credit = credit_of(*params);

    auto result = co_await function(api, *std::move(params), Room(room)...);
    if (!result) co_return std::move(result).error();
    if constexpr (std::is_void_v<Result>) {
        co_return std::string("{}");
    } else if constexpr (Stream<Method>) {
        result->credit = credit;
        co_return *std::move(result);
    } else if constexpr (std::same_as<Result, typename Method::Result>) {
        co_return json::write(*result);
    } else {
        co_return std::move(result->json);
    }
}

}  // namespace detail

}  // namespace torvale
