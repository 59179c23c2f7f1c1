#include <fmt/core.h>

#include <csignal>
#include <cstdlib>
#include <exception>
#include <filesystem>
#include <string>
#include <vector>

#include "async/runtime.h"
#include "install/folder_check.h"
#include "install/install.h"
#include "ipc/helper.h"
#include "main/command_line.h"
#include "platform/signals.h"
#include "service/service.h"

// Of the programs that were built with this one.
extern const char* const kCoreDigest;
extern const char* const kScriptWorkerDigest;

namespace torvale {
namespace {

struct Run {
    Result<> operator()(const InstallCommand& command) const {
        return install(command.owner_process, kCoreDigest, kScriptWorkerDigest);
    }
    Result<> operator()(const UninstallCommand&) const { return uninstall(); }
    Result<> operator()(const ServeCommand& command) const {
        Signals::block({SIGINT, SIGTERM});
        // For the core: whose home it works in.
        setenv("TORVALE_HOME_OWNER_SID", std::to_string(command.owner).c_str(), 1);
        const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe");
        const std::filesystem::path shipped = program.parent_path();
        const char* folder = std::getenv("RUNTIME_DIRECTORY");
        // On the main thread, whose end is the core's end: see `ChildProcess`.
        return Runtime().run(
            run_service({.owner = command.owner,
                         .core = {shipped / "QuillmontCore",
                                  kCoreDigest,
                                  {{shipped / "QuillmontScriptWorker", kScriptWorkerDigest}}},
                         .own_path = program,
                         .runtime_folder = folder ? folder : ipc::kHelperRuntimeFolder}));
    }
};

int run(const std::vector<std::string>& arguments) {
    const auto command = read_command_line(arguments);
    const Result<> done = command ? std::visit(Run{}, *command) : fail(command.error());
    if (done) return 0;
    fmt::print(stderr, "{}", report(done.error()));
    constexpr int kInsecureFolder = 78;  // the GUI tells the user more about this one
    return done.error().find<InsecureFolder>() ? kInsecureFolder : 1;
}

}  // namespace
}  // namespace torvale

int main(int count, char** values) {
    std::signal(SIGPIPE, SIG_IGN);
    try {
        return torvale::run({values + (count > 0), values + count});
    } catch (const std::exception& e) {
        fmt::print(stderr, "Error: {}\n", e.what());
        return 1;
    }
}
