#pragma once

#include <chrono>
#include <climits>
#include <functional>
#include <memory>
#include <string_view>

#include "async/task.h"
#include "async/task_scope.h"
#include "base/address.h"
#include "base/error.h"
#include "dial/host_resolver.h"
#include "dns/query_socket.h"
#include "net/tcp_listener.h"

namespace torvale {

// Answers DNS queries at one address, over UDP and TCP.
class DnsListener {
  public:
    // `where` is the text of a profile: "127.0.0.1:53", "localhost:53", or ":53" for all addresses.
    static Result<std::shared_ptr<DnsListener>> open(std::string_view where);

    SocketAddress address() const { return udp_->address(); }

    // Serves in this scope until that is cancelled. Clients that aren't admitted get no answer.
    using Admits = std::function<bool(const IpAddress& client)>;
    static void start(std::shared_ptr<DnsListener> listener, TaskScope scope,
                      std::shared_ptr<DnsWireHandler> answers, Admits admits);

  private:
    std::unique_ptr<dns::QuerySocket> udp_;
    std::unique_ptr<TcpListener> tcp_;
};

// The same answers, and a SERVFAIL where there is none after 5 s.
std::shared_ptr<DnsWireHandler> in_time(std::shared_ptr<DnsWireHandler> answers);

// What one connection with queries may take.
struct QueryLimits {
    std::chrono::seconds first_query;
    std::chrono::seconds next_query;
    std::chrono::seconds write;
    int queries;
};
inline constexpr QueryLimits kForAnybody{std::chrono::seconds(2), std::chrono::seconds(8),
                                         std::chrono::seconds(2), 128};
inline constexpr QueryLimits kForOwnPrograms{std::chrono::seconds(10), std::chrono::seconds(10),
                                             std::chrono::seconds(10), INT_MAX};

// Answers the queries on one connection, until it ends or reaches a limit.
Task<> serve_dns(std::unique_ptr<Stream> stream, std::shared_ptr<DnsWireHandler> answers,
                 QueryLimits limits, Asker asker = {ResolvePurpose::App});

}  // namespace torvale
