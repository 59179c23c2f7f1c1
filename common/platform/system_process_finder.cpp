#include "platform/system_process_finder.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <chrono>
#include <filesystem>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "async/runtime.h"
#include "async/sync.h"
#include "base/number.h"
#include "platform/machine.h"
#include "platform/socket_owner.h"

namespace torvale {
namespace {

using Time = std::chrono::steady_clock;  // also where a test's own stands still
using Folder = std::unique_ptr<DIR, int (*)(DIR*)>;

// The number of the socket behind a link in a process's folder of descriptors; 0: it is none.
uint32_t read_socket_link(int folder, const char* name) {
    char target[64];
    const ssize_t length = readlinkat(folder, name, target, sizeof target);
    std::string_view text(target, size_t(std::max<ssize_t>(length, 0)));
    constexpr std::string_view kStart = "socket:[";
    if (!text.starts_with(kStart) || !text.ends_with(']')) return 0;
    text.remove_prefix(kStart.size());
    text.remove_suffix(1);
    return parse_number<uint32_t>(text).value_or(0);
}

std::string program_of(pid_t process) {
    std::error_code error;
    std::string path =
        std::filesystem::read_symlink("/proc/" + std::to_string(process) + "/exe", error).native();
    constexpr std::string_view kReplaced = " (deleted)";  // by an update, while it runs
    if (path.ends_with(kReplaced)) path.resize(path.size() - kReplaced.size());
    return path;
}

}  // namespace

// Where sockets were seen. To read a descriptor takes microseconds, and programs hold thousands.
class SystemProcessFinder::Places {
  public:
    // One search at a time: what it sees often answers those who wait.
    Mutex turns;

    // Whose socket has the address, or for UDP the port on every address, as of `since` or later.
    std::optional<SocketOwner> owner_of(Network network, const SocketAddress& source,
                                        Time::time_point since) {
        const auto seen = look_at_sockets(network, since);
        std::vector<IpAddress> addresses = {source.ip};
        if (network == Network::Udp)
            addresses.insert(addresses.end(), {IpAddress(), IpAddress{IpAddress::Family::V6}});
        for (const IpAddress& ip : addresses)
            if (const auto found = seen->owners.find({ip, source.port});
                found != seen->owners.end())
                return found->second;
        return {};
    }

    // The process that holds the socket; 0: none that may be looked into, or none at that time.
    pid_t find(const SocketOwner& owner, Time::time_point since) {
        if (const auto known = guess(owner.inode)) return known->process;
        {
            const std::lock_guard lock(mutex_);
            if (searched_all_ > since && searched_all_ > forgot_) return 0;
        }
        const auto begun = Time::now();
        const std::vector<pid_t> recent = recent_processes();
        for (const pid_t process : recent)
            if (is_in(process, owner.inode)) return process;

        const Folder processes(opendir("/proc"), closedir);
        if (!processes) return 0;
        // A socket keeps its user when its process changes to another, so those of others come
        // second.
        std::vector<pid_t> others;
        while (const dirent* entry = readdir(processes.get())) {
            const auto process = parse_number<pid_t>(entry->d_name);
            if (!process || std::ranges::count(recent, *process) > 0) continue;
            struct stat facts;
            if (fstatat(dirfd(processes.get()), entry->d_name, &facts, 0) != 0) continue;
            if (facts.st_uid != owner.user)
                others.push_back(*process);
            else if (is_in(*process, owner.inode))
                return *process;
        }
        const auto holder =
            std::ranges::find_if(others, [&](pid_t p) { return is_in(p, owner.inode); });
        if (holder != others.end()) return *holder;
        const std::lock_guard lock(mutex_);
        searched_all_ = begun;
        return 0;
    }

  private:
    struct Place {
        pid_t process = 0;
        int descriptor = 0;
    };
    struct Sockets {
        Time::time_point begun;
        SocketOwners owners;
    };
    static constexpr size_t kMostRecent = 8;
    static constexpr size_t kMostSeen = 20'000;

    // Whoever asked before the last look began can do with that one. A program that opens and
    // closes connections as fast as it can would keep all others waiting otherwise.
    std::shared_ptr<const Sockets> look_at_sockets(Network network, Time::time_point since) {
        auto& last = sockets_[network == Network::Udp];
        {
            const std::lock_guard lock(mutex_);
            if (last && last->begun > since) return last;
        }
        const auto begun = Time::now();
        auto now = std::make_shared<const Sockets>(begun, list_sockets(network));
        const std::lock_guard lock(mutex_);
        return last = std::move(now);
    }

    // Where it was seen, else behind the last socket of a program: there its next one mostly is.
    std::optional<Place> guess(uint32_t inode) {
        std::vector<Place> likely;
        {
            const std::lock_guard lock(mutex_);
            if (const auto seen = seen_.find(inode); seen != seen_.end())
                likely.push_back(seen->second);
            for (const Place& last : recent_)
                for (int next = 1; next <= 4; ++next)
                    likely.push_back({last.process, last.descriptor + next});
        }
        for (const Place& place : likely) {
            char path[64];
            snprintf(path, sizeof path, "/proc/%d/fd/%d", place.process, place.descriptor);
            if (read_socket_link(AT_FDCWD, path) != inode) continue;
            remember(place);
            return place;
        }
        return {};
    }

    // Reads all descriptors of the process, so that whoever asks for another one needn't.
    bool is_in(pid_t process, uint32_t inode) {
        char path[64];
        snprintf(path, sizeof path, "/proc/%d/fd", process);
        const Folder folder(opendir(path), closedir);
        if (!folder) return false;
        std::vector<std::pair<uint32_t, Place>> sockets;
        std::optional<Place> found;
        while (const dirent* entry = readdir(folder.get())) {
            const uint32_t socket = read_socket_link(dirfd(folder.get()), entry->d_name);
            if (!socket) continue;
            const Place place{process, parse_number<int>(entry->d_name).value_or(0)};
            sockets.emplace_back(socket, place);
            if (socket == inode) found = place;
        }
        {
            const std::lock_guard lock(mutex_);
            if (seen_.size() > kMostSeen) {
                seen_.clear();
                forgot_ = Time::now();
            }
            for (const auto& [socket, place] : sockets)
                seen_.insert_or_assign(socket, place);
        }
        if (found) remember(*found);
        return found.has_value();
    }

    void remember(const Place& place) {
        const std::lock_guard lock(mutex_);
        std::erase_if(recent_, [&](const Place& p) { return p.process == place.process; });
        recent_.insert(recent_.begin(), place);
        if (recent_.size() > kMostRecent) recent_.pop_back();
    }

    std::vector<pid_t> recent_processes() {
        const std::lock_guard lock(mutex_);
        std::vector<pid_t> processes;
        for (const Place& place : recent_)
            processes.push_back(place.process);
        return processes;
    }

    std::mutex mutex_;
    std::vector<Place> recent_;  // the last socket that was asked for of each program, latest first
    std::unordered_map<uint32_t, Place> seen_;  // by the number of the socket
    Time::time_point forgot_;                   // what was seen before
    Time::time_point searched_all_;             // when that began
    std::array<std::shared_ptr<const Sockets>, 2> sockets_;
};

SystemProcessFinder::SystemProcessFinder() : places_(std::make_shared<Places>()) {}

Task<std::shared_ptr<const ProcessInfo>> SystemProcessFinder::find(
    Network network, SocketAddress source, std::optional<SocketAddress> counterpart) {
    const auto places = places_;
    const auto since = Time::now();
    const auto turn = co_await places->turns.lock();
    co_return co_await run_blocking([=]() -> std::shared_ptr<const ProcessInfo> {
        // Sockets that take datagrams on every address seem to have those of other machines, too.
        if (network == Network::Udp && !is_own_address(source.ip)) return nullptr;
        auto owner = counterpart && counterpart->ip.family == source.ip.family
                         ? find_socket(network, source, *counterpart)
                         : std::nullopt;
        if (!owner) owner = places->owner_of(network, source, since);
        if (!owner || !owner->inode) return nullptr;
        ProcessInfo info;
        info.uid = owner->user;
        if (const pid_t holder = places->find(*owner, since)) {
            info.path = program_of(holder);
            info.name = info.path.substr(info.path.rfind('/') + 1);
        }
        return std::make_shared<const ProcessInfo>(std::move(info));
    });
}

}  // namespace torvale
