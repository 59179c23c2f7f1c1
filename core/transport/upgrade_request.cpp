#include "transport/upgrade_request.h"

#include <algorithm>
#include <array>
#include <map>
#include <utility>

#include "base/base64.h"
#include "base/number.h"
#include "base/percent.h"
#include "base/random.h"
#include "links/link_url.h"
#include "transport/borrowed_looks.h"

namespace torvale {

Result<UpgradeRequest> UpgradeRequest::make(const WebSocketSettings& settings, std::string host) {
    UpgradeRequest request;
    request.host_ = std::move(host);
    request.headers_ = RequestHeaders(settings.headers);
    request.headers_.set("Connection", "Upgrade");
    request.headers_.set("Upgrade", "websocket");
    request.early_header_ = settings.early_data_header;
    request.early_limit_ = settings.max_early_data;
    request.borrows_looks_ = settings.borrows_looks && !request.headers_.find("Host");
    request.is_raw_ = settings.raw_upgrade;
    request.is_hasty_ = settings.raw_upgrade_fast_open;

    const std::string_view written =
        std::string_view(settings.path).substr(0, settings.path.find('#'));
    const size_t mark = std::min(written.find('?'), written.size());
    auto path = percent_decode_strict(written.substr(0, mark));
    if (!path) return fail(ErrorKind::InvalidInput, "ws-opts.path: invalid URL escape");
    request.path_ = path->starts_with('/') ? std::move(*path) : "/" + *path;
    // Taken as it is, but for what would end the target.
    for (const char c : written.substr(std::min(mark + 1, written.size())))
        request.query_ +=
            uint8_t(c) <= ' ' || c == 0x7f ? percent_encode({&c, 1}, "") : std::string(1, c);

    // A limit for early data may stand in the path, which the server doesn't get to see then.
    LinkQuery query = LinkQuery::parse(request.query_);
    if (const auto limit = parse_written_number<int64_t>(query.first("ed"))) {
        request.early_limit_ = size_t(std::max<int64_t>(*limit, 0));
        request.early_header_ = "Sec-WebSocket-Protocol";
        query.remove("ed");
        request.query_.clear();
        for (const auto& [name, value] :
             std::multimap<std::string, std::string>(query.pairs.begin(), query.pairs.end())) {
            if (!request.query_.empty()) request.query_ += '&';
            request.query_ += percent_encode_query(name) + "=" + percent_encode_query(value);
        }
    }
    return request;
}

Result<std::string> UpgradeRequest::write(std::optional<Bytes> early) const {
    RequestHeaders headers = headers_;
    std::string path = path_;
    if (is_web_socket()) {
        std::array<uint8_t, 16> key;
        fill_random(key);
        headers.set("Sec-WebSocket-Key", to_base64(key));
        headers.set("Sec-WebSocket-Version", "13");
    }
    if (early) {
        const std::string text = to_base64(*early, Base64::UrlSafe);
        if (early_header_.empty())
            path += text;
        else
            headers.set(early_header_, text);
    }
    std::string target = percent_encode(path, "$&+,/:;=@");
    if (!query_.empty()) target += "?" + query_;
    if (!borrows_looks_) return headers.write_head("GET", target, host_);
    const std::string* agent = headers.find("User-Agent");
    if (!agent || agent->empty()) headers.set("User-Agent", any_browser());
    return headers.write_head("GET", target, any_content_host());
}

Result<> UpgradeRequest::check(const http::ResponseHead& answer) {
    if (answer.status == 101 && answer.headers.has_token("Connection", "upgrade") &&
        answer.headers.has_token("Upgrade", "websocket"))
        return {};
    return fail(ErrorKind::Other,
                "unexpected status: " + std::to_string(answer.status) + " " + answer.reason);
}

}  // namespace torvale
