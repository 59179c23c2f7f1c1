#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "async/event.h"
#include "http/body.h"
#include "http/head.h"
#include "http/status.h"
#include "net/stream.h"

namespace torvale::http {

// A body that is sent as it comes in. An error breaks the answer off.
class ContentSource {
  public:
    virtual ~ContentSource() = default;

    virtual Task<Result<Buffer>> read() = 0;                       // an empty buffer is the end
    virtual std::optional<uint64_t> length() const { return {}; }  // of all of it, if known
    virtual Trailers take_trailers() { return {}; }                // once, after the end
    virtual bool reads_request() const { return true; }            // its body, meanwhile
};

// The same for texts that come into being one by one.
class PieceSource : public ContentSource {
  public:
    bool reads_request() const final { return false; }
    virtual Task<std::optional<std::string>> next() = 0;  // nothing: the end
    Task<Result<Buffer>> read() final;
};

struct Request {
    RequestHead head;
    BodyReader& body;
    StreamReader& connection;

    // Ends when the client has gone. Only for when the body has been read.
    Task<> client_left() const;
};

struct Reply {
    uint16_t status = 200;
    Headers headers;  // without those that say where the body ends
    std::string body;

    // In place of `body`. In the answer to HEAD it only tells the length.
    std::unique_ptr<ContentSource> content;

    // With status 101: takes over the connection. With status 0 it does so before anything is
    // answered or read of the request's body.
    std::move_only_function<Task<>(std::unique_ptr<Stream>)> upgrade;
};

struct ServerLimits {
    size_t head = 64 * 1024;
    std::chrono::seconds head_time{30};  // for each head to arrive; an idle client is dropped then
    std::optional<Clock::duration> first_head_time = {};  // where that is another

    // Once cancelled, the connection ends with the answer that is on its way.
    std::optional<Token> stop = {};

    // Hears of an error that has ended the connection.
    std::function<void(const Error&)> ended = {};

    // Requests go on to another server, as far as `may_pass_on` allows. None has to name its host.
    bool passes_on = false;
};

// Whether a request has one meaning, so that it may go on to another server, written anew.
bool may_pass_on(const RequestHead& head);

// Serves HTTP/1 on one connection until it ends. Requests are served one after another; the task
// that `handler` gives is dropped when the client leaves, unless the request has a body: then the
// handler has to look.
Task<> serve_connection(std::unique_ptr<Stream> stream,
                        std::function<Task<Reply>(Request*)> handler, ServerLimits limits = {});

}  // namespace torvale::http
