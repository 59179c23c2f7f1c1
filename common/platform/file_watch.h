#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "async/task.h"
#include "platform/home.h"

namespace torvale {

// Tells when files of the home have been replaced or rewritten, by looking at them every two
// seconds. Several files count as one thing: who writes them one right after the other is heard
// once, when all of them rest.
class FileWatch {
  public:
    // What is there now counts as known, so make it before reading the files. Blocks.
    FileWatch(std::shared_ptr<const Home> home, std::vector<HomePath> files);

    // Returns after the next change. A file that has gone is none; it may come back.
    Task<> next();

  private:
    using Facts = std::vector<std::optional<Home::FileFacts>>;
    static Facts look(const Home& home, const std::vector<HomePath>& files);
    Task<Facts> look_again() const;

    std::shared_ptr<const Home> home_;
    std::vector<HomePath> files_;
    Facts known_;
};

}  // namespace torvale
