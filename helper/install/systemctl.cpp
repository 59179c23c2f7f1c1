#include "install/systemctl.h"

#include <fmt/format.h>
#include <sys/wait.h>

#include <cerrno>
#include <cstdio>

#include "base/text.h"

namespace torvale {

Result<> systemctl(const std::string& command) {
    FILE* output = popen(fmt::format("systemctl {} 2>&1", command).c_str(), "re");
    if (!output) return fail_errno(errno);
    std::string said;
    for (int c; (c = std::fgetc(output)) != EOF;)
        said += char(c);
    const int status = pclose(output);
    if (status == 0) return {};
    if (said.empty()) said = fmt::format("systemctl ended with {}", WEXITSTATUS(status));
    return fail(ErrorKind::Other, std::string(trim(said)));
}

}  // namespace torvale
