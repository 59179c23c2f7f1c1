#include "upkeep/provider.h"

#include <algorithm>
#include <utility>

#include "async/runtime.h"
#include "base/byte_budget.h"
#include "base/clock.h"
#include "base/hex.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "http/status.h"
#include "log/log.h"
#include "upkeep/retry_delay.h"
#include "upkeep/update_report.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

Task<Result<>> append(std::string* text, Buffer piece) {
    *text += as_text(piece.data());
    co_return Result<>{};
}

}  // namespace

std::string digest_of(std::string_view file) {
    return to_hex(hash_of(Hash::Sha256, as_bytes(file)));
}

uint64_t size_limit_of(const ProviderFetch* fetch) {
    constexpr uint64_t kUsual = 64 << 20;
    return fetch && fetch->size_limit > 0 ? uint64_t(fetch->size_limit) : kUsual;
}

Provider::Provider(Source source, const ProviderFetch* fetch, Services services)
    : source_(std::move(source)),
      fetch_(fetch ? std::optional(*fetch) : std::nullopt),
      services_(std::move(services)) {}

void Provider::set_version(std::string digest, std::chrono::system_clock::time_point updated_at) {
    digest_ = std::move(digest);
    updated_at_ = updated_at;
}

Task<Result<>> Provider::update() {
    return run(pull());
}

Task<Result<>> Provider::load(std::string content) {
    if (!source_.file)
        co_return fail(ErrorKind::InvalidInput, source_.kind == ResourceKind::RuleProvider
                                                    ? "not external provider"
                                                    : "an inline provider takes no side load");
    co_return co_await run(take_foreign(std::move(content)));
}

Task<Result<>> Provider::run(Task<Result<bool>> change) {
    if (is_updating_) co_return fail(ErrorKind::Other, "external provider is updating");
    struct Running {
        bool& flag;
        ~Running() { flag = false; }
    };
    const auto self = shared_from_this();
    is_updating_ = true;
    const Running running{is_updating_};
    UpdateReport report(services_.events, source_.kind, source_.name);
    const auto changed = co_await std::move(change);
    report.finish(changed);
    if (!changed) {
        log_warning("[Provider] {} pull error: {}", source_.name, changed.error().text());
        co_return fail(changed.error());
    }
    if (*changed)
        log_info("[Provider] {}'s content update", source_.name);
    else
        log_debug("[Provider] {}'s content doesn't change", source_.name);
    if (*changed && services_.changed) services_.changed();
    co_return Result<>{};
}

Task<Result<bool>> Provider::pull() {
    if (!fetch_ && !source_.file) {  // all stands in the profile
        updated_at_ = Clock::wall();
        co_return false;
    }
    Content content = CO_TRY(co_await (fetch_ ? fetch() : read_file()));
    co_return co_await take(std::move(content), fetch_.has_value());
}

Task<Result<bool>> Provider::take_foreign(std::string text) {
    CO_TRY(ByteBudget(size_limit_of(fetch_ ? &*fetch_ : nullptr)).spend(text.size()));
    const auto shared = std::make_shared<const std::string>(std::move(text));
    Content content{shared, co_await run_blocking([shared] { return digest_of(*shared); }),
                    Clock::wall()};
    co_return co_await take(std::move(content), true);
}

Task<Result<bool>> Provider::take(Content content, bool to_file) {
    const bool is_new = content.digest != digest_;
    Install install;
    if (is_new) install = CO_TRY(co_await prepare(content.text));
    if (to_file) CO_TRY(co_await save(content));
    if (is_new) install();
    set_version(std::move(content.digest), content.time);
    co_return is_new;
}

Task<Result<Provider::Content>> Provider::fetch() {
    FetchRequest request{.url = fetch_->url, .proxy = fetch_->proxy};
    request.size_limit = size_limit_of(&*fetch_);
    for (const auto& [name, values] : fetch_->headers)
        for (const std::string& value : values)
            request.headers.emplace_back(name, value);
    const auto body = std::make_shared<std::string>();
    const auto failed = [this](Error error) {
        const ErrorKind kind = error.kind;
        return fail(Error(kind, std::make_shared<DownloadFailed>(std::move(error), source_.name)));
    };
    auto response = co_await services_.fetcher->fetch(
        std::move(request), [body](Buffer piece) { return append(body.get(), std::move(piece)); });
    if (!response) co_return failed(response.error());
    co_await take_headers(std::move(response->headers));
    if (auto fine = http::expect_success(response->status); !fine) co_return failed(fine.error());
    co_return Content{body, co_await run_blocking([body] { return digest_of(*body); }),
                      Clock::wall()};
}

Task<Result<Provider::Content>> Provider::read_file() {
    co_return co_await run_blocking(
        [home = services_.home, file = *source_.file]() -> Result<Content> {
            const auto facts = TRY(home->inspect(file));
            const auto text =
                std::make_shared<const std::string>(TRY(home->read(file, size_limit_of(nullptr))));
            return Content{text, digest_of(*text), facts.modified};
        });
}

Task<Result<>> Provider::save(Content content) {
    const auto saved =
        CO_TRY(co_await run_blocking([home = services_.home, file = *source_.file, content] {
            return home->save(file, as_bytes(*content.text));
        }));
    if (saved.risk)
        log_warning("[Provider] {} cache replaced but directory sync failed: {}", source_.name,
                    saved.risk->text());
    co_return Result<>{};
}

Task<> Provider::keep_up_to_date() {
    if (updated_at_) UpdateReport(services_.events, source_.kind, source_.name).finish(true);
    if (fetch_)
        co_await keep_fetching();
    else if (source_.file)
        co_await follow_file();
}

Task<> Provider::keep_fetching() {
    const Clock::duration interval = source_.interval;
    const Clock::duration age =
        updated_at_ ? std::max<Clock::duration>(Clock::wall() - *updated_at_, 0s) : 0s;
    const bool is_stale = interval > 0s && age > interval;
    if (is_stale)
        log_warning("[Provider] {} not updated for a long time, force refresh", source_.name);
    Clock::duration wait = interval - std::min(age, interval);
    if (!updated_at_ || is_stale) wait = co_await update() ? interval : retry_delay(0, interval);
    for (uint32_t failures = 0; interval > 0s;) {
        co_await sleep(wait);
        failures = co_await update() ? 0 : failures + 1;
        wait = failures ? retry_delay(failures, interval) : interval;
    }
}

// Reads the file again whenever it has changed and rests.
Task<> Provider::follow_file() {
    using Facts = std::optional<std::pair<uint64_t, std::chrono::system_clock::time_point>>;
    const auto look = [this] {
        return run_blocking([home = services_.home, file = *source_.file]() -> Facts {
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
