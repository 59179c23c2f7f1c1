#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "base/address.h"
#include "base/bytes.h"
#include "mesh/node_abi.h"
#include "net/stream.h"

namespace torvale::tailnet {

// Whoever runs a node, as the node speaks to him.
class Host {
  public:
    explicit Host(const TsnetCallbacks& callbacks) : callbacks_(callbacks) {}

    void tell(NodeEvent event, std::string_view text) const {
        callbacks_.event(callbacks_.ctx, uint32_t(event), text.data(), text.size());
    }
    void wake_receiver() const { callbacks_.rx_ready(callbacks_.ctx); }
    void wake_sender() const { callbacks_.tx_ready(callbacks_.ctx); }

    void answer_query(uint64_t request, Bytes answer) const {
        callbacks_.reply(callbacks_.ctx, request, answer.data(), answer.size(), nullptr, 0);
    }
    void refuse_query(uint64_t request, std::string_view why) const {
        callbacks_.reply(callbacks_.ctx, request, nullptr, 0, why.data(), why.size());
    }
    void finish_request(uint64_t request, int32_t status, std::string_view text) const {
        callbacks_.request_done(callbacks_.ctx, request, status, text.data(), text.size());
    }

    Result<> prepare_socket(int fd, const IpAddress& toward) const;
    Task<Result<std::unique_ptr<Stream>>> connect(SocketAddress to) const;  // by a prepared socket
    std::vector<IpAddress> resolve(std::string_view name) const;            // may take seconds

    const TsnetCallbacks& callbacks() const { return callbacks_; }

  private:
    const TsnetCallbacks& callbacks_;
};

}  // namespace torvale::tailnet
