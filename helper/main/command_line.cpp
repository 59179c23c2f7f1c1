#include "main/command_line.h"

#include <fmt/format.h>

#include <limits>
#include <vector>

#include "base/number.h"
#include "base/utf8.h"
#include "install/owner.h"

namespace torvale {
namespace {

std::unexpected<Error> refuse(std::string message) {
    return fail(ErrorKind::InvalidInput, std::move(message));
}

}  // namespace

Result<Command> read_command_line(std::span<const std::string> arguments) {
    if (arguments.empty())
        return refuse("the helper service was registered without an owner; reinstall it");
    const std::string& first = arguments[0];
    if (first == "install") {
        if (arguments.size() != 3 || arguments[1] != "--owner-pid")
            return refuse("install takes exactly --owner-pid <pid>");
        const auto process = parse_written_number<uint32_t>(arguments[2]);
        if (!process || *process == 0) return refuse("--owner-pid is not a process ID");
        return InstallCommand{pid_t(*process)};
    }
    if (first == "uninstall" && arguments.size() == 1) return UninstallCommand{};
    if (first == "--owner-sid" && arguments.size() == 2) {
        const auto owner = read_person(arguments[1]);
        if (!owner) return refuse("--owner-sid is not a user SID");
        return ServeCommand{*owner};
    }
    return refuse("unknown helper command: " + repair_utf8(first));
}

std::string report(const Error& error) {
    std::vector<std::string> steps;
    for (const Error* e = &error; e; e = e->cause ? e->cause->source() : nullptr) {
        std::string text = e->text();
        // What a step says ends with what stands behind it.
        if (!steps.empty() && steps.back().ends_with(": " + text))
            steps.back().resize(steps.back().size() - text.size() - 2);
        if (e->os_code && !e->cause) text += fmt::format(" (os error {})", e->os_code);
        steps.push_back(std::move(text));
    }
    std::string report = fmt::format("Error: {}\n", steps[0]);
    if (steps.size() > 1) report += "\nCaused by:\n";
    for (size_t i = 1; i < steps.size(); ++i)
        report += steps.size() == 2 ? fmt::format("    {}\n", steps[i])
                                    : fmt::format("{:>5}: {}\n", i - 1, steps[i]);
    return report;
}

}  // namespace torvale
