#pragma once

#include <algorithm>
#include <concepts>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "ipc/api_error.h"
#include "ipc/frame.h"
#include "ipc/params.h"
#include "json/json.h"
#include "json/value.h"

// The JSON-RPC messages. Ids, params and results pass through them as the texts they are.
namespace torvale::ipc {

// The notifications: of the GUI, and of the core.
inline constexpr std::string_view kCancel = "$/cancel";
inline constexpr std::string_view kCredit = "$/credit";
inline constexpr std::string_view kEvent = "$/event";

// What the GUI sends: a request, or a notification when it has no id.
struct Call {
    std::optional<uint64_t> id;
    std::string method;
    std::optional<json::Raw> params;

    void describe(json::Record& record) {
        record.constant("jsonrpc", "2.0");
        record("id", id);
        record("method", method);
        record("params", params);
    }
};

template <class Method>
Call call_of(uint64_t id, const typename Method::Params& params) {
    Call call{.id = id, .method = std::string(Method::kMethod.name)};
    if constexpr (!std::same_as<typename Method::Params, Nothing>)
        call.params = json::Raw{json::write(params)};
    return call;
}

// The same as the core reads it, from any client. May also be an array of the three.
struct Request {
    std::optional<json::Raw> id;
    std::optional<std::string> method;
    std::optional<json::Raw> params;

    void describe(json::Record& record) {
        record("id", id);
        record("method", method);
        record("params", params);
    }
};

// Params may be nested as deep as a text of their own.
inline Result<Request> read_request(std::string_view text) {
    return json::read<Request>(text, json::Reader::kDepth + 1);
}

// The params of $/cancel: the id of a request.
struct CancelParams {
    json::Value id;

    void describe(json::Record& record) { record("id", id); }
};

// The params of $/credit: how many more events the GUI takes from a subscription.
struct CreditParams {
    uint64_t sub = 0;
    uint64_t n = 0;

    void describe(json::Record& record) {
        record("sub", sub);
        record("n", n);
    }
};

// The result of a stream method.
struct Subscription {
    uint64_t sub = 0;
    std::optional<json::Raw> snapshot;

    void describe(json::Record& record) {
        record("sub", sub);
        record("snapshot", snapshot);
    }
};

// Items of a subscription; or its end, when too much was lost and the GUI has to subscribe anew.
struct Event {
    uint64_t sub = 0;
    uint64_t seq = 0;
    std::optional<std::vector<json::Raw>> data;
    uint64_t dropped = 0;
    bool resync = false;

    void describe(json::Record& record) {
        record("sub", sub);
        record("seq", seq);
        record("data", data);
        record.unless_empty("dropped", dropped);
        record.unless_empty("resync", resync);
    }
};

// What the core sends.
struct Answer {
    json::Raw id;  // null when the request's is unknown
    std::optional<json::Raw> result;
    std::optional<ApiError> error;  // one of the two

    void describe(json::Record& record) {
        record.constant("jsonrpc", "2.0");
        record("id", id);
        record("result", result);
        record("error", error);
    }
};
struct EventNotification {
    Event params;

    void describe(json::Record& record) {
        record.constant("jsonrpc", "2.0");
        record.constant("method", kEvent);
        record("params", params);
    }
};

// The same as the GUI reads it, before it knows which of the two it is.
struct FromCore {
    std::optional<json::Raw> id;
    std::optional<json::Raw> result;
    std::optional<json::Raw> error;
    std::optional<std::string> method;
    std::optional<Event> params;

    void describe(json::Record& record) {
        record("id", id);
        record("result", result);
        record("error", error);
        record("method", method);
        record("params", params);
    }
};

// A message with its header before it. It must not be longer than the other side takes.
template <class Message>
std::string frame_of(const Message& message) {
    std::string frame(4, 0);
    json::write(frame, message);
    const auto header = frame_header(frame.size() - 4, kLargestFromCore);
    std::ranges::copy(*header, frame.begin());
    return frame;
}

// The error of params that can't be read. It names the member that the message names.
ApiError invalid_params(std::string message);

// Reads a method's params, which are an object or absent.
template <class Params>
ApiResult<Params> read_params(const std::optional<json::Raw>& params) {
    std::string_view text = "{}";
    if (params) text = params->text;
    if (!text.starts_with('{')) return fail(invalid_params("params must be an object"));
    auto read = json::read<Params>(text);
    if (!read) return fail(invalid_params(read.error().text()));
    return *std::move(read);
}

}  // namespace torvale::ipc
