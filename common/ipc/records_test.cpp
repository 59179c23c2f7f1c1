#include <gmock/gmock.h>

#include "ipc/api_error.h"
#include "ipc/config.h"
#include "ipc/connections.h"
#include "ipc/core.h"
#include "ipc/dns.h"
#include "ipc/events.h"
#include "ipc/mesh.h"
#include "ipc/message.h"
#include "ipc/mitm_exchanges.h"
#include "ipc/params.h"
#include "ipc/profiles.h"
#include "ipc/testing.h"
#include "ipc/tun.h"

namespace torvale::ipc {
namespace {

using ::testing::HasSubstr;

template <class T>
std::string rewrite(std::string_view text) {
    const auto value = json::read<T>(text);
    return value ? json::write(*value) : value.error().text();
}

// Writing one for the first time also checks that no two members have the same name.
TEST(Records, ReadWhatTheyWrite) {
    expect_all_sound<
        Issue, InvalidParams, Unsupported, NotFound, Rejected, Conflict, Cancelled, Timeout,
        Unavailable, PayloadTooLarge, Internal, ApiError, ProfileRef, Options, ControllerCorsPatch,
        HostSettings, ConfigApplyParams, TunPatch, ConfigPatchParams, ChangeSeq, Warning,
        WarningList, TunState, GeneralState, ConfigValidateParams, ConfigValidateResult,
        ConnectionFailure, ConnectionTiming, ConnectionInfo, ConnectionWatchParams,
        ConnectionSnapshot, ConnectionCounter, ConnectionEnd, ConnectionDelta,
        ConnectionCloseParams, NetworkUpdateParams, TrafficWatchParams, Traffic, UsageEntry,
        UsageBatch, UsageAckParams, ServiceFault, EngineStatus, Features, ProtocolRange, ClientInfo,
        HelloParams, ServerInfo, PlatformInfo, Limits, HelloResult, CoreInitParams,
        SetPressureParams, Capabilities, LogWatchParams, LogEntry, DnsQueryParams, DnsQuestion,
        DnsRecord, DnsQueryResult, DnsEntry, RouteStamp, EventsWatchParams, ResourceUpdateEvent,
        DialerLoopEvent, DelayEvent, ScriptNotificationEvent, GeneralChange, AppliedChange,
        SelectedChange, StateChangedEvent, Request, CancelParams, CreditParams, Subscription, Event,
        Answer, EventNotification, Nothing, StreamCredit>();
}

TEST(Records, LeaveOutWhatIsAbsent) {
    EXPECT_EQ(json::write(EngineStatus{}), R"({"state":"created"})");
    EXPECT_EQ(json::write(ServiceFault{.service = ServiceFault::Service::Mesh, .message = "m"}),
              R"({"service":"mesh","reason":"other","message":"m"})");
    EXPECT_EQ(json::write(ConnectionDelta{}), "{}");
    EXPECT_EQ(json::write(TextResult{}), "{}");
    EXPECT_EQ(json::write(MeshInfo{}),
              R"({"network":"tailscale","state":"starting","login":{"state":"idle"},"name":"",)"
              R"("exitNode":"","peers":[]})");
    EXPECT_EQ(json::write(CoreEvent(StateChangedEvent{.change = SelectedChange{"g", "p"}})),
              R"({"type":"stateChanged","seq":0,"origin":"core",)"
              R"("change":{"type":"selected","group":"g","proxy":"p"}})");
    EXPECT_EQ(json::write(MitmExchangeResult{}), R"({"result":null})");
    EXPECT_THAT(json::write(MitmExchangeDetail{}), HasSubstr(R"("response-header":null)"));
    EXPECT_THAT(json::write(GeneralChange{}), HasSubstr(R"({"type":"general","seq":0,"port":0,)"));
}

TEST(Records, TakeStreamCreditFromAmongTheirMembers) {
    const auto params =
        json::read<TrafficWatchParams>(R"({"intervalMs":1000,"credit":null,"maxBatchMs":50})");
    ASSERT_TRUE(params);
    EXPECT_EQ(params->interval_ms, 1000);
    EXPECT_EQ(params->credit.credit, std::nullopt);
    EXPECT_EQ(params->credit.max_batch_ms, 50);
    EXPECT_THAT(rewrite<TrafficWatchParams>(R"({"credit":-1})"), HasSubstr("integer -1"));
    EXPECT_THAT(rewrite<TrafficWatchParams>(R"({"onlyProxy":null})"), HasSubstr("invalid type"));
}

TEST(Records, TellNoSettingFromAnEmptyOne) {
    const auto patch = json::read<ConfigPatchParams>(R"({"tun":[true],"geoxUrl":{},"secret":""})");
    ASSERT_TRUE(patch);
    EXPECT_TRUE(patch->tun->enable);
    EXPECT_TRUE(patch->geox_url);
    EXPECT_EQ(patch->host.secret, "");
    EXPECT_EQ(patch->host.external_controller, std::nullopt);
    EXPECT_THAT(rewrite<ConfigPatchParams>(R"({"geoxUrl":null})"), HasSubstr("expected a map"));
    EXPECT_EQ(rewrite<ConfigPatchParams>(R"({"allow-lan":true,"tun":null})"), "{}");
}

TEST(Records, ReadWhereATextGoesAndWhereATunComesFrom) {
    EXPECT_EQ(rewrite<Output>(R"({"file":"a","inline":false})"), R"({"inline":true})");
    EXPECT_EQ(rewrite<Output>(R"({"inline":"x","file":"a"})"), R"({"file":"a"})");
    for (std::string_view text : {R"({"inline":"x"})", R"(["a"])", R"("a")"})
        EXPECT_THAT(rewrite<Output>(text),
                    HasSubstr("data did not match any variant of untagged enum Output at line 1"));

    auto source = [](std::string text) {
        return rewrite<TunStartParams>(R"({"source":)" + text + "}");
    };
    EXPECT_EQ(source(R"({"name":"tun0","kind":"device"})"),
              R"({"source":{"kind":"device","name":"tun0"}})");
    EXPECT_EQ(source(R"(["inherited",5])"), R"({"source":{"kind":"inherited","handle":5}})");
    EXPECT_THAT(source(R"(["inherited"])"),
                HasSubstr("invalid length 0, expected struct variant TunSource::Inherited with 1 "
                          "element at"));
    EXPECT_THAT(source(R"({"kind":"inherited"})"), HasSubstr("missing field `handle`"));
    EXPECT_THAT(source(R"({"kind":"file"})"),
                HasSubstr("unknown variant `file`, expected `device` or `inherited`"));
}

}  // namespace
}  // namespace torvale::ipc
