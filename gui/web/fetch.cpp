/*
 * Sends one HTTP request with libcurl and returns either the whole reply or an error that tells
 * whether the request may have got out. `fetch` shares a `Transfer` between its own coroutine and
 * a job on a blocking thread. There `run` sets the options and drives the multi handle until the
 * transfer ends, while libcurl calls `take_header` and `take_body` to fill `reply_`. When the
 * coroutine goes away, an atomic flag and a wakeup of the multi handle end that loop from outside.
 */
#include "web/fetch.h"

#include <curl/curl.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <memory>

#include "async/runtime.h"
#include "base/text.h"
#include "base/version.h"

namespace torvale {
namespace {

using namespace std::chrono_literals;

constexpr auto kConnectLimit = 10s;

template <auto free>
struct Freed {
    void operator()(auto* object) const { free(object); }
};
using Multi = std::unique_ptr<CURLM, Freed<curl_multi_cleanup>>;
using Easy = std::unique_ptr<CURL, Freed<curl_easy_cleanup>>;
using Lines = std::unique_ptr<curl_slist, Freed<curl_slist_free_all>>;

void add_line(Lines& lines, const std::string& line) {
    // The list is let go before it is reset, because curl_slist_append returns the head of the
    // same list. Resetting while still owning it would free what was just extended.
    lines.reset(curl_slist_append(lines.release(), line.c_str()));
}

// One request. The library blocks while it reads certificates, so it works on a thread of its own.
class Transfer {
  public:
    Transfer() {
        static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
        (void)ready;  // without memory nothing below works either
        multi_.reset(curl_multi_init());
        easy_.reset(curl_easy_init());
    }

    Result<WebReply> run(const WebRequest& request);

    void abandon() {  // from any thread
        // The flag comes before the wakeup, so that the loop in `run` finds it set when its poll
        // returns. A wakeup with no poll waiting makes the next poll return at once.
        is_abandoned_ = true;
        curl_multi_wakeup(multi_.get());
    }

  private:
    template <class Value>
    void set(CURLoption option, Value value) {
        curl_easy_setopt(easy_.get(), option, value);
    }
    void prepare(const WebRequest& request);
    bool is_late(Clock::duration limit) const;
    Error explain(CURLcode code) const;

    static size_t take_header(const char* text, size_t, size_t size, void* self);
    static size_t take_body(const char* bytes, size_t, size_t size, void* self);

    std::atomic<bool> is_abandoned_ = false;
    Lines headers_;
    Lines addresses_;
    // Members are destroyed from the last to the first, so the easy handle goes before the multi
    // handle, and both go before the lists that libcurl only points to.
    Multi multi_;
    Easy easy_;
    size_t most_bytes_ = 0;
    bool is_too_long_ = false;
    WebReply reply_;
};

size_t Transfer::take_header(const char* text, size_t, size_t size, void* self) {
    const std::string_view line(text, size);
    WebReply& reply = static_cast<Transfer*>(self)->reply_;
    if (line.starts_with("HTTP/")) reply.headers = {};  // what stood before was no final answer
    if (const auto field = split_once(line, ":"))
        reply.headers.add(trim(field->first), trim(field->second));
    return size;
}

size_t Transfer::take_body(const char* bytes, size_t, size_t size, void* self) {
    auto& transfer = *static_cast<Transfer*>(self);
    // Tested before anything is appended, so the body never grows beyond the limit: with 8 of 10
    // bytes stored, 2 more fit and 3 are refused. Taking 0 bytes makes libcurl fail the transfer,
    // and the flag tells `explain` why.
    transfer.is_too_long_ = transfer.reply_.body.size() + size > transfer.most_bytes_;
    if (transfer.is_too_long_) return 0;
    transfer.reply_.body.append(bytes, size);
    return size;
}

// libcurl copies text options, so temporaries will do for them. It doesn't copy the POST body or
// the lists: the request and this object must outlast the transfer.
void Transfer::prepare(const WebRequest& request) {
    using Milliseconds = std::chrono::duration<long, std::milli>;
    set(CURLOPT_URL, request.url.c_str());
    set(CURLOPT_PROTOCOLS_STR, "https,http");
    set(CURLOPT_PROXY, "");
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_QUICK_EXIT, 1L);  // who leaves doesn't wait for a silent name server
    set(CURLOPT_USERAGENT, ("quillmont/" + std::string(kVersion)).c_str());
    set(CURLOPT_CONNECTTIMEOUT_MS, Milliseconds(kConnectLimit).count());
    set(CURLOPT_TIMEOUT_MS, std::chrono::duration_cast<Milliseconds>(request.limit).count());
    if (const char* file = std::getenv("SSL_CERT_FILE"); file && *file) set(CURLOPT_CAINFO, file);

    for (const auto [name, value] : request.headers)
        add_line(headers_, std::string(name) + ": " + std::string(value));
    if (request.method != "GET") set(CURLOPT_CUSTOMREQUEST, request.method.c_str());
    // A POST without a body comes here too, so that it is sent with a length of 0.
    if (!request.body.empty() || request.method == "POST") {
        add_line(headers_, "Content-Type: application/json; charset=utf-8");
        // A name with nothing behind the colon removes the header. Otherwise libcurl may ask for a
        // "100 Continue" and hold back the body meanwhile.
        add_line(headers_, "Expect:");
        set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request.body.size()));
        set(CURLOPT_POSTFIELDS, request.body.c_str());
    }
    set(CURLOPT_HTTPHEADER, headers_.get());
    if (request.address) {
        const std::string ip = request.address->text();
        add_line(addresses_, request.address->is_v4() ? "::" + ip + ":" : "::[" + ip + "]:");
        set(CURLOPT_CONNECT_TO, addresses_.get());
    }

    most_bytes_ = request.most_bytes;
    set(CURLOPT_MAXFILESIZE_LARGE, curl_off_t(request.most_bytes));
    set(CURLOPT_HEADERFUNCTION, take_header);
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_WRITEFUNCTION, take_body);
    set(CURLOPT_WRITEDATA, this);
}

// Whether the server has been busy for longer with its answer's head, or with the rest.
bool Transfer::is_late(Clock::duration limit) const {
    curl_off_t sent = 0, answered = 0, now = 0;
    curl_easy_getinfo(easy_.get(), CURLINFO_PRETRANSFER_TIME_T, &sent);
    curl_easy_getinfo(easy_.get(), CURLINFO_STARTTRANSFER_TIME_T, &answered);
    curl_easy_getinfo(easy_.get(), CURLINFO_TOTAL_TIME_T, &now);
    // Until the first byte of the answer, `answered` is 0 and the time runs from `sent`; after it,
    // the time starts anew. Sent at 0.2 s and still unanswered at 1.3 s makes 1.1 s, too late for
    // a limit of 1 s.
    return sent > 0 && std::chrono::microseconds(now - std::max(sent, answered)) > limit;
}

Error Transfer::explain(CURLcode code) const {
    if (is_too_long_ || code == CURLE_FILESIZE_EXCEEDED)
        return {ErrorKind::InvalidData, std::make_shared<AnswerTooLong>()};
    long sent = 0;
    curl_easy_getinfo(easy_.get(), CURLINFO_REQUEST_SIZE, &sent);
    const ErrorKind kind =
        code == CURLE_OPERATION_TIMEDOUT ? ErrorKind::TimedOut : ErrorKind::NotConnected;
    const char* reason = curl_easy_strerror(code);
    // Goes before the test for unsent requests, since `NotTrusted` is a `NotSent` that says more.
    if (code == CURLE_PEER_FAILED_VERIFICATION) return {kind, std::make_shared<NotTrusted>(reason)};
    if (sent == 0) return {kind, std::make_shared<NotSent>(reason)};
    return {kind, reason};
}

Result<WebReply> Transfer::run(const WebRequest& request) {
    if (!multi_ || !easy_) return fail(ErrorKind::OutOfResources);
    prepare(request);
    curl_multi_add_handle(multi_.get(), easy_.get());
    for (int running = 1; running != 0 && !is_abandoned_;) {
        curl_multi_perform(multi_.get(), &running);
        if (running != 0 && request.answer_limit && is_late(*request.answer_limit)) break;
        // Waits half a second at most, so that `is_late` is asked again even when the server is
        // silent.
        if (running != 0) curl_multi_poll(multi_.get(), nullptr, 0, 500, nullptr);
    }
    int waiting = 0;
    const CURLMsg* end = curl_multi_info_read(multi_.get(), &waiting);
    // No message means that the loop was left with the transfer still running, by the answer limit
    // or by `abandon`.
    const CURLcode code = end ? end->data.result : CURLE_OPERATION_TIMEDOUT;
    long status = 0;
    curl_easy_getinfo(easy_.get(), CURLINFO_RESPONSE_CODE, &status);
    reply_.status = int(status);
    curl_multi_remove_handle(multi_.get(), easy_.get());
    if (code != CURLE_OK) return fail(explain(code));
    return std::move(reply_);
}

}  // namespace

Task<Result<WebReply>> fetch(WebRequest request) {
    // Its destructor runs when the coroutine's frame is dropped in the middle of the wait. The
    // job's own pointer keeps the transfer alive until `run` has returned.
    struct Abandoning {
        std::shared_ptr<Transfer> transfer;
        ~Abandoning() { transfer->abandon(); }
    };
    const Abandoning waiting{std::make_shared<Transfer>()};
    co_return co_await run_blocking([transfer = waiting.transfer, request = std::move(request)] {
        return transfer->run(request);
    });
}

}  // namespace torvale
