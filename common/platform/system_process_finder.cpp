#include "platform/system_process_finder.h"

#include <dirent.h>
#include <linux/inet_diag.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/stat.h>

#include <algorithm>
#include <charconv>
#include <cstring>
#include <filesystem>

#include "async/runtime.h"
#include "base/number.h"
#include "platform/netlink.h"

namespace torvale {
namespace {

struct SocketOwner {
    uint32_t inode = 0;
    uid_t user = 0;
};

using Folder = std::unique_ptr<DIR, int (*)(DIR*)>;

void set_side(__be32 (&address)[4], __be16& port, const SocketAddress& from) {
    const Bytes octets = from.ip.octets();
    std::memcpy(address, octets.data(), octets.size());
    port = htons(from.port);
}

inet_diag_req_v2 question(Network network, uint8_t family) {
    inet_diag_req_v2 asked{};
    asked.sdiag_family = family;
    asked.sdiag_protocol = network == Network::Tcp ? IPPROTO_TCP : IPPROTO_UDP;
    asked.idiag_states = ~(1u << TCP_LISTEN);
    asked.id.idiag_cookie[0] = asked.id.idiag_cookie[1] = INET_DIAG_NOCOOKIE;
    return asked;
}

template <class Each>
void ask(const inet_diag_req_v2& asked, uint16_t flags, Each each) {
    // No socket is an error to the kernel, and no answer to us.
    (void)ask_netlink(
        NETLINK_SOCK_DIAG, SOCK_DIAG_BY_FAMILY, flags,
        {reinterpret_cast<const uint8_t*>(&asked), sizeof asked}, [&](const nlmsghdr& message) {
            const auto& found = *static_cast<const inet_diag_msg*>(NLMSG_DATA(&message));
            if (found.idiag_inode && found.idiag_state != TCP_LISTEN) each(found);
        });
}

// With both ends the kernel goes straight to the socket.
std::optional<SocketOwner> find_exact(Network network, const SocketAddress& source,
                                      const SocketAddress& counterpart) {
    auto asked = question(network, source.ip.is_v4() ? AF_INET : AF_INET6);
    set_side(asked.id.idiag_src, asked.id.idiag_sport, source);
    set_side(asked.id.idiag_dst, asked.id.idiag_dport, counterpart);
    // For UDP the kernel takes the ends as they stand in an arriving datagram.
    if (network == Network::Udp) {
        std::swap(asked.id.idiag_src, asked.id.idiag_dst);
        std::swap(asked.id.idiag_sport, asked.id.idiag_dport);
    }
    std::optional<SocketOwner> owner;
    ask(asked, 0,
        [&](const inet_diag_msg& found) { owner = {found.idiag_inode, found.idiag_uid}; });
    return owner;
}

// The socket with that address, else for UDP the first one with its port on every address.
std::optional<SocketOwner> find_by_source(Network network, const SocketAddress& source) {
    std::optional<SocketOwner> exact, anywhere;
    // IPv4 traffic may also come from an IPv6 socket.
    for (const uint8_t family : {AF_INET, AF_INET6}) {
        if (family == AF_INET && !source.ip.is_v4()) continue;
        auto asked = question(network, family);
        asked.id.idiag_sport = htons(source.port);
        ask(asked, NLM_F_DUMP, [&](const inet_diag_msg& found) {
            const auto* octets = reinterpret_cast<const uint8_t*>(found.id.idiag_src);
            const auto own =
                IpAddress::from_bytes({octets, found.idiag_family == AF_INET ? 4uz : 16uz});
            const SocketOwner owner{found.idiag_inode, found.idiag_uid};
            if (own == source.ip && !exact) exact = owner;
            if (own.is_unspecified() && !anywhere) anywhere = owner;
        });
    }
    return exact || network == Network::Tcp ? exact : anywhere;
}

bool holds_socket(pid_t process, std::string_view link) {
    char path[64];
    snprintf(path, sizeof path, "/proc/%d/fd", process);
    const Folder folder(opendir(path), closedir);
    if (!folder) return false;
    while (const dirent* entry = readdir(folder.get())) {
        char target[64];
        const ssize_t length =
            readlinkat(dirfd(folder.get()), entry->d_name, target, sizeof target);
        if (length > 0 && std::string_view(target, size_t(length)) == link) return true;
    }
    return false;
}

pid_t find_holder(const SocketOwner& owner, pid_t likely) {
    const std::string link = "socket:[" + std::to_string(owner.inode) + "]";
    if (likely && holds_socket(likely, link)) return likely;
    const Folder processes(opendir("/proc"), closedir);
    if (!processes) return 0;
    // A socket keeps its user when its process changes to another, so those of others come second.
    std::vector<pid_t> others;
    while (const dirent* entry = readdir(processes.get())) {
        const auto process = parse_number<unsigned>(entry->d_name);
        if (!process) continue;
        struct stat facts;
        if (fstatat(dirfd(processes.get()), entry->d_name, &facts, 0) != 0) continue;
        if (facts.st_uid != owner.user)
            others.push_back(pid_t(*process));
        else if (holds_socket(pid_t(*process), link))
            return pid_t(*process);
    }
    const auto holder =
        std::ranges::find_if(others, [&](pid_t p) { return holds_socket(p, link); });
    return holder == others.end() ? 0 : *holder;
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

Task<std::shared_ptr<const ProcessInfo>> SystemProcessFinder::find(
    Network network, SocketAddress source, std::optional<SocketAddress> counterpart) {
    return run_blocking([=, last = last_]() -> std::shared_ptr<const ProcessInfo> {
        auto owner = counterpart && counterpart->ip.family == source.ip.family
                         ? find_exact(network, source, *counterpart)
                         : std::nullopt;
        if (!owner) owner = find_by_source(network, source);
        if (!owner) return nullptr;
        ProcessInfo info;
        info.uid = owner->user;
        if (const pid_t holder = find_holder(*owner, *last)) {
            *last = holder;
            info.path = program_of(holder);
            info.name = info.path.substr(info.path.rfind('/') + 1);
        }
        return std::make_shared<const ProcessInfo>(std::move(info));
    });
}

}  // namespace torvale
