/*
 * Reads, saves, lists and removes files below one home folder, starting from an open descriptor of
 * it. A path given as text first goes through resolve, or resolve_for_profile with its stricter
 * rules, and becomes a HomePath relative to the home. The operations then call enter, which for a
 * home with a known owner takes on that user's rights for the calling thread and checks that the
 * folder is still the one seen at open. What enter returns holds these rights and gives them back
 * when it goes. Saving writes a temporary file and renames it over the old one.
 */
#include "platform/home.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <signal.h>
#include <sys/auxv.h>
#include <sys/file.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <sys/vfs.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <span>

#include "base/clock.h"
#include "base/number.h"
#include "base/text.h"
#include "log/log.h"

namespace torvale {
namespace {

using Parts = std::vector<std::string_view>;

std::unexpected<Error> refuse(std::string why) {
    return fail(ErrorKind::PermissionDenied, std::move(why));
}

// The names on an absolute path, with "." and ".." worked off. Absent when it climbs above "/".
std::optional<Parts> parts_of(std::string_view path) {
    // Works on the text alone: "/a/./b/../c" gives a and c, "/../a" gives nothing. The parts point
    // into the given text, which has to outlive them.
    Parts parts;
    for (const std::string_view part : Split(path, '/')) {
        if (part.empty() || part == ".") continue;
        if (part != "..") {
            parts.push_back(part);
        } else {
            if (parts.empty()) return {};
            parts.pop_back();
        }
    }
    return parts;
}

// The process that saves something in this file, going by the name it gave it.
std::optional<uint32_t> writer_of(std::string_view temporary) {
    if (!temporary.starts_with('.') || !temporary.ends_with(".tmp")) return {};
    const std::string_view name = temporary.substr(0, temporary.size() - 4);
    // In ".config.yaml.4711.1234567007.tmp" the last dot found stands before 1234567007 and the
    // one before it ahead of 4711, which is returned. A dot at position 0 is just the leading one,
    // so ".a.5.tmp" has no writer.
    const size_t number = name.rfind('.');
    const size_t process = name.rfind('.', number - 1);
    if (process == 0 || process >= number || !parse_number<uint64_t>(name.substr(number + 1)))
        return {};
    return parse_number<uint32_t>(name.substr(process + 1, number - process - 1));
}

std::string_view first_name(std::string_view path) {
    return path.substr(0, path.find('/'));
}

// The core's own secrets, records and databases, and what a database keeps beside itself.
bool is_protected(const std::string& path) {
    static constexpr std::string_view kOwn[] = {
        "mitm",         "database.sqlite", "shared_preferences.json",
        "settings.key", "account.dat",     "config.yaml",
        "selected.bin", "fake-ip.cache",   "country.mmdb",
        "geoip.db",     "geoip.ostradb",   "fake-ip6.cache",
        "asn.mmdb",     "geosite.dat",     "ssh-hosts.json",
        "tailscale",
    };
    const std::string lower = to_lower(path);
    const std::string_view first = first_name(lower);
    // The first name counts, in upper or lower case: "Tailscale/x" is protected, "a/config.yaml"
    // isn't. The last test takes the whole path, so "routing/profiles.json.bak" is protected, but
    // "routing/other.json" isn't.
    return std::ranges::find(kOwn, first) != std::end(kOwn) ||
           first.starts_with("database.sqlite-") || first.starts_with("account.dat.") ||
           lower.starts_with("routing/profiles.json");
}

// FAT file systems have no owners and no rights.
void warn_without_permissions(std::filesystem::path path) {
    struct statfs facts;
    while (statfs(path.c_str(), &facts) != 0) {
        if (errno != ENOENT || path == path.parent_path()) return;
        path = path.parent_path();
    }
    constexpr decltype(facts.f_type) kFat = 0x4d44, kExFat = 0x2011bab0;
    if (facts.f_type == kFat || facts.f_type == kExFat)
        log_warning(
            "[Home] the volume of the home directory keeps no file permissions: private files "
            "there are open to every account that can read it");
}

// Makes the calling thread touch files with another user's rights only.
class AsUser {
  public:
    AsUser() = default;
    // Both calls return the id that was in force before, which the destructor sets again. They act
    // on the calling thread alone, so the object has to go on the thread that made it.
    AsUser(uid_t user, gid_t group)
        : group_(gid_t(setfsgid(group))), user_(uid_t(setfsuid(user))) {}
    // The one moved from is left empty; otherwise its destructor would give the rights back while
    // the new one still needs them.
    AsUser(AsUser&& other) noexcept
        : group_(std::exchange(other.group_, {})), user_(std::exchange(other.user_, {})) {}
    ~AsUser() {
        if (user_) setfsuid(*user_);
        if (group_) setfsgid(*group_);
    }

    // setfsuid reports no failure. Given -1, which is no valid user, it changes nothing and
    // returns the user in force.
    static bool is(uid_t user) { return uid_t(setfsuid(uid_t(-1))) == user; }

  private:
    std::optional<gid_t> group_;  // to go back to
    std::optional<uid_t> user_;
};

std::pair<std::string, std::string> split_last(const std::string& path) {
    const size_t slash = path.rfind('/');
    if (slash == path.npos) return {"", path};
    return {path.substr(0, slash), path.substr(slash + 1)};
}

// Opens the folder and makes what is missing on the way to it.
Result<OwnedFd> make_folders(const OwnedFd& home, const std::string& path) {
    // For "a/b/c" where only a exists, the calls go up to a, then make b and c on the way back.
    // The empty path, the home itself, is the last one tried.
    auto folder = open_beneath(home, path, O_PATH | O_DIRECTORY);
    if (folder || folder.error().kind != ErrorKind::NotFound) return folder;
    const auto [outer, name] = split_last(path);
    const OwnedFd parent = TRY(make_folders(home, outer));
    if (mkdirat(parent.get(), name.c_str(), 0700) != 0) {
        if (errno != EEXIST) return fail_errno(errno);
        return open_beneath(parent, name, O_PATH | O_DIRECTORY);
    }
    folder = open_beneath(parent, name, O_PATH | O_DIRECTORY);
    if (folder) give_to_owner_of(parent, *folder);
    return folder;
}

Result<> make_folder(const std::filesystem::path& path, mode_t mode) {
    const std::filesystem::path outer = path.parent_path();
    std::error_code error;
    if (!std::filesystem::exists(outer, error)) TRY(make_folder(outer, 0777));
    if (mkdir(path.c_str(), mode) != 0) return errno == EEXIST ? Result<>{} : fail_errno(errno);
    const OwnedFd parent(open(outer.c_str(), O_PATH | O_CLOEXEC));
    // With O_NOFOLLOW a link put here since mkdir isn't opened, so its target isn't given away.
    const OwnedFd made(open(path.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (parent && made) give_to_owner_of(parent, made);
    return {};
}

}  // namespace

Result<std::optional<uid_t>> home_owner_from_environment() {
    // The kernel sets AT_SECURE when the program runs with raised rights, as from a setuid file.
    // The environment then comes from a caller with fewer rights, so the real user is taken
    // instead.
    if (getauxval(AT_SECURE)) return getuid();
    const char* set = std::getenv("TORVALE_HOME_OWNER_SID");
    if (!set) return std::nullopt;
    const auto owner = parse_number<uid_t>(set);
    if (!owner || *owner == uid_t(-1)) return refuse("invalid TORVALE_HOME_OWNER_SID");
    return owner;
}

struct Home::Directory {
    AsUser rights;
    OwnedFd fd;
};

Result<std::shared_ptr<Home>> Home::open(const std::string& path, std::optional<uid_t> owner) {
    std::error_code error;
    const auto absolute = std::filesystem::absolute(path, error);
    const auto parts = parts_of(absolute.native());
    if (error || path.empty() || !parts) return refuse("invalid home directory");
    std::shared_ptr<Home> home(new Home(fmt::format("/{}", fmt::join(*parts, "/"))));
    warn_without_permissions(home->path_);
    // Without an owner no identity is kept, and the folder may be missing until save makes it.
    if (!owner) return home;

    const OwnedFd directory(
        ::open(home->path_.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    struct stat facts;
    if (!directory || fstat(directory.get(), &facts) != 0) return fail_errno(errno);
    if (facts.st_uid != *owner) return refuse("home directory is not owned by the invoking user");
    // Device and inode tell this folder from another one put under the same path later; enter
    // compares them each time.
    home->identity_ = {*owner, facts.st_gid, facts.st_dev, facts.st_ino};
    return home;
}

Result<> Home::make() const {
    return make_folder(path_, 0700);
}

Result<Home::Directory> Home::enter() const {
    if (!identity_) {
        OwnedFd fd(::open(path_.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
        if (!fd) return fail_errno(errno);
        return Directory{{}, std::move(fd)};
    }
    Directory home{AsUser(identity_->user, identity_->group)};
    if (!AsUser::is(identity_->user)) return fail_errno(EPERM);
    home.fd = OwnedFd(::open(path_.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    struct stat facts;
    if (!home.fd || fstat(home.fd.get(), &facts) != 0) return fail_errno(errno);
    if (facts.st_dev != identity_->device || facts.st_ino != identity_->inode)
        return refuse("home directory identity changed");
    return home;
}

Result<HomePath> Home::resolve(std::string_view path) const {
    // The system's calls end a path at a NUL, so they would see another path than the one examined
    // here.
    if (path.contains('\0')) return fail(ErrorKind::InvalidInput);
    const std::string whole =
        path.starts_with('/') ? std::string(path) : fmt::format("{}/{}", path_, path);
    const auto parts = parts_of(whole);
    if (!parts) return refuse("path escapes the home directory");

    // Also under the name that the home has without links on the way to it.
    std::error_code error;
    const std::string canonical = std::filesystem::canonical(path_, error).native();
    for (const std::string& home : {path_, canonical}) {
        const Parts above = *parts_of(home);
        // Whole names are compared, so "/home/ab" isn't inside "/home/a". A failed canonical gives
        // an empty name, which is passed over.
        if (home.empty() || parts->size() < above.size() ||
            !std::equal(above.begin(), above.end(), parts->begin()))
            continue;
        // For the home "/srv/t", both "x/../logs/a" and "/srv/t/logs/a" become "logs/a"; the home
        // itself becomes an empty path.
        const std::span inside = std::span(*parts).subspan(above.size());
        const std::string relative = fmt::format("{}", fmt::join(inside, "/"));
        // Opened just to find links on the way early. The file may be missing, as one yet to be
        // saved is, and so may the home.
        if (const auto directory = enter()) {
            const auto there = open_beneath(directory->fd, relative, O_PATH);
            if (!there && there.error().kind != ErrorKind::NotFound) return fail(there.error());
        } else if (directory.error().kind != ErrorKind::NotFound) {
            return fail(directory.error());
        }
        return HomePath(relative, false);
    }
    return refuse("path is outside the home directory");
}

Result<HomePath> Home::resolve_for_profile(std::string_view path, std::string_view own) const {
    HomePath resolved = TRY(resolve(path));
    // own names a first folder that is allowed even where is_protected has it; an empty one allows
    // nothing.
    const bool is_own = !own.empty() && equal_ignoring_case(first_name(resolved.text()), own);
    if (!is_own && is_protected(resolved.text()))
        return refuse("profile cannot access protected host state");
    // Makes open_file refuse files with several names also in a home without an owner.
    resolved.is_foreign_ = true;
    return resolved;
}

Result<OwnedFd> Home::claim() const {
    const Directory home = TRY(enter());
    // flock refuses an O_PATH descriptor, hence a second one. The lock lasts until the returned
    // descriptor, and any copy of it, is closed.
    OwnedFd folder(::openat(home.fd.get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (folder && flock(folder.get(), LOCK_EX | LOCK_NB) == 0) return folder;
    if (errno == EWOULDBLOCK) return fail(ErrorKind::AlreadyExists, "the home is claimed");
    return fail_errno(errno);
}

// Another name of the same file may belong to one that must not be reached.
Result<OwnedFd> Home::open_file(const Directory& home, const HomePath& path) const {
    // Without O_NONBLOCK a pipe that somebody put there would hold this thread.
    OwnedFd file = TRY(open_beneath(home.fd, path.text_, O_RDONLY | O_NONBLOCK | O_NOCTTY));
    struct stat facts;
    if (fstat(file.get(), &facts) != 0) return fail_errno(errno);
    if (!S_ISREG(facts.st_mode)) return refuse("not a regular file");
    if (facts.st_nlink != 1 && (identity_ || path.is_foreign_))
        return refuse("not a regular single-link file");
    return file;
}

Result<Home::FileFacts> Home::inspect(const HomePath& path) const {
    return inspect(TRY(open_file(path)));
}

Result<Home::FileFacts> Home::inspect(const OwnedFd& file) {
    struct stat facts;
    if (fstat(file.get(), &facts) != 0) return fail_errno(errno);
    const auto since_1970 = std::chrono::seconds(facts.st_mtim.tv_sec) +
                            std::chrono::nanoseconds(facts.st_mtim.tv_nsec);
    return FileFacts{uint64_t(facts.st_size), std::chrono::system_clock::time_point(since_1970),
                     facts.st_ino};
}

Result<OwnedFd> Home::open_file(const HomePath& path) const {
    // Rights are checked when a file is opened, so the descriptor still works after the thread has
    // its own rights back on return.
    return open_file(TRY(enter()), path);
}

Result<std::string> Home::read(const HomePath& path, uint64_t limit) const {
    return read_all(TRY(open_file(path)), limit);
}

Result<Home::Saved> Home::save(const HomePath& path, Bytes content) const {
    return save(path, [&](const OwnedFd& file) { return write_all(file, content); });
}

Result<Home::Saved> Home::save(const HomePath& path, const OwnedFd& content) const {
    return save(path, [&](const OwnedFd& file) { return copy_all(file, content); });
}

Result<Home::Saved> Home::save(const HomePath& path,
                               const std::function<Result<>(const OwnedFd&)>& write) const {
    const auto [folder_path, name] = split_last(path.text_);
    if (name.empty()) return refuse("path has no file name");
    if (!identity_) TRY(make());
    const Directory home = TRY(enter());
    const OwnedFd folder = TRY(make_folders(home.fd, folder_path));
    auto [file, temporary] = TRY(create_temporary(folder, name));

    const auto replace = [&]() -> Result<> {
        TRY(write(file));
        // The content has to be on the disk before the name leads to it, or a crash could leave an
        // empty file in place of the old one.
        if (fsync(file.get()) != 0 ||
            renameat(folder.get(), temporary.c_str(), folder.get(), name.c_str()) != 0)
            return fail_errno(errno);
        return {};
    };
    if (const auto replaced = replace(); !replaced) {
        unlinkat(folder.get(), temporary.c_str(), 0);
        const int code = replaced.error().os_code;
        if (code == ENOSPC || code == EDQUOT)
            return fail(replaced.error().while_doing("write " + path_ + "/" + path.text_));
        return fail(replaced.error());
    }
    // From here on the new content is in place, so failing to flush the folder is told in Saved
    // and isn't an error of the call. fsync needs a descriptor without O_PATH.
    const auto again = open_beneath(folder, "", O_RDONLY | O_DIRECTORY);
    if (!again) return Saved{again.error()};
    if (fsync(again->get()) != 0) return Saved{Error::from_errno(errno)};
    return Saved{};
}

Result<Home::Temporary> Home::create_temporary(const OwnedFd& folder,
                                               const std::string& name) const {
    for (;;) {
        const auto now = Clock::wall().time_since_epoch() % std::chrono::seconds(1);
        // The name "config.yaml", process 4711, 123456789 ns and the counter 7 make
        // ".config.yaml.4711.1234567007.tmp", the form that writer_of reads back. If that exists,
        // O_EXCL fails and the loop tries a new time and counter.
        std::string temporary =
            fmt::format(".{}.{}.{}{}.tmp", name, getpid(),
                        std::chrono::nanoseconds(now).count() / 100 * 100, next_temporary_++);
        auto file = open_beneath(folder, temporary, O_RDWR | O_CREAT | O_EXCL, 0600);
        if (file) {
            give_to_owner_of(folder, *file);
            return Temporary{std::move(*file), std::move(temporary)};
        }
        if (file.error().kind != ErrorKind::AlreadyExists) return fail(file.error());
    }
}

Result<OwnedFd> Home::create_scratch_file() const {
    const Directory home = TRY(enter());
    auto [file, name] = TRY(create_temporary(home.fd, "spill"));
    // Without a name the file lives only as long as it is open, so its space comes back even when
    // the program is killed.
    if (unlinkat(home.fd.get(), name.c_str(), 0) != 0) return fail_errno(errno);
    return std::move(file);
}

Result<OwnedFd> Home::open_folder(const HomePath& path) const {
    const Directory home = TRY(enter());
    return open_beneath(home.fd, path.text_, O_PATH | O_DIRECTORY);
}

Result<std::vector<FolderEntry>> Home::list(const HomePath& folder) const {
    return list_folder(TRY(open_folder(folder)));
}

Result<> Home::touch(const HomePath& path) const {
    const Directory home = TRY(enter());
    if (futimens(TRY(open_file(home, path)).get(), nullptr) != 0) return fail_errno(errno);
    return {};
}

Result<> Home::unlink(const HomePath& path, int flags) const {
    const auto [folder_path, name] = split_last(path.text_);
    const Directory home = TRY(enter());
    const OwnedFd folder = TRY(open_beneath(home.fd, folder_path, O_PATH | O_DIRECTORY));
    // The name itself goes, so a link is removed and not its target. With AT_REMOVEDIR, a folder
    // that isn't empty makes it fail.
    if (unlinkat(folder.get(), name.c_str(), flags) != 0) return fail_errno(errno);
    return {};
}

Result<> Home::remove_file(const HomePath& path) const {
    return unlink(path, 0);
}

Result<> Home::remove_empty_folder(const HomePath& path) const {
    return unlink(path, AT_REMOVEDIR);
}

void Home::remove_leftovers() const {
    const auto entries = list("");
    if (!entries) return;
    for (const FolderEntry& entry : *entries) {
        const auto writer = writer_of(entry.name);
        // Signal 0 just asks whether the process exists. EPERM means that it does, under another
        // user, so only ESRCH makes the file a leftover. If the number has been reused, the file
        // stays for now.
        if (writer && kill(pid_t(*writer), 0) != 0 && errno == ESRCH)
            (void)remove_file({entry.name, false});
    }
}

Result<> Home::remove_tree(const HomePath& path) const {
    const auto [folder_path, name] = split_last(path.text_);
    if (name.empty()) return fail(ErrorKind::InvalidInput);
    const Directory home = TRY(enter());
    const auto folder = open_beneath(home.fd, folder_path, O_PATH | O_DIRECTORY);
    // A folder missing on the way counts like the thing itself missing: there is nothing to
    // remove.
    if (!folder && folder.error().kind == ErrorKind::NotFound) return {};
    if (!folder) return fail(folder.error());
    return torvale::remove_tree(*folder, name);
}

Result<std::string> read_named_file(const Home* home, const std::string& path, uint64_t limit) {
    if (home && home->is_guarded()) return home->read(TRY(home->resolve(path)), limit);
    const auto owner = home_owner_from_environment();
    // Without a home, an owner named by the environment, or an invalid one there, stops the
    // reading; it goes on only when none is set.
    if (!home && (!owner || *owner))
        return refuse("elevated process requires an initialized home directory");
    // An absolute path replaces the home's: "a.yaml" goes below the home, "/etc/a.yaml" stays as
    // it is.
    const std::filesystem::path place = std::filesystem::path(home ? home->path() : "") / path;
    std::error_code error;
    // Pipes and devices may have no end, and hold this thread for ever.
    if (std::filesystem::is_other(place, error)) return refuse("not a regular file");
    return read_file(place, limit);
}

}  // namespace torvale
