#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <set>
#include <utility>

#include "base/setting_words.h"
#include "controller/endpoints.h"
#include "controller/shapes.h"
#include "platform/home.h"

namespace torvale::controller {
namespace {

http::Reply error_of(const Error& error, uint16_t status = 400) {
    return error_reply(status, api_error(error).message);
}

http::Reply get_settings(const Call& call) {
    if (auto ready = require_profile(*call.api->engine); !ready)
        return error_reply(503, ready.error().message);
    std::string json;
    json::Writer out(json);
    write_settings(out, view_general(*call.api->engine));
    return json_reply(std::move(json));
}

// Thrown for a member of the wrong type; caught once.
struct WrongType {};

template <class T>
std::optional<T> member(const json::Value& object, std::string_view name) {
    const json::Value* value = object.find(name);
    if (!value || value->as<std::monostate>()) return {};
    if constexpr (std::is_same_v<T, std::vector<IpNetwork>>) {
        const auto* list = value->as<json::Value::Array>();
        if (!list) throw WrongType();
        T networks;
        for (const json::Value& item : *list) {
            if (!item.as<std::string>()) throw WrongType();
            if (auto network = IpNetwork::parse(*item.as<std::string>()))
                networks.push_back(*network);
            else
                throw WrongType();
        }
        return networks;
    } else if constexpr (std::is_same_v<T, uint16_t>) {
        const auto* number = value->as<int64_t>();
        if (!number || *number < 0 || *number > 65535) throw WrongType();
        return uint16_t(*number);
    } else {
        if (!value->as<T>()) throw WrongType();
        return *value->as<T>();
    }
}

template <class Word>
std::optional<Word> word_member(const json::Value& object, std::string_view name,
                                std::optional<Word> (*parse)(std::string_view)) {
    const auto text = member<std::string>(object, name);
    if (!text) return {};
    const auto word = parse(*text);
    if (!word) throw WrongType();
    return word;
}

SettingsPatch read_patch(const json::Value& body) {
    SettingsPatch patch;
    patch.mode = word_member(body, "mode", parse_tunnel_mode);
    patch.find_process = word_member(body, "find-process-mode", parse_find_process_mode);
    patch.log_level = word_member(body, "log-level", parse_log_level);
    patch.allow_lan = member<bool>(body, "allow-lan");
    patch.bind_address = member<std::string>(body, "bind-address");
    patch.lan_allowed_ips = member<std::vector<IpNetwork>>(body, "lan-allowed-ips");
    patch.lan_disallowed_ips = member<std::vector<IpNetwork>>(body, "lan-disallowed-ips");
    patch.ipv6 = member<bool>(body, "ipv6");
    patch.tcp_concurrent = member<bool>(body, "tcp-concurrent");
    patch.mixed_port = member<uint16_t>(body, "mixed-port");
    if (member<json::Value::Object>(body, "tun")) {
        const json::Value& tun = *body.find("tun");
        patch.tun = TunPatch{member<bool>(tun, "enable"), member<std::string>(tun, "device"),
                             member<bool>(tun, "auto-route")};
    }
    return patch;
}

// Settings that can't be changed while the core runs, or not by dashboards.
std::vector<std::string> refused_members(const json::Value& body, bool owns_profile) {
    constexpr std::string_view kRefused[] = {
        "port",          "socks-port",         "redir-port",     "tproxy-port",
        "tuic-server",   "ss-config",          "vmess-config",   "tcptun-config",
        "udptun-config", "skip-auth-prefixes", "interface-name", "sniffing"};
    std::vector<std::string> names;
    for (const std::string_view name : kRefused)
        if (body.find(name)) names.emplace_back(name);
    const json::Value* tun = body.find("tun");
    if (!tun || tun->as<std::monostate>()) return names;
    if (!owns_profile) {
        names.emplace_back("tun");
        return names;
    }
    std::set<std::string> others;
    if (const auto* members = tun->as<json::Value::Object>())
        for (const json::Member& one : *members)
            if (one.name != "enable" && one.name != "device" && one.name != "auto-route" &&
                one.name != "stack")
                others.insert("tun." + one.name);
    names.insert(names.end(), others.begin(), others.end());
    return names;
}

Task<http::Reply> patch_settings(Call call) {
    const auto body = co_await read_json(call.request);
    if (!body || !body->as<json::Value::Object>()) co_return invalid_body();
    SettingsPatch patch;
    try {
        patch = read_patch(*body);
    } catch (const WrongType&) {
        co_return invalid_body();
    }
    const bool owns_profile = call.api->own_profile.has_value();
    if (const auto refused = refused_members(*body, owns_profile); !refused.empty())
        co_return error_reply(
            400, fmt::format("cannot be changed by Torvale: {}", fmt::join(refused, ", ")));
    if (auto ready = require_profile(*call.api->engine); !ready)
        co_return error_reply(400, ready.error().message);
    const auto changed = co_await call.api->engine->patch(std::move(patch), kOrigin);
    co_return changed ? empty_reply(204) : error_of(changed.error());
}

Task<http::Reply> replace_profile(Call call) {
    if (!call.api->own_profile)
        co_return error_reply(405, "the host owns the profile; reload it there");
    const auto body = co_await read_json(call.request);
    if (!body || !(body->as<json::Value::Object>() || body->as<std::monostate>()))
        co_return invalid_body();
    ApplyRequest request{.profile = *call.api->own_profile, .origin = kOrigin};
    try {
        auto payload = member<std::string>(*body, "payload");
        const auto path = member<std::string>(*body, "path");
        if (payload && !payload->empty())
            request.profile = ProfileText{*std::move(payload)};
        else if (path && !path->empty()) {
            if (!path->starts_with('/')) co_return error_reply(400, "path is not a absolute path");
            // Root's core could read everybody's files, and tells in its log what it finds odd.
            if (geteuid() == 0)
                if (const auto inside = call.api->engine->home()->resolve(*path); !inside)
                    co_return error_of(inside.error());
            request.profile = ProfileFile{*path, ""};
        }
    } catch (const WrongType&) {
        co_return invalid_body();
    }
    const auto applied = co_await call.api->engine->apply(std::move(request));
    co_return applied ? empty_reply(204) : error_of(applied.error());
}

}  // namespace

Task<http::Reply> answer_configs(Call call) {
    const size_t depth = call.path.size() - 1;
    if (depth == 0 && call.is("GET")) co_return get_settings(call);
    if (depth == 0 && call.is("PATCH")) co_return co_await patch_settings(std::move(call));
    if (depth == 0 && call.is("PUT")) co_return co_await replace_profile(std::move(call));
    if (depth == 1 && call.is("POST") && call.path[1] == "geo")
        co_return co_await update_geo_databases(std::move(call));
    co_return method_not_allowed();
}

}  // namespace torvale::controller
