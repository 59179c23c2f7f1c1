#include "dns/hosts.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <ranges>
#include <set>
#include <utility>

#include "async/runtime.h"
#include "base/domain_name.h"
#include "base/text.h"
#include "platform/files.h"
#include "platform/machine.h"

namespace torvale::dns {
namespace {

using namespace std::chrono_literals;

constexpr auto kCheckEvery = 5s;

// At which others in the local network reach this machine.
std::vector<IpAddress> own_addresses() {
    std::vector<IpAddress> addresses;
    for (const InterfaceAddress& own : interface_addresses())
        if (own.ip.is_of_one_host()) addresses.push_back(own.ip);
    return addresses;
}

}  // namespace

struct HostsFile::Content {
    std::pair<time_t, long> changed;  // 0: there was no file
    AddressesByName names;

    // The same content again when the file hasn't changed since.
    static std::shared_ptr<const Content> read(const std::string& path,
                                               std::shared_ptr<const Content> before) {
        const OwnedFd file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
        struct stat status{};
        if (!file || fstat(file.get(), &status) != 0) return std::make_shared<const Content>();
        const std::pair changed(status.st_mtim.tv_sec, status.st_mtim.tv_nsec);
        if (before && before->changed == changed) return before;
        return std::make_shared<const Content>(
            changed, parse_hosts_file(read_all(file, 64 << 20).value_or("")));
    }
};

AddressesByName parse_hosts_file(std::string_view text) {
    AddressesByName names;
    for (std::string_view line : Split(text, '\n')) {
        line = line.substr(0, line.find('#'));
        std::optional<IpAddress> ip;
        while (!(line = trim(line)).empty()) {
            const std::string_view word = line.substr(0, line.find_first_of(" \t\r\v\f"));
            line.remove_prefix(word.size());
            if (ip) {
                names[to_lower(word)].push_back(*ip);
            } else {
                ip = IpAddress::parse(word.substr(0, word.find('%')));
                if (!ip) break;
            }
        }
    }
    return names;
}

HostsFile::HostsFile(std::string path)
    : path_(std::move(path)), checked_(Clock::now()), content_(Content::read(path_, nullptr)) {}

bool HostsFile::is_due() const {
    return Clock::now() - checked_ > kCheckEvery;
}

Task<> HostsFile::refresh(std::shared_ptr<HostsFile> file) {
    file->checked_ = Clock::now();
    file->content_ = co_await run_blocking(
        [path = file->path_, before = file->content_] { return Content::read(path, before); });
}

const std::vector<IpAddress>* HostsFile::find(const std::string& name) const {
    const auto found = content_->names.find(name);
    return found == content_->names.end() ? nullptr : &found->second;
}

Result<Hosts> Hosts::build(const std::vector<HostsRecord>& records,
                           std::shared_ptr<HostsFile> file) {
    Hosts hosts;
    hosts.file_ = std::move(file);
    const auto refuse = [](const HostsRecord& record, std::string message) {
        return fail(Error(ErrorKind::InvalidInput,
                          std::make_shared<HostsFault>(record.name, std::move(message))));
    };
    for (const HostsRecord& record : records)
        if (auto added = hosts.add(record); !added)
            return refuse(record, "hosts[" + record.name + "]: " + added.error().text());
    if (const HostsRecord* closing = hosts.find_circle(records))
        return refuse(*closing, closing->name + ", there is a cycle in domain name mapping");
    for (const HostsRecord& record : records)
        if (const auto* alias = std::get_if<HostAlias>(&record.value))
            if (!alias->name.contains('.'))
                return refuse(record, "hosts[" + record.name + "]: invalid value");
    return hosts;
}

Result<> Hosts::add(const HostsRecord& record) {
    if (const auto* alias = std::get_if<HostAlias>(&record.value))
        return names_.insert(record.name, HostAlias{normalize_domain_name(alias->name)});
    if (const auto* script = std::get_if<HostScript>(&record.value))
        return names_.insert(record.name, *script);
    if (const auto* addresses = std::get_if<std::vector<IpAddress>>(&record.value))
        return names_.insert(record.name, *addresses);
    return names_.insert(record.name, own_addresses());
}

// The last record of the first names that lead from one to the next and back. Names that only a
// pattern brings into such a circle do no harm: whoever follows them stops at a repeated one.
const HostsRecord* Hosts::find_circle(const std::vector<HostsRecord>& records) const {
    std::unordered_map<std::string, size_t> walk_of;  // so that each name is walked once
    for (size_t walk = 0; walk < records.size(); ++walk) {
        const std::string first = normalize_domain_name(records[walk].name);
        const std::string* name = &first;
        while (name && walk_of.emplace(*name, walk).second) {
            const std::string* next = find_alias(*name);
            name = next && *next != *name ? next : nullptr;
        }
        if (!name || walk_of[*name] != walk) continue;
        std::set<std::string_view> circle;
        while (circle.insert(*name).second)
            name = find_alias(*name);
        for (const HostsRecord& record : records | std::views::reverse)
            if (circle.contains(normalize_domain_name(record.name))) return &record;
    }
    return nullptr;
}

std::optional<HostsEntry> Hosts::find(const std::string& name) const {
    const Value* value = names_.find(name);
    if (!value || std::holds_alternative<HostScript>(*value)) {
        const auto* addresses = file_ ? file_->find(name) : nullptr;
        return addresses ? std::optional(HostsEntry{name, *addresses}) : std::nullopt;
    }
    HostsEntry entry{name};
    std::set<std::string_view> seen{name};
    while (const auto* alias = value ? std::get_if<HostAlias>(value) : nullptr) {
        entry.name = alias->name;
        value = seen.insert(alias->name).second ? names_.find(alias->name) : nullptr;
    }
    if (const auto* addresses = value ? std::get_if<std::vector<IpAddress>>(value) : nullptr)
        entry.addresses = *addresses;
    return entry;
}

const std::string* Hosts::find_alias(const std::string& name) const {
    const Value* value = names_.find(name);
    const auto* alias = value ? std::get_if<HostAlias>(value) : nullptr;
    return alias ? &alias->name : nullptr;
}

const std::string* Hosts::find_script(const std::string& name) const {
    const Value* value = names_.find(name);
    const auto* script = value ? std::get_if<HostScript>(value) : nullptr;
    return script ? &script->name : nullptr;
}

}  // namespace torvale::dns
