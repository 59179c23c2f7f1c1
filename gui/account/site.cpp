/*
 * Asks what the service offers and opens pages of its web site in the browser. For a page of the
 * user's own it fetches a URL with a ticket, opens it only if `is_handoff` accepts it, and falls
 * back to the plain page otherwise.
 */
#include "account/site.h"

#include "log/log.h"
#include "texts/text.h"
#include "web/url.h"

namespace torvale {

Task<> Site::load() {
    if (loaded_ && Clock::now() - *loaded_ < std::chrono::minutes(1)) co_return;
    const auto done = co_await loading_.join([this] { return ask(); });
    if (!done) log_info("site-config failed: {}", done.error().text());
}

Task<Result<>> Site::ask() {
    const json::Value config = CO_TRY(co_await account_.site_config());
    const auto is_on = [&](std::string_view name) {
        const auto* flag = config.find<bool>(name);
        return flag && *flag;
    };
    has_google = is_on("google_enabled");
    sells = is_on("commerce_enabled");
    // Set only after a success, so a failed `load` doesn't hold back the next one.
    loaded_ = Clock::now();
    co_return Result<>{};
}

void Site::open_page(std::string_view name) const {
    open_browser_(addresses_.page(code_of(*language), name));
}

Task<> Site::open_own_page(std::string path) const {
    const auto answer = co_await account_.ask("POST", "/api/v1/auth/web-ticket",
                                              json::Value{json::Value::Object{{"path", {path}}}});
    const auto* url = answer ? answer->find<std::string>("url") : nullptr;
    // In the other case "/app/devices" is opened as "app/devices", since `page` adds the slash
    // itself; `path` mustn't be empty, as `substr(1)` would throw.
    if (url && is_handoff(*url, addresses_.web))
        open_browser_(*url);
    else
        open_page(std::string_view(path).substr(1));  // he has to sign in there
}

bool is_handoff(std::string_view text, std::string_view web) {
    const auto url = Url::parse(text), site = Url::parse(web);
    if (!url || !site || !url->has_origin_of(*site) || url->has_login || !url->query.empty())
        return false;
    // A site at the path "/shop" has its page at "/shop/en/app/handoff"; a bare "/" must not give
    // a double slash.
    const std::string folder = site->path == "/" ? "" : site->path;
    return (url->path == folder + "/zh/app/handoff" || url->path == folder + "/en/app/handoff") &&
           url->fragment.starts_with("ticket=");
}

}  // namespace torvale
