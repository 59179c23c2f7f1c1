#include "platform/string_map.h"

#include <utility>

#include "async/runtime.h"
#include "json/json.h"
#include "log/log.h"

namespace torvale {

Result<std::unique_ptr<StringMap>> StringMap::load(std::shared_ptr<const Home> home, HomePath path,
                                                   uint64_t limit) {
    Entries entries;
    const auto text = home->read(path);
    if (!text && text.error().kind != ErrorKind::NotFound) return fail(text.error());
    if (text) {
        if (auto read = json::read<Entries>(*text))
            entries = std::move(*read);
        else
            log_warning("invalid string map in {}, starting empty", path.text());
    }
    auto file = std::make_shared<File>(std::move(home), std::move(path));
    return std::unique_ptr<StringMap>(new StringMap(std::move(file), std::move(entries), limit));
}

StringMap::StringMap(std::shared_ptr<File> file, Entries entries, uint64_t limit)
    : file_(std::move(file)), entries_(std::move(entries)), limit_(limit) {
    for (const auto& [name, text] : entries_)
        size_ += name.size() + text.size();
}

const std::string* StringMap::get(const std::string& name) const {
    const auto entry = entries_.find(name);
    return entry == entries_.end() ? nullptr : &entry->second;
}

bool StringMap::set(const std::string& name, std::optional<std::string> text) {
    const std::string* old = get(name);
    if (old ? text == *old : !text) return true;
    const uint64_t rest = size_ - (old ? name.size() + old->size() : 0);
    const uint64_t size = rest + (text ? name.size() + text->size() : 0);
    if (text && size > limit_) return false;
    if (text)
        entries_[name] = std::move(*text);
    else
        entries_.erase(name);
    size_ = size;
    ++version_;
    return true;
}

Task<Result<>> StringMap::save() {
    const uint64_t version = version_;
    if (version == saved_version_) co_return Result<>{};
    CO_TRY(co_await run_blocking([file = file_, version, entries = entries_]() -> Result<> {
        std::lock_guard lock(file->mutex);
        if (version < file->version) return {};  // a later save has been faster
        TRY(file->home->save(file->path, as_bytes(json::write(entries))));
        file->version = version;
        return {};
    }));
    saved_version_ = std::max(saved_version_, version);
    co_return Result<>{};
}

}  // namespace torvale
