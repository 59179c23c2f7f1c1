#include "install/install.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <utility>
#include <vector>

#include "install/folder_check.h"
#include "install/owner.h"
#include "install/ping_range.h"
#include "install/replacement.h"
#include "install/systemctl.h"
#include "ipc/helper.h"
#include "platform/files.h"
#include "service/core_program.h"

namespace torvale {
namespace {

namespace fs = std::filesystem;

const std::string kService = fmt::format("{}.service", ipc::kHelperProgram);
const std::string kUnitFile = "/etc/systemd/system/" + kService;
const std::string kFolder = ipc::kHelperFolder;
const std::string kCore = "QuillmontCore", kScriptWorker = "QuillmontScriptWorker",
                  kHelper = ipc::kHelperProgram;

// All that lies in the service's folder. The core itself judges the library that it loads.
const std::array<std::string, 4> kFiles = {kCore, kScriptWorker, kHelper, "torvale_tsnet.so"};

// The service runs as its owner, so that the core finds the GUI and writes no file of root's into a
// home. Two rights are all that it has more: enough for the network device, raw sockets and marks.
constexpr std::string_view kUnit = R"([Unit]
Description={0}
StartLimitIntervalSec=0

[Service]
Type=notify
ExecStart={1}/{0} --owner-sid {2}
User={2}
AmbientCapabilities=CAP_NET_ADMIN CAP_NET_RAW
CapabilityBoundingSet=CAP_NET_ADMIN CAP_NET_RAW
NoNewPrivileges=yes
RuntimeDirectory={0}
Restart=on-failure
RestartSec=5
TimeoutSec=10

[Install]
WantedBy=multi-user.target
)";

template <class T>
Result<T> step(const std::string& what, Result<T> result) {
    if (!result) return fail(result.error().while_doing(what));
    return result;
}

Result<> open_service_manager() {
    if (geteuid() != 0) return fail_errno(EPERM);
    if (!fs::exists("/run/systemd/system"))
        return fail(ErrorKind::NotFound, "systemd doesn't run here");
    return systemctl("show --property=LoadState " + kService);
}

Result<fs::path> own_folder() {
    std::error_code error;
    const fs::path program = fs::read_symlink("/proc/self/exe", error);
    if (error) return fail_errno(error.value());
    return program.parent_path();
}

// The service's files as they are to lie in the folder, by their paths.
using Programs = std::vector<std::pair<std::string, std::string>>;

Result<Programs> read_programs(const fs::path& source, const std::string& core_digest,
                               const std::string& script_worker_digest) {
    Programs programs;
    for (const std::string& name : kFiles) {
        std::string content = TRY(read_file(source / name, UINT64_MAX));
        if (name == kCore) TRY(check_digest(as_bytes(content), core_digest));
        if (name == kScriptWorker) TRY(check_digest(as_bytes(content), script_worker_digest));
        programs.emplace_back(kFolder + "/" + name, std::move(content));
    }
    return programs;
}

// Takes what else was put beside the programs, maybe to be loaded by them.
Result<> remove_strangers() {
    std::error_code error;
    for (const fs::directory_entry& entry : fs::directory_iterator(kFolder, error)) {
        const std::string name = entry.path().filename();
        if (std::ranges::find(kFiles, name) != kFiles.end() || entry.is_symlink() ||
            !entry.is_regular_file())
            continue;
        if (!fs::remove(entry.path(), error) && error) return fail_errno(error.value());
    }
    if (error) return fail_errno(error.value());
    return {};
}

Result<> run_service() {
    TRY(step("create helper service", systemctl("daemon-reload")));
    TRY(step("create helper service", systemctl("enable --quiet " + kService)));
    return step("start helper service", systemctl("restart " + kService));
}

// Whoever has killed the core may have left its routes, which lead to nowhere.
void remove_routes() {
    const std::string core = kFolder + "/" + kCore;
    if (fs::exists(core)) (void)std::system((core + " tidy < /dev/null > /dev/null 2>&1").c_str());
}

Result<> remove_service() {
    if (!fs::exists(kUnitFile)) return {};
    TRY(step("stop helper service", systemctl("disable --quiet --now " + kService)));
    if (unlink(kUnitFile.c_str()) != 0)
        return fail(Error::from_errno(errno).while_doing("delete helper service"));
    TRY(step("delete helper service", systemctl("daemon-reload")));
    (void)systemctl("reset-failed " + kService);  // knows it only when it had failed
    return {};
}

}  // namespace

Result<> install(pid_t owner_process, const std::string& core_digest,
                 const std::string& script_worker_digest) {
    const uid_t owner = TRY(step(fmt::format("read the account of process {}", owner_process),
                                 user_of_process(owner_process)));
    if (!is_person(owner))
        return fail(
            ErrorKind::InvalidInput,
            fmt::format("refusing to register the helper service for non-user account {}", owner));
    TRY(step("open service manager", open_service_manager()));
    const fs::path source = TRY(step("resolve helper executable path", own_folder()));

    // Nothing is touched before it is clear that there is something better.
    const std::string copying = "copy the helper to " + kFolder;
    std::error_code error;
    Programs programs;
    if (!fs::equivalent(source, kFolder, error))
        programs = TRY(step(copying, read_programs(source, core_digest, script_worker_digest)));
    const bool is_update = fs::exists(kUnitFile);

    Replacement files;
    TRY(step("create " + kFolder, files.make_folder(kFolder)));
    TRY(check_only_root_writes(kFolder));
    TRY(step(copying, remove_strangers()));
    for (const auto& [path, content] : programs)
        TRY(step(copying, files.put(path, as_bytes(content), 0755)));
    for (const std::string& name : kFiles)
        TRY(check_only_root_writes(kFolder + "/" + name));
    const std::string unit = fmt::format(kUnit, ipc::kHelperProgram, kFolder, owner);
    TRY(step("create helper service", files.put(kUnitFile, as_bytes(unit), 0644)));

    if (const auto running = run_service(); !running) {
        if (!is_update) (void)remove_service();
        files.undo();
        if (is_update) (void)run_service();
        return running;
    }
    files.keep();
    if (const auto allowed = allow_pings(); !allowed)
        fmt::print(stderr, "No delays by ICMP: {}\n", allowed.error().text());
    return {};
}

Result<> uninstall() {
    TRY(step("open service manager", open_service_manager()));
    TRY(remove_service());
    remove_routes();
    std::error_code error;
    if (fs::is_regular_file(fs::symlink_status(kFolder, error)))
        error = std::make_error_code(std::errc::not_a_directory);
    else
        fs::remove_all(kFolder, error);
    if (error)
        return fail(
            Error::from_errno(error.value()).while_doing("remove the helper copy in " + kFolder));
    return step("close the ping range", forbid_pings());
}

}  // namespace torvale
