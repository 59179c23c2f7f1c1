#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "async/task_scope.h"
#include "base/clock.h"
#include "base/error.h"
#include "net/stream.h"
#include "tls/server_options.h"
#include "tls/tls_stream.h"

namespace torvale {

class CertifiedKey;
class Home;

// What the protocol behind a listener's TLS wants of it.
struct TlsUse {
    std::vector<std::string> alpn;  // the first that the client knows too is taken, if any
    bool is_quic = false;           // then `alpn` is "h3" unless it says otherwise
    bool early_data = false;        // for QUIC alone
};

// The server's end of TLS for one listener, over streams or within QUIC. It follows the files that
// the listener names: what is new there counts for the handshakes that begin later, and what can't
// be used never replaces what can. For the main loop.
class TlsAcceptor {
  public:
    ~TlsAcceptor();

    // A session that waits for a client's hello; QUIC adds what it needs. It may outlive this.
    TlsStream::Session start_session() const;

    // Shakes hands within the time limit. The task may outlive this object.
    Task<Result<std::unique_ptr<TlsStream>>> accept(std::unique_ptr<Stream> stream,
                                                    Clock::duration limit) const;

  private:
    friend class TlsAcceptors;
    struct Material;
    TlsAcceptor(std::shared_ptr<Material> material, Token watch);

    const std::shared_ptr<Material> material_;
    const Token watch_;  // ends what follows the files
};

// Makes the acceptors of all listeners. For any thread.
class TlsAcceptors {
  public:
    // Files are those of the home; following them goes on in `scope`, on the main loop.
    TlsAcceptors(std::shared_ptr<const Home> home, TaskScope scope)
        : home_(std::move(home)), scope_(std::move(scope)) {}

    // Blocks: it reads files and may have to make a key, which takes up to half a second. Without
    // a certificate the listener gets one of its own, the same as long as an acceptor of that name
    // is there.
    Result<std::shared_ptr<const TlsAcceptor>> build(const std::string& listener,
                                                     const ListenerTls& options, TlsUse use);

  private:
    Result<std::shared_ptr<const CertifiedKey>> own_certificate(const std::string& listener);

    const std::shared_ptr<const Home> home_;
    const TaskScope scope_;
    std::mutex mutex_;
    std::map<std::string, std::weak_ptr<const CertifiedKey>> own_;  // by listener
};

}  // namespace torvale
