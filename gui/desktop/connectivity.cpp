/*
 * Derives two flags from the interfaces that are running: a point-to-point one counts as a VPN,
 * one with a phy80211 entry in sysfs as Wi-Fi. If the list can't be had, both stay false.
 */
#include "desktop/connectivity.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <unistd.h>

#include <memory>
#include <string>

namespace torvale {

Connectivity Connectivity::now() {
    ifaddrs* list = nullptr;
    if (getifaddrs(&list) != 0) return {};
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owned(list, freeifaddrs);
    Connectivity result;
    for (const ifaddrs* entry = list; entry; entry = entry->ifa_next) {
        // An interface is listed once for each address, which does no harm, as the flags are only
        // ever set.
        if (!entry->ifa_addr || !(entry->ifa_flags & IFF_RUNNING)) continue;
        if (entry->ifa_flags & IFF_POINTOPOINT) result.vpn = true;
        const std::string radio = std::string("/sys/class/net/") + entry->ifa_name + "/phy80211";
        if (access(radio.c_str(), F_OK) == 0) result.wifi = true;
    }
    return result;
}

}  // namespace torvale
