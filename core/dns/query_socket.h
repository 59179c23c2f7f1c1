#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "async/fd.h"
#include "async/sync.h"
#include "async/task.h"
#include "base/address.h"
#include "base/error.h"

namespace torvale::dns {

// Who asked, and at which of this machine's addresses: clients accept no answer from another one.
struct QueryRoute {
    SocketAddress client;
    IpAddress asked;
};

struct QueryDatagram {
    std::vector<uint8_t> message;
    QueryRoute route;
};

// The UDP socket of a DNS server. What comes together is taken, and sent, in one system call.
class QuerySocket {
  public:
    // "::" is for IPv4 too.
    static Result<std::unique_ptr<QuerySocket>> open(SocketAddress own);

    explicit QuerySocket(int descriptor);  // owns it

    SocketAddress address() const;

    // Never none. Messages that are longer than any sound query are left out.
    Task<std::vector<QueryDatagram>> receive();

    // What can't be sent is lost.
    Task<> send(std::vector<QueryDatagram> answers);

  private:
    std::vector<QueryDatagram> receive_now();
    size_t send_now(std::span<const QueryDatagram> answers);

    Fd fd_;
    const int family_;
    Mutex sending_;
};

}  // namespace torvale::dns
