#include "tun/redirection.h"

#include <linux/netfilter/nfnetlink.h>
#include <linux/netfilter/nfnetlink_conntrack.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include "base/big_endian.h"
#include "platform/netlink.h"
#include "platform/netlink_attributes.h"

namespace torvale {

// The system knows a connection by the addresses of both directions. The answer's are known here.
std::optional<SocketAddress> redirected_from(Network transport, const SocketAddress& source,
                                             const SocketAddress& destination) {
    const bool is_v4 = source.ip.is_v4();
    const auto port = [](const SocketAddress& address) { return htons(address.port); };
    NetlinkAttributes addresses, ports, answer;
    addresses.put(is_v4 ? CTA_IP_V4_SRC : CTA_IP_V6_SRC, destination.ip.octets())
        .put(is_v4 ? CTA_IP_V4_DST : CTA_IP_V6_DST, source.ip.octets());
    ports.put_value(CTA_PROTO_NUM, uint8_t(transport == Network::Udp ? IPPROTO_UDP : IPPROTO_TCP))
        .put_value(CTA_PROTO_SRC_PORT, port(destination))
        .put_value(CTA_PROTO_DST_PORT, port(source));
    answer.put(CTA_TUPLE_IP, addresses).put(CTA_TUPLE_PROTO, ports);
    const nfgenmsg head{uint8_t(is_v4 ? AF_INET : AF_INET6), NFNETLINK_V0, 0};

    std::optional<SocketAddress> found;
    const auto read_question = [&](Bytes tuple) {
        SocketAddress to;
        read_attributes(tuple, [&](uint16_t type, Bytes part) {
            read_attributes(part, [&](uint16_t what, Bytes value) {
                if (type == CTA_TUPLE_IP && what == (is_v4 ? CTA_IP_V4_DST : CTA_IP_V6_DST))
                    to.ip = IpAddress::from_bytes(value);
                if (type == CTA_TUPLE_PROTO && what == CTA_PROTO_DST_PORT)
                    to.port = big_endian<uint16_t>(value);
            });
        });
        if (to != destination) found = to;
    };
    // The answer looks like one of several, and the acknowledgement is its end.
    (void)ask_netlink(NETLINK_NETFILTER, NFNL_SUBSYS_CTNETLINK << 8 | IPCTNL_MSG_CT_GET, NLM_F_ACK,
                      NetlinkAttributes().put(CTA_TUPLE_REPLY, answer).behind(head),
                      [&](const nlmsghdr& message) {
                          read_attributes(read_message<nfgenmsg>(message).second,
                                          [&](uint16_t type, Bytes value) {
                                              if (type == CTA_TUPLE_ORIG) read_question(value);
                                          });
                      });
    return found;
}

}  // namespace torvale
