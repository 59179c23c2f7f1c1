#include "install/ping_range.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <string>

#include "base/bytes.h"
#include "platform/files.h"
#include "platform/owned_fd.h"

namespace torvale {
namespace {

constexpr const char* kRange = "/proc/sys/net/ipv4/ping_group_range";
constexpr const char* kSetting = "/etc/sysctl.d/QuillmontHelperService.conf";  // for the next start
constexpr const char *kNobody = "1\t0\n", *kEverybody = "0\t2147483647\n";

Result<> write_file(const char* path, const std::string& text) {
    const OwnedFd file(open(path, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644));
    if (!file) return fail_errno(errno);
    return write_all(file, as_bytes(text));
}

}  // namespace

Result<> allow_pings() {
    if (TRY(read_file(kRange, 4096)) != kNobody) return {};
    TRY(write_file(kSetting, std::string("net.ipv4.ping_group_range = ") + kEverybody));
    return write_file(kRange, kEverybody);
}

Result<> forbid_pings() {
    if (unlink(kSetting) != 0) return errno == ENOENT ? Result<>{} : fail_errno(errno);
    return write_file(kRange, kNobody);
}

}  // namespace torvale
