#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "async/task_scope.h"
#include "http/server.h"
#include "net/stream.h"
#include "realm/directory.h"
#include "regex/pattern.h"

namespace torvale::realm {

struct ServiceOptions {
    std::string token;  // of servers and clients; empty: nobody has it
    uint64_t max_realms = 0;
    uint64_t max_realms_per_ip = 0;
    std::string trusted_proxy_header;  // where a proxy before the service names its clients
    std::string name_pattern;

    bool operator==(const ServiceOptions&) const = default;
};

// Where servers behind a NAT register over HTTP, and clients come to meet them. It belongs to one
// loop.
class Service : public std::enable_shared_from_this<Service> {
  public:
    Service(ServiceOptions options, Pattern name_pattern);

    const ServiceOptions& options() const { return options_; }

    // Serves one client's connection until it ends. Registered servers are gone with `scope`.
    static Task<> serve(std::shared_ptr<Service> self, std::unique_ptr<Stream> stream,
                        IpAddress client, TaskScope scope);

    // Ends all connections and forgets everybody.
    void close();

  private:
    Task<http::Reply> reply_to(http::Request* request, IpAddress client, TaskScope scope);
    Task<Result<http::Reply>> answer(http::Request* request, IpAddress client, TaskScope scope);
    Task<Result<http::Reply>> arrange_meeting(http::Request* request, std::string realm,
                                              Meeting client);
    Result<std::string> read_name(std::string_view segment) const;
    bool is_member(std::string_view token) const;
    std::string ip_of(const http::Headers& headers, const IpAddress& client) const;
    static Task<> drop_expired(std::shared_ptr<Service> self);

    const ServiceOptions options_;
    const Pattern names_;
    Directory directory_;
    bool is_swept_ = false;
    const Token closed_;
};

}  // namespace torvale::realm
