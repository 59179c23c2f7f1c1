#include "mesh/known_suffixes.h"

#include <algorithm>
#include <utility>

#include "async/runtime.h"
#include "json/json.h"
#include "log/log.h"

namespace torvale::mesh {
namespace {

using Suffixes = std::vector<std::string>;

Result<Suffixes> read(const KnownSuffixes::File& file) {
    constexpr uint64_t kMostBytes = 1 << 20;
    constexpr size_t kLongestName = 253;
    const auto text = file.home->read(file.path, kMostBytes);
    if (!text && text.error().kind == ErrorKind::NotFound) return Suffixes();
    if (!text) return fail(text.error());
    Suffixes suffixes = TRY(json::read<Suffixes>(*text));
    if (std::ranges::any_of(suffixes, [](const auto& one) { return one.size() > kLongestName; }))
        return fail(ErrorKind::InvalidData, "a suffix is longer than a DNS name");
    return suffixes;
}

Result<> write(const KnownSuffixes::File& file, const Suffixes& suffixes) {
    if (suffixes.empty()) {
        const auto removed = file.home->remove_file(file.path);
        if (removed || removed.error().kind == ErrorKind::NotFound) return {};
        return removed;
    }
    const Home::Saved saved = TRY(file.home->save(file.path, as_bytes(json::write(suffixes))));
    if (saved.risk)
        log_warning("a state file was replaced and may not survive a power loss: {}",
                    saved.risk->text());
    return {};
}

}  // namespace

std::shared_ptr<KnownSuffixes> KnownSuffixes::load(File file) {
    auto known = std::make_shared<KnownSuffixes>();
    auto list = read(file);
    if (list)
        known->list_ = *(known->saved_ = std::move(*list));
    else
        log_warning("[Tailscale] the tailnet's remembered DNS suffixes cannot be read: {}",
                    list.error().text());
    known->file_ = std::move(file);
    return known;
}

void KnownSuffixes::replace(Suffixes list, const TaskScope& scope) {
    list_ = std::move(list);
    if (!file_ || is_saving_ || saved_ == list_) return;
    is_saving_ = scope.spawn(holding(shared_from_this(), save()));
}

Task<> KnownSuffixes::save() {
    while (saved_ != list_) {
        const Suffixes list = list_;
        const auto written =
            co_await run_blocking([file = *file_, list] { return write(file, list); });
        if (!written) {
            log_warning("[Tailscale] remembering the tailnet's DNS suffixes failed: {}",
                        written.error().text());
            break;
        }
        saved_ = list;
    }
    is_saving_ = false;
}

}  // namespace torvale::mesh
