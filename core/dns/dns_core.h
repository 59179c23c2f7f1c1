#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "async/task_scope.h"
#include "dns/dns_parts.h"
#include "dns/engine.h"

namespace torvale::dns {

class DnsCore final : public DnsEngine {
  public:
    // `below` is the engine that the mesh itself uses; null without a mesh.
    DnsCore(PartsPtr parts, std::shared_ptr<DnsCore> below, TaskScope scope)
        : parts_(std::move(parts)), below_(std::move(below)), scope_(std::move(scope)) {}

    Task<Result<std::vector<uint8_t>>> answer(std::vector<uint8_t> query, Network transport,
                                              Asker asker) override;
    Task<Result<std::vector<uint8_t>>> query(std::vector<uint8_t> message) override;
    std::shared_ptr<HostResolver> resolver() override;

    Result<std::optional<RecoveredName>> recover_name(const IpAddress& address) override;
    bool is_fake_ip(const IpAddress& address) const override;
    bool has_direct_servers() const override { return parts_->direct != nullptr; }
    std::optional<HostsEntry> hosts_entry(std::string_view name) const override;

    void network_changed() override;
    void clear_cache() override;
    void flush_fake_ips() override;
    void use_ipv6(bool on) override;
    void replace_system_servers(std::vector<SocketAddress> servers) override;
    DnsUsage usage() const override;

    std::shared_ptr<HostResolver> scriptless_resolver();
    FakeIps& fake_ips() { return parts_->fake_ips; }

    // What clients have learned from the engine before this one.
    void take_over_names(DnsCore& previous);

  private:
    std::vector<Resolver*> resolvers() const;

    const PartsPtr parts_;
    const std::shared_ptr<DnsCore> below_;
    const TaskScope scope_;
};

}  // namespace torvale::dns
