#include "dns/hosts.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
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

std::unexpected<Error> refuse(const HostsRecord& record, std::string message) {
    return fail(Error(ErrorKind::InvalidInput,
                      std::make_shared<HostsFault>(record.name, std::move(message))));
}

}  // namespace

struct HostsFile::Content {
    std::pair<time_t, long> changed;  // 0: there was no file
    AddressesByName names;

    // The same content again when the file hasn't changed since.
    static std::shared_ptr<const Content> read(const std::string& path,
                                               std::shared_ptr<const Content> before) {
        const auto nothing = std::make_shared<const Content>();
        const OwnedFd file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
        if (!file && errno == ENOENT) return nothing;
        // Whatever else goes wrong says nothing about what is in it.
        const auto unknown = before ? before : nothing;
        struct stat status{};
        if (!file || fstat(file.get(), &status) != 0) return unknown;
        const std::pair changed(status.st_mtim.tv_sec, status.st_mtim.tv_nsec);
        if (before && before->changed == changed) return before;
        const auto text = read_all(file, 64 << 20);
        if (!text) return unknown;
        return std::make_shared<const Content>(changed, parse_hosts_file(*text));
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
    for (const HostsRecord& record : records)
        TRY(hosts.add(record));
    for (const HostsRecord& record : records)
        TRY(check_target(record));
    return hosts;
}

Result<> Hosts::add(const HostsRecord& record) {
    Value value;
    if (const auto* alias = std::get_if<HostAlias>(&record.value)) {
        if (lead_back(alias->name, record.name))
            return refuse(record, record.name + ", there is a cycle in domain name mapping");
        value = HostAlias{normalize_domain_name(alias->name)};
    } else if (const auto* script = std::get_if<HostScript>(&record.value)) {
        value = *script;
    } else if (const auto* addresses = std::get_if<std::vector<IpAddress>>(&record.value)) {
        value = *addresses;
    } else {
        value = own_addresses();
    }
    if (auto added = names_.insert(record.name, std::move(value)); !added)
        return refuse(record, "hosts[" + record.name + "]: " + added.error().text());
    return {};
}

Result<> Hosts::check_target(const HostsRecord& record) {
    const auto* alias = std::get_if<HostAlias>(&record.value);
    if (!alias || alias->name.contains('.')) return {};
    return refuse(record, "hosts[" + record.name + "]: invalid value");
}

// Whether the names so far lead from one to the other. Names that do so by a later one do no harm:
// whoever follows them stops at a repeated one.
bool Hosts::lead_back(std::string_view from, std::string_view to) {
    const std::string end = normalize_domain_name(to);
    std::set<std::string_view> seen;
    const std::string* next = find_alias(normalize_domain_name(from));
    for (; next && *next != end && steps_left_ > 0; next = find_alias(*next)) {
        if (!seen.insert(*next).second) return false;
        --steps_left_;
    }
    return next && *next == end;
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
