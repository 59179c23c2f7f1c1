#pragma once

#include <memory>
#include <optional>
#include <string>

#include "async/task_scope.h"
#include "base/address.h"
#include "ssh/channels.h"
#include "ssh/private_key.h"
#include "ssh/transport.h"

namespace torvale::ssh {

struct Login {
    std::string user;
    std::shared_ptr<const PrivateKey> key;  // may be null
    std::string password;                   // empty: there is none
};

// A client's connection to a server that has let it in. It closes when its owner and the last of
// its streams have gone. Belongs to one loop.
class Session : public std::enable_shared_from_this<Session> {
  public:
    // Works in a task of `scope`.
    static Task<Result<std::shared_ptr<Session>>> begin(std::unique_ptr<Stream> below,
                                                        Transport::Options options, Login login,
                                                        TaskScope scope);
    ~Session() { over_.cancel(); }

    bool is_open() const;                 // for further streams, as far as it knows
    void close() { is_leaving_ = true; }  // for those; the others go on

    // A stream to where the server connects for this end.
    Task<Result<std::unique_ptr<Stream>>> connect(Address to);

  private:
    struct Connection;

    Session(std::shared_ptr<Connection> connection, const TaskScope& scope);

    const std::shared_ptr<Connection> connection_;
    const Token over_;
    bool is_leaving_ = false;
};

}  // namespace torvale::ssh
