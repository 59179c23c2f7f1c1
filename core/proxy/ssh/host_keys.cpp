#include "proxy/ssh/host_keys.h"

#include <map>
#include <mutex>

#include "json/json.h"
#include "log/log.h"

namespace torvale {
namespace {

constexpr const char* kFile = "ssh-hosts.json";

using Entries = std::map<std::string, std::string>;

Result<Entries> load(const Home& home) {
    const auto text = home.read(kFile);
    if (!text && text.error().kind == ErrorKind::NotFound) return Entries();
    if (!text) return fail(text.error().while_doing(kFile));
    auto entries = json::read<Entries>(*text);
    if (entries) return entries;
    log_warning("ssh: {} is begun anew: {}", kFile, entries.error().text());
    return Entries();
}

}  // namespace

std::optional<ssh::PublicKey> HostKeys::find(const std::string& server) const {
    if (!home_) return {};
    const auto entries = load(*home_);
    if (!entries) return {};
    const auto entry = entries->find(server);
    if (entry == entries->end()) return {};
    auto key = ssh::PublicKey::read_line(entry->second);
    return key ? std::optional(std::move(*key)) : std::nullopt;
}

Result<bool> HostKeys::is_known(const std::string& server, const ssh::PublicKey& key) const {
    static std::mutex mutex;  // nodes may meet their servers at the same time
    if (!home_) return true;
    const std::lock_guard lock(mutex);
    auto entries = TRY(load(*home_));
    const auto [entry, is_new] = entries.emplace(server, key.line());
    if (!is_new) return entry->second == key.line();
    log_info("ssh: {} is new; from now on it must have the key {}", server, key.line());
    if (const auto saved = home_->save(kFile, as_bytes(json::write(entries))); !saved)
        log_warning("ssh: the key of {} can't be kept: {}", server, saved.error().text());
    return true;
}

Error refuse_host_key(const ssh::PublicKey& key, bool another_was_remembered) {
    std::string text = "host key mismatch, server send :" + key.line();
    if (another_was_remembered)
        text +=
            " (another one is remembered from before; if the server has a new key, give it to the "
            "node as 'host-key')";
    return {ErrorKind::Other, std::move(text)};
}

}  // namespace torvale
