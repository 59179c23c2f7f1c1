#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "http/url.h"
#include "json/json.h"

namespace torvale::tailnet {

// What a host starts a node with. The last two are for hosts that carry packets of others.
struct Settings {
    std::string hostname;
    std::string auth_key;
    std::string control_url;
    std::string state_dir;
    bool state_in_memory = false;
    bool ephemeral = false;
    bool accept_routes = false;
    std::string exit_node;
    bool via = false;  // all that the node itself sends goes through the host
    std::vector<std::string> routes;
    bool exit_option = false;

    void describe(json::Record& record) {
        record.or_default("hostname", hostname);
        record.or_default("auth_key", auth_key);
        record.or_default("control_url", control_url);
        record.or_default("state_dir", state_dir);
        record.or_default("state_in_memory", state_in_memory);
        record.or_default("ephemeral", ephemeral);
        record.or_default("accept_routes", accept_routes);
        record.or_default("exit_node", exit_node);
        record.or_default("via", via);
        record.unless_empty("routes", routes);
        record.unless_empty("exit_option", exit_option);
    }
};

// Where the coordinator is. This library is for trials on one computer, so anything but a plain
// http address of this computer is refused.
Result<http::Url> check_control_url(std::string_view text);

}  // namespace torvale::tailnet
