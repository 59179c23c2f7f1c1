#include "dns/fake_ip_store.h"

#include <array>
#include <chrono>
#include <utility>

#include "async/race.h"
#include "async/runtime.h"
#include "dns/dns_core.h"
#include "log/log.h"
#include "platform/home.h"

namespace torvale {
namespace {

using dns::FakeIpPool;

constexpr std::chrono::minutes kSaveAfter{5};

struct StoredPool {
    const char* file;
    std::shared_ptr<FakeIpPool> pool;  // may be null
};

std::array<StoredPool, 2> pools_of(const std::shared_ptr<DnsEngine>& engine) {
    const auto core = std::dynamic_pointer_cast<dns::DnsCore>(engine);
    const dns::FakeIps none;
    const dns::FakeIps& pools = core ? core->fake_ips() : none;
    return {{{"fake-ip.cache", pools.v4}, {"fake-ip6.cache", pools.v6}}};
}

Task<> changed(std::shared_ptr<FakeIpPool> pool) {
    if (pool) co_return co_await pool->changed();
    co_await sleep(Clock::duration::max());
}

Task<> save(StoredPool stored, std::shared_ptr<const Home> home) {
    auto image = stored.pool ? stored.pool->image() : std::nullopt;
    if (!image) co_return;
    const uint64_t version = image->version;
    const auto saved = co_await run_blocking([home, file = stored.file, image = std::move(*image)] {
        return home->save(file, image.bytes);
    });
    if (saved) {
        stored.pool->mark_saved(version);
    } else {
        log_warning("[FakeIP] save {}/{} failed: {}", home->path(), stored.file,
                    saved.error().text());
    }
}

}  // namespace

Task<> load_fake_ips(std::shared_ptr<DnsEngine> engine, std::shared_ptr<const Home> home) {
    for (const StoredPool& stored : pools_of(engine)) {
        if (!stored.pool || stored.pool->was_used()) continue;
        const auto file =
            co_await run_blocking([home, name = stored.file] { return home->read(name); });
        if (file && !stored.pool->restore(as_bytes(*file)))
            log_warning("[FakeIP] {} belongs to another range or is damaged, starting empty",
                        stored.file);
    }
}

Task<> keep_fake_ips_saved(std::shared_ptr<DnsEngine> engine, std::shared_ptr<const Home> home,
                           Token token) {
    const auto pools = pools_of(engine);
    engine.reset();
    for (bool is_last = false; !is_last;) {
        const auto some_time_after_a_change = [](auto v4, auto v6) -> Task<> {
            (void)co_await race(changed(v4), changed(v6));
            co_await sleep(kSaveAfter);
        };
        (void)co_await race(token.wait(), some_time_after_a_change(pools[0].pool, pools[1].pool));
        is_last = token.is_cancelled();
        for (const StoredPool& stored : pools)
            co_await save(stored, home);
    }
}

}  // namespace torvale
