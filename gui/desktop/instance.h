#pragma once

#include <memory>
#include <string>
#include <utility>

#include "async/fd.h"
#include "async/task.h"
#include "base/error.h"
#include "platform/owned_fd.h"

namespace torvale {

// By which the desktop lets this start of the program raise a window; empty: it has given none.
std::string activation_token();

// Keeps the program's folder for one process, and lets every further start tell that one to show
// itself instead.
class Instance {
  public:
    // Null: another process has the folder, and has been told. It blocks for some seconds while
    // that process doesn't answer, as it is ending; then this one takes its place.
    static Result<std::unique_ptr<Instance>> claim(const std::string& folder);
    ~Instance();

    // A further start of the program. It ends once it's answered.
    struct Start {
        std::string token;  // for its activation
        std::unique_ptr<Fd> from;

        void answer() const;
    };

    // Waits for the next one. From then on the object belongs to the loop.
    Task<Start> next_start();

  private:
    Instance(OwnedFd lock, std::string path, OwnedFd socket)
        : lock_(std::move(lock)), path_(std::move(path)), socket_(std::move(socket)) {}

    const OwnedFd lock_;
    const std::string path_;  // of the socket
    OwnedFd socket_;
    std::unique_ptr<Fd> watched_;  // the same, once a loop has it
};

}  // namespace torvale
