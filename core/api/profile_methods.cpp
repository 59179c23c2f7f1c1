#include <algorithm>
#include <utility>

#include "api/method.h"
#include "api/named_files.h"
#include "async/runtime.h"
#include "base/hex.h"
#include "base/text.h"
#include "base/utf8.h"
#include "crypto/age.h"
#include "crypto/hash.h"
#include "options/patterns.h"
#include "options/section_reader.h"
#include "platform/home.h"
#include "profile/key_table.h"
#include "profile/raw_profile.h"
#include "profile/settings_overlay.h"
#include "proxy/catalogue/read_node.h"
#include "proxy/catalogue/share_links.h"
#include "yaml/emitter.h"
#include "yaml/json.h"

// Methods about profiles and parts of them. None runs any.
namespace torvale {
namespace {

using ipc::ApiResult;

template <class T>
ApiResult<T> accepted(Result<T> input) {
    return api_result(std::move(input), ipc::ApiError::rejected);
}

// Gives what `look` makes of a profile's file and of the profile in it.
template <class Result>
Task<ApiResult<Result>> look_into(ApiContext* api, ipc::ProfileRef file,
                                  Result (*look)(std::string_view bytes,
                                                 const RawProfile& profile)) {
    co_return co_await run_blocking(
        [home = api->engine->home(), path = std::move(file.path), look]() -> ApiResult<Result> {
            const std::string bytes = TRY(read_callers_file(home.get(), path));
            return look(bytes, TRY(accepted(load_raw_profile(bytes))));
        });
}

ApiResult<std::string> decrypt(const Home* home, const std::string& path, const std::string& key) {
    std::string bytes = TRY(read_callers_file(home, path));
    if (is_age_file(bytes)) bytes = TRY(accepted(decrypt_age_file(bytes, key)));
    return repair_utf8(std::move(bytes));
}

Task<ApiResult<ipc::TextResult>> decrypt_config(ApiContext* api, ipc::ConfigDecryptParams params) {
    std::string text = CO_TRY(co_await run_blocking(
        [home = api->engine->home(), path = params.profile.path, key = std::move(params.key)] {
            return decrypt(home.get(), path, key);
        }));
    co_return co_await deliver(api, std::move(params.output), std::move(text));
}

std::string write_whole(std::string_view, const RawProfile& profile) {
    return to_json(to_mapping(profile, ProfileView::Full));
}

Task<ApiResult<ipc::ConfigReadResult>> read_config(ApiContext* api, ipc::ReadFileParams params) {
    std::string config = CO_TRY(co_await look_into(api, std::move(params.profile), write_whole));
    ipc::TextResult delivered =
        CO_TRY(co_await deliver(api, std::move(params.output), std::move(config)));
    ipc::ConfigReadResult result{.file = std::move(delivered.file), .size = delivered.size};
    if (delivered.text) result.config = json::Raw{*std::move(delivered.text)};
    co_return result;
}

ipc::ProfileInspectResult summarise(std::string_view bytes, const RawProfile& profile) {
    YamlMapping settings = to_mapping(profile, ProfileView::Settings);
    for (const char* list : {"proxies", "proxy-groups", "rules"})
        settings.take(list);
    ipc::ProfileInspectResult result{
        .config = {to_json(std::move(settings))},
        .digest = to_hex(hash_of(Hash::Sha256, as_bytes(bytes))),
        .proxies = profile.proxies.size(),
        .proxy_groups = profile.proxy_groups.size(),
        .rules = profile.rules.size(),
    };
    for (size_t i = 0; i < profile.rules.size(); ++i) {
        const std::string_view rule = profile.rules[i];
        if (equal_ignoring_case(trim(rule.substr(0, rule.find(','))), "MATCH"))
            result.match_rules.emplace_back(rule);
    }
    return result;
}

Task<ApiResult<ipc::ProfileInspectResult>> inspect_profile(ApiContext* api,
                                                           ipc::ProfileParams params) {
    return look_into(api, std::move(params.profile), summarise);
}

std::vector<ipc::OutboundRef> name_all(const YamlSequence& entries) {
    const auto text = [](const YamlValue& entry, std::string_view key) {
        const YamlValue* value = entry.mapping()->find(key);
        return value && value->text() ? *value->text() : std::string();
    };
    std::vector<ipc::OutboundRef> names;
    for (const YamlValue& entry : entries)
        names.push_back({text(entry, "name"), text(entry, "type")});
    return names;
}

ipc::ProfileOutboundsResult name_outbounds(std::string_view, const RawProfile& profile) {
    return {name_all(profile.proxies), name_all(profile.proxy_groups)};
}

Task<ApiResult<ipc::ProfileOutboundsResult>> list_outbounds(ApiContext* api,
                                                            ipc::ProfileParams params) {
    return look_into(api, std::move(params.profile), name_outbounds);
}

ApiResult<std::string> build(const Home* home, const std::string& path,
                             const std::string& overlay) {
    auto merged =
        TRY(accepted(merge_settings_overlay(TRY(read_callers_file(home, path)), overlay)));
    YamlMapping root = std::move(merged.root);
    if (merged.anchors) root = without_templates(root, *merged.anchors);
    if (const YamlValue* rules = root.find("rules"); rules && rules->is_null()) root.take("rules");
    return write_yaml(root);
}

Task<ApiResult<ipc::TextResult>> build_profile(ApiContext* api, ipc::ProfileBuildParams params) {
    std::string text = CO_TRY(co_await run_blocking(
        [home = api->engine->home(), path = params.profile.path, overlay = params.overlay.text] {
            return build(home.get(), path, overlay);
        }));
    co_return co_await deliver(api, std::move(params.output), std::move(text));
}

// What the providers of this profile have left, and the folder of all of them with the last.
Result<> clear_providers(const Home& home, int64_t profile) {
    const std::string all = "profiles/providers";
    const HomePath own = TRY(home.resolve(all + "/" + std::to_string(profile)));
    TRY(home.remove_tree(own));
    (void)home.remove_empty_folder(all.c_str());  // fails while there are others
    return {};
}

Task<ApiResult<>> clear_effect(ApiContext* api, ipc::ClearEffectParams params) {
    if (params.profile_id <= 0)
        co_return fail(ipc::ApiError(ipc::InvalidParams{"profileId"}, "must be positive"));
    CO_TRY(require_init(*api->engine));
    co_return api_result(
        co_await run_blocking([home = api->engine->home(), profile = params.profile_id] {
            return clear_providers(*home, profile);
        }));
}

// The first that is no mapping refuses the whole request.
ApiResult<std::vector<YamlMapping>> read_proxies(const std::vector<json::Raw>& values) {
    std::vector<YamlMapping> proxies;
    for (const json::Raw& value : values) {
        const auto proxy = from_json(value.text);
        if (!proxy || !proxy->mapping())
            return fail(
                ipc::ApiError(ipc::InvalidParams{"proxies[" + std::to_string(proxies.size()) + "]"},
                              "a proxy must be a mapping"));
        proxies.push_back(*proxy->mapping());
    }
    return proxies;
}

// Calls `check` for each item; what it throws is the item's issue.
template <class Items, class Check>
ipc::IssueList gather_issues(const Items& items, Check check) {
    ipc::IssueList list;
    for (size_t i = 0; i < items.size(); ++i) {
        try {
            check(items[i]);
        } catch (const OptionError& error) {
            list.issues.push_back({uint32_t(i), error.message});
        }
    }
    return list;
}

void check_proxy(const YamlMapping& proxy) {
    const NodeEntry entry = read_node(proxy);
    if (const auto* refused = std::get_if<RefusedNode>(&entry.node))
        throw OptionError(refused->reason);
}

Task<ApiResult<ipc::IssueList>> validate_proxies(ApiContext*, ipc::ProxyList params) {
    co_return co_await run_blocking(
        [values = std::move(params.proxies)]() -> ApiResult<ipc::IssueList> {
            return gather_issues(TRY(read_proxies(values)), check_proxy);
        });
}

Task<ApiResult<ipc::IssueList>> validate_filters(ApiContext*, ipc::FilterList params) {
    co_return co_await run_blocking([filters = std::move(params.filters)] {
        return gather_issues(filters,
                             [](const std::string& filter) { (void)compile_filter(filter); });
    });
}

Result<std::vector<json::Raw>> decode_links(std::string_view text) {
    const Subscription subscription = TRY(decode_subscription(text));
    std::vector<json::Raw> proxies;
    for (const YamlValue& node : subscription.nodes)
        proxies.push_back({to_json(node)});
    return proxies;
}

Task<ApiResult<ipc::ProxyList>> convert_subscription(ApiContext* api, ipc::ProfileParams params) {
    co_return co_await run_blocking(
        [home = api->engine->home(),
         path = std::move(params.profile.path)]() -> ApiResult<ipc::ProxyList> {
            return ipc::ProxyList{
                TRY(accepted(decode_links(TRY(read_callers_file(home.get(), path)))))};
        });
}

Task<ApiResult<ipc::DecodedLinks>> convert_links(ApiContext*, ipc::DecodeLinksParams params) {
    co_return co_await run_blocking([lines = std::move(params.lines)] {
        ipc::DecodedLinks decoded;
        for (const std::string& line : lines)
            decoded.results.push_back(decode_links(line).value_or(std::vector<json::Raw>()));
        return decoded;
    });
}

Task<ApiResult<ipc::LinkList>> encode_links(ApiContext*, ipc::ProxyList params) {
    co_return co_await run_blocking(
        [values = std::move(params.proxies)]() -> ApiResult<ipc::LinkList> {
            ipc::LinkList list;
            for (const YamlMapping& proxy : TRY(read_proxies(values)))
                list.links.push_back(encode_share_link(proxy));
            return list;
        });
}

}  // namespace

SERVE(ConfigDecrypt, decrypt_config);
SERVE(ConfigRead, read_config);
SERVE(ProfileInspect, inspect_profile);
SERVE(ProfileOutbounds, list_outbounds);
SERVE(ProfileBuild, build_profile);
SERVE(ProfileClearEffect, clear_effect);
SERVE(ValidateProxies, validate_proxies);
SERVE(ValidateFilters, validate_filters);
SERVE(ConvertSubscription, convert_subscription);
SERVE(ConvertDecodeLinks, convert_links);
SERVE(ConvertEncodeLinks, encode_links);

}  // namespace torvale
