#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "async/fd.h"
#include "async/task.h"
#include "async/task_scope.h"
#include "base/error.h"
#include "http_head/head.h"

namespace torvale {

// Pages on loopback for this user's browser. Everybody's programs can connect there; those of other
// users are told nothing.
class LocalPages {
  public:
    static Result<LocalPages> open();

    uint16_t port() const { return port_; }

    struct Answer {
        std::string status = "404 Not Found";
        std::string headers;  // each with its end of line
        std::string body;
        bool is_last = false;  // nobody gets another one
    };

    // Until the last answer is given.
    Task<Result<>> serve(std::function<Answer(const http::RequestHead&)> answer);

  private:
    struct Guard;  // against other users who connect through the core
    LocalPages(std::unique_ptr<Fd> listener, uint16_t port, std::shared_ptr<const Guard> guard)
        : listener_(std::move(listener)), port_(port), guard_(std::move(guard)) {}

    std::unique_ptr<Fd> listener_;
    uint16_t port_;
    std::shared_ptr<const Guard> guard_;
};

// The address of such a page, which leads on to `url` once. It tells others nothing.
Result<std::string> lead_once(const TaskScope& scope, std::string_view url);

}  // namespace torvale
