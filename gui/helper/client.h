#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "async/task.h"
#include "base/clock.h"
#include "base/error.h"
#include "ipc/helper.h"

namespace torvale {

// Where the GUI finds the service and what belongs to it.
struct HelperPlaces {
    std::string own_folder;  // the GUI's: with the manifest, and the service to be installed
    std::string installed_folder = ipc::kHelperFolder;
    std::string runtime_folder = ipc::kHelperRuntimeFolder;
};

// Why the service didn't do as it was asked. An error with it has the system's code, if one was
// behind it.
struct HelperRefusal : ErrorCause {
    HelperRefusal(std::string c, std::string m, std::string d = "null")
        : code(std::move(c)), message(std::move(m)), details(std::move(d)) {}
    std::string text() const override;

    // The service's own words, such as "coreVerificationFailed", or "invalidSessionId",
    // "invalidResponse", "unexpectedStatus", "transportError".
    std::string code;
    std::string message;
    std::string details;
};

// Whom else of the computer's users the service works for now, by his name, if for anybody. Blocks.
std::optional<std::string> other_owner(const HelperPlaces& places);

// Whether it's worth waiting for a service that doesn't answer: it is there, and this user's.
// Blocks.
bool is_installed(const HelperPlaces& places);

enum class HelperReadiness : uint8_t { Ready, NotReady, ManifestMissing };

struct HelperReply;

// Asks the service that starts the core with the rights for the network device. Only a service that
// runs as this user is told anything.
class HelperClient {
  public:
    explicit HelperClient(HelperPlaces places) : places_(std::move(places)) {}

    const HelperPlaces& places() const { return places_; }

    // Whether a service runs that came with this program, as did the core that it would start. The
    // log says what is missing, unless that is expected.
    Task<HelperReadiness> readiness(std::optional<Clock::duration> limit = {},
                                    bool is_expected = true);

    // `address` is where the GUI waits for the core, `token` what the core must prove to know.
    Task<Result<ipc::HelperStarted>> start(std::string address, std::string token);
    Task<Result<>> stop(std::string token);  // fine if that core doesn't run

    // How the core has ended by itself, and its last words. Absent until the service knows.
    Task<std::optional<std::string>> core_end();

  private:
    Task<Result<std::string>> find_fault(std::string digest);
    Task<Result<HelperReply>> ask(std::string request, Clock::duration limit);

    const HelperPlaces places_;
};

// The digest of the core that came with the GUI; absent without a good manifest. Blocks.
std::optional<std::string> read_core_digest(const std::string& own_folder);

}  // namespace torvale
