#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <variant>
#include <vector>

#include "async/task.h"
#include "base/clock.h"
#include "base/error.h"
#include "dns/config.h"
#include "dns/domain_map.h"
#include "dns/engine.h"

namespace torvale::dns {

// The system's own list of names. It is read anew when it has changed, which is looked for every
// few seconds at most.
class HostsFile {
  public:
    explicit HostsFile(std::string path);  // blocks

    bool is_due() const;
    static Task<> refresh(std::shared_ptr<HostsFile> file);

    const std::vector<IpAddress>* find(const std::string& name) const;

  private:
    struct Content;

    std::string path_;
    Clock::time_point checked_;
    std::shared_ptr<const Content> content_;
};

using AddressesByName = std::unordered_map<std::string, std::vector<IpAddress>>;
AddressesByName parse_hosts_file(std::string_view text);

// What is wrong with one of the profile's records.
struct HostsFault final : ErrorCause {
    std::string name;  // as written
    std::string message;

    HostsFault(std::string of, std::string what) : name(std::move(of)), message(std::move(what)) {}
    std::string text() const override { return message; }
};

// Names that nobody is asked for. What the profile says goes before the system's list. Names are
// given in lower case and without a dot at the end.
class Hosts {
  public:
    // Blocks. `file` is null when the system's list doesn't count. Fails with a `HostsFault`.
    static Result<Hosts> build(const std::vector<HostsRecord>& records,
                               std::shared_ptr<HostsFile> file);

    // Fails with a `HostsFault`, also when names that were added before lead back to this one.
    Result<> add(const HostsRecord& record);
    static Result<> check_target(const HostsRecord& record);  // which may be added later

    std::optional<HostsEntry> find(const std::string& name) const;

    const std::string* find_alias(const std::string& name) const;   // the next one only
    const std::string* find_script(const std::string& name) const;  // by its own name

    // Whether it is time to look for changes of the system's list.
    bool is_due() const { return file_ && file_->is_due(); }
    Task<> refresh() const { return HostsFile::refresh(file_); }

  private:
    using Value = std::variant<std::vector<IpAddress>, HostAlias, HostScript>;

    bool lead_back(std::string_view from, std::string_view to);

    DomainMap<Value> names_;
    size_t steps_left_ = 1'000'000;  // from name to name in search of circles
    std::shared_ptr<HostsFile> file_;
};

}  // namespace torvale::dns
