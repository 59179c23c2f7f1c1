#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "async/task.h"
#include "base/error.h"
#include "json/json.h"
#include "platform/home.h"
#include "settings/sealing_key.h"

namespace torvale {

// This computer, as the account knows it. The nodes let it in by its token.
struct AccountDevice {
    int64_t id = 0;
    std::string token;

    bool operator==(const AccountDevice&) const = default;

    void describe(json::Record& record) {
        record("id", id);
        record("token", token);
    }
};

// Somebody is signed in.
struct Session {
    int64_t user = 0;
    std::string email;
    std::string access_token;
    int64_t access_expires_at = 0;  // seconds since 1970
    std::string refresh_token;      // good for one pair of new tokens
    std::optional<AccountDevice> device;

    bool operator==(const Session&) const = default;

    void describe(json::Record& record) {
        record("user_id", user);
        record("email", email);
        record("access_token", access_token);
        record("access_expires_at", access_expires_at);
        record("refresh_token", refresh_token);
        record("device", device);
    }
};

// What the program remembers of accounts from one run to the next.
struct AccountVault {
    std::optional<Session> session;

    // By user: what this computer was when he was signed in last. The service may still know it.
    std::map<std::string, AccountDevice> known_devices;

    // When this computer was last sent to be registered, while nobody knows whether it was.
    std::optional<int64_t> registering_since;

    bool operator==(const AccountVault&) const = default;

    void describe(json::Record& record) {
        record("session", session);
        record.or_default("known_devices", known_devices);
        record("pending_device_since", registering_since);
    }
};

// The vault's file, sealed with a key that the desktop's keyring holds or, where there is none,
// with that of the settings. What the keyring has sealed stays as it is while the keyring is
// closed: the next run may find it open. Somebody who signs in all the same would have to do so
// again and again, so his vault gets the settings' key, and keeps it.
class VaultFile {
  public:
    // Gives the keyring's key, in base64, and makes it at the first use. It may ask the user to
    // open the keyring.
    using KeyringKey = std::function<Task<Result<std::string>>()>;

    VaultFile(std::shared_ptr<const Home> home, KeyringKey keyring_key);

    Task<AccountVault> load();

    // One at a time. False: trying again may help. Without a key there is nothing to try.
    Task<bool> save(AccountVault vault);

  private:
    const std::shared_ptr<const Home> home_;
    const KeyringKey keyring_key_;
    std::optional<SealingKey> key_;  // absent: nothing can be saved
    bool is_keyrings_ = false;       // the key
};

}  // namespace torvale
