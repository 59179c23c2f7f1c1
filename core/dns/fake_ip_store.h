#pragma once

#include <memory>

#include "async/event.h"
#include "async/task.h"
#include "dns/engine.h"

// Fake addresses in files of the home, so that what clients have learned holds beyond a restart.
namespace torvale {

class Home;

// Fills the pools that nobody has used yet.
Task<> load_fake_ips(std::shared_ptr<DnsEngine> engine, std::shared_ptr<const Home> home);

// Saves changes five minutes later, and what is left when the token is cancelled. Then it ends.
Task<> keep_fake_ips_saved(std::shared_ptr<DnsEngine> engine, std::shared_ptr<const Home> home,
                           Token token);

}  // namespace torvale
