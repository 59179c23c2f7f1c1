#pragma once

#include <memory>
#include <string>
#include <utility>

#include "async/fd.h"
#include "async/task.h"
#include "base/error.h"
#include "platform/owned_fd.h"

namespace torvale {

// Keeps the program's folder for one process, and lets every further start tell that one to show
// itself instead.
class Instance {
  public:
    // Null: another process has the folder, and has been told. It blocks for two seconds at most,
    // if that process has only just begun.
    static Result<std::unique_ptr<Instance>> claim(const std::string& folder);
    ~Instance();

    // Waits for the next start of the program, and gives the token by which the desktop lets it
    // raise a window, if there is one. From then on the object belongs to the loop.
    Task<std::string> next_start();

  private:
    Instance(OwnedFd lock, std::string path, OwnedFd socket)
        : lock_(std::move(lock)), path_(std::move(path)), socket_(std::move(socket)) {}

    const OwnedFd lock_;
    const std::string path_;  // of the socket
    OwnedFd socket_;
    std::unique_ptr<Fd> watched_;  // the same, once a loop has it
};

}  // namespace torvale
