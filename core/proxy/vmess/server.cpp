#include "proxy/vmess/server.h"

#include <algorithm>
#include <utility>

#include "base/clock_offset.h"
#include "net/headed_stream.h"
#include "net/prefixed_stream.h"
#include "net/reserved_names.h"
#include "proxy/vmess/body.h"
#include "proxy/vmess/head.h"
#include "proxy/vmess/listener.h"
#include "server/front.h"

namespace torvale {
namespace {

using namespace vmess;

// How far the clocks of the two ends may be apart.
constexpr std::chrono::seconds kTolerance{120};

// Absent: each datagram has an address of its own.
std::optional<Address> peer_of_all(Address destination) {
    const DomainAddress* name = destination.domain();
    if (name && name->name == kAddressedPackets.host) return {};
    return destination;
}

class VmessReader final : public RequestReader {
  public:
    VmessReader(const std::vector<VmessListenerUser>& users,
                std::shared_ptr<UsedProofs> used_proofs)
        : used_proofs_(std::move(used_proofs)) {
        for (const auto& [name, id] : users) {
            const Secret<16> key = user_key(id);
            users_.push_back({name, key, proof_cipher(key)});
        }
    }

    Task<Result<ClientRequest>> read(std::unique_ptr<Stream> stream) const override {
        StreamReader reader(*stream);
        Proof proof;
        std::ranges::copy(CO_TRY(co_await reader.need(proof.size())).first(proof.size()),
                          proof.begin());
        const User* user = find_user(proof);
        if (!user) co_return fail(ErrorKind::PermissionDenied);
        Request request = CO_TRY(co_await read_request(&reader, &user->key));
        const bool has_chunks = request.body.options.has(Options::kChunks);
        const bool wants_datagrams = request.command == Command::Datagrams;
        if (wants_datagrams && !has_chunks) co_return fail(ErrorKind::InvalidData);

        ClientRequest asked{.stream = std::make_unique<HeadedStream>(
                                Buffer::copy_of(write_answer(request)),
                                with_prefix(reader.take_rest(), std::move(stream))),
                            .destination = std::move(request.destination).value_or(SocketAddress()),
                            .user = user->name,
                            .takes_datagrams = true,
                            .is_mux = request.command == Command::Frames};
        ChunkWriter writer(request.body, answer_key(request.body.key, false));
        auto chunks = std::make_shared<ChunkReader>(request.body, request.body.key);
        if (wants_datagrams) {
            asked.datagrams = std::make_unique<ChunkFraming>(std::move(writer), std::move(chunks),
                                                             peer_of_all(asked.destination));
            co_return asked;
        }
        if (has_chunks)
            asked.stream = std::make_unique<ChunkStream>(std::move(writer), std::move(chunks),
                                                         std::move(asked.stream));
        co_return asked;
    }

  private:
    struct User {
        std::string name;
        Secret<16> key;
        AesBlockDecipher proof_cipher;
    };

    // Null for strangers, and for whoever says what was said before.
    const User* find_user(const Proof& proof) const {
        const Time now = true_time();
        for (const User& user : users_) {
            const auto time = read_proof(user.proof_cipher, proof);
            if (!time) continue;
            const bool is_now = *time >= now - kTolerance && *time <= now + kTolerance;
            return is_now && used_proofs_->add(proof, *time + kTolerance, now) ? &user : nullptr;
        }
        return nullptr;
    }

    std::vector<User> users_;
    const std::shared_ptr<UsedProofs> used_proofs_;
};

}  // namespace

Result<InboundServer> build_vmess_server(const ListenerOptions* options,
                                         const ServerSupplies& supplies) {
    const auto& own = static_cast<const VmessListenerOptions&>(*options);
    return build_front(std::make_shared<VmessReader>(own.users, supplies.used_proofs), own.security,
                       own.paths, supplies, own.mux);
}

}  // namespace torvale
