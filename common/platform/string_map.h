#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "async/task.h"
#include "platform/home.h"

namespace torvale {

// Texts by name that outlive the program, in one JSON file of the home. Changes stay in memory
// until `save`; one that fails leaves them to the next. Lives on one loop.
class StringMap {
  public:
    using Entries = std::map<std::string, std::string>;

    // Blocks. A damaged file is reported and begun anew; one that can't be read is an error.
    // `limit` bounds the bytes of all names and texts together.
    static Result<std::unique_ptr<StringMap>> load(std::shared_ptr<const Home> home, HomePath path,
                                                   uint64_t limit = UINT64_MAX);

    const Entries& entries() const { return entries_; }
    const std::string* get(const std::string& name) const;  // null: there is none

    // Without a text, the name goes. False: this would go beyond the limit, and nothing changes.
    bool set(const std::string& name, std::optional<std::string> text);

    bool has_changed() const { return version_ != saved_version_; }  // since it was saved
    Task<Result<>> save();

  private:
    // Shared with the functions that write it, which may still run when a save was dropped.
    struct File {
        std::shared_ptr<const Home> home;
        HomePath path;
        std::mutex mutex;
        uint64_t version = 0;
    };

    StringMap(std::shared_ptr<File> file, Entries entries, uint64_t limit);

    std::shared_ptr<File> file_;
    Entries entries_;
    const uint64_t limit_;
    uint64_t size_ = 0;
    uint64_t version_ = 0;  // rises with every change
    uint64_t saved_version_ = 0;
};

}  // namespace torvale
