#include "mitm/resources/index.h"

#include <algorithm>
#include <set>

#include "base/character.h"
#include "base/text.h"
#include "log/log.h"
#include "regex/pattern.h"

namespace torvale::mitm {
namespace {

constexpr const char* kIndex = "mitm/resources/module-resources.json";
constexpr const char* kCopies = "mitm/resources/managed";

bool is_extension(std::string_view text) {
    return !text.empty() && text.size() <= 8 &&
           std::ranges::all_of(text, [](char c) { return is_letter_or_digit(c); });
}

// 64 lower-case digits, and perhaps an extension.
bool is_name_of_copy(std::string_view name) {
    const std::string_view digest = name.substr(0, 64), rest = name.substr(digest.size());
    return digest.size() == 64 && digest.find_first_not_of("0123456789abcdef") == digest.npos &&
           (rest.empty() || (rest[0] == '.' && is_extension(rest.substr(1))));
}

bool is_there(const Home& home, const ResourceEntry& entry) {
    if (!is_name_of_copy(*entry.file)) return false;
    const auto path = path_of_copy(home, *entry.file);
    const auto facts = path ? home.inspect(*path) : Result<Home::FileFacts>(fail(path.error()));
    return facts && facts->size == entry.size.value_or(facts->size) && facts->size > 0;
}

// Of a process that was killed while it saved something.
bool is_unfinished(std::string_view name) {
    static const Pattern kForm = *Pattern::compile("^[.].+[.][0-9]+[.][0-9A-Fa-f]+[.]tmp$");
    return kForm.matches(name);
}

template <class F>
void remove_files(const Home& home, const char* folder, F is_unwanted) {
    const auto entries = home.list(folder);
    if (!entries) return;
    for (const auto& [name, is_folder] : *entries)
        if (!is_folder && is_unwanted(name))
            if (const auto path = home.resolve(std::string(folder) + "/" + name))
                (void)home.remove_file(*path);
}

ResourceIndex read_index(const Home& home) {
    constexpr std::string_view kEmpty = "[MITM] starting with an empty resource index: {}";
    const auto text = home.read(kIndex);
    if (!text) {
        if (text.error().kind != ErrorKind::NotFound) log_warning(kEmpty, text.error().text());
        return {};
    }
    auto index = json::read<ResourceIndex>(*text);
    if (index && index->version == ResourceIndex().version) return std::move(*index);
    log_warning(kEmpty, "it cannot be decoded");
    return {};
}

// One member on each line, for people who look into the file.
std::string indent(std::string_view json) {
    std::string result;
    size_t depth = 0;
    bool is_quoted = false;
    const auto begin_line = [&] { result.append(1, '\n').append(2 * depth, ' '); };
    for (size_t i = 0; i < json.size(); ++i) {
        const char c = json[i];
        if (is_quoted || c == '"') {
            result += c;
            if (c == '\\') result += json[++i];
            is_quoted ^= c == '"';
        } else if (json.substr(i).starts_with("{}")) {
            result += json.substr(i++, 2);
        } else if (c == '{') {
            result += c;
            ++depth;
            begin_line();
        } else if (c == '}') {
            --depth;
            begin_line();
            result += c;
        } else {
            result += c;
            if (c == ',') begin_line();
            if (c == ':') result += ' ';
        }
    }
    return result;
}

}  // namespace

std::optional<std::string> ResourceIndex::find_copy(const std::string& url) const {
    const auto entry = urls.find(url);
    if (entry == urls.end() || !entry->second.file) return {};
    return "managed/" + *entry->second.file;
}

Result<HomePath> path_of_copy(const Home& home, const std::string& file) {
    return home.resolve(std::string(kCopies) + "/" + file);
}

std::string name_of_copy(std::string_view digest, std::string_view url) {
    url = url.substr(0, url.find_first_of("?#"));
    url = url.substr(url.rfind('/') + 1);
    const size_t dot = url.rfind('.');
    const std::string_view extension = dot == url.npos ? "" : url.substr(dot + 1);
    return std::string(digest) + (is_extension(extension) ? "." + to_lower(extension) : "");
}

ResourceIndex load_resources(const Home& home) {
    ResourceIndex index = read_index(home);
    std::set<std::string> used;
    for (auto& [url, entry] : index.urls) {
        if (!entry.file) continue;
        if (is_there(home, entry)) {
            used.insert(*entry.file);
        } else {
            entry.file.reset();
            entry.fetched_at.reset();
            entry.size.reset();
        }
    }
    remove_files(home, "mitm/resources", is_unfinished);
    remove_files(home, kCopies, [&](const std::string& name) {
        return is_unfinished(name) || (is_name_of_copy(name) && !used.contains(name));
    });
    return index;
}

Result<> save_index(const Home& home, const ResourceIndex& index) {
    TRY(home.save(kIndex, as_bytes(indent(json::write(index)))));
    return {};
}

void use_copies(Section& rules, const ResourceIndex& index) {
    const auto replace = [&](std::string& path) {
        if (auto copy = index.find_copy(path)) path = std::move(*copy);
    };
    for (auto& entry : rules.body_rewrite)
        if (entry.value)
            if (auto* file = std::get_if<BodyRewrite::JqFile>(&entry.value->edit))
                replace(file->path);
    for (auto* mocks : {&rules.map_local, &rules.request_body_mock})
        for (auto& entry : *mocks)
            if (entry.value)
                if (auto* file = std::get_if<Mock::File>(&entry.value->body)) replace(file->path);
    for (auto& entry : rules.script)
        if (entry.value) replace(entry.value->path);
}

}  // namespace torvale::mitm
