/*
 * Keeps the account's vault in a sealed file. `load` has to come before `save`, as it chooses the
 * key: the keyring's where that is asked and gives one, else the program's own. A prefix in the
 * clear says that the keyring's key sealed the file, so `load` knows which key it needs before it
 * opens anything.
 */
#include "account/vault.h"

#include <algorithm>
#include <chrono>

#include "async/race.h"
#include "async/runtime.h"
#include "base/base64.h"
#include "log/log.h"
#include "settings/keep_damaged.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr const char* kFile = "account.dat";
constexpr uint64_t kLongest = 4 << 20;
constexpr std::string_view kByKeyring = "keyring ";
constexpr auto kKeyringLimit = 2min;  // the user may have to type his password

// A keyring that fails and a key of the wrong length come to the same: no key.
std::optional<SealingKey> read_key(const Result<std::string>& text) {
    const auto bytes = text ? from_base64(*text) : fail(text.error());
    if (!bytes || bytes->size() != SealingKey::kSize) return {};
    return SealingKey::of(std::span<const uint8_t, SealingKey::kSize>(*bytes));
}

}  // namespace

VaultFile::VaultFile(std::shared_ptr<const Home> home, KeyringKey keyring_key)
    : home_(std::move(home)), keyring_key_(std::move(keyring_key)) {}

Task<AccountVault> VaultFile::load() {
    const auto stored =
        co_await run_blocking([home = home_] { return home->read(kFile, kLongest); });
    // Only a missing file counts as a fresh start; after other failures it returns before a key is
    // chosen.
    if (!stored && stored.error().kind != ErrorKind::NotFound) {
        log_warning("account: {} stays as it is: {}", kFile, stored.error().text());
        co_return AccountVault();
    }
    std::string_view text = stored ? std::string_view(*stored) : "";
    const bool is_keyrings = text.starts_with(kByKeyring);
    if (is_keyrings) text.remove_prefix(kByKeyring.size());

    const auto own_key = co_await run_blocking([home = home_] { return SealingKey::load(*home); });
    // For a file under the program's own key the keyring isn't asked, as that might want a
    // password, and so the file stays under that key.
    if (is_keyrings || text.empty())
        key_ = read_key(co_await timeout(kKeyringLimit, keyring_key_()));
    is_keyrings_ = key_.has_value();
    if (!is_keyrings_ && own_key) key_ = *own_key;
    if (is_keyrings && !is_keyrings_) {
        log_warning("account: the keyring is closed, so {} stays as it is for now", kFile);
        co_return AccountVault();
    }
    if (!key_ || text.empty()) co_return AccountVault();

    // `text` lacks the prefix; what is set aside when this fails is `*stored`, the whole file.
    auto vault = json::read<AccountVault>(key_->open(text));
    if (!vault) {
        co_await run_blocking(
            [home = home_, content = *stored] { keep_damaged(*home, kFile, content); });
        co_return AccountVault();
    }
    co_return *std::move(vault);
}

// False stands for a failed write alone: without a key nothing is written and it's true.
Task<bool> VaultFile::save(AccountVault vault) {
    if (!key_) co_return true;
    std::string text = is_keyrings_ ? std::string(kByKeyring) : "";
    text += key_->seal(json::write(vault));
    const auto saved = co_await run_blocking(
        [home = home_, text = std::move(text)] { return home->save(kFile, as_bytes(text)); });
    if (!saved) log_warning("account: the sign-in isn't kept: {}", saved.error().text());
    co_return saved.has_value();
}

}  // namespace torvale
