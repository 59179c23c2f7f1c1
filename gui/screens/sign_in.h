#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "account/account.h"
#include "account/site.h"
#include "async/task_scope.h"
#include "async/task_slot.h"
#include "cells/watch.h"
#include "kit/layers/floats.h"
#include "toolkit/view/view.h"

namespace torvale {

// The pages of somebody who isn't signed in: he signs in, signs up, or sets a new password. They
// begin anew whenever somebody has signed in.
class SignIn {
  public:
    struct Parts {
        Account* account;
        Site* site;
        Floats* floats;
        TaskScope scope;
        std::string api;  // where signing in by browser begins
        std::function<bool(const std::string& url)> open_browser;
        bool is_trial = false;  // where everybody may sign in
    };
    explicit SignIn(Parts parts);

    View view();

  private:
    struct Form;
    struct FormPage;
    using FormRef = std::shared_ptr<Form>;
    enum class Kind : uint8_t { SignIn, SignUp, ResetPassword };

    void open(Kind kind, std::string email = "");
    void back();
    void submit(FormRef form);
    void sign_in_by_browser(FormRef form);
    void send_code(FormRef form);

    Task<> run(FormRef form);
    Task<Result<>> carry_out(FormRef form);
    Task<Result<>> sign_in(FormRef form);
    Task<> follow_browser(FormRef form);
    Task<> get_code(FormRef form);

    View page(FormRef form);
    View code_row(FormRef form);
    View browser_button(FormRef form);
    View legal_line() const;

    const Parts parts_;
    Cell<std::vector<FormRef>> route_;  // the last is on top
    TaskSlot browser_;                  // somebody is signing in there
    Watch watch_;
};

}  // namespace torvale
