#include <fmt/format.h>

#include "base/domain_text.h"
#include "base/text.h"
#include "dns/host_value.h"
#include "dns/hosts.h"
#include "options/section_reader.h"
#include "profile/sections.h"
#include "yaml/json.h"

namespace torvale {
namespace {

bool is_usable_name(std::string_view name) {
    return !name.starts_with('.') && !name.contains(' ') && read_domain_pattern(name);
}

ProfileWarning warn_invalid(const std::string& name, std::string message) {
    return {.level = ProfileWarning::Level::Info,
            .code = "invalid_host",
            .path = "hosts." + name,
            .message = std::move(message)};
}

}  // namespace

std::vector<HostsRecord> read_hosts(const YamlMapping& hosts,
                                    std::vector<ProfileWarning>& warnings) {
    std::vector<HostsRecord> records;  // a later one of the same name takes its place
    dns::Hosts known;
    const auto accept = [](const Result<>& judged) {
        if (!judged)
            throw HostsError(judged.error().find<dns::HostsFault>()->name, judged.error().text());
    };
    const auto add = [&](HostsRecord record) {
        accept(known.add(record));
        records.push_back(std::move(record));
    };
    add({"localhost", std::vector{*IpAddress::parse("127.0.0.1")}});
    for (const auto& [name, written] : hosts) {
        auto value = read_host_value(to_texts(written));
        if (!value)
            throw HostsError(
                name, fmt::format("hosts[{}]: {} is not a valid value", name, to_json(written)));
        if (!is_usable_name(name)) {
            warnings.push_back(warn_invalid(name, "skip invalid hosts entry"));
            continue;
        }
        auto* alias = std::get_if<HostAlias>(&*value);
        if (alias && equal_ignoring_case(alias->name, name)) {
            warnings.push_back(warn_invalid(
                name,
                "the entry maps the name to itself and is skipped, so the name is resolved by "
                "DNS"));
            continue;
        }
        add({name, std::move(*value)});
    }
    for (const HostsRecord& record : records)
        accept(dns::Hosts::check_target(record));
    return records;
}

}  // namespace torvale
