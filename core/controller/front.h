#pragma once

#include <functional>
#include <string>

#include "controller/replies.h"
#include "options/general_settings.h"

namespace torvale::controller {

// Who may use the controller: browsers' pages from allowed origins, and whoever knows the secret.
// Pre-flight requests are answered here; others go on to `next`.
Task<http::Reply> guard(const ControllerSettings* settings, http::Request* request,
                        std::function<Task<http::Reply>()> next);

// The value of Access-Control-Allow-Origin for a request from this origin, if any.
std::optional<std::string> allowed_origin(const std::vector<std::string>& allowed,
                                          std::optional<std::string_view> origin);

}  // namespace torvale::controller
