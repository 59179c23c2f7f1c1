#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "async/task.h"
#include "async/task_scope.h"
#include "dial/tunnel_dialer.h"
#include "http/gzip.h"
#include "http/http2_server.h"
#include "http/server.h"
#include "net/stream.h"

// What tests of HTTP need; not part of the program.
namespace torvale::http::testing {

struct Http2Server {
    // The answer to a request without a body, by its path. Other requests get their body back.
    std::function<std::string(std::string path)> answer;
    std::string status = "200";
    uint32_t most_streams = 100;
    int requests = 0;

    Task<> serve(std::unique_ptr<Stream> stream);  // until the client goes
};

// Every web server that there is, behind a tunnel. All of them give the same answers.
struct Web final : TunnelDialer {
    Web(TaskScope in, std::function<Task<Reply>(Request*)> how)
        : scope(std::move(in)), answer(std::move(how)) {}

    bool has_outbound(std::string_view) const override { return true; }
    Task<Result<TunnelStream>> dial_tcp(TunnelDial dial) override;  // not through "broken"
    Task<Result<std::unique_ptr<PacketSession>>> open_udp(TunnelDial dial) override;

    const TaskScope scope;
    const std::function<Task<Reply>(Request*)> answer;
};

std::string pack(std::string_view text, Wrapping wrapping = Wrapping::Gzip);

// Gives a client of our own server what it says.
Task<> echo(std::unique_ptr<Http2Exchange> exchange);

}  // namespace torvale::http::testing
