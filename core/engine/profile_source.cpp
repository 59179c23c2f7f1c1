#include "engine/profile_source.h"

#include <cerrno>
#include <filesystem>
#include <utility>

#include "log/log.h"
#include "platform/files.h"
#include "profile/mitm_section.h"
#include "profile/raw_profile.h"
#include "profile/settings_overlay.h"
#include "yaml/emitter.h"

namespace torvale {
namespace {

// It holds passwords. Like all that `Home` saves, it is for its owner's eyes only.
constexpr const char* kStoredProfile = "config.yaml";

// Ordered for people who look into it, without the sections that the given one hasn't.
YamlMapping to_stored(const RawProfile& profile, const YamlMapping& given) {
    YamlMapping all = to_mapping(profile, ProfileView::Full);
    YamlMapping stored = profile.general;
    const auto move = [&](std::string key) {
        stored.take(key);  // the defaults know some of the lists
        auto value = all.take(key);
        if (value && !value->is_null()) stored.add(std::move(key), *std::move(value));
    };
    for (const char* key : {"proxy-providers", "rule-providers", "sub-rules", "hosts"})
        move(key);
    for (const char* key : {"dns", "tun", "sniffer", "ntp", "geox-url", "profile", "experimental",
                            "tls", "mitm", "mesh"})
        if (given.find(key)) move(key);
    for (const auto& [key, value] : profile.other)
        stored.add(key, value);
    for (const char* key : {"proxies", "proxy-groups", "rules"})
        move(key);
    return stored;
}

struct Reader {
    const Home& home;

    Result<ReadProfile> operator()(const StoredProfile&) const {
        const auto text = home.read(kStoredProfile, kLongestProfile);
        if (!text) return fail(while_opening(home.path() + "/" + kStoredProfile, text.error()));
        return ReadProfile{TRY(load_profile(*text, ProfileTarget::Desktop, &home)), {}};
    }

    Result<ReadProfile> operator()(const ProfileText& source) const { return load(source.text); }

    Result<ReadProfile> operator()(const ProfileFile& source) const {
        auto text = read_named_file(&home, source.path, kLongestProfile);
        if (!text && text.error().os_code == EISDIR)
            text = fail(ErrorKind::InvalidInput, "not a regular file");
        if (!text) return fail(while_opening(source.path, text.error()));
        if (source.overlay.empty()) {
            ReadProfile read = TRY(load(std::move(*text)));
            if (is_stored_one(source.path)) read.text.reset();
            return read;
        }
        YamlDocument document = TRY(merge_settings_overlay(*text, source.overlay));
        const YamlMapping given = document.root;
        RawProfile merged = TRY(read_raw_profile(std::move(document)));
        std::string result = write_yaml(to_stored(merged, given));
        const mitm::ModuleTexts texts = read_module_files(&home, merged.mitm);
        return ReadProfile{TRY(convert_profile(std::move(merged), texts)), std::move(result)};
    }

    Result<ReadProfile> load(std::string text) const {
        if (text.empty()) return fail(ErrorKind::InvalidData, "the profile is empty");
        Profile profile = TRY(load_profile(text, ProfileTarget::Desktop, &home));
        return ReadProfile{std::move(profile), std::move(text)};
    }

    // Also when one of them is a link to the other: it is the user's own, to be changed by him.
    bool is_stored_one(const std::string& path) const {
        std::error_code error;
        return std::filesystem::equivalent(home.path() + "/" + kStoredProfile, path, error);
    }
};

}  // namespace

Result<ReadProfile> read_profile(const Home& home, const ProfileSource& source) {
    return std::visit(Reader{home}, source);
}

Result<> store_profile(const Home& home, std::string_view text) {
    if (home.read(kStoredProfile, kLongestProfile) == text) return {};
    const auto saved = TRY(home.save(kStoredProfile, as_bytes(text)));
    if (saved.risk)
        log_warning("the profile was saved and may not survive a power loss: {}",
                    saved.risk->text());
    return {};
}

}  // namespace torvale
