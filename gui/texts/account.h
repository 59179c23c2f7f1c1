/*
 * Holds the English and Chinese wordings for logging in, signing up, resetting a password, the
 * slider puzzle and what the account service refuses. Each is a compile-time constant whose
 * constructor rejects an empty wording or a different number of {} in the two languages, so such a
 * slip doesn't compile. Called without values, one gives its wording in the current language as it
 * stands; one with {} must be called with its values, which go in from left to right. The names
 * share a namespace with the other headers of texts, so a new one must not be taken there.
 */
#pragma once

#include "texts/text.h"

// What the program says about the user's account, and while he signs in.
namespace torvale::texts {

inline constexpr Text log_in{"Log in", "登录"};
// The daily amount stands here and in why_sign_up, in both languages. The compiler compares only
// the {} and not such numbers, so all four wordings have to be changed together.
inline constexpr Text why_log_in{
    "Log in to use quillmont. Every account gets 500 MB of free data a day.",
    "登录后才能使用。每个账号每天有 500 MB 免费流量。"};
inline constexpr Text trial_log_in{"This is a trial: any email and password let you in.",
                                   "这是试用：任何邮箱和密码都可以登录。"};
inline constexpr Text email{"Email", "邮箱"};
inline constexpr Text password{"Password", "密码"};
inline constexpr Text password_empty{"Password cannot be empty", "密码不能为空"};
inline constexpr Text by_google{"Continue with Google", "用 Google 登录"};
// This and the next are the two outcomes of signing in by browser. Both send the user back to the
// program, as nothing more is to be done on the page.
inline constexpr Text signed_in_by_browser{"You're signed in. Go back to quillmont.",
                                           "登录完成，请回到 quillmont。"};
inline constexpr Text not_signed_in_by_browser{
    "You aren't signed in. Go back to quillmont and try again.",
    "登录没有完成，请回到 quillmont 重试。"};
inline constexpr Text forgot_password{"Forgot password?", "忘记密码？"};
inline constexpr Text no_account{"No account yet? Sign up", "还没有账号？注册"};
// Explains a window that the keyring opens, and tells that cancelling there still leaves a way to
// log in.
inline constexpr Text keyring_asks{
    "quillmont keeps your login in your keyring. Unlock that in the window that asks for its "
    "password, or cancel there and log in without it.",
    "quillmont 把登录信息保存在系统密钥环中。请在弹出的窗口里输入密码解锁，或取消后直接登录。"};
inline constexpr Text signed_out{"You've been logged out. Please log in again.",
                                 "登录已失效，请重新登录。"};

inline constexpr Text sign_up{"Sign up", "注册"};
inline constexpr Text why_sign_up{"500 MB of free data every day. No card needed.",
                                  "每天 500 MB 免费流量，不用绑卡。"};
// The 8 is said again in password_short; another limit has to change both, in both languages.
inline constexpr Text first_password{"Password (at least 8 characters)", "密码（至少 8 位）"};
inline constexpr Text invite_code{"Invite code (optional)", "邀请码（选填）"};
// This and the next four are pieces of one sentence, joined in this order: “By signing up, you
// agree to the Terms of Service and Privacy Policy.” The English pieces carry their own spaces at
// the joints and the Chinese ones need none, so nothing may be trimmed or put between them.
inline constexpr Text by_signing_up{"By signing up, you agree to the ", "注册即表示同意"};
inline constexpr Text terms{"Terms of Service", "服务条款"};
inline constexpr Text and_the{" and ", "和"};
inline constexpr Text privacy{"Privacy Policy", "隐私政策"};
inline constexpr Text full_stop{".", "。"};
inline constexpr Text has_account{"Already have an account? Log in", "已有账号？登录"};
inline constexpr Text code_sent{"A code has been sent to {}.", "验证码已发送到 {}。"};

inline constexpr Text reset_password{"Reset password", "找回密码"};
inline constexpr Text new_password{"New password", "新密码"};
inline constexpr Text password_reset{"Your password has been reset. Log in with your new password.",
                                     "密码已重设，请用新密码登录。"};

inline constexpr Text code{"Verification code", "验证码"};
inline constexpr Text get_code{"Get code", "获取验证码"};
// Takes the seconds as a bare number, since the unit is in the text: 30 gives “Resend in 30s”.
inline constexpr Text get_code_later{"Resend in {}s", "{} 秒后重发"};
inline constexpr Text wrong_email{"Enter a valid email address", "请输入正确的邮箱"};
inline constexpr Text password_short{"Use at least 8 characters", "密码至少 8 位"};
// With password_short this words a range of 8 to 72 that includes both ends: 72 characters are
// fine, 73 are too many.
inline constexpr Text password_long{"Use at most 72 characters", "密码最多 72 位"};
// Asks for the right form, six digits; code_invalid is for a code that has the form but is wrong
// or too old.
inline constexpr Text wrong_code{"Enter the 6-digit code", "请输入 6 位数字验证码"};

// The puzzle that tells people from programs.
inline constexpr Text security_check{"Security check", "安全验证"};
inline constexpr Text new_puzzle{"New puzzle", "换一张"};
inline constexpr Text how_to_solve{"Drag the slider so the piece fits the gap.",
                                   "拖动滑块，让拼图块对准缺口。"};
// The slider has to answer to these keys wherever this is shown: a change of keys has to change
// the text, too.
inline constexpr Text solve_by_keys{
    "Keyboard: arrow keys move (Shift for faster), Enter to confirm.",
    "键盘：方向键移动（按住 Shift 更快），回车确认。"};
inline constexpr Text puzzle_slider{"Puzzle slider", "拼图滑块"};
inline constexpr Text drag_right{"Drag to the right", "向右拖动"};
inline constexpr Text loading{"Loading…", "正在加载…"};
inline constexpr Text no_puzzle{"Couldn't load the check. Try again.", "加载失败，请重试。"};
inline constexpr Text checking_puzzle{"Checking…", "正在验证…"};
// Promises a new puzzle, so the old one has to be replaced when this is said.
inline constexpr Text not_quite{"Not quite. Try this new one.", "没有对准，请再试一次。"};
inline constexpr Text solved{"Done", "验证通过"};

// Why the account service doesn't do something.
inline constexpr Text wrong_login{"Incorrect email or password.", "邮箱或密码不正确。"};
inline constexpr Text email_taken{"This email is already registered. Log in instead.",
                                  "这个邮箱已经注册过，请直接登录。"};
inline constexpr Text code_invalid{"The code is wrong or has expired.", "验证码不正确或已过期。"};
// For a wait whose length is known, as a bare number of seconds. Without a number use
// too_many_attempts: called with no value, this one would show the braces.
inline constexpr Text too_many_attempts_for{"Too many attempts. Try again in {} seconds.",
                                            "操作太频繁，请 {} 秒后再试。"};
inline constexpr Text too_many_attempts{"Too many attempts. Try again later.",
                                        "操作太频繁，请稍后再试。"};
inline constexpr Text wrong_fields{"Some fields aren't valid. Check them and try again.",
                                   "填写的内容不符合要求，请检查后重试。"};
inline constexpr Text account_disabled{"This account has been disabled.", "这个账号已被停用。"};
inline constexpr Text please_check{"Please complete the security check.", "请先完成安全验证。"};
inline constexpr Text too_many_sign_ups{
    "Too many accounts were created from this network today. Try again tomorrow.",
    "今天这个网络注册的账号太多了，请明天再试。"};
inline constexpr Text email_blocked{
    "This email provider isn't supported. Use another email address.",
    "不支持这个邮箱服务商，请换一个邮箱。"};
inline constexpr Text ticket_invalid{"The sign-in link has expired. Try again.",
                                     "登录链接已失效，请重试。"};
// The address has an account, so this points to the password. google_unverified points to signing
// up by email instead; swapping them would send the user to a step that fails.
inline constexpr Text google_conflict{
    "This email already has an account. Log in with your password.",
    "这个邮箱已经注册过，请用密码登录。"};
inline constexpr Text google_unverified{
    "Your Google email isn't verified. Sign up with email instead.",
    "你的 Google 邮箱没有验证，请改用邮箱注册。"};
inline constexpr Text google_failed{"Google sign-in didn't complete. Try again or use email.",
                                    "Google 登录没有完成，请重试或改用邮箱。"};
inline constexpr Text google_late{"Google sign-in timed out. Try again.",
                                  "Google 登录超时，请重试。"};
inline constexpr Text service_busy{"The server is busy. Try again later.",
                                   "服务器暂时不可用，请稍后再试。"};
inline constexpr Text no_network{"Network error. Check your connection and try again.",
                                 "网络连接失败，请检查网络后重试。"};
// Mentions the clock because certificates are valid between two dates: a computer set years back
// takes a good one for not yet valid. no_network is for a connection that wasn't made at all.
inline constexpr Text not_trusted{
    "Secure connection failed. The connection may be intercepted. Check this computer's date and "
    "time, too.",
    "安全连接失败，连接可能被拦截。也请检查本机的日期和时间。"};

// Notices about the account, where the program is used.
inline constexpr Text device_limit{
    "This account can be signed in on up to {} phones or computers. Remove the ones you no longer "
    "use from your account on the website, then try again.",
    "这个账号最多可在 {} 台手机或电脑上登录。请在官网的用户中心移除不再使用的，然后重试。"};
// Says the same as device_limit without the number, for when the limit isn't known.
inline constexpr Text some_device_limit{
    "This account is signed in on as many phones and computers as it allows. Remove the ones you "
    "no longer use from your account on the website, then try again.",
    "这个账号登录的手机和电脑已达上限。请在官网的用户中心移除不再使用的，然后重试。"};
inline constexpr Text open_website{"Open website", "打开官网"};
inline constexpr Text no_service{"Can't reach the server", "暂时连不上服务器"};
// Only makes sense after no_service, which names the trouble; this adds what to do and what isn't
// affected.
inline constexpr Text rest_works{
    "Check your network and try again. The rest of the app still works.",
    "请检查网络后重试。其他功能不受影响。"};
// Has the same English as get_vip_data in texts.h but other Chinese. Text compares both languages,
// so the two are unequal and can't replace each other.
inline constexpr Text buy_data{"Get VIP data", "购买 VIP 流量"};

}  // namespace torvale::texts
