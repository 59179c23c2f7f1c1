#include "mesh/mesh.h"

#include <algorithm>
#include <utility>

#include "async/runtime.h"
#include "log/log.h"
#include "net/routing_marks.h"
#include "net/system_sockets.h"

namespace torvale::mesh {
namespace {

// The library wants certificates as PEM files have them between their marks, in one line.
std::vector<std::string> certificates_in(const std::vector<std::string>& texts) {
    constexpr std::string_view kBegin = "-----BEGIN CERTIFICATE-----", kEnd = "-----END";
    std::vector<std::string> certificates;
    for (const std::string& text : texts)
        for (size_t at = text.find(kBegin); at != text.npos; at = text.find(kBegin, at)) {
            at += kBegin.size();
            std::string body = text.substr(at, text.find(kEnd, at) - at);
            std::erase_if(body, [](unsigned char c) { return c <= ' '; });
            certificates.push_back(std::move(body));
        }
    return certificates;
}

constexpr std::string_view kFolder = "tailscale";  // no other setting of a profile reaches it

}  // namespace

Result<HomePath> find_directory(const Home& home, std::string_view wanted) {
    auto path = home.resolve_for_profile(wanted.empty() ? kFolder : wanted, kFolder);
    if (path && path->text().empty())
        path = fail(ErrorKind::InvalidInput, "must be a subdirectory of home directory");
    if (!path) return fail(path.error().while_doing("mesh.tailscale.state-dir"));
    return path;
}

Mesh::Mesh(TaskScope scope, std::weak_ptr<const RunningSnapshot> running,
           std::shared_ptr<RoutingMarks> marks, Loader library, std::function<void()> failed)
    : services_(std::make_shared<SlotServices>(std::move(scope), std::move(running),
                                               std::move(library), std::move(failed))),
      marks_(std::move(marks)) {}

Task<Result<std::shared_ptr<MeshSlot>>> Mesh::prepare(MeshConfig config,
                                                      std::shared_ptr<const Home> home,
                                                      std::vector<std::string> certificates) {
    const HomePath directory = CO_TRY(find_directory(*home, config.state_dir));
    SlotSettings settings{std::move(config), home->path() + "/" + directory.text(),
                          certificates_in(certificates)};
    if (slot_ && slot_->is_for(settings)) co_return slot_;

    auto known = std::make_shared<KnownSuffixes>();
    const bool is_kept = !settings.config.ephemeral;
    if (is_kept && slot_ && slot_->settings().directory == settings.directory &&
        !slot_->settings().config.ephemeral) {
        known = slot_->known_suffixes();  // which may know more than the file
    } else if (is_kept) {
        const HomePath file =
            CO_TRY(home->resolve_for_profile(directory.text() + "/torvale-suffixes.json", kFolder));
        known = co_await run_blocking([home, file] { return KnownSuffixes::load({home, file}); });
    }
    co_return std::make_shared<MeshSlot>(services_, std::move(settings), std::move(known));
}

void Mesh::commit(std::shared_ptr<MeshSlot> slot, std::string exit_node) {
    if (slot) slot->goes_on_for(std::move(exit_node));
    if (slot == slot_) return;
    if (slot_) {
        slot_->retire();
        if (slot) slot->inherit(slot_->claims());
    }
    slot_ = std::move(slot);
    services_->status_changed.wake_all();
}

void Mesh::start(const GeneralSettings& settings) {
    if (!slot_) return;
    const MeshConfig& config = slot_->settings().config;
    SocketOptions options{.routing_mark = settings.routing_mark,
                          .interface_name = settings.interface_name};
    if (config.routing_mark) options.routing_mark = uint32_t(config.routing_mark);
    if (!config.interface_name.empty()) options.interface_name = config.interface_name;
    // The list of marks is of this loop, so a new one is entered here and not by the sockets.
    if (options.routing_mark)
        if (const auto used = marks_->use(*options.routing_mark); !used)
            log_error("[Mesh] {}", used.error().text());
    const auto marks = options.routing_mark ? nullptr : marks_;
    slot_->start({std::make_shared<SystemSockets>(marks), std::move(options)});
}

Task<> Mesh::stop() {
    if (slot_) slot_->stop();
    co_await services_->directories.wait_for_ends();
}

Task<> Mesh::status_changed() {
    co_await services_->status_changed.wait();
}

}  // namespace torvale::mesh
