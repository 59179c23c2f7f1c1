#include <gtest/gtest.h>

#include "ipc/mesh.h"
#include "ipc/mitm.h"
#include "ipc/probes.h"
#include "ipc/profiles.h"
#include "ipc/proxies.h"
#include "ipc/stats.h"
#include "ipc/testing.h"
#include "ipc/tun.h"

namespace torvale::ipc {
namespace {

// Writing one for the first time also checks that no two members have the same name.
TEST(Records, OfNodesAndServicesReadWhatTheyWrite) {
    expect_all_sound<
        MeshParams, MeshWatchParams, MeshExitNodeParams, MeshPingParams, MeshPingResult, MeshLogin,
        MeshPeer, MeshStatus, OutboundIpParams, OutboundIp, ServicesParams, ServiceItem,
        ServiceList, ProfileParams, OutboundRef, ProfileOutbounds, TextResult, IndexedIssue,
        IssueList, ProviderNameParams, SubscriptionInfo, ProviderInfo, ProviderList,
        RuleSetCompileParams, RuleSetInfo, GroupInfo, NodeInfo, ProxyGroups, ProxyDelta,
        ProxySelectParams, ProxySelectResult, ProxyDefinitionParams, ProxyDefinition,
        ProxyStatesParams, DelayRecord, UrlHealth, ProxyState, ProxyStates, DelayTestParams,
        DelayRunParams, DelayResult, DelayFinished, DelayRunDone, NodePingParams, NodePingResult,
        StatsParams, StatsBudget, ProcessStats, GeoStats, MitmStats, ScriptStats, ConnectionStats,
        DnsStats, RuleStats, TailscaleStats, TunStats, RuntimeStats, CoreStats, TunStartParams,
        MitmCertificateInfo, MitmCertificate, MitmIssue, MitmUrlRewrite, MitmHeaderRewrite,
        MitmBodyReplacement, MitmBodyRewrite, MitmHeader, MitmMapLocal, MitmScript, MitmHostEntry,
        MitmHosts, MitmSourceEntry, MitmSources, MitmLineEntry, MitmValidateResult, MitmListEdit,
        MitmDomainEntry, MitmModuleNetwork, MitmModuleOff, MitmModuleResource, MitmRulePolicy>();
}

}  // namespace
}  // namespace torvale::ipc
