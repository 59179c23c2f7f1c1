#pragma once

#include <ngtcp2/ngtcp2.h>

#include <array>
#include <type_traits>
#include <utility>

namespace torvale::quic {

// Runs the QUIC library for one connection. It holds some things that a peer can bring about to be
// impossible, and would end the program over them: here, they end the connection.
class LibraryCalls {
  public:
    template <typename Call>
    std::invoke_result_t<Call> run(Call call) {
        const Running running(this);
        try {
            return call();
        } catch (const FailedAssertion&) {
            return NGTCP2_ERR_INTERNAL;
        }
    }

    // For the library, while it runs.
    struct FailedAssertion {};
    static LibraryCalls* running() { return running_; }

    // Whether a peer that offers a connection ID has offered it before, and has taken it back.
    bool is_retired(uint64_t id, uint64_t retires_below);

    // Each gap in what comes costs memory, and the library gives up over 1,000 in one stream.
    void admit_many_gaps() { admits_many_gaps_ = true; }
    bool admits_many_gaps() const { return admits_many_gaps_; }

  private:
    struct Running {
        explicit Running(LibraryCalls* calls) : before(std::exchange(running_, calls)) {}
        ~Running() { running_ = before; }

        LibraryCalls* const before;
    };

    static constinit thread_local LibraryCalls* running_;

    std::array<uint64_t, 32> offered_{};  // the latest; the first ID, 0, comes with the handshake
    size_t next_ = 0;
    uint64_t retired_below_ = 0;
    bool admits_many_gaps_ = false;
};

}  // namespace torvale::quic
