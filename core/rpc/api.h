#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <variant>

#include "async/task.h"
#include "ipc/api_error.h"
#include "ipc/message.h"
#include "ipc/method.h"
#include "ipc/params.h"

namespace torvale::rpc {

struct Item {
    std::string json;
    uint64_t lost = 0;  // items that were thrown away before this one
};
struct Resync {};  // too much was lost: the client has to subscribe anew
struct End {};

// What a subscription sends, piece by piece.
class ItemStream {
  public:
    using Next = std::variant<Item, Resync, End>;

    virtual ~ItemStream() = default;
    virtual std::optional<Next> take() = 0;  // nothing: wait
    virtual Task<> wait() = 0;               // until `take` gives something
};

struct Subscription {
    std::unique_ptr<ItemStream> items;
    std::optional<std::string> snapshot = {};  // JSON, as are results
    ipc::StreamCredit credit = {};
};

using Outcome = std::variant<std::string, Subscription, ipc::ApiError>;

// The methods behind a link. They run on the main loop; a call that is cancelled is dropped.
class Api {
  public:
    virtual ~Api() = default;

    // The first call of every connection.
    virtual ipc::ApiResult<std::string> hello(const std::optional<json::Raw>& params) = 0;

    // `room`: the most bytes that a result may have.
    virtual Task<Outcome> call(const ipc::Method& method, std::optional<json::Raw> params,
                               size_t room) = 0;
};

}  // namespace torvale::rpc
