#pragma once

#include <memory>
#include <string_view>

#include "api/context.h"
#include "base/version.h"
#include "rpc/api.h"

namespace torvale {

inline constexpr std::string_view kImplementation = "torvale";

ipc::Features core_features();

// The core's methods as the GUI calls them.
class CoreApi final : public rpc::Api {
  public:
    explicit CoreApi(std::shared_ptr<ApiContext> context);

    ipc::ApiResult<std::string> hello(const std::optional<json::Raw>& params) override;
    Task<rpc::Outcome> call(const ipc::Method& method, std::optional<json::Raw> params,
                            size_t room) override;

  private:
    std::shared_ptr<ApiContext> context_;
};

}  // namespace torvale
