#include "engine/profile_source.h"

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
        if (!text) return fail(while_opening(source.path, text.error()));
        if (source.overlay.empty()) {
            ReadProfile read = TRY(load(std::move(*text)));
            if (is_stored_one(source.path)) read.text.reset();
            return read;
        }
        RawProfile merged =
            TRY(read_raw_profile(TRY(merge_settings_overlay(*text, source.overlay))));
        std::string result = write_yaml(to_mapping(merged, ProfileView::Full));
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
