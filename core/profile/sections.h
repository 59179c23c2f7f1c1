#pragma once

#include <optional>
#include <vector>

#include "dns/config.h"
#include "options/general_settings.h"
#include "options/notes.h"
#include "options/profile_target.h"
#include "options/section_reader.h"
#include "profile/mesh_config.h"
#include "profile/ntp_config.h"
#include "profile/sniffer_config.h"
#include "profile/tun_config.h"
#include "yaml/value.h"

// Readers of one section each, from the mapping that holds its defaults. All of them throw an
// `OptionError` at the first fault.
namespace torvale {

TunConfig read_tun_section(const YamlMapping& tun);

// Warns of the device settings that are set and can't be followed, and says what that means.
// `general` are the settings of the profile's root.
void warn_unsupported_tun_keys(std::vector<ProfileWarning>& warnings, const YamlMapping& tun,
                               const TunConfig& config, const YamlMapping& general,
                               ProfileTarget target);

SnifferConfig read_sniffer_section(const YamlMapping& sniffer);
NtpConfig read_ntp_section(const YamlMapping& ntp, std::vector<OptionNote>& notes);
GeoUrls read_geo_urls(const YamlMapping& geox_url);
std::optional<MeshConfig> read_mesh_section(const YamlMapping& mesh);  // absent: it is off

// What is wrong with one name.
struct HostsError final : OptionError {
    std::string name;

    HostsError(std::string of, std::string message)
        : OptionError(std::move(message)), name(std::move(of)) {}
};

// Names that can't be used are left out with a warning. Throws a `HostsError`.
std::vector<HostsRecord> read_hosts(const YamlMapping& hosts,
                                    std::vector<ProfileWarning>& warnings);

}  // namespace torvale
