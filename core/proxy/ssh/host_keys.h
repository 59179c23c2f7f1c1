#pragma once

#include <memory>
#include <optional>
#include <string>

#include "base/error.h"
#include "platform/home.h"
#include "ssh/public_key.h"

namespace torvale {

// The keys that servers showed the first time, by "host:port": nodes change their names. They lie
// in one file of the home directory. The functions block.
class HostKeys {
  public:
    explicit HostKeys(std::shared_ptr<const Home> home) : home_(std::move(home)) {}

    std::optional<ssh::PublicKey> find(const std::string& server) const;

    // Remembers the first key of a server. False: it has shown another one before. Fails where the
    // file can't be read: nobody knows then.
    Result<bool> is_known(const std::string& server, const ssh::PublicKey& key) const;

  private:
    const std::shared_ptr<const Home> home_;  // null: nothing is remembered
};

// As a user reads it who is to judge the key. Only he knows whether his server has a new one.
Error refuse_host_key(const ssh::PublicKey& key, bool another_was_remembered);

}  // namespace torvale
