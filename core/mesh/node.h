#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <variant>
#include <vector>

#include "async/task_scope.h"
#include "base/clock.h"
#include "base/error.h"
#include "mesh/library_node.h"
#include "mesh/tailnet_records.h"
#include "vpn/session.h"

namespace torvale::mesh {

// Whom a node tells of itself, on the main loop.
class NodeOwner {
  public:
    virtual ~NodeOwner() = default;
    virtual void node_changed() = 0;  // its login, or its tunnel
    virtual void netmap_came(std::string digest) = 0;
    virtual void node_failed(std::string reason) = 0;  // and is of no more use
};

// One life of this machine in the tailnet, from a start of the library's node to its end. Belongs
// to the main loop.
class Node final : public NodeListener, public std::enable_shared_from_this<Node> {
  public:
    Node(TaskScope scope, std::weak_ptr<NodeOwner> owner)
        : scope_(std::move(scope)), owner_(std::move(owner)) {}
    ~Node() override { stop(); }

    void run(std::shared_ptr<LibraryNode> library);  // from then on it works

    // Drops all at once, and tells nothing more.
    void stop();

    bool is_stopped() const { return owner_.expired(); }

    // The way into the tailnet. Null until the machine is in it.
    const std::shared_ptr<VpnSession>& session() const { return session_; }

    // Absent while the library has said nothing of it, and when the machine is in.
    const std::optional<LoginReport::Any>& login() const { return login_; }

    const std::string& trouble() const { return trouble_; }  // why it may not be up yet; or empty

    Task<Result<std::string>> request(std::string text, Clock::time_point deadline);
    Task<Result<std::string>> query_dns(std::vector<uint8_t> query, Clock::time_point deadline);

    void link_changed() const;
    void use(OwnSocketSettings sockets) const;

    void packets_came() override;
    void room_came() override;
    void told(NodeEvent event, std::string text) override;
    void query_answered(uint64_t query, Result<std::string> answer) override;
    void request_done(uint64_t request, Result<std::string> answer) override;

  private:
    class Link;
    struct Question;
    using Questions = std::unordered_map<uint64_t, Question*>;

    void told_login(const std::string& text);
    void told_addresses(const std::string& text);
    void open_session();
    void close_session();
    void changed() const;

    const TaskScope scope_;
    std::weak_ptr<NodeOwner> owner_;
    std::shared_ptr<LibraryNode> library_;  // null before and after

    std::optional<LoginReport::Any> login_;
    std::string trouble_;
    std::optional<std::vector<IpAddress>> addresses_;  // absent while the machine isn't in
    std::shared_ptr<Link> link_;                       // the tunnel's
    std::shared_ptr<VpnSession> session_;

    uint64_t last_question_ = 0;
    Questions queries_;
    Questions requests_;
};

}  // namespace torvale::mesh
