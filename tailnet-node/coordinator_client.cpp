#include "tailnet-node/coordinator_client.h"

#include <fmt/format.h>

#include "base/text.h"
#include "http/head.h"
#include "net/stream_reader.h"

namespace torvale::tailnet {
namespace {

constexpr size_t kLongestHead = 16 * 1024;
constexpr size_t kLongestNews = 16 << 20;

// The answer's body lasts until the connection ends.
Task<Result<>> ask(Stream* stream, StreamReader* reader, const http::Url* url,
                   std::string_view path, const JoinRequest* request) {
    const std::string body = json::write(*request);
    const std::string message =
        fmt::format("POST {} HTTP/1.0\r\nHost: {}\r\nContent-Length: {}\r\n\r\n{}", path,
                    url->host_header(), body.size(), body);
    CO_TRY(co_await stream->write(as_bytes(message)));
    const auto head = CO_TRY(co_await http::read_response_head(reader, kLongestHead));
    if (head.status != 200)
        co_return fail(ErrorKind::PermissionDenied,
                       fmt::format("the coordinator answers {}", head.status));
    co_return Result<>{};
}

}  // namespace

Task<Result<>> follow_coordinator(std::unique_ptr<Stream> stream, http::Url url,
                                  JoinRequest request, std::function<void(Netmap)> hear) {
    StreamReader reader(*stream);
    CO_TRY(co_await ask(stream.get(), &reader, &url, "/join", &request));
    for (size_t searched = 0;;) {
        const std::string_view text = as_text(reader.buffered());
        const size_t end = text.find('\n', searched);
        if (end != text.npos) {
            hear(CO_TRY(json::read<Netmap>(text.substr(0, end))));
            reader.consume(end + 1);
            searched = 0;
            continue;
        }
        searched = text.size();
        if (searched > kLongestNews) co_return fail(ErrorKind::InvalidData, "endless news");
        CO_TRY(co_await reader.more());
    }
}

Task<Result<>> leave_network(std::unique_ptr<Stream> stream, http::Url url, JoinRequest request) {
    StreamReader reader(*stream);
    co_return co_await ask(stream.get(), &reader, &url, "/leave", &request);
}

}  // namespace torvale::tailnet
