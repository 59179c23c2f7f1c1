#pragma once

#include <functional>
#include <string>

#include "async/task.h"
#include "base/error.h"

namespace torvale {

// What the account service gives a session for. A ticket is worth nothing without its verifier,
// which never leaves this process before.
struct SignInTicket {
    std::string ticket;
    std::string verifier;
};

// The service ended a sign-in: "GOOGLE_EMAIL_CONFLICT".
struct SignInRefusal : ErrorCause {
    explicit SignInRefusal(std::string c) : code(std::move(c)) {}
    std::string text() const override { return code; }

    const std::string code;
};

// Signs in with the user's Google account, which happens in his browser: it comes back to a port
// of this machine. Fails with `TimedOut` after five minutes, and with `Cancelled` if there is no
// browser. Drop it to give up.
struct BrowserSignIn {
    std::string api;       // the service's address
    std::string language;  // "en" or "zh"
    std::function<bool(const std::string& url)> open_browser;
};
Task<Result<SignInTicket>> sign_in_by(BrowserSignIn browser);

}  // namespace torvale
