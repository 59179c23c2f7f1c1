#include "proxy/snell/datagrams.h"

#include <utility>

#include "base/byte_reader.h"
#include "base/utf8.h"
#include "proxy/snell/request.h"

namespace torvale::snell {
namespace {

constexpr uint8_t kDatagram = 1;
constexpr uint8_t kIpv4 = 4, kIpv6 = 6;

void add_ip(const SocketAddress& address, std::vector<uint8_t>& out) {
    out.push_back(address.ip.is_v4() ? kIpv4 : kIpv6);
    const Bytes octets = address.ip.octets();
    out.insert(out.end(), octets.begin(), octets.end());
}

void add_port(uint16_t port, std::vector<uint8_t>& out) {
    out.push_back(uint8_t(port >> 8));
    out.push_back(uint8_t(port));
}

Result<SocketAddress> take_ip(ByteReader& reader) {
    const uint8_t family = reader.byte();
    if (family != kIpv4 && family != kIpv6)
        return fail(ErrorKind::InvalidData, "ip version invalid");
    const Bytes octets = reader.bytes(family == kIpv4 ? 4 : 16);
    const auto port = uint16_t(reader.big(2));
    if (reader.has_failed()) return fail(ErrorKind::InvalidData, "insufficient UDP length");
    return SocketAddress{IpAddress::from_bytes(octets), port};
}

class SnellFraming : public DatagramFraming {
  public:
    explicit SnellFraming(std::unique_ptr<Framing> framing) : framing_(std::move(framing)) {}

    Result<> add(const Datagram& datagram, std::vector<uint8_t>& frames) override {
        std::vector<uint8_t> text;
        TRY(add_peer(datagram.peer, text));
        const Bytes payload = datagram.data.data();
        text.insert(text.end(), payload.begin(), payload.end());
        if (text.size() > Framing::kLongestDatagram)
            return fail(ErrorKind::InvalidInput, "snell UDP payload too large");
        framing_->add_whole(text, frames);
        return {};
    }

    Result<std::optional<Frame>> take(Bytes bytes) override {
        const auto frame = TRY(framing_->take(bytes));
        if (!frame) return std::nullopt;
        if (!frame->data) return Frame{frame->length, {}};
        if (frame->data->empty()) return fail(ErrorKind::UnexpectedEof);
        return Frame{frame->length, TRY(read(frame->data->data()))};
    }

  protected:
    virtual Result<> add_peer(const Address& peer, std::vector<uint8_t>& out) const = 0;
    virtual Result<std::optional<Datagram>> read(Bytes text) = 0;

  private:
    const std::unique_ptr<Framing> framing_;
};

class ServerFraming final : public SnellFraming {
  public:
    using SnellFraming::SnellFraming;

  private:
    Result<> add_peer(const Address& peer, std::vector<uint8_t>& out) const override {
        if (!peer.socket())
            return fail(ErrorKind::InvalidInput, "snell UDP response address invalid");
        add_ip(*peer.socket(), out);
        add_port(peer.port(), out);
        return {};
    }

    Result<std::optional<Datagram>> read(Bytes text) override {
        ByteReader reader(text);
        if (reader.byte() != kDatagram)
            return fail(ErrorKind::InvalidData, "snell invalid UDP request");
        const Bytes host = reader.block(1);
        if (host.empty()) {
            const SocketAddress peer = TRY(take_ip(reader));
            return make_datagram(reader.left(), peer);
        }
        const auto port = uint16_t(reader.big(2));
        if (reader.left().empty() || !is_utf8(as_text(host)))
            return fail(ErrorKind::InvalidData, "snell invalid UDP domain request");
        return make_datagram(reader.left(), Address::from_host_port(as_text(host), port));
    }
};

class ClientFraming final : public SnellFraming {
  public:
    ClientFraming(std::unique_ptr<Framing> framing, bool is_answered)
        : SnellFraming(std::move(framing)), is_answered_(is_answered) {}

  private:
    Result<> add_peer(const Address& peer, std::vector<uint8_t>& out) const override {
        out.push_back(kDatagram);
        if (const DomainAddress* name = peer.domain()) {
            if (name->name.size() > 255)
                return fail(ErrorKind::InvalidInput, "snell UDP address too large");
            out.push_back(uint8_t(name->name.size()));
            out.insert(out.end(), name->name.begin(), name->name.end());
        } else {
            out.push_back(0);
            add_ip(*peer.socket(), out);
        }
        add_port(peer.port(), out);
        return {};
    }

    Result<std::optional<Datagram>> read(Bytes text) override {
        if (!is_answered_) {
            const auto size = TRY(read_answer(text));
            if (!size) return fail(ErrorKind::InvalidData, "snell answer in pieces");
            is_answered_ = true;
            text = text.subspan(*size);
            if (text.empty()) return std::nullopt;
        }
        ByteReader reader(text);
        const SocketAddress peer = TRY(take_ip(reader));
        return make_datagram(reader.left(), peer);
    }

    bool is_answered_;
};

}  // namespace

std::unique_ptr<DatagramFraming> frame_as_server(std::unique_ptr<Framing> framing) {
    return std::make_unique<ServerFraming>(std::move(framing));
}

std::unique_ptr<DatagramFraming> frame_as_client(std::unique_ptr<Framing> framing,
                                                 bool is_answered) {
    return std::make_unique<ClientFraming>(std::move(framing), is_answered);
}

}  // namespace torvale::snell
