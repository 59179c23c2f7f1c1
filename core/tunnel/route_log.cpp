#include "tunnel/route_log.h"

#include "log/log.h"

namespace torvale {

std::string chain_text(const std::vector<std::string>& chain) {
    if (chain.empty()) return {};
    if (chain.size() == 1) return chain.front();
    return chain.back() + "[" + chain.front() + "]";
}

std::string_view network_word(const Metadata& metadata) {
    return metadata.request.network == Network::Udp ? "UDP" : "TCP";
}

void log_route(const RouteDecision& decision, const Metadata& metadata, TunnelMode mode) {
    if (!Log::wants(LogLevel::Info)) return;
    const std::string chain = chain_text(decision.route.chain);
    std::string why;
    if (!metadata.special_proxy.empty())
        why = "using " + chain;
    else if (decision.rule && !decision.rule->payload.empty())
        why = fmt::format("match {}({}) using {}", decision.rule->type, decision.rule->payload,
                          chain);
    else if (decision.rule)
        why = fmt::format("match {} using {}", decision.rule->type, chain);
    else if (mode == TunnelMode::Rule)
        why = "doesn't match any rule using " + chain;
    else
        why = mode == TunnelMode::Global ? "using GLOBAL" : "using DIRECT";
    log_info("[{}] {} --> {} {}", network_word(metadata), metadata.source_text(),
             metadata.destination_text(), why);
}

void log_failed_dial(const RouteDecision& decision, const Metadata& metadata, const Error& error) {
    if (!Log::wants(LogLevel::Warning)) return;
    std::string target = decision.target;
    if (decision.rule)
        target += fmt::format(" (match {}/{})", decision.rule->type, decision.rule->payload);
    log_warning("[{}] dial {} {} --> {} error: {}", network_word(metadata), target,
                metadata.source_text(), metadata.destination_text(), error.text());
}

}  // namespace torvale
