#pragma once

#include <string>

#include "api/context.h"
#include "async/task.h"
#include "ipc/message.h"
#include "ipc/profiles.h"

// The files that callers name in their params.
namespace torvale {

// Blocks, so not for the main loop. `home` is null before there is one.
ipc::ApiResult<std::string> read_callers_file(const Home* home, const std::string& path,
                                              uint64_t limit = UINT64_MAX);

// Gives the text back, or what became of it in a file of the home directory.
Task<ipc::ApiResult<ipc::TextResult>> deliver(ApiContext* api, ipc::Output output,
                                              std::string text);

}  // namespace torvale
