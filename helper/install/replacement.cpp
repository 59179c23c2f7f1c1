#include "install/replacement.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <ranges>

#include "platform/files.h"
#include "platform/owned_fd.h"

namespace torvale {
namespace {

std::string former(const std::string& path) {
    return path + ".old";
}

Result<> write_new(const std::string& path, Bytes content, mode_t mode) {
    const OwnedFd file(
        open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW | O_CLOEXEC, mode));
    if (!file) return fail_errno(errno);
    TRY(write_all(file, content));
    if (fchmod(file.get(), mode) != 0 || fsync(file.get()) != 0) return fail_errno(errno);
    return {};
}

}  // namespace

Result<> Replacement::make_folder(const std::string& path) {
    constexpr mode_t kMode = 0755;
    if (mkdir(path.c_str(), kMode) != 0) return errno == EEXIST ? Result<>{} : fail_errno(errno);
    files_.push_back({path, false});
    if (chmod(path.c_str(), kMode) != 0) return fail_errno(errno);
    return {};
}

Result<> Replacement::put(const std::string& path, Bytes content, mode_t mode) {
    const auto present = read_file(path, UINT64_MAX);
    struct stat facts{};
    if (present && std::ranges::equal(as_bytes(*present), content) &&
        stat(path.c_str(), &facts) == 0 && (facts.st_mode & 07777) == mode)
        return {};

    const std::string temporary = path + ".new";
    auto written = write_new(temporary, content, mode);
    if (written) {
        unlink(former(path).c_str());
        const bool was_there = link(path.c_str(), former(path).c_str()) == 0;
        if ((was_there || errno == ENOENT) && rename(temporary.c_str(), path.c_str()) == 0) {
            files_.push_back({path, was_there});
            return {};
        }
        written = fail_errno(errno);
        unlink(former(path).c_str());
    }
    unlink(temporary.c_str());
    return written;
}

void Replacement::keep() {
    for (const File& file : files_)
        unlink(former(file.path).c_str());
    files_.clear();
}

void Replacement::undo() {
    for (const File& file : files_ | std::views::reverse) {
        if (file.was_there)
            (void)rename(former(file.path).c_str(), file.path.c_str());
        else
            (void)remove(file.path.c_str());
    }
    files_.clear();
}

}  // namespace torvale
