#include "proxy/shadowsocks/codec.h"

#include <optional>
#include <utility>

#include "base/clock.h"
#include "proxy/shadowsocks/packet.h"

namespace torvale::shadowsocks {
namespace {

// Each stands alone.
template <class Key>
class LonePackets final : public DatagramCodec {
  public:
    explicit LonePackets(std::shared_ptr<const Key> key) : key_(std::move(key)) {}

    Result<> pack(Buffer& datagram, const Address& to) override {
        return seal_packet(*key_, to, datagram);
    }
    Result<Address> unpack(Buffer& datagram) override { return open_packet(*key_, datagram); }

  private:
    const std::shared_ptr<const Key> key_;
};

class SecondEditionPackets final : public DatagramCodec {
  public:
    explicit SecondEditionPackets(const ClientKeys& keys)
        : key_(std::make_shared<const PacketKey>(keys.own)), sender_(key_, 0, keys.identities) {}

    Result<> pack(Buffer& datagram, const Address& to) override {
        return sender_.seal(std::nullopt, to, datagram);
    }

    Result<Address> unpack(Buffer& datagram) override {
        constexpr size_t kMostWithoutHead = 50;
        if (datagram.size() <= kMostWithoutHead)
            return fail(ErrorKind::InvalidData, "short shadowsocks 2022 udp packet");
        const PacketName name = TRY(key_->open_name(datagram));
        ServerSession* session = find(name.session);
        std::optional<ServerSession> fresh;
        if (!session)
            session = &fresh.emplace(ServerSession{name.session, key_->begin(name.session), {}});
        TRY(key_->open_rest(session->cipher, datagram));
        Address sender = TRY(take_packet_head(sender_.session(), datagram));
        if (!session->window.take(name.number))
            return fail(ErrorKind::InvalidData, "packet id not unique");
        if (fresh)
            TRY(follow(std::move(*fresh)));
        else if (previous_ && session == &*previous_)
            previous_used_ = Clock::now();
        return sender;
    }

  private:
    struct ServerSession {
        uint64_t id;
        std::optional<Aead> cipher;
        PacketWindow window;
    };

    ServerSession* find(uint64_t id) {
        for (auto* session : {&current_, &previous_})
            if (*session && (*session)->id == id) return &**session;
        return nullptr;
    }

    // A server that restarts begins another session, while the last one's datagrams still arrive.
    Result<> follow(ServerSession fresh) {
        constexpr std::chrono::seconds kSilence{60};
        const auto now = Clock::now();
        if (previous_ && now - previous_used_ < kSilence)
            return fail(ErrorKind::InvalidData, "too many server sessions");
        previous_ = std::exchange(current_, std::move(fresh));
        previous_used_ = now;
        return {};
    }

    const std::shared_ptr<const PacketKey> key_;
    PacketSender sender_;
    std::optional<ServerSession> current_;
    std::optional<ServerSession> previous_;
    Clock::time_point previous_used_;
};

}  // namespace

std::unique_ptr<DatagramCodec> make_codec(const ClientKeys& keys) {
    if (keys.own->edition == Edition::First)
        return std::make_unique<LonePackets<AeadKey>>(keys.own);
    return std::make_unique<SecondEditionPackets>(keys);
}

std::unique_ptr<DatagramCodec> make_codec(std::shared_ptr<const OldKey> key) {
    return std::make_unique<LonePackets<OldKey>>(std::move(key));
}

}  // namespace torvale::shadowsocks
