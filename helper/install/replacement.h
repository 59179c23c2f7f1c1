#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"

namespace torvale {

// New versions of files that belong together. Each file is the old one or the new one at every
// moment. Unless they are kept, the former files come back with the end of the object.
class Replacement {
  public:
    Replacement() = default;
    Replacement(const Replacement&) = delete;
    ~Replacement() { undo(); }

    Result<> make_folder(const std::string& path);  // fine if there is one

    // A file that has this content and mode already is left alone.
    Result<> put(const std::string& path, Bytes content, mode_t mode);

    void keep();
    void undo();

  private:
    struct File {
        std::string path;
        bool was_there;
    };
    std::vector<File> files_;
};

}  // namespace torvale
