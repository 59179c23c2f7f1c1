/*
 * Puts account errors into sentences for the user and checks what he typed into forms.
 * `explain_account` goes through the possible causes in order: a refusal by the service, one from
 * the browser sign-in, silence, then the time limit; what none of them explains gets a general
 * sentence. The form checks return a sentence or, when nothing is wrong, an empty string.
 */
#include "account/explain.h"

#include <algorithm>

#include "account/account.h"
#include "base/text.h"
#include "texts/account.h"
#include "texts/texts.h"

namespace torvale {
namespace {

const texts::Text* find_text(std::string_view code) {
    static constexpr std::pair<std::string_view, const texts::Text*> kTexts[] = {
        {"INVALID_CREDENTIALS", &texts::wrong_login},
        {"EMAIL_TAKEN", &texts::email_taken},
        {"CODE_INVALID", &texts::code_invalid},
        {"RATE_LIMITED", &texts::too_many_attempts},
        {"VALIDATION_FAILED", &texts::wrong_fields},
        {"FORBIDDEN", &texts::account_disabled},
        {"CAPTCHA_REQUIRED", &texts::please_check},
        {"CAPTCHA_FAILED", &texts::not_quite},
        {"REGISTER_LIMIT", &texts::too_many_sign_ups},
        {"EMAIL_DOMAIN_BLOCKED", &texts::email_blocked},
        {"TICKET_INVALID", &texts::ticket_invalid},
        {"GOOGLE_EMAIL_CONFLICT", &texts::google_conflict},
        {"GOOGLE_EMAIL_UNVERIFIED", &texts::google_unverified},
        {"GOOGLE_FAILED", &texts::google_failed},
    };
    const auto found = std::ranges::find(kTexts, code, [](const auto& text) { return text.first; });
    return found == std::end(kTexts) ? nullptr : found->second;
}

// As many UTF-16 units, which is how the service counts.
size_t length_of(std::string_view text) {
    size_t length = 0;
    // A UTF-8 continuation byte adds nothing, the first byte of a character one, and that of a
    // four-byte character two, as UTF-16 needs a pair for it: "é" counts 1, a four-byte emoji 2.
    for (const char c : text)
        length += (c & 0xC0) != 0x80 ? 1 + ((c & 0xF8) == 0xF0) : 0;
    return length;
}

}  // namespace

bool may_pass(const Error& error) {
    const auto* refusal = error.find<ServiceRefusal>();
    return error.find<NoAnswer>() || (refusal && refusal->status >= 500);
}

std::string explain_account(const Error& error) {
    if (const auto* refusal = error.find<ServiceRefusal>()) {
        // Without a time to wait the code falls to the table, whose sentence is given no time.
        if (refusal->code == "RATE_LIMITED" && refusal->retry_after)
            return texts::too_many_attempts_for(refusal->retry_after->count());
        if (const auto* text = find_text(refusal->code)) return (*text)();
        // Only a refused refresh means that the session is over; a 401 or 403 elsewhere isn't
        // taken for a sign-out. A code in the table has been explained before this.
        const bool is_sign_out = refusal->status == 401 || refusal->status == 403;
        if (is_sign_out && refusal->request == "POST /api/v1/auth/refresh")
            return texts::signed_out();
        return refusal->status >= 500 ? texts::service_busy() : texts::something_wrong();
    }
    if (const auto* refusal = error.find<SignInRefusal>())
        if (const auto* text = find_text(refusal->code)) return (*text)();
    if (const auto* silence = error.find<NoAnswer>())
        return silence->was_untrusted ? texts::not_trusted() : texts::no_network();
    if (error.kind == ErrorKind::TimedOut) return texts::google_late();
    return texts::something_wrong();
}

std::string find_email_error(std::string_view email) {
    email = trim(email);
    const auto parts = split_once(email, "@");
    const size_t dot = parts ? parts->second.rfind('.') : email.npos;
    const bool is_one = parts && !parts->first.empty() && length_of(email) <= 254 &&
                        email.find_first_of(" \t\r\n") == email.npos &&
                        parts->second.find('@') == email.npos && dot != email.npos && dot > 0 &&
                        dot + 1 < parts->second.size();
    return is_one ? "" : texts::wrong_email();
}

std::string find_code_error(std::string_view code) {
    code = trim(code);
    const bool is_one = code.size() == 6 && code.find_first_not_of("0123456789") == code.npos;
    return is_one ? "" : texts::wrong_code();
}

std::string find_password_error(std::string_view password) {
    // Not trimmed, unlike the other two: spaces are part of a password. Both 8 and 72 pass.
    const size_t length = length_of(password);
    if (length < 8) return texts::password_short();
    return length > 72 ? texts::password_long() : "";
}

}  // namespace torvale
