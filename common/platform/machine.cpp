/*
 * Asks the kernel about memory, descriptors, names, addresses and time, and changes a few of these
 * settings. Memory figures come from text tables under /proc, which one helper reads and another
 * searches by name. Questions about addresses combine a trial bind, the routes and the list of
 * interfaces. Where an answer can't be had, most functions return an empty value instead of an
 * error.
 */
#include "platform/machine.h"

#include <fcntl.h>
#include <ifaddrs.h>
#include <netinet/in.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <memory>
#include <string>
#include <string_view>

#include "base/number.h"
#include "base/sockaddr.h"
#include "base/text.h"
#include "platform/files.h"
#include "platform/routes.h"

// Of the allocator; null where there is another one, as in unit tests and beside the sanitizers.
extern "C" [[gnu::weak]] int mallctl(const char* name, void* old, size_t* old_size, void* value,
                                     size_t size);

namespace torvale {
namespace {

// Bounds the memory spent on the table where the system permits far more descriptors.
constexpr rlim_t kRoomForDescriptors = 65'536;

// Interfaces may have no address or one of another family; both give nothing. Only the size of the
// family is copied, since the source may be no longer than that.
std::optional<IpAddress> ip_of(const sockaddr* address) {
    const int family = address ? address->sa_family : AF_UNSPEC;
    if (family != AF_INET && family != AF_INET6) return {};
    sockaddr_storage whole{};
    std::memcpy(&whole, address, family == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6));
    return from_sockaddr(whole)->ip;
}

// A table that can't be read counts as empty, so every search in it finds nothing.
std::string read_table(const char* path) {
    return read_file(path, UINT64_MAX).value_or("");
}

// Of a line like "MemAvailable:   16161616 kB".
std::optional<uint64_t> bytes_of(std::string_view table, std::string_view name) {
    // In the line above, the part before ":" must equal the name whole. The rest is trimmed and
    // cut at the space, and 16161616 times 1024 gives 16549494784 bytes.
    for (const std::string_view line : Split(table, '\n')) {
        const auto entry = split_once(line, ":");
        if (!entry || entry->first != name) continue;
        const auto value = split_once(trim(entry->second), " ");
        if (!value) return {};
        const auto kilobytes = parse_number<uint64_t>(value->first);
        if (!kilobytes) return {};
        return *kilobytes * 1024;
    }
    return {};
}

}  // namespace

std::optional<ProcessMemory> process_memory() {
    const std::string table = read_table("/proc/self/status");
    const auto anonymous = bytes_of(table, "RssAnon"), files = bytes_of(table, "RssFile"),
               shared = bytes_of(table, "RssShmem");
    if (!anonymous || !files || !shared) return {};
    // These two only add to the picture, so they count as zero if missing, unlike the three above.
    const uint64_t reserved =
        bytes_of(table, "VmData").value_or(0) + bytes_of(table, "VmStk").value_or(0);
    return ProcessMemory{*anonymous, *files, *shared, reserved};
}

std::optional<uint64_t> available_memory() {
    return bytes_of(read_table("/proc/meminfo"), "MemAvailable");
}

void give_back_free_memory() {
    constexpr const char* kOfAllArenas = "arena.4096.purge";
    // The weak symbol has a null address where this allocator isn't linked in.
    if (mallctl) mallctl(kOfAllArenas, nullptr, nullptr, nullptr, 0);
}

void make_room_for_descriptors() {
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    // Has to come before the copy below, which the kernel refuses for numbers at or above the
    // current limit.
    limit.rlim_cur = limit.rlim_max;
    setrlimit(RLIMIT_NOFILE, &limit);

    // The table is as long as the highest number that was ever in use.
    const OwnedFd any(open("/", O_PATH | O_CLOEXEC));
    // Numbers begin at zero: a limit of 1024 gives 1023.
    const auto highest = int(std::min(limit.rlim_cur, kRoomForDescriptors)) - 1;
    // Taking this number makes the kernel enlarge the table. The descriptor is closed on return,
    // but the table keeps its size.
    const OwnedFd last(fcntl(any.get(), F_DUPFD_CLOEXEC, highest));
}

size_t most_descriptors() {
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    return limit.rlim_cur;
}

std::string computer_name() {
    std::array<char, 256> name{};
    // One byte is held back so that a name that was cut still ends in zero.
    if (gethostname(name.data(), name.size() - 1) != 0 || !name[0]) return "computer";
    const std::string_view whole = name.data();
    return std::string(whole.substr(0, whole.find('.')));
}

bool is_own_address(const IpAddress& ip) {
    return find_own_address(ip).value_or(false);
}

std::optional<bool> find_own_address(const IpAddress& ip) {
    const IpNetwork link_local = *IpNetwork::parse("fe80::/10");
    if (link_local.contains(ip)) {  // can't be bound without naming the interface
        const auto all = interface_addresses();
        // There is no telling a failed listing from an empty one, so the answer is unknown rather
        // than no.
        if (all.empty()) return {};
        return std::ranges::count(all, ip, &InterfaceAddress::ip) > 0;
    }
    sockaddr_storage address{};
    // With port zero the kernel chooses a free one, so a port in use can't make the bind fail.
    const socklen_t size = to_sockaddr({ip, 0}, address);
    const OwnedFd udp(socket(address.ss_family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    // Without support for the family no such address can be this machine's, which is a plain no.
    // Other failures, such as a lack of descriptors, leave the question open.
    if (!udp && errno != EAFNOSUPPORT) return {};
    if (!udp || bind(udp.get(), reinterpret_cast<sockaddr*>(&address), size) != 0) return false;
    // Broadcast addresses can be bound, too, and with `ip_nonlocal_bind` any other machine's.
    if (ip.is_unspecified()) return true;
    return is_routed_here(ip);
}

std::vector<InterfaceAddress> interface_addresses() {
    ifaddrs* list = nullptr;
    if (getifaddrs(&list) != 0) return {};
    const std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> owned(list, freeifaddrs);
    std::vector<InterfaceAddress> addresses;
    for (const ifaddrs* entry = list; entry; entry = entry->ifa_next) {
        const auto ip = ip_of(entry->ifa_addr);
        if (!ip) continue;
        const auto mask = ip_of(entry->ifa_netmask);
        int length = 0;
        for (const uint8_t byte : mask ? mask->octets() : Bytes())
            length += std::popcount(byte);
        addresses.push_back({entry->ifa_name, *ip, uint8_t(length)});
    }
    return addresses;
}

std::chrono::seconds local_utc_offset(std::chrono::system_clock::time_point at) {
    const time_t seconds = std::chrono::system_clock::to_time_t(at);
    tm local{};
    // `localtime_r` need not look at the zone setting again by itself.
    tzset();  // the machine may have been taken to another zone
    localtime_r(&seconds, &local);
    return std::chrono::seconds(local.tm_gmtoff);
}

Result<> set_system_time(std::chrono::system_clock::time_point time) {
    const auto since_1970 = time.time_since_epoch();
    if (since_1970.count() < 0) return fail(ErrorKind::InvalidInput);
    // Splits the time as the kernel wants it: 1.5 seconds become 1 second and 500000000
    // nanoseconds.
    const auto seconds = std::chrono::floor<std::chrono::seconds>(since_1970);
    const timespec set{seconds.count(), std::chrono::nanoseconds(since_1970 - seconds).count()};
    if (clock_settime(CLOCK_REALTIME, &set) != 0) return fail_errno(errno);
    return {};
}

}  // namespace torvale
