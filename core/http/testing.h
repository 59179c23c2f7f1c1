#pragma once

#include <functional>
#include <memory>
#include <string>

#include "async/task.h"
#include "http/http2_server.h"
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

// Gives a client of our own server what it says.
Task<> echo(std::unique_ptr<Http2Exchange> exchange);

}  // namespace torvale::http::testing
