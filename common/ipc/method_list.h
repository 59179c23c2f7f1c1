#pragma once

#include "ipc/config.h"
#include "ipc/connections.h"
#include "ipc/core.h"
#include "ipc/dns.h"
#include "ipc/events.h"
#include "ipc/mesh.h"
#include "ipc/mitm.h"
#include "ipc/mitm_exchanges.h"
#include "ipc/mitm_modules.h"
#include "ipc/probes.h"
#include "ipc/profiles.h"
#include "ipc/proxies.h"
#include "ipc/stats.h"
#include "ipc/tun.h"

// For who goes through all methods. Who uses one includes the header that it stands in.
namespace torvale::ipc {

template <class... Methods>
struct MethodList {};

// In the order in which the hello lists them.
using AllMethods = MethodList<
    CoreHello, CoreInit, CoreReleaseMemory, CoreStats, CoreCapabilities, CoreSetPressure,
    CoreLastWarnings, DebugCrash, ConfigApply, ConfigPatch, ConfigGeneral, ConfigValidate,
    ConfigDecrypt, ConfigRead, ProfileInspect, ProfileOutbounds, ProfileBuild, ProfileClearEffect,
    ProxyGroups, ProxyWatch, ProxySelect, ProxyDefinition, ProxyStates, DelayTest, DelayRun,
    NodePing, ValidateProxies, ValidateFilters, ConvertSubscription, ConvertEncodeLinks,
    ConvertDecodeLinks, ProviderList, ProviderGet, ProviderUpdate, ProviderSideLoad,
    ProviderHealthCheck, RuleList, RuleSetDump, RuleSetCompile, RuleSetInspect, GeoUpdate,
    TrafficWatch, TrafficReset, UsageTake, UsageAck, UsageStop, ConnectionWatch, ConnectionClose,
    NetworkReset, NetworkUpdate, DnsClearCache, DnsFlushFakeIp, DnsQuery, LogWatch, DnsWatch,
    RouteWatch, EventsWatch, EngineState, EngineStart, EngineStop, TunStart, TunStop, MeshStatus,
    MeshWatch, MeshSetExitNode, MeshLogout, MeshLogin, MeshPing, ProbeOutboundIp, ProbeServices,
    MitmCertificate, MitmGenerateCertificate, MitmValidate, MitmReadModule, MitmModuleStatus,
    MitmFetchModule, MitmIssueCertificate, MitmRunScript, MitmExchanges, MitmQuery, MitmExchange,
    MitmBody>;

}  // namespace torvale::ipc
