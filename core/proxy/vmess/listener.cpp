#include "proxy/vmess/listener.h"

#include "base/number.h"
#include "options/listener_users.h"

namespace torvale {
namespace {

VmessListenerUser read_user(SectionReader& reader) {
    reader.require("uuid");
    std::string name = reader.text("username");
    const std::string id = reader.text("uuid");

    // The count is checked, but everybody logs in the new way.
    const std::string alter_id = reader.text("alterid");
    if (!alter_id.empty() && !parse_written_number<uint16_t>(alter_id))
        throw OptionError("invalid alterId " + alter_id);
    reader.finish();
    return {std::move(name), parse_listener_user_id(id, "vmess")};
}

}  // namespace

std::shared_ptr<const ListenerOptions> read_vmess_listener(SectionReader& reader) {
    VmessListenerOptions options;
    reader.require("users");
    reader.each_section("users",
                        [&](SectionReader& user) { options.users.push_back(read_user(user)); });
    options.security = read_listener_security(reader, SecurityBlocks::All);
    options.mux = read_listener_mux(reader);
    options.paths = read_listener_paths(reader);
    return std::make_shared<VmessListenerOptions>(std::move(options));
}

}  // namespace torvale
