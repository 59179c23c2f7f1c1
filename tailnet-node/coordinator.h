#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "async/sync.h"
#include "async/task.h"
#include "http/server.h"
#include "tailnet-node/records.h"

namespace torvale::tailnet {

// Knows the machines of one network and tells each of them about the others. It forgets everything
// when it ends. All of it happens on one loop, which must outlive what it serves there.
class Coordinator {
  public:
    struct Settings {
        std::string url;                             // where machines and browsers find it
        std::string auth_key;                        // lets machines in without a login
        std::string domain = "tailnet.test";         // of their names
        std::map<std::string, std::string> forward;  // domains with the servers that know them
        std::map<std::string, std::string> records;  // further names, with their addresses
    };
    explicit Coordinator(Settings settings) : settings_(std::move(settings)) {}

    Task<http::Reply> answer(http::Request* request);

  private:
    struct Member {
        Machine machine;
        std::string secret;
        std::string login;  // the end of the link that lets it in; empty: it is in
        bool is_ephemeral = false;
        size_t connections = 0;
    };
    class News;

    http::Reply join(const JoinRequest& request);
    http::Reply leave(const JoinRequest& request);
    http::Reply log_in(std::string_view login);
    Member* member_of(const JoinRequest& request);  // null: somebody else has this key
    std::string free_name(std::string_view wanted, const Member& member) const;
    Netmap map_for(const Member& member) const;
    void has_changed();

    const Settings settings_;
    std::map<std::string, std::shared_ptr<Member>> members_;  // by key
    uint16_t last_number_ = 0;
    uint64_t version_ = 0;
    WaitList changed_;
};

}  // namespace torvale::tailnet
