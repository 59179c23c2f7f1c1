#include <fmt/format.h>

#include <cstdio>
#include <exception>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "async/runtime.h"
#include "async/task_scope.h"
#include "base/number.h"
#include "base/text.h"
#include "net/accept.h"
#include "net/tcp_listener.h"
#include "tailnet-node/coordinator.h"
#include "tailnet-node/lab_peer.h"

namespace torvale::tailnet {
namespace {

constexpr const char* kHelp = R"(usage:

tailnet-lab serve PORT [OPTIONS]    a private network for trials on this computer, which machines
                                    join at http://127.0.0.1:PORT
    --auth-key KEY                  lets machines in; others need somebody to open their login link
    --domain NAME                   where their names are (tailnet.test)
    --forward DOMAIN=ADDRESS        a name server inside the network knows this domain
    --record NAME=ADDRESS           a further name

tailnet-lab peer URL [OPTIONS]      a machine of that network, with a network device
    --name NAME, --auth-key KEY
    --tun DEVICE                    the device's name
    --netns FILE                    the network namespace to put it in
    --route NETWORK                 it leads to this network too
    --exit                          it leads to everywhere, as an exit node
)";

class Options {
  public:
    Options(int count, char** arguments) {
        for (int i = 0; i < count; ++i) {
            const std::string name = arguments[i];
            if (name == "--exit")
                values_[name] = {"yes"};
            else if (name.starts_with("--") && i + 1 < count)
                values_[name].push_back(arguments[++i]);
            else
                unknown_ = true;
        }
    }

    std::vector<std::string> take_all(const std::string& name) {
        auto found = values_.extract(name);
        return found ? std::move(found.mapped()) : std::vector<std::string>();
    }
    std::string take(const std::string& name, std::string otherwise = "") {
        const auto all = take_all(name);
        return all.empty() ? otherwise : all.back();
    }
    std::map<std::string, std::string> take_pairs(const std::string& name) {
        std::map<std::string, std::string> pairs;
        for (const std::string& text : take_all(name))
            if (const auto pair = split_once(text, "="))
                pairs.emplace(pair->first, pair->second);
            else
                unknown_ = true;
        return pairs;
    }
    bool is_understood() const { return !unknown_ && values_.empty(); }

  private:
    std::map<std::string, std::vector<std::string>> values_;
    bool unknown_ = false;
};

Task<> serve(uint16_t port, Coordinator::Settings settings) {
    auto listener = TcpListener::open({{IpAddress::Family::V4, {127, 0, 0, 1}}, port});
    if (!listener) throw std::runtime_error(listener.error().text());
    fmt::print("{}\n", settings.url);
    std::fflush(stdout);
    Coordinator coordinator(std::move(settings));
    const TaskScope scope(Loop::here(), std::make_shared<TaskTracker>(), Token());
    co_await accept_from(*std::move(listener), [&](std::unique_ptr<TcpStream> client) {
        scope.spawn(http::serve_connection(std::move(client), [&](http::Request* request) {
            return coordinator.answer(request);
        }));
    });
}

int run(int count, char** arguments) {
    const std::string_view what = count > 2 ? arguments[1] : "";
    const std::string first = count > 2 ? arguments[2] : "";
    Options options(std::max(0, count - 3), arguments + 3);
    if (const auto port = parse_number<uint16_t>(first); what == "serve" && port) {
        Coordinator::Settings settings{.url = "http://127.0.0.1:" + first,
                                       .auth_key = options.take("--auth-key"),
                                       .domain = options.take("--domain", "tailnet.test"),
                                       .forward = options.take_pairs("--forward"),
                                       .records = options.take_pairs("--record")};
        if (options.is_understood()) return Runtime().run(serve(*port, std::move(settings))), 0;
    } else if (what == "peer") {
        Settings settings{.hostname = options.take("--name"),
                          .auth_key = options.take("--auth-key"),
                          .control_url = first,
                          .state_in_memory = true,
                          .ephemeral = true,
                          .routes = options.take_all("--route"),
                          .exit_option = !options.take("--exit").empty()};
        std::string device = options.take("--tun"), network = options.take("--netns");
        if (options.is_understood())
            return Runtime().run(run_peer(std::move(settings), device, network)), 0;
    }
    std::fputs(kHelp, stderr);
    return 2;
}

}  // namespace
}  // namespace torvale::tailnet

int main(int count, char** arguments) {
    try {
        return torvale::tailnet::run(count, arguments);
    } catch (const std::exception& error) {
        fmt::print(stderr, "tailnet-lab: {}\n", error.what());
        return 1;
    }
}
