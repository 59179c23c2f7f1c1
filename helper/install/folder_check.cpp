/*
 * Finds out whether an account other than root could change what a path leads to. `check_way`
 * walks down from the root directory, `check_step` looks up the facts of each part, and
 * `find_other_writer` judges owner, mode and access list. The first part at fault ends the walk
 * with an `InsecureFolder` that names it.
 */
#include "install/folder_check.h"

#include <fmt/format.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <vector>

namespace torvale {
namespace {

namespace fs = std::filesystem;

Result<std::vector<uint8_t>> read_acl(const fs::path& path) {
    std::vector<uint8_t> acl(64 * 1024);  // more than the system stores
    const ssize_t size = getxattr(path.c_str(), "system.posix_acl_access", acl.data(), acl.size());
    // No list, or a file system without lists, isn't a failure: the empty result leaves the
    // decision to the mode bits.
    if (size < 0 && errno != ENODATA && errno != EOPNOTSUPP) return fail_errno(errno);
    acl.resize(size < 0 ? 0 : size_t(size));
    return acl;
}

Result<bool> check_step(const fs::path& path) {
    struct stat facts;
    // Describes a link itself rather than its target, which `check_way` visits on its own.
    if (lstat(path.c_str(), &facts) != 0) return fail_errno(errno);
    const bool is_link = S_ISLNK(facts.st_mode);
    std::optional<std::string> fault;
    if (is_link && facts.st_uid == 0) return true;  // a link's own rights mean nothing
    // A link that comes this far isn't root's, so its owner alone makes it fail.
    fault = find_other_writer(facts.st_uid, facts.st_gid, facts.st_mode,
                              is_link ? std::vector<uint8_t>{} : TRY(read_acl(path)));
    if (!fault) return is_link;
    return fail({ErrorKind::PermissionDenied, std::make_shared<InsecureFolder>(path, *fault)});
}

// Goes the way that the system goes, through every link.
Result<> check_way(const fs::path& path, int links) {
    fs::path at;
    for (auto part = path.begin(); part != path.end(); ++part) {
        at /= *part;
        const bool is_link = TRY(check_step(at));
        if (!is_link) continue;
        // Starting from 20, the twenty-first link fails, which also ends circles.
        if (links == 0) return fail_errno(ELOOP);
        // An absolute target replaces the parent, a relative one is added to it. With /opt/a
        // leading to b, /opt/a/c becomes /opt/b/c and is walked from the top again.
        fs::path target = at.parent_path() / fs::read_symlink(at);
        while (++part != path.end())
            target /= *part;
        return check_way(target, links - 1);
    }
    return {};
}

}  // namespace

std::string InsecureFolder::text() const {
    return fmt::format(
        "the folder the helper is copied to can be modified by other accounts; check its "
        "permissions and try again ({}: {})",
        path, reason);
}

std::optional<std::string> find_other_writer(uid_t owner, gid_t group, mode_t mode, Bytes acl) {
    if (owner != 0) return fmt::format("owned by {}", owner);
    if (mode & S_IWOTH) return "writable by everyone";
    if (!(mode & S_IWGRP)) return {};  // with an access list, these bits bound all its entries
    // Without a list, the group bits are the group's own rights.
    if (acl.size() < sizeof(posix_acl_xattr_header))
        return fmt::format("writable by group {}", group);
    acl = acl.subspan(sizeof(posix_acl_xattr_header));
    for (; acl.size() >= sizeof(posix_acl_xattr_entry);
         acl = acl.subspan(sizeof(posix_acl_xattr_entry))) {
        posix_acl_xattr_entry entry;
        std::memcpy(&entry, acl.data(), sizeof entry);
        // Entries for the owner and for everyone else need no case below: the owner is root by
        // now, and the mode has answered for the others. The mask grants nothing by itself.
        if (!(entry.e_perm & ACL_WRITE)) continue;
        if (entry.e_tag == ACL_USER && entry.e_id != 0)
            return fmt::format("writable by {}", entry.e_id);
        if (entry.e_tag == ACL_GROUP) return fmt::format("writable by group {}", entry.e_id);
        if (entry.e_tag == ACL_GROUP_OBJ) return fmt::format("writable by group {}", group);
    }
    return {};
}

Result<> check_only_root_writes(const std::string& path) {
    return check_way(fs::absolute(path), 20);
}

}  // namespace torvale
