#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "account/browser_sign_in.h"
#include "account/service.h"
#include "account/vault.h"
#include "async/shared_run.h"
#include "async/task.h"
#include "async/task_slot.h"
#include "base/error.h"
#include "cells/cell.h"
#include "json/value.h"

namespace torvale {

enum class AccountPhase : uint8_t {
    Starting,  // nobody knows yet, or the account's data are being loaded
    SignedOut,
    Ready,
    Failed,  // signed in, but the data can't be loaded
};

struct AccountState {
    AccountPhase phase = AccountPhase::Starting;
    std::optional<int64_t> user;  // who is signed in
    std::string email;
    std::optional<std::string> credential;         // of this computer, for the nodes
    std::shared_ptr<const json::Value> bootstrap;  // the nodes and what's left of the traffic
    std::shared_ptr<const Error> problem;          // why the data can't be loaded

    // This computer isn't registered, as the account has as many as it may: so many, or 0 when the
    // service didn't say.
    std::optional<int64_t> device_limit;

    bool was_signed_out = false;  // by the service, and not by the user

    bool operator==(const AccountState&) const = default;
};

// Nobody is signed in, or somebody else since the request began.
struct NotSignedIn : ErrorCause {
    std::string text() const override { return "nobody is signed in"; }
};

struct SignUp {
    std::string email;
    std::string code;  // from the mail
    std::string password;
    std::string invite_code;  // may be empty
};

enum class CheckPurpose : uint8_t { SignUp, ResetPassword, SignIn };
constexpr std::array<std::string_view, 3> words(CheckPurpose) {
    return {"REGISTER_CODE", "RESET_CODE", "LOGIN"};
}

struct CheckAnswer {
    struct Point {
        int64_t x = 0;
        int64_t time = 0;  // milliseconds since the first
    };
    std::string id;  // of the puzzle
    int64_t x = 0;
    std::vector<Point> track;
};

// The user's account with the service: he signs in once, and stays so until he signs out or the
// service ends it. Registers this computer with the account, and keeps its data. Lives as long as
// the program; a call that is dropped may still take effect.
class Account {
  public:
    Account(Service service, VaultFile file, std::string computer);

    Cell<AccountState> state;

    Task<> start();    // with who was signed in last; once, and before anything else
    Task<> prepare();  // loads the account's data anew, and tells in `state` how that ended

    Task<Result<>> sign_in(std::string email, std::string password, std::string check = "");
    Task<Result<>> sign_up(SignUp form);
    Task<Result<>> sign_in_with(SignInTicket ticket);
    Task<> sign_out();  // here at once; the service is told until this ends

    // As the program exits: keeps who is signed in, also where his tokens are just being renewed.
    Task<> close();

    // Mails a code, which sign_up or reset_password then want. `check`: the ticket of a puzzle.
    Task<Result<>> send_code(CheckPurpose purpose, std::string email, std::string check);
    Task<Result<>> reset_password(std::string email, std::string code, std::string password);

    // A puzzle that tells people from programs, and the ticket for solving it.
    Task<Result<json::Value>> get_check(CheckPurpose purpose);
    Task<Result<std::string>> pass_check(CheckAnswer answer);

    Task<Result<json::Value>> site_config();

    // In the name of who is signed in.
    Task<Result<json::Value>> ask(std::string method, std::string path,
                                  std::optional<json::Value> body = {});

  private:
    void publish(auto change);
    void change_vault(auto change);
    Task<> keep_saved();
    Task<bool> save();

    Task<Result<>> enter(ServiceRequest request, const char* how);
    Task<Result<>> leave();
    void end_session(bool by_service);
    Task<Result<std::string>> token(std::string refused = "");
    Task<Result<>> refresh();

    Task<Result<>> load();
    Task<Result<>> register_device();
    Task<Result<>> remove_orphans(json::Value::Array devices, int64_t since);
    void adopt(AccountDevice device);
    json::Value computer() const;

    Service service_;
    VaultFile file_;
    const std::string computer_;
    AccountVault vault_;
    uint64_t sessions_ = 0;  // that have begun since the program did
    bool is_saved_ = true;
    SharedRun<bool> saving_;
    TaskSlot keeping_saved_;
    SharedRun<Result<>> refreshing_;
    SharedRun<Result<>> loading_;
    SharedRun<Result<>> leaving_;
};

}  // namespace torvale
