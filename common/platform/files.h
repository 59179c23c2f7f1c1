#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"
#include "platform/owned_fd.h"

// Work on open files and folders. All of it blocks.
namespace torvale {

// Says of a file that the user named what went wrong: "open a.yaml: no such file or directory".
Error while_opening(const std::string& path, const Error& error);

struct FolderEntry {
    std::string name;
    bool is_folder = false;
};

// Opens what lies below the folder, and nothing else: a way that leaves it or crosses a link is
// refused, also when somebody changes the way meanwhile. An empty path is the folder itself.
Result<OwnedFd> open_beneath(const OwnedFd& folder, const std::string& path, int flags,
                             mode_t mode = 0);

// From the current position to the end. Fails with `BudgetExceeded` beyond the limit, before
// reading anything when the file's size tells it.
Result<std::string> read_all(const OwnedFd& file, uint64_t limit);
Result<std::string> read_file(const std::string& path, uint64_t limit);  // wherever it lies

Result<> write_all(const OwnedFd& file, Bytes content);
Result<> copy_all(const OwnedFd& to, const OwnedFd& from);  // from its start on

// What root makes in somebody's folder is for him, who couldn't open it otherwise.
void give_to_owner_of(const OwnedFd& folder, const OwnedFd& made);

Result<std::vector<FolderEntry>> list_folder(const OwnedFd& folder);

// Removes links themselves, not what they lead to. Fine if nothing of that name is there.
Result<> remove_tree(const OwnedFd& folder, const std::string& name);

}  // namespace torvale
