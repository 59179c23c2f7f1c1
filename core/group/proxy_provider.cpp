#include "group/proxy_provider.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "async/runtime.h"
#include "base/clock.h"
#include "base/text.h"
#include "group/health_check.h"
#include "http/server.h"
#include "log/log.h"
#include "proxy/catalogue/build_node.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;
using Phase = ResourceUpdate::Phase;

EntryPtr make_entry(const NodeEntry& node, const std::string& provider) {
    auto entry = std::make_shared<Entry>();
    entry->provider = provider;
    if (const auto* refused = std::get_if<RefusedNode>(&node.node)) {
        entry->name = refused->name;
        entry->what = UnsupportedNode{refused->type, refused->reason};
        return entry;
    }
    const auto& config = std::get<NodeConfig>(node.node);
    entry->name = config.name;
    auto outbound = build_node(config);
    if (outbound)
        entry->what = std::move(*outbound);
    else
        entry->what = UnsupportedNode{config.type, outbound.error().text()};
    return entry;
}

Task<Result<>> append(std::string* text, Buffer piece) {
    *text += as_text(piece.data());
    co_return Result<>{};
}

// How long to wait after so many failures in a row.
Clock::duration retry_delay(uint32_t failures, Clock::duration most) {
    return std::min<Clock::duration>(
        most, std::min<Clock::duration>(most, 10s) * (int64_t(1) << std::min(failures, 32u)));
}

}  // namespace

ProxyProvider::ProxyProvider(StoredProvider stored, Services services)
    : config_(std::move(stored.config)),
      file_(std::move(stored.file)),
      services_(std::move(services)),
      subscription_(stored.subscription) {
    if (stored.content) install(std::move(*stored.content));
}

void ProxyProvider::install(ProviderContent content) {
    std::vector<EntryPtr> entries;
    entries.reserve(content.nodes.size());
    for (const NodeEntry& node : content.nodes)
        entries.push_back(make_entry(node, config_.name));
    entries_ = std::move(entries);
    by_name_.clear();
    for (const EntryPtr& entry : entries_)
        by_name_.emplace(entry->name, entry);
    digest_ = std::move(content.digest);
    updated_at_ = content.updated_at;
    ++version_;
}

EntryPtr ProxyProvider::find(std::string_view name) const {
    const auto found = by_name_.find(name);
    return found == by_name_.end() ? nullptr : found->second;
}

void ProxyProvider::report(Phase phase, std::string message) const {
    if (services_.events)
        services_.events->deliver(
            ResourceUpdate{ResourceKind::ProxyProvider, config_.name, phase, std::move(message)});
}

Task<Result<>> ProxyProvider::update() {
    if (is_updating_) co_return fail(ErrorKind::Other, "external provider is updating");
    struct Running {
        ProxyProvider& provider;
        bool is_over = false;
        ~Running() {
            provider.is_updating_ = false;
            if (!is_over) provider.report(Phase::Failed, "superseded");
        }
    };
    const auto self = shared_from_this();
    is_updating_ = true;
    Running running{*this};
    report(Phase::Updating);
    const auto changed = co_await pull();
    running.is_over = true;
    if (!changed) {
        report(Phase::Failed, changed.error().text());
        log_warning("[Provider] {} pull error: {}", config_.name, changed.error().text());
        co_return fail(changed.error());
    }
    report(*changed ? Phase::Updated : Phase::Unchanged);
    if (*changed)
        log_info("[Provider] {}'s content update", config_.name);
    else
        log_debug("[Provider] {}'s content doesn't change", config_.name);
    if (*changed && services_.changed) services_.changed();
    if (*changed && check) check->run_now();
    co_return Result<>{};
}

Task<Result<bool>> ProxyProvider::pull() {
    const auto* source = std::get_if<ProviderFetch>(&config_.source);
    if (!source && !file_)
        co_return fail(ErrorKind::InvalidInput, "an inline provider has no content to read");
    std::shared_ptr<const std::string> fetched;
    if (source) {
        fetched = std::make_shared<const std::string>(CO_TRY(co_await fetch(source)));
        if (digest_of(*fetched) == digest_) {
            updated_at_ = Clock::wall();
            co_return false;
        }
    }
    const auto self = shared_from_this();
    auto content = CO_TRY(co_await run_blocking([self, fetched]() -> Result<ProviderContent> {
        if (!fetched) return load_provider_file(self->config_, *self->services_.home, *self->file_);
        return ProviderContent{
            TRY(read_provider_nodes(self->config_, *fetched)), digest_of(*fetched), {}};
    }));
    content.updated_at = Clock::wall();
    if (content.digest == digest_) {
        updated_at_ = content.updated_at;
        co_return false;
    }
    if (fetched) CO_TRY(co_await save(std::move(fetched)));
    install(std::move(content));
    co_return true;
}

Task<Result<std::string>> ProxyProvider::fetch(const ProviderFetch* source) {
    if (!services_.fetcher) co_return fail(ErrorKind::Unsupported, "nothing can be downloaded yet");
    FetchRequest request{.url = source->url, .proxy = source->proxy};
    request.size_limit = size_limit_of(config_);
    for (const auto& [name, values] : source->headers)
        for (const std::string& value : values)
            request.headers.emplace_back(name, value);
    std::string body;
    const FetchResponse response = CO_TRY(co_await services_.fetcher->fetch(
        std::move(request), [&body](Buffer piece) { return append(&body, std::move(piece)); }));
    for (const auto& [name, value] : response.headers)
        if (name == "subscription-userinfo") co_await keep_subscription(value);
    if (response.status / 100 != 2)
        co_return fail(ErrorKind::Other,
                       fmt::format("{} {}", response.status, http::reason_of(response.status)));
    co_return body;
}

Task<> ProxyProvider::keep_subscription(std::string text) {
    if (text.size() > kLongestSubscriptionInfo) {
        log_warning(
            "[Provider] {} ignore oversized subscription-userinfo: length limit exceeded (limit {} "
            "bytes)",
            config_.name, kLongestSubscriptionInfo);
        co_return;
    }
    subscription_ = parse_subscription_info(text);
    const auto kept = co_await run_blocking(
        [home = services_.home, file = *file_, text = std::move(text)]() -> Result<> {
            TRY(home->save(TRY(subscription_file_of(file, *home)), as_bytes(text)));
            return {};
        });
    if (!kept)
        log_debug("[Provider] {} keep subscription info: {}", config_.name, kept.error().text());
}

Task<Result<>> ProxyProvider::save(std::shared_ptr<const std::string> content) {
    const auto saved =
        CO_TRY(co_await run_blocking([home = services_.home, file = *file_, content] {
            return home->save(file, as_bytes(*content));
        }));
    if (saved.risk)
        log_warning("[Provider] {} cache replaced but directory sync failed: {}", config_.name,
                    saved.risk->text());
    co_return Result<>{};
}

Task<> ProxyProvider::keep_up_to_date() {
    if (!std::holds_alternative<ProviderFetch>(config_.source)) {
        if (file_) co_await follow_file();
        co_return;
    }
    const Clock::duration interval = std::chrono::seconds(config_.interval);
    const Clock::duration age =
        updated_at_ ? std::max<Clock::duration>(Clock::wall() - *updated_at_, 0s) : 0s;
    Clock::duration wait = interval - std::min(age, interval);
    if (!updated_at_ || (config_.interval && age > interval))
        wait = co_await update() ? interval : retry_delay(0, interval);
    for (uint32_t failures = 0; config_.interval;) {
        co_await sleep(wait);
        failures = co_await update() ? 0 : failures + 1;
        wait = failures ? retry_delay(failures, interval) : interval;
    }
}

// Reads the file again whenever it has changed and rests.
Task<> ProxyProvider::follow_file() {
    using Facts = std::optional<std::pair<uint64_t, std::chrono::system_clock::time_point>>;
    const auto look = [this] {
        return run_blocking([home = services_.home, file = *file_]() -> Facts {
            const auto facts = home->inspect(file);
            if (!facts) return {};
            return std::pair(facts->size, facts->modified);
        });
    };
    Facts known = co_await look();
    for (;;) {
        co_await sleep(2s);
        Facts now = co_await look();
        if (!now || now == known) continue;
        for (Facts before; before != now;) {
            before = std::exchange(now, {});
            co_await sleep(100ms);
            now = co_await look();
        }
        known = now;
        (void)co_await update();
    }
}

}  // namespace torvale
