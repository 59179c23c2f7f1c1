#pragma once

#include <sys/types.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"
#include "platform/files.h"
#include "platform/owned_fd.h"

namespace torvale {

// A place in the home directory. `Home::resolve` makes them from texts.
class HomePath {
  public:
    // A file of the core's own, named without "." and "..".
    HomePath(const char* own_file) : text_(own_file) {}

    const std::string& text() const { return text_; }  // relative; empty for the home itself

  private:
    friend class Home;
    HomePath(std::string text, bool is_foreign) : text_(std::move(text)), is_foreign_(is_foreign) {}

    std::string text_;
    bool is_foreign_ = false;  // named by a profile
};

// Whom the home must belong to when this process has more rights than the user it works for: who
// started it through the helper, or through a program file that gives rights. Absent for a process
// without such rights; being root doesn't count.
Result<std::optional<uid_t>> home_owner_from_environment();

// The directory that holds everything the core keeps. Nothing here follows a link or leaves the
// directory, whoever puts what there meanwhile. With an owner, all file work is done with that
// user's rights, so that others' files are out of reach. All functions block and may be called from
// any thread.
class Home {
  public:
    // The directory need not exist yet, unless it has to have a certain owner.
    static Result<std::shared_ptr<Home>> open(const std::string& path,
                                              std::optional<uid_t> owner = {});

    Result<> make() const;  // with the folders on the way to it, if it isn't there yet

    const std::string& path() const { return path_; }
    bool is_guarded() const { return identity_.has_value(); }

    // Whether both answer to the same owner for the same directory, or both to nobody.
    bool has_policy_of(const Home& other) const { return identity_ == other.identity_; }

    // Where a path leads that is relative to the home, or absolute and inside it. What doesn't
    // exist yet is fine; links are not.
    Result<HomePath> resolve(std::string_view path) const;

    // The same for every path that a profile names, or something that a profile names: the core's
    // own secrets and records are refused, but for those in the folder `own`.
    Result<HomePath> resolve_for_profile(std::string_view path, std::string_view own = {}) const;

    struct FileFacts {
        uint64_t size = 0;
        std::chrono::system_clock::time_point modified;
        uint64_t id = 0;  // another one when the file was replaced

        bool operator==(const FileFacts&) const = default;
    };
    Result<FileFacts> inspect(const HomePath& path) const;  // fails for anything but a file
    static Result<FileFacts> inspect(const OwnedFd& file);

    Result<OwnedFd> open_file(const HomePath& path) const;    // to read it
    Result<OwnedFd> open_folder(const HomePath& path) const;  // to inspect it

    // Fails with `BudgetExceeded` before reading anything of a longer file.
    Result<std::string> read(const HomePath& path, uint64_t limit = UINT64_MAX) const;

    // Replaces the file whole or not at all, and makes the folders on the way. Tells why a power
    // loss might still undo it, if so.
    struct Saved {
        std::optional<Error> risk;
    };
    Result<Saved> save(const HomePath& path, Bytes content) const;
    Result<Saved> save(const HomePath& path, const OwnedFd& content) const;  // from its start on

    // A file without a name, which is gone when it is closed.
    Result<OwnedFd> create_scratch_file() const;

    Result<std::vector<FolderEntry>> list(const HomePath& folder) const;

    Result<> touch(const HomePath& file) const;  // as if it had been saved now
    Result<> remove_file(const HomePath& file) const;
    Result<> remove_empty_folder(const HomePath& folder) const;
    Result<> remove_tree(const HomePath& path) const;  // fine if there is none

    // Fails with `AlreadyExists` while another process, or another part of this one, holds a claim.
    // Closing it gives it up.
    Result<OwnedFd> claim() const;

    // Files beside those of the home itself that a process was saving when it was killed.
    void remove_leftovers() const;

  private:
    struct Directory;  // the home itself, opened with its owner's rights
    struct Temporary {
        OwnedFd file;
        std::string name;
    };

    explicit Home(std::string path) : path_(std::move(path)) {}

    Result<Directory> enter() const;
    Result<OwnedFd> open_file(const Directory& home, const HomePath& path) const;
    Result<> unlink(const HomePath& path, int flags) const;
    Result<Temporary> create_temporary(const OwnedFd& folder, const std::string& name) const;
    Result<Saved> save(const HomePath& path,
                       const std::function<Result<>(const OwnedFd&)>& write) const;

    // Whose the home is, and which directory, from the start. Absent without an owner to answer to.
    struct Identity {
        uid_t user;
        gid_t group;
        dev_t device;
        ino_t inode;

        bool operator==(const Identity&) const = default;
    };

    std::string path_;  // absolute
    std::optional<Identity> identity_;
    mutable std::atomic<uint64_t> next_temporary_ = 0;
};

// A file that the user names from outside, in a request or on the command line: inside the home for
// a process with an owner to answer to, else wherever it lies. Relative paths begin at the home,
// which is null before there is one.
Result<std::string> read_named_file(const Home* home, const std::string& path,
                                    uint64_t limit = UINT64_MAX);

}  // namespace torvale
