#pragma once

#include <sys/types.h>

#include <optional>
#include <string>

#include "base/bytes.h"
#include "base/error.h"

namespace torvale {

// What runs from such a folder, with rights that others lack, could be replaced by them.
struct InsecureFolder : ErrorCause {
    InsecureFolder(std::string p, std::string r) : path(std::move(p)), reason(std::move(r)) {}
    std::string text() const override;

    std::string path, reason;
};

// Fails with `InsecureFolder` unless root alone can change what lies at the path, everything on the
// way to it included.
Result<> check_only_root_writes(const std::string& path);

// Who else can write to a file or folder, if anybody: "writable by group 50". `acl` is its access
// list as the system stores it; empty without one.
std::optional<std::string> find_other_writer(uid_t owner, gid_t group, mode_t mode, Bytes acl);

}  // namespace torvale
