/*
 * Stores compiled domain sets in a folder of the home and reads them back by name. A name carries
 * the digest of the text, the behavior, the format, the version and a revision, so a changed text
 * simply asks for another entry. `keep` takes its map as the full list of entries in use: it
 * writes those that are absent and deletes its own others.
 */
#include "providers/rule_set_cache.h"

#include <fmt/format.h>

#include <utility>

#include "base/version.h"
#include "log/log.h"
#include "regex/pattern.h"
#include "rules/ors_file.h"

namespace torvale {
namespace {

constexpr const char* kFolder = "rule-set-cache";
// Has to go up when the same text compiles to something else, or old entries would still be found.
constexpr unsigned kRevision = 2;  // of what is made of the same texts
constexpr uint64_t kLongestFile = 64 << 20;
constexpr uint64_t kLongestUnpacked = 128 << 20;

Result<HomePath> path_of(const Home& home, const std::string& name) {
    return home.resolve(fmt::format("{}/{}", kFolder, name));
}

// The entry that a file of the folder is, or was to become when a write was cut short. Empty: the
// file isn't the cache's.
std::string entry_behind(std::string_view name) {
    // Accepts any revision but only the running version, so that entries of other versions are
    // left alone. Dots are bracketed to stand for themselves: 0.1.0 becomes `0[.]1[.]0`.
    static const Pattern kOwn = [] {
        std::string version;
        for (const char letter : kVersion)
            version += letter == '.' ? std::string("[.]") : std::string(1, letter);
        const std::string entry = "[0-9a-f]{64}-(auto|domain)-(auto|text|yaml|domain-set)-" +
                                  version + "-[1-9][0-9]{0,8}[.]ors";
        return *Pattern::compile(
            fmt::format("^({0}|[.]{0}[.][1-9][0-9]{{0,9}}[.][0-9a-f]+[.]tmp)$", entry));
    }();
    if (!kOwn.matches(name)) return {};
    // 1 for a temporary file, to skip its leading dot: in `.E.ors.12.5f.tmp` the suffix is found
    // at 2, and 2 + 4 - 1 leaves the five letters of `E.ors`.
    const size_t start = name.starts_with('.');
    return std::string(name.substr(start, name.find(".ors") + 4 - start));
}

}  // namespace

Result<HomePath> RuleSetCache::resolve_beside(const Home& home, std::string_view path) {
    // Wider than the pattern in `entry_behind`: any version and any case. It is matched against
    // the resolved path, so that detours through `..` count too.
    static const Pattern kAnyVersion = *Pattern::compile(
        fmt::format("^{}/[.]?[0-9a-f]{{64}}-[^/]*[.]ors([.][^/]*)?$", kFolder), Letters::AnyCase);
    HomePath resolved = TRY(home.resolve_for_profile(path));
    if (kAnyVersion.matches(resolved.text()))
        return fail(ErrorKind::PermissionDenied, "profile cannot access protected host state");
    return resolved;
}

std::string RuleSetCache::entry_of(const RuleProviderConfig& config,
                                   std::string_view digest) const {
    const auto& [behavior, format] = std::tie(config.behavior, config.format);
    // An unset behavior may still turn out to be domains, so it gets an entry, marked `auto`. The
    // `ors` format is already compact and gains nothing.
    if (behavior.value_or(RuleSetBehavior::Domain) != RuleSetBehavior::Domain) return {};
    if (format == RuleSetFormat::Ors) return {};
    return fmt::format("{}-{}-{}-{}-{}.ors", digest, behavior ? word_of(*behavior) : "auto",
                       format ? word_of(*format) : "auto", kVersion, kRevision);
}

std::shared_ptr<const RuleSet> RuleSetCache::load(const std::string& entry) const {
    const auto path = path_of(*home_, entry);
    const auto file = path ? home_->read(*path, kLongestFile) : fail(path.error());
    if (!file) return nullptr;
    auto set = read_ors(*file, RuleSetBehavior::Domain, kLongestUnpacked);
    if (set) return std::make_shared<const RuleSet>(std::move(*set));
    (void)home_->remove_file(*path);  // it will be written again
    return nullptr;
}

void RuleSetCache::keep(const std::map<std::string, std::shared_ptr<const RuleSet>>& used) const {
    for (const auto& [entry, set] : used) {
        // An entry marked `auto` may have turned out to hold something other than domains; that
        // isn't written.
        const auto* domains = std::get_if<DomainSet>(&set->content);
        const auto path = path_of(*home_, entry);
        if (!domains || (path && home_->inspect(*path))) continue;
        const std::string file = write_ors(*domains, set->rule_count);
        // Reads its own output back first, since an entry that `load` can't read would be deleted
        // and written anew time after time.
        if (!read_ors(file, RuleSetBehavior::Domain, kLongestUnpacked)) continue;  // odd names
        const auto saved = path ? home_->save(*path, as_bytes(file)) : fail(path.error());
        if (!saved)
            log_warning("[Provider] cannot cache a compiled rule set: {}", saved.error().text());
    }

    const auto files = home_->list(kFolder);
    if (!files && files.error().kind != ErrorKind::NotFound)
        log_warning("[Provider] cannot list cached rule sets: {}", files.error().text());
    if (!files) return;
    for (const auto& [name, is_folder] : *files) {
        const std::string entry = entry_behind(name);
        // A temporary file counts as the entry it was to become, so it stays while that entry is
        // in use.
        if (is_folder || entry.empty() || used.contains(entry)) continue;
        const auto path = path_of(*home_, name);
        const auto removed = path ? home_->remove_file(*path) : fail(path.error());
        if (!removed)
            log_warning("[Provider] cannot remove a cached rule set: {}", removed.error().text());
    }
}

}  // namespace torvale
