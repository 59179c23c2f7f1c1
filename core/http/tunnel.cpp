#include "http/tunnel.h"

#include <utility>

#include "base/ascii_domain.h"
#include "base/number.h"
#include "base/text.h"
#include "http/status.h"

namespace torvale::http {
namespace {

class OverHttp2 final : public SentRequest {
  public:
    using SentRequest::SentRequest;

    Task<Result<ResponseHead>> answer() override {
        return static_cast<Http2Stream&>(*below_).head();
    }
};

class OverHttp3 final : public SentRequest {
  public:
    OverHttp3(std::unique_ptr<Http3Stream> stream, std::shared_ptr<Http3Client> client)
        : SentRequest(std::move(stream)), client_(std::move(client)) {}
    ~OverHttp3() override { below_.reset(); }  // before the client

    Task<Result<ResponseHead>> answer() override {
        for (;;) {
            Headers headers = CO_TRY(co_await static_cast<Http3Stream&>(*below_).receive_fields());
            const auto status = parse_number<uint16_t>(headers.find(":status").value_or(""));
            if (!status) co_return fail(ErrorKind::InvalidData, "an answer without a status");
            if (*status >= 200)
                co_return ResponseHead{.status = *status, .headers = std::move(headers)};
        }
    }

  private:
    const std::shared_ptr<Http3Client> client_;
};

}  // namespace

Task<Result<std::unique_ptr<SentRequest>>> send(std::shared_ptr<Http2Connection> connection,
                                                Http2Request request) {
    CO_TRY(co_await connection->ready());
    const auto length = parse_number<uint64_t>(request.headers.find("Content-Length").value_or(""));
    auto stream = CO_TRY(connection->ask(std::move(request)));
    if (length) stream->ends_after(*length);
    co_return std::make_unique<OverHttp2>(std::move(stream));
}

Task<Result<std::unique_ptr<SentRequest>>> send(std::shared_ptr<Http3Client> client,
                                                Http2Request request) {
    Headers head;
    head.add(":method", request.method);
    if (!request.scheme.empty()) head.add(":scheme", request.scheme);
    head.add(":authority", to_ascii_labels(request.authority));
    if (!request.path.empty()) head.add(":path", request.path);
    for (const auto [name, value] : request.headers)
        head.add(to_lower(name), value);
    auto stream = CO_TRY(co_await client->request(std::move(head))).stream;
    if (!request.has_body) CO_TRY(co_await stream->shutdown());
    co_return std::make_unique<OverHttp3>(std::move(stream), std::move(client));
}

bool is_unseen(const Error& error) {
    constexpr uint64_t kRequestRejected = 0x10b;
    if (error.find<RequestUnseen>()) return true;
    const auto* reset = error.find<quic::StreamReset>();
    return reset && reset->code == kRequestRejected;
}

Tunnel::Tunnel(std::unique_ptr<SentRequest> request, SendAgain send_again, Check check)
    : send_again_(std::move(send_again)),
      check_(check ? std::move(check) : [](const ResponseHead& head) -> Result<> {
          if (head.status / 100 == 2) return {};
          return fail(ErrorKind::Other, "unexpected HTTP status " + std::to_string(head.status));
      }),
      request_(std::move(request)),
      can_say_again_(send_again_ != nullptr) {}

Task<Result<ResponseHead>> Tunnel::answer() {
    for (;;) {
        const Request request = request_;
        auto head = co_await request->answer();
        if (!head) {
            CO_TRY(co_await renew(request, std::move(head).error()));
            continue;
        }
        is_answered_ = true;
        can_say_again_ = false;
        said_ = {};
        co_return head;
    }
}

Task<Result<Buffer>> Tunnel::read() {
    return is_answered_ ? request_->read() : read_first();
}

Task<Result<Buffer>> Tunnel::read_first() {
    CO_TRY(check_(CO_TRY(co_await answer())));
    co_return co_await request_->read();
}

Task<Result<>> Tunnel::write(Bytes data) {
    return can_say_again_ ? write_first(Buffer::copy_of(data)) : request_->write(data);
}

Task<Result<>> Tunnel::write_buffer(Buffer buffer) {
    if (can_say_again_) return write_first(std::move(buffer));
    return request_->write_buffer(std::move(buffer));
}

Task<Result<>> Tunnel::write_first(Buffer data) {
    // Servers that don't look at a request take no more of it than this, or little more.
    constexpr size_t kMostKept = 128 * 1024;
    if (said_.size() + data.size() > kMostKept) {
        can_say_again_ = false;
        said_ = {};
    } else {
        const Bytes bytes = data.data();
        said_.insert(said_.end(), bytes.begin(), bytes.end());
    }
    const Request request = request_;
    auto written = co_await request->write_buffer(std::move(data));
    if (!written) co_return co_await renew(request, std::move(written).error());
    co_return written;
}

Task<Result<>> Tunnel::shutdown() {
    is_ending_ = true;
    const Request request = request_;
    auto ended = co_await request->shutdown();
    if (!ended) co_return co_await renew(request, std::move(ended).error());
    co_return ended;
}

// What is said meanwhile is said to the failed one and kept, so it goes along.
Task<Result<>> Tunnel::renew(Request failed, Error why) {
    const auto lock = co_await renewing_.lock();
    while (request_ == failed) {
        if (!can_say_again_ || tries_-- == 0 || !is_unseen(why)) co_return fail(std::move(why));
        const Request next = CO_TRY(co_await send_again_());
        const auto said = co_await say_again(next);
        if (!can_say_again_) co_return fail(std::move(why));
        if (said)
            request_ = next;
        else
            why = said.error();
    }
    co_return Result<>{};
}

Task<Result<>> Tunnel::say_again(Request request) {
    for (size_t sent = 0; sent < said_.size();) {
        const std::vector<uint8_t> piece(said_.begin() + ptrdiff_t(sent), said_.end());
        CO_TRY(co_await request->write(piece));
        sent += piece.size();
    }
    if (is_ending_) CO_TRY(co_await request->shutdown());
    co_return Result<>{};
}

}  // namespace torvale::http
