/*
 * Builds the listener's side of Shadowsocks: a reader that turns an accepted stream into a
 * request, and a handler for datagrams. The cipher decides between OldReader with one key and
 * ShadowsocksReader with Users, and the packet handler shares that key or those users. A reader
 * takes off the disguise, decrypts, reads the destination, and puts the bytes it has read too far
 * back before the stream it hands on.
 */
#include "proxy/shadowsocks/server.h"

#include <algorithm>
#include <utility>

#include "base/big_endian.h"
#include "net/prefixed_stream.h"
#include "proxy/shadowsocks/datagram_port.h"
#include "proxy/shadowsocks/listener.h"
#include "proxy/shadowsocks/old_key.h"
#include "proxy/shadowsocks/opening.h"
#include "proxy/shadowsocks/packet.h"
#include "proxy/shadowsocks/users.h"
#include "server/front.h"
#include "transport/simple_obfs.h"

namespace torvale {
namespace {

using namespace shadowsocks;

// Serves the ciphers that find_method knows. The user has to be found before decryption can begin,
// since the stream is opened with that user's own key. The salts already used and the trials of
// keys come from the supplies and are shared with whoever else holds those.
class ShadowsocksReader final : public RequestReader {
  public:
    ShadowsocksReader(std::shared_ptr<const Users> users, ObfsDisguise disguise,
                      const ServerSupplies& supplies)
        : users_(std::move(users)),
          disguise_(disguise),
          used_salts_(supplies.used_proofs),
          trials_(supplies.trials) {}

    Task<Result<ClientRequest>> read(std::unique_ptr<Stream> stream) const override {
        // The disguise is the outermost layer, so it comes off before the salt can be read.
        if (disguise_ != ObfsDisguise::None) stream = disguise_server(std::move(stream), disguise_);
        const User* user = CO_TRY(co_await find_user(&stream));
        const bool is_second_edition = user->key->edition == Edition::Of2022;
        // Only the second edition gets the check that takes used_salts_.
        stream =
            std::make_unique<AeadStream>(std::move(stream), user->key, nullptr,
                                         is_second_edition ? open_as_server(used_salts_) : nullptr);
        StreamReader reader(*stream);
        Address destination = CO_TRY(co_await read_address(&reader, kSocksAddrCodec));
        if (is_second_edition) CO_TRY(co_await skip_padding(&reader));
        // The reader may already hold payload from behind the address, which would be lost without
        // the prefix.
        co_return ClientRequest{.stream = with_prefix(reader.take_rest(), std::move(stream)),
                                .destination = without_literal(std::move(destination)),
                                .user = user->name,
                                .takes_datagrams = true};
    }

  private:
    // Leaves the stream as if it had a single user.
    Task<Result<const User*>> find_user(std::unique_ptr<Stream>* stream) const {
        // With one nameless user there is nothing to find out, and nothing is read ahead.
        if (users_->is_single()) co_return &users_->all().front();
        StreamReader reader(**stream);
        // All keys are read for the same method, so the first one's salt size holds for each, and
        // there is at least one user.
        const size_t salt_size = users_->all().front().key->salt_size();
        const size_t size = salt_size + users_->proof_size();
        const Bytes start = CO_TRY(co_await reader.need(size)).first(size);
        const User* user = co_await user_of(start, (*stream)->peer_address());
        if (!user) co_return fail(ErrorKind::PermissionDenied);
        // AeadStream expects the sealed data right behind the salt, so the identity block is cut
        // out. With a salt of 16 bytes and a block of 16, 40 buffered bytes become 16 + 8 = 24.
        // Without identities, the proof is itself the start of the sealed data, so nothing is
        // consumed and all of it goes back.
        if (users_->have_identities()) {
            // `start` points into what the reader holds, so the salt is copied before the reader
            // gives that away.
            const Buffer salt = Buffer::copy_of(start.first(salt_size));
            reader.consume(size);
            Buffer rest = reader.take_rest();
            Buffer both = Buffer::take(salt.size() + rest.size());
            std::ranges::copy(salt.data(), both.append(salt.size()).begin());
            std::ranges::copy(rest.data(), both.append(rest.size()).begin());
            *stream = with_prefix(std::move(both), std::move(*stream));
        } else {
            *stream = with_prefix(reader.take_rest(), std::move(*stream));
        }
        co_return user;
    }

    Task<const User*> user_of(Bytes start, std::optional<SocketAddress> from) const {
        const size_t salt_size = users_->all().front().key->salt_size();
        // One decryption and a lookup are enough here, so this doesn't go through the trials.
        if (users_->have_identities())
            co_return users_->find(start.first(salt_size), start.subspan(salt_size));
        const auto from_ip = from ? std::optional(from->ip) : std::nullopt;
        // Here the cost grows with the number of users. The search holds its own share of the
        // users and a copy of the bytes, so it doesn't depend on the reader's buffer.
        const User* user = co_await trials_->find(
            from_ip, users_->all().size(), 0,
            [users = users_, salt_size, start = Buffer::copy_of(start)] {
                return users->find(start.data().first(salt_size), start.data().subspan(salt_size));
            });
        // Only an address whose key was found is remembered, and only if the stream knows its
        // address.
        if (user && from_ip) trials_->remember(*from_ip);
        co_return user;
    }

    // Takes off the two bytes of length and then as much padding. A request with 5 bytes of
    // padding may come without payload, but one with 0 needs some payload already buffered.
    static Task<Result<>> skip_padding(StreamReader* reader) {
        const size_t padding = big_endian<uint16_t>(CO_TRY(co_await reader->need(2)).first(2));
        reader->consume(2);
        CO_TRY(co_await reader->need(padding));
        reader->consume(padding);
        if (padding == 0 && reader->buffered().empty())
            co_return fail(ErrorKind::InvalidData,
                           "no payload in first data chunk, and padding is 0");
        co_return Result<>{};
    }

    const std::shared_ptr<const Users> users_;
    const ObfsDisguise disguise_;
    const std::shared_ptr<UsedProofs> used_salts_;
    const std::shared_ptr<KeyTrials> trials_;
};

// For methods that know no users.
class OldReader final : public RequestReader {
  public:
    OldReader(std::shared_ptr<const OldKey> key, ObfsDisguise disguise)
        : key_(std::move(key)), disguise_(disguise) {}

    // There are no users to tell apart, so the request names none and nothing has to be read
    // before decryption.
    Task<Result<ClientRequest>> read(std::unique_ptr<Stream> stream) const override {
        if (disguise_ != ObfsDisguise::None) stream = disguise_server(std::move(stream), disguise_);
        stream = encrypt(std::move(stream), key_);
        StreamReader reader(*stream);
        Address destination = CO_TRY(co_await read_address(&reader, kSocksAddrCodec));
        co_return ClientRequest{.stream = with_prefix(reader.take_rest(), std::move(stream)),
                                .destination = without_literal(std::move(destination)),
                                .takes_datagrams = true};
    }

  private:
    const std::shared_ptr<const OldKey> key_;
    const ObfsDisguise disguise_;
};

}  // namespace

Result<InboundServer> build_shadowsocks_server(const ListenerOptions* options,
                                               const ServerSupplies& supplies) {
    // The caller has to pass the options of a Shadowsocks listener, as the cast checks nothing.
    const auto& own = static_cast<const ShadowsocksListenerOptions&>(*options);
    std::shared_ptr<const RequestReader> reader;
    std::shared_ptr<PacketHandler> packets;
    // Null means that the cipher isn't one of the old ones. find_method then decides whether it is
    // known at all.
    if (const auto old_key = read_old_key(own.cipher, own.password)) {
        if (!own.users.empty())
            return fail(ErrorKind::Unsupported,
                        "shadowsocks: users is not supported for method: " + own.cipher);
        reader = std::make_shared<OldReader>(old_key, own.obfuscation);
        packets = serve_packets(old_key);
    } else {
        const Method* method = TRY(find_method(own.cipher));
        const auto users =
            std::make_shared<const Users>(TRY(Users::read(*method, own.password, own.users)));
        reader = std::make_shared<ShadowsocksReader>(users, own.obfuscation, supplies);
        packets = serve_packets(users, supplies);
    }
    InboundServer server = TRY(build_front(std::move(reader), own.security, {}, supplies, own.mux));
    // The handler is built in either case, but without `udp` it is dropped here and the server
    // takes no datagrams.
    if (own.udp) server.datagrams = std::move(packets);
    return server;
}

}  // namespace torvale
