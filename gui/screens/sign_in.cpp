/*
 * Shows the pages of a signed-out user as a stack of forms and carries out what is typed in them.
 * The views read the cells of a form, and the buttons lead through submit, send_code or
 * sign_in_by_browser to tasks that call the account and write the outcome back into the same form.
 * Tasks hold the form by shared pointer, so one may end on a form that has already left the stack.
 * The stack stays non-empty after construction: back spares the first page, and the steps that
 * erase push a new page first.
 */
#include "screens/sign_in.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "account/explain.h"
#include "async/loop.h"
#include "base/character.h"
#include "base/text.h"
#include "kit/controls/button.h"
#include "kit/forms/text_field.h"
#include "kit/glyphs/glyphs.h"
#include "kit/pages/page.h"
#include "screens/check_dialog.h"
#include "texts/account.h"
#include "texts/texts.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr size_t kLongestEmail = 320, kLongestPassword = 72, kLongestInvite = 32, kCodeLength = 6;
// This is both the wait after a code was sent and the least number that the width of the button is
// measured with.
constexpr int kCodeAgain = 60;  // seconds

// An empty text means that there is nothing to show, so assigning Message() wipes the line under
// the fields.
struct Message {
    std::string text;
    bool is_error = false;
    bool operator==(const Message&) const = default;
};

// The user has closed the puzzle.
struct CheckRefused : ErrorCause {
    std::string text() const override { return "the security check was closed"; }
};

// CheckRefused is known in this file alone, so it's picked out before the rest goes to
// explain_account.
std::string explain(const Error& error) {
    return error.find<CheckRefused>() ? texts::please_check() : explain_account(error);
}

}  // namespace

// The state of one page. Its kind is fixed for life, so going from signing in to signing up means
// opening another form, not changing this one.
struct SignIn::Form {
    Form(Kind k, size_t key, std::string typed) : kind(k), key(key), email(std::move(typed)) {}

    const Kind kind;
    const size_t key;
    Cell<std::string> email, password, code, invite;
    // is_busy lasts as long as run does, while signing in by browser leaves it alone.
    // is_asking_for_code covers both the puzzle and the request that follows it.
    Cell<bool> is_busy, is_asking_for_code;
    // submit sets the first and send_code the second, so asking for a code complains of a bad
    // email but not of a password still to be typed.
    Cell<bool> shows_errors, shows_email_error;  // of what is typed: not before it's needed
    Cell<Message> message;
    Cell<int> wait;  // seconds until the next code can be asked for
    TaskSlot counting;

    std::string email_error() const {
        return *shows_errors || *shows_email_error ? find_email_error(*email) : "";
    }
    // When signing in, the password merely has to be there; the rules of find_password_error are
    // for one being chosen. So "abc" passes here on the sign-in page, whatever those rules say.
    std::string password_error() const {
        if (!*shows_errors) return "";
        if (kind != Kind::SignIn) return find_password_error(*password);
        return password->empty() ? texts::password_empty() : "";
    }
    std::string code_error() const {
        return *shows_errors && kind != Kind::SignIn ? find_code_error(*code) : "";
    }
    // Until shows_errors is set, the password and the code count as good whatever they hold, so
    // submit sets it before it asks.
    bool is_good() const {
        return email_error().empty() && password_error().empty() && code_error().empty();
    }

    // From 60 this shows 60 at once, 59 after a second and 0 after a minute, which code_row takes
    // as leave to ask again. It holds a bare this, not a FormRef, so it must not outlive the form;
    // it runs in the form's own slot.
    Task<> count_down(int seconds) {
        for (wait = seconds; *wait > 0; wait = *wait - 1)
            co_await sleep(1s);
    }
};

// One entry of the stack. The page is put together when the returned function runs, so the cells
// of the form are read then and not in build.
struct SignIn::FormPage {
    SignIn* owner;
    FormRef form;
    // Members are initialized in the order of declaration, so form has to stand above this. The
    // number tells apart two pages of the same kind.
    size_t key = form->key;
    View build() const {
        return [owner = owner, form = form] { return owner->page(form); };
    }
};

// watch_ is declared last in the class, so parts_ and route_ exist before its callbacks can use
// them, and it's destroyed before they are.
SignIn::SignIn(Parts parts)
    : parts_(std::move(parts)),
      watch_([this] { return parts_.account->state->user; },
             [this](const auto&) {
                 // The new page goes on before the old ones are erased, and the erasing spares the
                 // last: a stack of three becomes four and then one. In the other order end() - 1
                 // would keep an old form with what was typed in it.
                 open(Kind::SignIn);
                 route_.edit([](auto& route) { route.erase(route.begin(), route.end() - 1); });
             }) {
    open(Kind::SignIn);
}

void SignIn::open(Kind kind, std::string email) {
    // One counter serves all instances, so no two forms share a key even across them. The first
    // form gets 1.
    static size_t last_key = 0;
    const auto form = std::make_shared<Form>(kind, ++last_key, std::move(email));
    route_.edit([&](auto& route) { route.push_back(form); });
    // The page doesn't wait for this: browser_button gives an empty view until has_google is true.
    parts_.scope.spawn_until_cancelled(parts_.site->load());  // what there is to sign in with
}

// Leaving a page doesn't stop what was begun on it. The task keeps its own pointer to the form,
// and run checks later whether that form is still on top.
void SignIn::back() {
    route_.edit([](auto& route) {
        if (route.size() > 1) route.pop_back();  // two may come before the next frame
    });
}

View SignIn::view() {
    return [this] {
        std::vector<View> pages;
        for (const FormRef& form : *route_)
            pages.push_back(FormPage{this, form});
        return Pages{.on_back = [this] { back(); }, .children = std::move(pages)};
    };
}

// The first check matters for the Enter key, which page leaves connected while a form is busy; the
// button is off by then.
void SignIn::submit(FormRef form) {
    if (*form->is_busy) return;
    form->shows_errors = true;
    // shows_errors has to be set before this, as the fields have no errors of their own password
    // and code until then.
    lead_to_error();
    if (form->is_good()) parts_.scope.start_until_cancelled(run(std::move(form)));
}

// Both outcomes end with is_busy cleared, or the buttons of this form would stay off for good.
Task<> SignIn::run(FormRef form) {
    browser_.drop();  // the user has changed his mind
    form->is_busy = true;
    form->message = Message();
    const auto done = co_await carry_out(form);
    form->is_busy = false;
    // Success in signing in or up needs nothing here: once the user of the account changes, watch_
    // replaces the pages.
    if (!done) {
        form->message = Message{explain(done.error()), true};
    } else if (form->kind == Kind::ResetPassword && route_->back() == form) {
        // This happens only while the form is still on top; if the user has gone back meanwhile,
        // the stack is left as it is.
        const std::string email(trim(*form->email));
        open(Kind::SignIn, email);
        route_->back()->message = Message{texts::password_reset()};
        // The new page is on top by now, so the finished one is second from the end: sign-in,
        // reset, sign-in becomes sign-in, sign-in.
        route_.edit([](auto& route) { route.erase(route.end() - 2); });
    }
}

// This is no coroutine but hands on the task of the account or of sign_in. Its own pointer is gone
// once it returns, and run keeps the form alive while the task goes on.
Task<Result<>> SignIn::carry_out(FormRef form) {
    Account& account = *parts_.account;
    switch (form->kind) {
        case Kind::SignUp:
            return account.sign_up({*form->email, *form->code, *form->password, *form->invite});
        case Kind::ResetPassword:
            return account.reset_password(*form->email, *form->code, *form->password);
        case Kind::SignIn:
            break;
    }
    return sign_in(std::move(form));
}

Task<Result<>> SignIn::sign_in(FormRef form) {
    // Copied before the first wait, so the second attempt sends the same pair even if the fields
    // are edited during the puzzle.
    const std::string email = *form->email, password = *form->password;
    auto done = co_await parts_.account->sign_in(email, password);
    const auto* refusal = done ? nullptr : done.error().find<ServiceRefusal>();
    // refusal is null after success and after an error of another cause, so both go back as they
    // are. Just this one code leads to the puzzle, and the result of the second attempt is final,
    // so a submit shows the puzzle at most once.
    if (!refusal || refusal->code != "CAPTCHA_REQUIRED") co_return done;
    const auto ticket = co_await check_person(parts_.floats, parts_.account, CheckPurpose::SignIn);
    // Whatever kept check_person from giving a ticket, the user is told to do the check.
    if (!ticket) co_return fail({ErrorKind::Cancelled, std::make_shared<CheckRefused>()});
    co_return co_await parts_.account->sign_in(email, password, *ticket);
}

// That may take minutes, or never end: the page can be used meanwhile, and the button again.
void SignIn::sign_in_by_browser(FormRef form) {
    form->message = Message();
    // is_busy stays unset, so the form can still be submitted; run then drops this task.
    browser_.start(follow_browser(std::move(form)));
}

// As in run, success is left to watch_. A failure is written to the form this began on, even if
// another page is on top by then.
Task<> SignIn::follow_browser(FormRef form) {
    auto ticket =
        co_await sign_in_by({parts_.api, std::string(code_of(*language)), parts_.open_browser});
    Result<> done;
    if (ticket)
        done = co_await parts_.account->sign_in_with(*std::move(ticket));
    else
        done = fail(ticket.error());
    // A cancelled attempt says nothing.
    if (!done && done.error().kind != ErrorKind::Cancelled)
        form->message = Message{explain(done.error()), true};
}

// The email alone is judged here. Nothing in this method stops a second request; code_row does
// that by taking the action from the button.
void SignIn::send_code(FormRef form) {
    form->shows_email_error = true;
    lead_to_error();
    if (form->email_error().empty()) parts_.scope.start_until_cancelled(get_code(std::move(form)));
}

Task<> SignIn::get_code(FormRef form) {
    // The row with this button is shown for signing up and resetting only, so what isn't the one
    // is the other.
    const auto purpose =
        form->kind == Kind::SignUp ? CheckPurpose::SignUp : CheckPurpose::ResetPassword;
    form->is_asking_for_code = true;
    const auto ticket = co_await check_person(parts_.floats, parts_.account, purpose);
    Result<> sent;
    if (ticket) sent = co_await parts_.account->send_code(purpose, *form->email, *ticket);
    // Cleared before the early return, so somebody who closed the puzzle can ask again at once,
    // with neither a message nor a wait.
    form->is_asking_for_code = false;
    if (!ticket) co_return;
    int wait = kCodeAgain;
    if (sent) {
        form->message = Message{texts::code_sent(trim(*form->email))};
    } else {
        form->message = Message{explain(sent.error()), true};
        const auto* refusal = sent.error().find<ServiceRefusal>();
        // A refusal whose retry_after counts 30 makes the button wait 30; any other failure gives
        // 0, which starts no countdown and leaves the button on.
        wait = refusal && refusal->retry_after ? int(refusal->retry_after->count()) : 0;
    }
    if (wait > 0) form->counting.start(form->count_down(wait));
}

// The button is as wide as the wider of its two names, with the seconds measured as 60 at least.
// With 9 left it's therefore as wide as with 60, while a wait of 300 is measured as 300.
View SignIn::code_row(FormRef form) {
    const int wait = *form->wait;
    // Both are needed: the flag covers the time up to the answer, the seconds the time after it.
    const bool can_ask = wait == 0 && !*form->is_asking_for_code;
    const auto ask = [this, form] { send_code(form); };
    // The field beside it stays as it is while the seconds go by.
    const double width =
        std::max(TextButton::width_for(texts::get_code()),
                 TextButton::width_for(texts::get_code_later(std::max(wait, kCodeAgain))));
    return Row{.gap = 8,
               .align = 0,
               .children = {TextField{.text = &form->code,
                                      .name = texts::code(),
                                      .error = form->code_error(),
                                      .most = kCodeLength,
                                      .takes = is_digit},
                            Frame{.top = 7,
                                  .child = TextButton{
                                      wait > 0 ? texts::get_code_later(wait) : texts::get_code(),
                                      can_ask ? std::function<void()>(ask) : nullptr, width}}}};
}

View SignIn::browser_button(FormRef form) {
    if (!*parts_.site->has_google) return {};
    const auto start = [this, form] { sign_in_by_browser(form); };
    return Frame{
        .width = fill,
        .top = 12,
        .child = OutlinedButton{texts::by_google(),
                                *form->is_busy ? nullptr : std::function<void()>(start), fill}};
}

View SignIn::legal_line() const {
    // The tap keeps the bare pointer to page, so it has to be a string literal or something else
    // that lasts.
    const auto link = [this](std::string name, const char* page) {
        return Press{.name = name,
                     .on_tap = [this, page] { parts_.site->open_page(page); },
                     .role = Role::link,
                     .look = PressLook::fade,
                     .radius = 4,
                     .ring_outside = true,
                     .child = Text{name, type::footnote, theme().mark}};
    };
    const auto text = [](std::string text) {
        return Text{text, type::footnote, theme().soft, any_lines, 0.5};
    };
    const View line =
        Flow{.align = 0.5,
             .children = {link(texts::terms(), "terms"), text(texts::and_the()),
                          link(texts::privacy(), "privacy"), text(texts::full_stop())}};
    return Frame{.width = fill,
                 .top = 16,
                 .child = Column{.align = 0.5, .children = {text(texts::by_signing_up()), line}}};
}

View SignIn::page(FormRef form) {
    const Kind kind = form->kind;
    const bool is_first = route_->front() == form, is_busy = *form->is_busy;
    // This and text_button capture by reference and must be used up before page returns. go and
    // the other actions run later, so they hold the form by value.
    const auto unless_busy = [&](std::function<void()> act) { return is_busy ? nullptr : act; };
    const std::function<void()> go = [this, form] { submit(form); };
    const auto text_button = [&](const texts::Text& name, std::function<void()> act) {
        return Frame{.width = fill, .top = 12, .child = TextButton{name(), unless_busy(act)}};
    };
    const std::string title = kind == Kind::SignIn   ? texts::log_in()
                              : kind == Kind::SignUp ? texts::sign_up()
                                                     : texts::reset_password();
    const std::string password = kind == Kind::SignIn   ? texts::password()
                                 : kind == Kind::SignUp ? texts::first_password()
                                                        : texts::new_password();
    std::vector<View> rows{Gap{35}};
    if (kind != Kind::ResetPassword) {
        // A trial has one text for both kinds, so it's asked about first.
        const std::string about = parts_.is_trial        ? texts::trial_log_in()
                                  : kind == Kind::SignIn ? texts::why_log_in()
                                                         : texts::why_sign_up();
        rows.push_back(Text{about, type::subheadline, theme().soft, any_lines});
        rows.push_back(Gap{20});
    }
    // Exactly one of email and password asks for the focus: the email while it's empty, otherwise
    // the password, as on the page that follows a reset.
    rows.push_back(TextField{.text = &form->email,
                             .name = texts::email(),
                             .error = form->email_error(),
                             .most = kLongestEmail,
                             .takes_focus = form->email->empty()});
    if (kind != Kind::SignIn) {
        rows.push_back(Gap{12});
        // Passed as a function, so the seconds are read when the row is built and not by page
        // itself.
        rows.push_back([this, form] { return code_row(form); });
    }
    rows.push_back(Gap{12});
    // Enter submits from the last field of the page. When signing up that is the invite code, so
    // here it does nothing.
    rows.push_back(TextField{.text = &form->password,
                             .name = password,
                             .error = form->password_error(),
                             .most = kLongestPassword,
                             .secret = true,
                             .takes_focus = !form->email->empty(),
                             .on_enter = kind == Kind::SignUp ? nullptr : go});
    if (kind == Kind::SignUp) {
        rows.push_back(Gap{12});
        // There is no error to show, as is_good doesn't look at the invite code and it may stay
        // empty.
        rows.push_back(TextField{.text = &form->invite,
                                 .name = texts::invite_code(),
                                 .most = kLongestInvite,
                                 .takes = is_letter_or_digit,
                                 .on_enter = go});
    }
    // The notice of having been signed out gives way to any message of the form itself.
    const Message message =
        form->message->text.empty() && kind == Kind::SignIn && parts_.account->state->was_signed_out
            ? Message{texts::signed_out()}
            : *form->message;
    if (!message.text.empty())
        rows.push_back(
            Frame{.top = 12,
                  .child = Text{message.text, type::footnote,
                                message.is_error ? theme().mark : theme().soft, any_lines}});
    rows.push_back(Gap{20});
    rows.push_back(FilledButton{title, unless_busy(go), fill});
    if (kind != Kind::ResetPassword) rows.push_back([this, form] { return browser_button(form); });
    if (kind == Kind::SignIn) {
        const auto reset = [this, form] {
            open(Kind::ResetPassword, std::string(trim(*form->email)));
        };
        rows.push_back(text_button(texts::forgot_password, reset));
        // Takes back the 12 that text_button puts above the next one, so the two buttons lie close
        // together.
        rows.push_back(Gap{-12});
        rows.push_back(text_button(texts::no_account, [this] { open(Kind::SignUp); }));
    }
    if (kind == Kind::SignUp) {
        rows.push_back(legal_line());
        rows.push_back(text_button(texts::has_account, [this] { open(Kind::SignIn); }));
    }

    const View back_button = BarButton{texts::back(), glyphs::back, [this] { back(); }};
    return Page{.bar = {.lead = is_first ? View() : back_button,
                        .title = Heading{title, is_first ? type::page_title : type::headline}},
                .children = {Frame{.width = fill, .child = Column{.children = std::move(rows)}}}};
}

}  // namespace torvale
