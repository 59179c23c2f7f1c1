#pragma once

#include <cstddef>
#include <optional>
#include <string>

#include "base/bytes.h"
#include "base/error.h"
#include "http_head/head.h"
#include "options/node_transport.h"
#include "transport/request_headers.h"

namespace torvale {

// How a node asks its server to go over from HTTP to WebSocket, or to plain bytes.
class UpgradeRequest {
  public:
    // `host` is named unless the headers name another one.
    static Result<UpgradeRequest> make(const WebSocketSettings& settings, std::string host);

    // The whole head. The first bytes of the stream may travel in it, up to `early_limit`. Fails
    // where no request can have the path.
    Result<std::string> write(std::optional<Bytes> early = {}) const;
    size_t early_limit() const { return early_limit_; }  // 0: they may not

    bool is_web_socket() const { return !is_raw_; }
    bool is_hasty() const { return is_raw_ && is_hasty_; }  // doesn't wait for the answer

    static Result<> check(const http::ResponseHead& answer);

  private:
    UpgradeRequest() = default;

    std::string host_;
    std::string path_;  // decoded
    std::string query_;
    RequestHeaders headers_;
    std::string early_header_;  // empty: early bytes are a part of the path
    size_t early_limit_ = 0;
    bool borrows_looks_ = false;
    bool is_raw_ = false;
    bool is_hasty_ = false;
};

}  // namespace torvale
