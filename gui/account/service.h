#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "async/task.h"
#include "base/error.h"
#include "json/value.h"
#include "settings/preferences.h"
#include "web/fetch.h"

namespace torvale {

// Where the account service is. Each address is encrypted or on this computer.
struct ServiceAddresses {
    std::vector<std::string> apis;  // in the order in which they are tried; at least one
    std::string web;                // of its pages
    std::string authority;          // PEM: whom to trust about its nodes, besides the usual ones

    // What the program was built for, unless the environment names another one in
    // QUILLMONT_SERVICE, and the file of its authority in QUILLMONT_AUTHORITY: people try the
    // program with a service of their own.
    static ServiceAddresses find();

    // Those of a list with commas that can be used, without a "/" at their ends.
    static std::vector<std::string> read_list(std::string_view list);

    std::string page(std::string_view language, std::string_view name) const {
        return web + "/" + std::string(language) + "/" + std::string(name);
    }
};

struct ServiceRequest {
    std::string method;
    std::string path;  // "/api/v1/devices"
    std::optional<json::Value> body = {};
    std::string token = {};   // of who is signed in
    bool may_repeat = false;  // does no harm when it's carried out twice; always so for GET, DELETE
};

// The service answered, and said no.
struct ServiceRefusal : ErrorCause {
    std::string request;  // "POST /api/v1/auth/login"
    int status = 0;
    std::string code;     // "INVALID_CREDENTIALS"
    json::Value details;  // an object
    std::optional<std::chrono::seconds> retry_after;

    std::string text() const override;
};

// No address of the service gave an answer.
struct NoAnswer : ErrorCause {
    std::string request;
    bool may_have_arrived = false;
    bool was_untrusted = false;  // somebody answered who couldn't prove to be the service

    std::string text() const override;
};

// Puts questions to the service, at the address that answered last or else at the others. What may
// have been carried out already isn't sent to another one.
class Service {
  public:
    Service(std::vector<std::string> apis, PreferencesFile* preferences, Fetch fetch);

    // The answer's JSON; null where it has none. The error's cause is a ServiceRefusal or NoAnswer.
    Task<Result<json::Value>> ask(ServiceRequest request);

  private:
    const std::vector<std::string> apis_;
    PreferencesFile& preferences_;
    const Fetch fetch_;
};

}  // namespace torvale
