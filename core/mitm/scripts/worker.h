#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string_view>

#include "async/fd.h"
#include "async/task.h"
#include "base/error.h"
#include "platform/child_process.h"
#include "script_worker/link/message.h"

namespace torvale::mitm {

// A process that runs scripts and jq programs one after the other. It is killed when this goes.
class Worker {
  public:
    // A script may take so much memory.
    static Result<std::unique_ptr<Worker>> start(uint64_t memory);

    // Waits until it can do something. False: it never will, as it has ended.
    Task<bool> is_ready();

    Task<Result<>> send(script_worker::Message message);
    Task<Result<script_worker::Message>> receive();  // dropping the call loses none

    // Kills it. Once this has returned, it takes up nothing any more.
    Task<> end();

    const uint64_t memory;

  private:
    Worker(uint64_t memory, std::unique_ptr<ChildProcess> process, int socket)
        : memory(memory), process_(std::move(process)), socket_(socket) {}

    const std::unique_ptr<ChildProcess> process_;
    Fd socket_;
    bool has_said_ready_ = false;  // since the last script
};

}  // namespace torvale::mitm
