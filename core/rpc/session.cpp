#include "rpc/session.h"

#include <algorithm>
#include <exception>
#include <utility>

#include "async/race.h"
#include "ipc/methods.h"
#include "log/log.h"

namespace torvale::rpc {
namespace {

using ipc::ApiError;

constexpr size_t kMostRequests = 200;
constexpr size_t kEnvelope = 33;  // around the id and the result of an answer

constexpr int32_t kParseError = -32700;
constexpr int32_t kInvalidRequest = -32600;

ApiError protocol_error(int32_t code, std::string message) {
    ApiError error(ipc::InvalidParams{}, std::move(message));
    error.code = code;
    return error;
}

std::string answer_frame(const std::string& id, std::variant<std::string, ApiError> result) {
    ipc::Answer answer{.id = {id}};
    if (auto* text = std::get_if<std::string>(&result))
        answer.result = json::Raw{std::move(*text)};
    else
        answer.error = std::get<ApiError>(std::move(result));
    if (json::size(answer) > ipc::kLargestFromCore) return {};
    return ipc::frame_of(answer);
}

}  // namespace

Session::InFlight::InFlight(std::shared_ptr<Session> session, std::string id, size_t params_size)
    : session_(std::move(session)),
      id_(std::move(id)),
      params_size_(params_size),
      token_(session_->scope_.token().child()) {
    session_->params_in_flight_ += params_size_;
    session_->in_flight_.emplace(id_, token_);
}

Session::InFlight::~InFlight() {
    if (!session_) return;
    forget_params();
    session_->in_flight_.erase(id_);
}

void Session::InFlight::forget_params() {
    session_->params_in_flight_ -= std::exchange(params_size_, 0);
}

Session::Session(std::shared_ptr<Api> api, TaskScope scope, std::shared_ptr<Outbox> outbox)
    : api_(std::move(api)),
      scope_(std::move(scope)),
      outbox_(std::move(outbox)),
      lane_(kMostRequests) {}

void Session::refuse(std::optional<json::Raw> id, ApiError error) {
    const std::string text = id ? std::move(id->text) : "null";
    if (!outbox_->try_send({answer_frame(text, std::move(error))}))
        log_debug("the outbox is full; dropped a refusal");
}

void Session::refuse_size(size_t length) {
    ApiError error = ApiError::too_large(ipc::kLargestToCore);
    error.message =
        fmt::format("a message of {} bytes is larger than {}", length, ipc::kLargestToCore);
    refuse({}, std::move(error));
}

void Session::take(std::string_view text) {
    auto request = ipc::read_request(text);
    if (!request)
        return refuse({}, protocol_error(kParseError, "parse error: " + request.error().text()));
    if (!request->method)
        return refuse(std::move(request->id),
                      protocol_error(kInvalidRequest, "a request needs a method"));
    const std::string& name = *request->method;
    if (name == ipc::kCancel) return cancel(request->params);
    if (name == ipc::kCredit) return add_credit(request->params);
    if (!request->id) return log_debug("ignored the notification {}", name);

    const ipc::Method* method = ipc::find_method(name);
    if (auto refusal = screen(method, name)) return refuse(std::move(request->id), *refusal);

    std::string id = request->id->text;
    const size_t params_size = request->params ? request->params->text.size() : 0;
    if (in_flight_.contains(id))
        return refuse({},
                      protocol_error(kInvalidRequest, "request id " + id + " is still in flight"));
    if (in_flight_.size() >= kMostRequests || params_in_flight_ + params_size > ipc::kLargestToCore)
        return refuse(std::move(request->id),
                      ApiError(ipc::Unavailable{"session"}, "too many requests in flight"));

    Call call{InFlight(shared_from_this(), std::move(id), params_size), method,
              std::move(request->params)};
    if (method->kind == ipc::MethodKind::Hello) return greet(std::move(call.request), call.params);
    switch (method->lane) {
        case ipc::Lane::Serialized:
            (void)lane_.try_send(std::move(call));
            break;
        case ipc::Lane::Concurrent:
            scope_.spawn_until_cancelled(run(std::move(call)));
            break;
        case ipc::Lane::Inline:
            scope_.start_until_cancelled(run(std::move(call)));
            break;
    }
}

std::optional<ApiError> Session::screen(const ipc::Method* method, const std::string& name) {
    if (method && method->kind == ipc::MethodKind::Hello) return {};
    if (!greeted_)
        return ApiError(ipc::Conflict{"hello_required"},
                        "core.hello must be the first call on a connection");
    // This core has no debug facility, so its methods don't exist.
    if (!method || method->gate == ipc::Gate::Debug)
        return ApiError(ipc::Unsupported{.method = name}, "unknown method: " + name);
    return {};
}

void Session::greet(InFlight request, const std::optional<json::Raw>& params) {
    auto greeting = api_->hello(params);
    if (greeting) greeted_ = true;
    request.forget_params();
    std::variant<std::string, ApiError> result;
    if (greeting)
        result = std::move(*greeting);
    else
        result = std::move(greeting.error());
    scope_.spawn_until_cancelled(
        [](std::shared_ptr<Session> self, InFlight request, auto result) -> Task<> {
            (void)co_await self->answer(request.id(), std::move(result));
        }(shared_from_this(), std::move(request), std::move(result)));
}

void Session::cancel(const std::optional<json::Raw>& params) {
    const auto cancelled = ipc::read_params<ipc::CancelParams>(params);
    if (!cancelled) return;
    if (const auto found = in_flight_.find(json::write(cancelled->id)); found != in_flight_.end())
        found->second.cancel();
}

void Session::add_credit(const std::optional<json::Raw>& params) {
    if (const auto credit = ipc::read_params<ipc::CreditParams>(params))
        subscriptions_.add_credit(credit->sub, credit->n);
}

Task<> Session::run_lane() {
    while (auto call = co_await lane_.receive())
        co_await run(std::move(*call));
}

void Session::end() {
    lane_.close();
    while (lane_.try_receive()) {
    }
}

Task<Outcome> Session::outcome_of(Call* call) {
    const size_t room = ipc::kLargestToCore - kEnvelope;
    const size_t id = std::min(call->request.id().size(), room);
    try {
        co_return co_await api_->call(*call->method, std::move(call->params), room - id);
    } catch (const std::exception& e) {
        co_return ApiError(ipc::Internal{}, std::string("internal panic: ") + e.what());
    } catch (...) {
        co_return ApiError(ipc::Internal{}, "internal panic: unknown");
    }
}

Task<> Session::run(Call call) {
    const auto self = shared_from_this();
    const Token& cancelled = call.request.token();
    Outcome outcome = ApiError::cancelled();
    auto first = co_await race(cancelled.wait(), outcome_of(&call));
    if (first.index() == 1) outcome = std::get<1>(std::move(first));
    call.request.forget_params();

    const std::string& id = call.request.id();
    if (auto* result = std::get_if<std::string>(&outcome)) {
        (void)co_await answer(id, std::move(*result));
    } else if (auto* error = std::get_if<ApiError>(&outcome)) {
        (void)co_await answer(id, std::move(*error));
    } else {
        auto& subscription = std::get<Subscription>(outcome);
        constexpr uint32_t kFirstCredit = 4;
        Subscriptions::Entry entry(subscriptions_,
                                   subscription.credit.credit.value_or(kFirstCredit));
        ipc::Subscription opening{.sub = entry.number};
        if (subscription.snapshot) opening.snapshot = json::Raw{std::move(*subscription.snapshot)};
        if (!co_await answer(id, json::write(opening))) co_return;
        opening = {};
        (void)co_await race(cancelled.wait(),
                            pump(&entry, call.method->stream_class, &subscription, outbox_));
    }
}

// False: the result is too long, which the client is told instead.
Task<bool> Session::answer(std::string id, std::variant<std::string, ApiError> result) {
    std::string frame = answer_frame(id, std::move(result));
    const bool fits = !frame.empty();
    if (!fits) frame = answer_frame(id, ApiError::too_large(ipc::kLargestFromCore));
    (void)co_await outbox_->send({std::move(frame)});
    co_return fits;
}

}  // namespace torvale::rpc
