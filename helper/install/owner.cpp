#include "install/owner.h"

#include <fmt/format.h>

#include <string>

#include "base/number.h"
#include "base/text.h"
#include "platform/files.h"

namespace torvale {

bool is_person(uid_t user) {
    constexpr uid_t kFirst = 1000, kNobody = 65534, kNone = uid_t(-1);
    return user >= kFirst && user != kNobody && user != kNone;
}

std::optional<uid_t> read_person(std::string_view digits) {
    const auto user = parse_number<uid_t>(digits);
    return user && is_person(*user) ? user : std::nullopt;
}

Result<uid_t> user_of_process(pid_t process) {
    // The owner of the process's folder would be root for some ordinary programs.
    const std::string status = TRY(read_file(fmt::format("/proc/{}/status", process), UINT64_MAX));
    const auto line = split_once(status, "\nUid:\t");
    const auto user =
        line ? parse_number<uid_t>(line->second.substr(0, line->second.find('\t'))) : std::nullopt;
    if (!user) return fail(ErrorKind::InvalidData, "it has no user");
    return *user;
}

}  // namespace torvale
