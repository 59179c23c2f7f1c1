/*
 * Checks in one test that the records of many ipc headers read back what they write. The work is
 * done by expect_all_sound, which gets the record types as template arguments, so the test has no
 * sample data of its own. Since describe serves both reading and writing, this guards the rules on
 * what is left out as well as the names.
 */
#include <gtest/gtest.h>

#include "ipc/mesh.h"
#include "ipc/mitm.h"
#include "ipc/mitm_exchanges.h"
#include "ipc/mitm_modules.h"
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
    // The list is kept by hand: a new record is checked by itself only once it is added here. Some
    // records occur only as members of listed ones, such as MitmModuleMeta in MitmModuleView and
    // MitmExchangeList in MitmExchangesResult. The check for equal names matters most where one
    // record puts another's members among its own, as MitmExchangeDetail does with its summary.
    expect_all_sound<
        MeshParams, MeshWatchParams, MeshExitNodeParams, MeshPingParams, MeshPingResult,
        MeshLoginInfo, MeshPeer, MeshInfo, OutboundIpParams, OutboundIp, ServicesParams,
        ServiceItem, ServiceList, ProfileParams, OutboundRef, ProfileOutboundsResult, TextResult,
        IndexedIssue, IssueList, ProviderNameParams, SubscriptionInfo, ProviderInfo,
        ProviderListResult, RuleSetCompileParams, RuleSetInfo, GroupInfo, NodeInfo, ProxyListing,
        ProxyDelta, ProxySelectParams, ProxySelectResult, ProxyDefinitionParams,
        ProxyDefinitionResult, ProxyStatesParams, DelayRecord, UrlHealth, ProxyState,
        ProxyStatesResult, DelayTestParams, DelayRunParams, DelayResult, DelayFinished,
        DelayRunDone, NodePingParams, NodePingResult, StatsParams, StatsBudget, ProcessStats,
        GeoStats, MitmStats, ScriptStats, ConnectionStats, DnsStats, RuleStats, TailscaleStats,
        TunStats, RuntimeStats, CoreStatsResult, TunStartParams, MitmCertificateInfo,
        MitmCertificateResult, MitmIssue, MitmUrlRewrite, MitmHeaderRewrite, MitmBodyReplacement,
        MitmBodyRewrite, MitmHeader, MitmMapLocal, MitmScript, MitmHostEntry, MitmHosts,
        MitmSourceEntry, MitmSources, MitmLineEntry, MitmValidateResult, MitmListEdit,
        MitmDomainEntry, MitmModuleNetwork, MitmModuleOff, MitmModuleResource, MitmRulePolicy,
        MitmValidateParams, MitmIssueParams, MitmPem, MitmScriptParams, MitmScriptResult,
        MitmModuleReadParams, MitmModuleView, MitmModuleArgument, MitmModuleRule, MitmModuleRuleSet,
        MitmModuleIgnored, MitmFetchFailure, MitmModuleState, MitmModuleStatusResult,
        MitmFetchModuleParams, MitmExchangesParams, MitmExchangesResult, MitmExchangeSummary,
        MitmFilter, MitmQueryParams, MitmQueryAnswer, MitmFacets, MitmRateBucket, MitmAction,
        MitmRouteNote, MitmExchangeDetail, MitmExchangeParams, MitmExchangeResult, MitmBodyParams,
        MitmBodyContent, MitmBodyResult, MitmApp>();
}

}  // namespace
}  // namespace torvale::ipc
