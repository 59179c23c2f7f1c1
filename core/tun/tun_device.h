#pragma once

#include <optional>
#include <span>
#include <string>

#include "async/fd.h"
#include "base/address.h"
#include "netstack/link.h"

namespace torvale {

// A network interface whose other end is this program: what the system sends through it can be read
// here. It goes with this object, and with the process, together with its addresses and routes.
class TunDevice final : public netstack::Link {
  public:
    struct Settings {
        std::string name;  // empty: one that is free
        uint32_t mtu = 1500;
        bool offload = true;  // large packets that stand for many
        std::optional<IpNetwork> v4;
        std::optional<IpNetwork> v6;
    };
    static Result<std::unique_ptr<TunDevice>> open(const Settings& settings);

    const std::string& name() const { return name_; }
    uint32_t interface() const { return interface_; }
    netstack::LinkAbilities abilities() const { return abilities_; }
    bool has_ipv6() const { return has_ipv6_; }  // absent where the system has switched it off

    // The size of the next packet with its header for offloads, or 0 when there is none.
    Result<size_t> read(std::span<uint8_t> into);
    Task<> more();  // lets others run, and returns when there may be packets

    bool send(const netstack::OutPacket& packet) override;
    uint64_t refused() const { return refused_; }  // packets that the system didn't take

  private:
    TunDevice(int descriptor, std::string name) : fd_(descriptor), name_(std::move(name)) {}

    Fd fd_;
    const std::string name_;
    uint32_t interface_ = 0;
    netstack::LinkAbilities abilities_;
    bool has_ipv6_ = false;
    uint64_t refused_ = 0;
};

// Gives the device the addresses that it lacks, and switches it on.
Result<> set_up_device(uint32_t interface, const std::optional<IpNetwork>& v4,
                       const std::optional<IpNetwork>& v6);

}  // namespace torvale
