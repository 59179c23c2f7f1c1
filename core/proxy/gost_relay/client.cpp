#include "proxy/gost_relay/client.h"

#include <fmt/format.h>

#include <iterator>
#include <utility>

#include "base/addr_codec.h"
#include "base/byte_writer.h"
#include "datagram/stream_datagrams.h"
#include "dial/refusal.h"
#include "http_head/headers.h"
#include "mux/session.h"
#include "net/prefixed_stream.h"
#include "net/stream_reader.h"
#include "outbound/node_stack.h"
#include "proxy/gost_relay/node.h"

namespace torvale {
namespace {

constexpr uint8_t kVersion = 1;
constexpr size_t kLongestLogin = 255;

enum class Feature : uint8_t { Login = 1, Destination = 2, Network = 4 };

Result<> check_status(uint8_t status) {
    constexpr std::string_view kNames[] = {
        "",
        "bad request",
        "unauthorized",
        "forbidden",
        "timeout",
        "service unavailable",
        "host unreachable",
        "network unreachable",
        "internal server error",
    };
    if (status == 0) return {};
    std::string text = fmt::format("gost relay connect failed with status {:#04x} ({})", status,
                                   status < std::size(kNames) ? kNames[status] : "unknown");
    const bool is_about_destination = status >= 3 && status <= 7;
    if (is_about_destination)
        return fail(refuse_dial(DialRefusal::Reason::TargetRefused, std::move(text)));
    return fail(ErrorKind::InvalidData, std::move(text));
}

class GostRelayOutbound final : public Outbound {
  public:
    GostRelayOutbound(const NodeConfig& node, NodeStack stack, const GostRelayOptions& options,
                      TaskScope scope)
        : stack_(std::move(stack)),
          info_(node_info_of(node, stack_, node.udp)),
          options_(options),
          scope_(std::move(scope)) {}

    const NodeInfo& node_info() const override { return info_; }
    void on_network_changed() override { stack_.reset(); }
    bool supports_udp(const Address&) const override { return false; }

    Task<Result<std::unique_ptr<Stream>>> dial_tcp(DialContext context, Address to) override {
        return open(std::move(context), std::move(to), Network::Tcp);
    }

    Task<Result<std::unique_ptr<PacketSession>>> open_udp(DialContext context,
                                                          Address first) override {
        auto stream = CO_TRY(co_await open(std::move(context), first, Network::Udp));
        co_return std::make_unique<StreamDatagrams>(
            std::move(stream), std::make_unique<SinglePeerFraming>(std::move(first)));
    }

  private:
    Task<Result<std::unique_ptr<Stream>>> open(DialContext context, Address to, Network network) {
        const auto request = CO_TRY(write_request(to, network));
        auto stream = CO_TRY(co_await stack_.open(std::move(context)));
        if (options_.mux)
            stream = CO_TRY(
                co_await make_mux_session(MuxProtocol::Smux, std::move(stream), scope_)->open());
        CO_TRY(co_await stream->write(request));

        constexpr size_t kHead = 4;
        StreamReader reader(*stream);
        const Bytes head = CO_TRY(co_await reader.need(kHead)).first(kHead);
        if (head[0] != kVersion)
            co_return fail(ErrorKind::InvalidData,
                           fmt::format("gost relay bad version: {}", head[0]));
        CO_TRY(check_status(head[1]));
        const size_t size = kHead + big_endian<uint16_t>(head.subspan(2, 2));
        CO_TRY(co_await reader.need(size));
        reader.consume(size);
        co_return with_prefix(reader.take_rest(), std::move(stream));
    }

    Result<std::vector<uint8_t>> write_request(const Address& to, Network network) const {
        constexpr uint8_t kConnect = 0x01, kDatagrams = 0x80;
        const bool is_udp = network == Network::Udp;
        std::vector<uint8_t> destination;
        TRY(kSocksAddrCodec.append(to, destination));
        ByteWriter request;
        const auto add = [&](Feature feature, auto&& data) {
            request.number(1, uint8_t(feature));
            request.block(2, data);
        };
        request.number(1, kVersion);
        request.number(1, is_udp ? kConnect | kDatagrams : kConnect);
        request.block(2, [&] {
            if (!options_.username.empty() || !options_.password.empty())
                add(Feature::Login, [&] {
                    request.block(1, as_bytes(options_.username));
                    request.block(1, as_bytes(options_.password));
                });
            if (!options_.forward) add(Feature::Destination, destination);
            add(Feature::Network, [&] { request.number(2, is_udp); });
        });
        return request.take();
    }

    const NodeStack stack_;
    const NodeInfo info_;
    const GostRelayOptions options_;
    const TaskScope scope_;
};

}  // namespace

Result<std::shared_ptr<Outbound>> build_gost_relay(const NodeConfig& node,
                                                   const NodeSupplies& supplies) {
    const auto& options = static_cast<const GostRelayOptions&>(*node.options);
    if (options.username.size() > kLongestLogin || options.password.size() > kLongestLogin)
        return fail(ErrorKind::InvalidInput, "gost relay username or password too long");
    if (!http::is_field_value(options.username + options.password))
        return fail(ErrorKind::InvalidInput, "control characters in gost relay login");
    NodeStack stack = TRY(build_stack(node, options.server, options.tls, supplies));
    return std::make_shared<GostRelayOutbound>(node, std::move(stack), options, supplies.scope);
}

}  // namespace torvale
