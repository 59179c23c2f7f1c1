#include "platform/system_process_finder.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <deque>
#include <filesystem>
#include <mutex>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "async/runtime.h"
#include "base/number.h"
#include "platform/own_addresses.h"
#include "platform/socket_owner.h"

namespace torvale {
namespace {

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

// What is asked while a search runs waits for the next one, which answers all of it at once: a
// program that opens connections as fast as it can would keep all others waiting otherwise.
struct SystemProcessFinder::Search {
    struct Question {
        Network network;
        SocketAddress source;
        std::optional<SocketAddress> counterpart;
    };
    using Answers = std::vector<std::shared_ptr<const ProcessInfo>>;

    std::vector<Question> questions;
    std::optional<Answers> answers;
};

// Where sockets were seen. To read a descriptor takes microseconds, and programs hold thousands.
class SystemProcessFinder::Places {
  public:
    Search::Answers answer(std::span<const Search::Question> questions) {
        const std::lock_guard lock(mutex_);
        ++search_;
        for (auto& sockets : sockets_)
            sockets.reset();
        unread_.clear();
        for (const Place& place : recent_)
            unread_.push_back(place.process);
        has_listed_ = false;
        if (seen_.size() > kMostSeen) seen_.clear();

        Search::Answers answers;
        for (const Search::Question& question : questions)
            answers.push_back(answer(question));
        return answers;
    }

  private:
    struct Place {
        pid_t process = 0;
        int descriptor = 0;
        uint64_t search = 0;  // that saw it
    };
    static constexpr size_t kMostRecent = 8;
    static constexpr size_t kMostSeen = 20'000;

    std::shared_ptr<const ProcessInfo> answer(const Search::Question& question) {
        const auto& [network, source, counterpart] = question;
        // Sockets here that take datagrams on every address seem to have those of other machines,
        // too.
        if (!own_addresses_.contains(source.ip)) return nullptr;
        auto owner = counterpart && counterpart->ip.family == source.ip.family
                         ? find_socket(network, source, *counterpart)
                         : std::nullopt;
        if (!owner) owner = owner_of(network, source);
        if (!owner || !owner->inode) return nullptr;
        ProcessInfo info;
        info.uid = owner->user;
        if (const pid_t holder = find(*owner)) {
            info.path = program_of(holder);
            info.name = info.path.substr(info.path.rfind('/') + 1);
        }
        return std::make_shared<const ProcessInfo>(std::move(info));
    }

    // Whose socket has the address, or for UDP the port on every address.
    std::optional<SocketOwner> owner_of(Network network, const SocketAddress& source) {
        auto& sockets = sockets_[network == Network::Udp];
        if (!sockets) sockets = list_sockets(network);
        std::vector<IpAddress> addresses = {source.ip};
        if (network == Network::Udp)
            addresses.insert(addresses.end(), {IpAddress(), IpAddress{IpAddress::Family::V6}});
        for (const IpAddress& ip : addresses)
            if (const auto found = sockets->find({ip, source.port}); found != sockets->end())
                return found->second;
        return {};
    }

    // The process that holds the socket; 0: none that may be looked into.
    pid_t find(const SocketOwner& owner) {
        if (const auto known = guess(owner.inode)) return known->process;
        for (;;) {
            while (!unread_.empty()) {
                const pid_t process = unread_.front();
                unread_.pop_front();
                if (is_in(process, owner.inode)) return process;
            }
            if (std::exchange(has_listed_, true)) return 0;
            list_others(owner.user);
        }
    }

    // A socket keeps its user when its process changes to another, so those of others come second.
    void list_others(uid_t user) {
        const Folder processes(opendir("/proc"), closedir);
        if (!processes) return;
        while (const dirent* entry = readdir(processes.get())) {
            const auto process = parse_number<pid_t>(entry->d_name);
            const auto is_it = [&](const Place& recent) { return recent.process == process; };
            struct stat facts;
            if (!process || std::ranges::any_of(recent_, is_it) ||
                fstatat(dirfd(processes.get()), entry->d_name, &facts, 0) != 0)
                continue;
            unread_.insert(facts.st_uid == user ? unread_.begin() : unread_.end(), *process);
        }
    }

    // Where it was seen, else behind the last socket of a program: there its next one mostly is.
    std::optional<Place> guess(uint32_t inode) {
        std::vector<Place> likely;
        if (const auto seen = seen_.find(inode); seen != seen_.end()) {
            if (seen->second.search == search_) return seen->second;
            likely.push_back(seen->second);
        }
        for (const Place& last : recent_)
            for (int next = 1; next <= 4; ++next)
                likely.push_back({last.process, last.descriptor + next});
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
        std::optional<Place> found;
        while (const dirent* entry = readdir(folder.get())) {
            const uint32_t socket = read_socket_link(dirfd(folder.get()), entry->d_name);
            if (!socket) continue;
            const Place place{process, parse_number<int>(entry->d_name).value_or(0), search_};
            seen_.insert_or_assign(socket, place);
            if (socket == inode) found = place;
        }
        if (found) remember(*found);
        return found.has_value();
    }

    void remember(const Place& place) {
        std::erase_if(recent_, [&](const Place& p) { return p.process == place.process; });
        recent_.insert(recent_.begin(), place);
        if (recent_.size() > kMostRecent) recent_.pop_back();
    }

    std::mutex mutex_;  // one search may still run when its callers have gone
    OwnAddresses own_addresses_;
    std::vector<Place> recent_;  // the last socket that was asked for of each program, latest first
    std::unordered_map<uint32_t, Place> seen_;  // by the number of the socket

    // Of the current search.
    uint64_t search_ = 0;
    std::array<std::optional<SocketOwners>, 2> sockets_;
    std::deque<pid_t> unread_;  // processes, the likely ones first
    bool has_listed_ = false;   // all of them
};

SystemProcessFinder::SystemProcessFinder()
    : places_(std::make_shared<Places>()), next_(std::make_shared<Search>()) {}

Task<std::shared_ptr<const ProcessInfo>> SystemProcessFinder::find(
    Network network, SocketAddress source, std::optional<SocketAddress> counterpart) {
    const auto search = next_;
    const size_t number = search->questions.size();
    search->questions.push_back({network, source, counterpart});
    while (!search->answers) {
        if (is_searching_) {
            co_await ended_.wait();
            continue;
        }
        struct Turn {
            SystemProcessFinder& finder;
            ~Turn() {
                finder.is_searching_ = false;
                finder.ended_.wake_all();
            }
        } turn{*this};
        is_searching_ = true;
        if (next_ == search) next_ = std::make_shared<Search>();
        search->answers = co_await run_blocking(
            [places = places_, search] { return places->answer(search->questions); });
    }
    co_return (*search->answers)[number];
}

}  // namespace torvale
