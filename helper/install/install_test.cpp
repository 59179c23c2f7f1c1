#include <gtest/gtest.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/stat.h>

#include <cstring>
#include <vector>

#include "install/folder_check.h"
#include "install/owner.h"
#include "platform/testing.h"

namespace torvale {
namespace {

std::vector<uint8_t> acl_of(std::initializer_list<posix_acl_xattr_entry> entries) {
    std::vector<uint8_t> acl(sizeof(posix_acl_xattr_header));
    for (const auto& entry : entries) {
        const auto* bytes = reinterpret_cast<const uint8_t*>(&entry);
        acl.insert(acl.end(), bytes, bytes + sizeof entry);
    }
    return acl;
}

TEST(FolderCheck, NamesWhoElseCouldWrite) {
    const posix_acl_xattr_entry group{ACL_GROUP_OBJ, ACL_READ, 0};
    const posix_acl_xattr_entry user{ACL_USER, ACL_READ | ACL_WRITE, 1001};
    const posix_acl_xattr_entry root{ACL_USER, ACL_WRITE, 0};
    const posix_acl_xattr_entry staff{ACL_GROUP, ACL_WRITE, 50};
    struct Case {
        uid_t owner;
        mode_t mode;
        std::vector<uint8_t> acl;
        std::optional<std::string> writer;
    };
    for (const Case& c : std::initializer_list<Case>{
             {0, 0755, {}, {}},
             {1001, 0755, {}, "owned by 1001"},
             {0, 0775, {}, "writable by group 7"},
             {0, 01777, {}, "writable by everyone"},
             {0, 0775, acl_of({group, user}), "writable by 1001"},
             {0, 0775, acl_of({group, root, staff}), "writable by group 50"},
             {0, 0775, acl_of({group, root}), {}},
             {0, 0755, acl_of({group, user}), {}},  // the mask takes it back
         })
        EXPECT_EQ(find_other_writer(c.owner, 7, c.mode, c.acl), c.writer);
}

TEST(FolderCheck, LooksAtTheWholeWay) {
    testing::TemporaryFolder folder;  // in one that everybody can write to
    const auto checked = check_only_root_writes(folder.path);
    ASSERT_FALSE(checked);
    EXPECT_TRUE(checked.error().find<InsecureFolder>());
    struct stat facts;  // in a namespace of other users, root's files belong to nobody
    if (stat("/", &facts) != 0 || facts.st_uid != 0) return;
    EXPECT_TRUE(check_only_root_writes("/usr/bin/env"));
    EXPECT_EQ(check_only_root_writes("/nowhere").error().kind, ErrorKind::NotFound);
}

TEST(Owner, IsAPerson) {
    for (const char* digits : {"1000", "65533", "65535", "4294967294", "01000"})
        EXPECT_TRUE(read_person(digits)) << digits;
    for (const char* digits : {"", "0", "999", "65534", "4294967295", "4294968296", "+1000", "me"})
        EXPECT_FALSE(read_person(digits)) << digits;
}

}  // namespace
}  // namespace torvale
