#include "dns/https_message.h"

#include <fmt/format.h>

#include "base/base64.h"
#include "dns/upstream.h"

namespace torvale::dns {

std::string https_path(const http::Url& server, const Message& query) {
    std::string path = server.path.substr(0, server.path.find('?'));
    if (path.empty()) path = "/";
    return path + "?dns=" + to_base64(encode(query), Base64::UrlSafe);
}

Result<> check_https_status(std::string_view status, const std::string& server) {
    if (status == "200") return {};
    return fail(ErrorKind::Other,
                fmt::format("expected status 200, got {} from {}", status, server));
}

Task<Result<std::vector<uint8_t>>> read_https_body(std::function<Task<Result<Buffer>>()> read,
                                                   std::string_view too_long) {
    constexpr size_t kLongest = UINT16_MAX;
    std::vector<uint8_t> body;
    for (;;) {
        const Buffer piece = CO_TRY(co_await read());
        if (piece.empty()) co_return body;
        if (body.size() + piece.size() > kLongest)
            co_return fail(ErrorKind::Other, std::string(too_long));
        body.insert(body.end(), piece.data().begin(), piece.data().end());
    }
}

Result<Message> read_https_answer(const Message& query, Bytes body) {
    Message answer = TRY(decode(body));
    if (answer.id != query.id)
        return fail(ErrorKind::InvalidData, "dns response id does not match its query");
    if (!is_answer_to(query, answer))
        return fail(ErrorKind::InvalidData, "dns response does not match its query");
    return answer;
}

}  // namespace torvale::dns
