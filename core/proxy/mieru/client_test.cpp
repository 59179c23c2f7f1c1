#include "proxy/mieru/client.h"

#include <gtest/gtest.h>

#include "net/testing.h"
#include "outbound/testing.h"
#include "proxy/mieru/node.h"
#include "proxy/mieru/packet_link.h"

namespace torvale::mieru {
namespace {

using namespace std::chrono_literals;
using namespace torvale::testing;

TEST(MieruClient, HangsUpWhenNobodyNeedsTheConnectionAnyMore) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        for (const char* multiplexing : {"MULTIPLEXING_OFF", "MULTIPLEXING_HIGH"}) {
            const auto sockets = std::make_shared<ScriptedServers>();
            const auto services = std::make_shared<DialServices>();
            services->sockets = sockets;
            MieruOptions options;
            options.server = {"127.0.0.1", 1000};
            options.transport = "TCP";
            options.username = options.password = "a";
            options.multiplexing = multiplexing;
            options.handshake_mode = "HANDSHAKE_NO_WAIT";
            const auto node =
                must(build_mieru({.name = "node",
                                  .kind = {"Mieru"},
                                  .options = std::make_shared<MieruOptions>(std::move(options))},
                                 supplies_on(Loop::here())));
            const Address to = DomainAddress{"a.test", 80};
            must(co_await must(co_await node->dial_tcp({services}, to))->write(as_bytes("hello")));
            EXPECT_EQ((co_await race(sockets->heard(), sleep(10min))).index(), 0) << multiplexing;
        }
    }());
}

TEST(MieruClient, TakesANewLinkAfterSleep) {
    Runtime(0, Loop::Time::Virtual).run([]() -> Task<> {
        const PacketLink link(nullptr, SocketAddress(), nullptr, Wear(0, true),
                              supplies_on(Loop::here()).scope);
        EXPECT_TRUE(link.takes_more());
        const_cast<VirtualTime*>(Clock::replaced_by)->wall += 5min;  // the steady clock stood still
        EXPECT_FALSE(link.takes_more());
        co_return;
    }());
}

}  // namespace
}  // namespace torvale::mieru
