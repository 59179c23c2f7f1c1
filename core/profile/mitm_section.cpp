#include "profile/mitm_section.h"

#include <fmt/format.h>

#include "base/text.h"
#include "base/utf8.h"
#include "platform/home.h"

namespace torvale {
namespace {

constexpr uint64_t kLongestModule = 64 << 20;

Result<std::string> read_module_file(const Home& home, const std::string& path) {
    for (const std::string_view name : Split(path, '/'))
        if (is_one_of(name, {"", ".", ".."}))
            return fail(ErrorKind::InvalidInput, path + " is not a path inside the MITM directory");
    std::string text = TRY(home.read(TRY(home.resolve("mitm/" + path)), kLongestModule));
    if (!is_utf8(text)) return fail(ErrorKind::InvalidData, path + " is not UTF-8");
    return text;
}

void warn_of_lines(const mitm::Section& section, const YamlLines& lines,
                   std::vector<ProfileWarning>& warnings) {
    for_each_list(section, [&](std::string_view key, const auto& entries) {
        const auto known = lines.items.find(fmt::format("mitm.{}", key));
        for (const auto& entry : entries) {
            const mitm::LineError* error = error_of(entry.value);
            if (!error) continue;
            const bool has_line =
                known != lines.items.end() && entry.position < known->second.size();
            const std::string place =
                has_line ? fmt::format("line {}: ", known->second[entry.position]) : "";
            warnings.push_back(
                {.code = "mitm_line",
                 .path = fmt::format("mitm.{}[{}]", key, entry.position),
                 .message = fmt::format("{}{}: {}", place, quote(entry.text), error->message)});
        }
    });
}

}  // namespace

mitm::ModuleTexts read_module_files(const Home* home, const YamlMapping& mitm) {
    mitm::ModuleTexts texts;
    const auto settings = mitm::read_module_settings(mitm);
    if (!home || !settings) return texts;
    for (const mitm::ModuleSpec& module : settings->modules)
        if (module.path && !module.text && !texts.contains(*module.path))
            texts.emplace(*module.path, read_module_file(*home, *module.path));
    return texts;
}

mitm::Interception read_mitm_section(const RawProfile& profile, const mitm::ModuleTexts& texts,
                                     std::vector<ProfileWarning>& warnings) {
    mitm::Interception interception;
    if (auto settings = mitm::read_module_settings(profile.mitm)) {
        interception.modules = read_modules(*settings, texts);
        interception.policies = std::move(settings->policies);
    }
    auto section = mitm::read_section(profile.mitm);
    if (!section) {
        warnings.push_back({.code = "mitm_section",
                            .path = "mitm",
                            .message = "the section cannot be read: " + section.error().text()});
        return interception;
    }
    interception.section = std::move(*section);
    if (interception.section.enable) warn_of_lines(interception.section, profile.lines, warnings);
    return interception;
}

}  // namespace torvale
