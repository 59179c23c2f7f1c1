#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "async/task_scope.h"
#include "net/stream.h"

namespace torvale {

// Behaves like a browser that looks at one page, on a secured connection that turned out to lead to
// a real site, and leaves after some seconds. Nobody hears how it went.
Task<> visit_cover(std::unique_ptr<Stream> stream, std::string host, std::string alpn,
                   std::string browser, TaskScope scope);

}  // namespace torvale
