#include "providers/provider.h"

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
#include "platform/file_watch.h"
#include "providers/retry_delay.h"
#include "providers/update_report.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

}  // namespace

// One at a time.
class Provider::Update {
  public:
    explicit Update(Provider& provider) : flag_(provider.is_updating_) { flag_ = true; }
    Update(const Update&) = delete;
    ~Update() { flag_ = false; }

  private:
    bool& flag_;
};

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

void Provider::set_version(std::string digest, std::chrono::system_clock::time_point written_at) {
    digest_ = std::move(digest);
    updated_at_ = written_at_ = written_at;
}

bool Provider::has_source_of(const Provider& other) const {
    const auto place = [](const Provider& one) {
        return std::pair(one.fetch_ ? one.fetch_->url : "",
                         one.source_.file ? one.source_.file->text() : "");
    };
    return place(*this) == place(other);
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

void Provider::log_failure(const Error& error, bool is_first) const {
    if (!is_first)
        log_warning("[Provider] {} pull error: {}", source_.name, error.text());
    else if (source_.kind == ResourceKind::RuleProvider)
        log_error("initial rule provider {} error: {}", source_.name, error.text());
    else
        log_warning("initial proxy provider {} error: {}", source_.name, error.text());
}

Task<Result<>> Provider::run(Task<Result<bool>> change, bool is_first) {
    if (is_updating_) co_return fail(ErrorKind::Other, "external provider is updating");
    const auto self = shared_from_this();
    const Update running(*this);
    UpdateReport report(services_.events, source_.kind, source_.name);
    const auto changed = co_await std::move(change);
    report.finish(changed);
    if (!changed) {
        log_failure(changed.error(), is_first);
        co_return fail(changed.error());
    }
    if (*changed)
        log_info("[Provider] {}'s content update", source_.name);
    else
        log_debug("[Provider] {}'s content doesn't change", source_.name);
    co_return Result<>{};
}

Task<Result<bool>> Provider::pull() {
    if (!source_.file) {  // all stands in the profile
        updated_at_ = Clock::wall();
        co_return false;
    }
    const bool is_new = CO_TRY(co_await take(CO_TRY(co_await (fetch_ ? fetch() : read_file()))));
    updated_at_ = Clock::wall();
    co_return is_new;
}

Task<Result<bool>> Provider::take_foreign(std::string text) {
    CO_TRY(ByteBudget(size_limit_of(fetch_ ? &*fetch_ : nullptr)).spend(text.size()));
    const auto staged = CO_TRY(co_await run_blocking(
        [home = services_.home,
         text = std::move(text)]() -> Result<std::shared_ptr<const StagedFile>> {
            const auto file = TRY(StagedFile::create(*home));
            TRY(file->append(as_bytes(text)));
            return file;
        }));
    co_return co_await take(content_of(staged));
}

Provider::Content Provider::content_of(std::shared_ptr<const StagedFile> file) {
    return {[file] { return file->read(); }, file->digest(), {}, file};
}

Task<Result<Provider::Content>> Provider::fetch() {
    FetchRequest request{.url = fetch_->url, .proxy = fetch_->proxy};
    request.size_limit = size_limit_of(&*fetch_);
    for (const auto& [name, values] : fetch_->headers)
        for (const std::string& value : values)
            request.headers.emplace_back(name, value);
    const auto failed = [this](Error error) {
        const ErrorKind kind = error.kind;
        return fail(Error(kind, std::make_shared<DownloadFailed>(std::move(error), source_.name)));
    };
    auto fetched = co_await download(services_.home, services_.fetcher, std::move(request));
    if (!fetched) co_return failed(fetched.error());
    co_await take_headers(std::move(fetched->response.headers));
    if (auto fine = http::expect_success(fetched->response.status); !fine)
        co_return failed(fine.error());
    co_return content_of(fetched->body);
}

Task<Result<Provider::Content>> Provider::read_file() {
    const uint64_t limit = size_limit_of(fetch_ ? &*fetch_ : nullptr);
    Reader read = [home = services_.home, file = *source_.file, limit] {
        return home->read(file, limit);
    };
    co_return co_await run_heavy(
        [home = services_.home, file = *source_.file, read]() -> Result<Content> {
            const auto facts = TRY(home->inspect(file));
            return Content{read, digest_of(TRY(read())), facts.modified, nullptr};
        });
}

Task<Result<bool>> Provider::take(Content content) {
    const bool is_new = content.digest != digest_;
    Install install;
    if (is_new) install = CO_TRY(co_await prepare(content.read));
    if (content.download) {
        content.time = CO_TRY(co_await keep(std::move(content.download)));
        if (fetch_) services_.origins->insert_or_assign(source_.file->text(), fetch_->url);
    }
    set_version(std::move(content.digest), content.time);
    if (is_new) install();
    if (is_new && services_.changed) services_.changed();
    co_return is_new;
}

Task<Result<Provider::Time>> Provider::keep(std::shared_ptr<const StagedFile> download) {
    co_return co_await run_blocking([home = services_.home, file = *source_.file,
                                     name = source_.name,
                                     download = std::move(download)]() -> Result<Time> {
        if (!download->confirm(*home, file).value_or(false)) {
            const auto saved = TRY(home->save(file, download->file()));
            if (saved.risk)
                log_warning("[Provider] {} cache replaced but directory sync failed: {}", name,
                            saved.risk->text());
        }
        return TRY(home->inspect(file)).modified;
    });
}

Task<> Provider::keep_up_to_date() {
    std::optional<FileWatch> changes;  // none is missed from here on
    if (source_.file && !fetch_)
        changes = co_await run_blocking(
            [home = services_.home, file = *source_.file] { return FileWatch(home, {file}); });
    if (source_.file) co_await catch_up();
    if (updated_at_) UpdateReport(services_.events, source_.kind, source_.name).finish(true);
    if (fetch_)
        co_await keep_fetching();
    else if (changes)
        co_await follow_file(std::move(*changes));
}

// While this provider was being built, one of the profile before may have brought something new.
Task<> Provider::catch_up() {
    const auto facts = co_await run_blocking(
        [home = services_.home, file = *source_.file] { return home->inspect(file); });
    if (!facts || facts->modified == written_at_ || is_updating_) co_return;
    const Update running(*this);
    if (auto content = co_await read_file()) (void)co_await take(std::move(*content));
}

// The profile names another URL now than the one that the file came from. What was there before the
// core was started counts as its own.
bool Provider::is_from_elsewhere() const {
    if (!source_.file) return false;
    return services_.origins->try_emplace(source_.file->text(), fetch_->url).first->second !=
           fetch_->url;
}

Task<> Provider::keep_fetching() {
    const Clock::duration interval = source_.interval;
    const Clock::duration longest_pause = interval > 0s ? interval : 24h;
    const Clock::duration age =
        updated_at_ ? std::max<Clock::duration>(Clock::wall() - *updated_at_, 0s) : 0s;
    const bool is_stale = interval > 0s && age > interval;
    if (is_stale)
        log_warning("[Provider] {} not updated for a long time, force refresh", source_.name);
    const bool is_proxy = source_.kind == ResourceKind::ProxyProvider;
    Clock::duration wait = interval - std::min(age, interval);
    if (!updated_at_ || is_stale || is_from_elsewhere())
        wait = co_await run(pull(), !updated_at_ || (is_stale && is_proxy))
                   ? interval
                   : retry_delay(0, longest_pause);
    for (uint32_t failures = 0; interval > 0s || is_from_elsewhere();) {
        co_await wait_long(wait);
        failures = co_await update() ? 0 : failures + 1;
        wait = failures ? retry_delay(failures, longest_pause) : interval;
    }
}

Task<> Provider::follow_file(FileWatch changes) {
    if (!updated_at_) (void)co_await run(pull(), true);
    for (;;) {
        co_await changes.next();
        (void)co_await update();
    }
}

}  // namespace torvale
