#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "ipc/method.h"
#include "json/json.h"

// The records of tun.*.
namespace torvale::ipc {

// Where the device comes from: the core opens it, or takes over one that the host has opened.
struct TunSource {
    struct Device {
        std::optional<std::string> name;

        void describe(json::Record& record) {
            record.constant("kind", "device");
            record("name", name);
        }
    };
    struct Inherited {
        uint64_t handle = 0;

        void describe(json::Record& record) {
            record.constant("kind", "inherited");
            record("handle", handle);
        }
    };
};

struct TunStartParams {
    std::variant<TunSource::Device, TunSource::Inherited> source;
    std::optional<uint32_t> mtu;
    std::vector<std::string> address;
    std::vector<std::string> dns;
    std::optional<std::string> congestion_controller;

    void describe(json::Record& record) {
        record("source", source);
        record("mtu", mtu);
        record.unless_empty("address", address);
        record.unless_empty("dns", dns);
        record("congestionController", congestion_controller);
    }
};

struct TunStart : SerializedMethod<"tun.start", TunStartParams> {};
struct TunStop : SerializedMethod<"tun.stop"> {};

}  // namespace torvale::ipc
