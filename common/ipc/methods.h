#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace torvale::ipc {

enum class MethodKind : uint8_t {
    Request,  // answered once
    Stream,   // answered with a subscription, then with items until that ends
    Hello,    // the first call of every connection
};

enum class Lane : uint8_t {
    Inline,      // begins before the next message is read
    Serialized,  // one after the other, in the order of their arrival
    Concurrent,
};

enum class Gate : uint8_t { None, Mitm, Debug };

// What happens to the items of a subscription whose reader is slow.
enum class StreamClass : uint8_t {
    Latest,      // only the newest is kept
    DropOldest,  // the reader is told how many were lost
    Resync,      // all are dropped, and the reader begins anew
};

struct Method {
    std::string_view name;
    MethodKind kind;
    Lane lane;
    Gate gate = Gate::None;
    std::optional<StreamClass> stream_class = {};
};

namespace detail {

constexpr Method request(std::string_view name, Gate gate = Gate::None) {
    return {name, MethodKind::Request, Lane::Concurrent, gate};
}
constexpr Method serialized(std::string_view name) {
    return {name, MethodKind::Request, Lane::Serialized};
}
constexpr Method stream(std::string_view name, StreamClass stream_class) {
    return {name, MethodKind::Stream, Lane::Inline, Gate::None, stream_class};
}

}  // namespace detail

// Every method of the core, in the order in which the hello lists them.
inline constexpr std::array kMethods = [] {
    using namespace detail;
    return std::array{
        Method{"core.hello", MethodKind::Hello, Lane::Inline},
        serialized("core.init"),
        request("core.releaseMemory"),
        request("core.stats"),
        request("core.capabilities"),
        request("core.setPressure"),
        request("core.lastWarnings"),
        request("debug.crash", Gate::Debug),
        serialized("config.apply"),
        serialized("config.patch"),
        request("config.general"),
        request("config.validate"),
        request("config.decrypt"),
        request("config.read"),
        request("profile.inspect"),
        request("profile.outbounds"),
        request("profile.build"),
        request("profile.clearEffect"),
        request("proxy.groups"),
        stream("proxy.watch", StreamClass::Latest),
        request("proxy.select"),
        request("proxy.definition"),
        request("proxy.states"),
        request("delay.test"),
        stream("delay.run", StreamClass::Resync),
        request("node.ping"),
        request("validate.proxies"),
        request("validate.filters"),
        request("convert.subscription"),
        request("convert.encodeLinks"),
        request("convert.decodeLinks"),
        request("provider.list"),
        request("provider.get"),
        request("provider.update"),
        request("provider.sideLoad"),
        request("provider.healthCheck"),
        request("rule.list"),
        request("ruleSet.dump"),
        request("ruleSet.compile"),
        request("ruleSet.inspect"),
        request("geo.update"),
        stream("traffic.watch", StreamClass::Latest),
        request("traffic.reset"),
        request("usage.take"),
        request("usage.ack"),
        request("usage.stop"),
        stream("connection.watch", StreamClass::Resync),
        request("connection.close"),
        request("network.reset"),
        serialized("network.update"),
        serialized("dns.clearCache"),
        serialized("dns.flushFakeIp"),
        request("dns.query"),
        stream("log.watch", StreamClass::DropOldest),
        stream("dns.watch", StreamClass::DropOldest),
        stream("route.watch", StreamClass::Latest),
        stream("events.watch", StreamClass::Resync),
        stream("engine.state", StreamClass::Latest),
        serialized("engine.start"),
        serialized("engine.stop"),
        serialized("tun.start"),
        serialized("tun.stop"),
        request("mesh.status"),
        stream("mesh.watch", StreamClass::Latest),
        serialized("mesh.setExitNode"),
        serialized("mesh.logout"),
        serialized("mesh.login"),
        request("mesh.ping"),
        request("probe.outboundIp"),
        request("probe.services"),
        request("mitm.certificate", Gate::Mitm),
        request("mitm.generateCertificate", Gate::Mitm),
        request("mitm.validate", Gate::Mitm),
        request("mitm.readModule", Gate::Mitm),
        request("mitm.moduleStatus", Gate::Mitm),
        request("mitm.fetchModule", Gate::Mitm),
        request("mitm.issueCertificate", Gate::Mitm),
        request("mitm.runScript", Gate::Mitm),
        request("mitm.exchanges", Gate::Mitm),
        request("mitm.query", Gate::Mitm),
        request("mitm.exchange", Gate::Mitm),
        request("mitm.body", Gate::Mitm),
    };
}();

const Method* find_method(std::string_view name);

std::vector<std::string> advertised_methods(bool with_mitm, bool with_debug);

}  // namespace torvale::ipc
