/*
 * Reads and writes structs through a table of members. The constructor runs a describe function
 * once, which fills the table with names, types and offsets; write() and read() then apply it to
 * any object of that type. Reading accepts an object with named fields or an array of values in
 * order, and both ways end in read_member(). For variants, choose() first looks ahead to find
 * which record the input names. Errors stay in the Reader, whose first one wins, so later calls to
 * fail() change nothing.
 */
#include "json/json.h"

#include <fmt/format.h>

#include <algorithm>
#include <cassert>

namespace torvale::json {
namespace {

std::string quoted(std::string_view name) {
    // The name is put in unescaped, so it must need no escapes.
    return fmt::format("\"{}\":", name);
}

std::string unknown_variant(std::string_view found, std::span<const std::string_view> words) {
    std::string message = fmt::format("unknown variant `{}`, expected ", found);
    if (words.size() > 2) message += "one of ";
    for (size_t i = 0; i < words.size(); ++i) {
        // Two words give "`a` or `b`", three give "one of `a`, `b`, `c`".
        if (i > 0) message += words.size() > 2 ? ", " : " or ";
        message += fmt::format("`{}`", words[i]);
    }
    return message;
}

}  // namespace

// The function's own description ends with the type: "[T = torvale::ipc::TunPatch]".
Record::Record(std::string_view function, void (*describe)(Record&)) {
    describe(*this);
    function.remove_suffix(1);
    // For the type above, the text after the last "::" gives "struct TunPatch". An alternative
    // keeps one scope more, as in "struct variant Outer::Inner".
    size_t scope = function.rfind("::");
    if (is_alternative()) scope = function.rfind("::", scope - 1);
    name_ = is_alternative() ? "struct variant " : "struct ";
    name_ += function.substr(scope + 2);
    assert(members_.size() <= 64);  // read_members() keeps a bit for each
}

void Record::add(std::string_view name, const void* member, const Type& type, Presence presence) {
    assert(std::ranges::find(members_, name, &Member::name) == members_.end());
    // The member must belong to the sample object. Its distance from the start is the same in
    // every object of the type, which is what lets one table serve them all.
    size_t offset = static_cast<const char*>(member) - static_cast<const char*>(sample_);
    // Only the address of the type is kept, so it must outlive the record.
    members_.push_back({name, quoted(name), &type, offset, presence, {}});
}

void Record::constant(std::string_view name, std::string_view text) {
    // There is no type behind a constant, so write() and read_member() must test for it before
    // they use the pointer.
    members_.push_back({name, quoted(name), nullptr, 0, Presence::Constant, text});
}

void Record::write(Writer& writer, const void* object) const {
    writer.begin_object();
    for (const Member& member : members_) {
        if (member.presence == Presence::Constant) {
            writer.ready_key(member.key);
            writer.string(member.constant);
            continue;
        }
        const void* value = static_cast<const char*>(object) + member.offset;
        // Required members are written even when empty, such as a bool that is false.
        if (member.presence != Presence::Required && member.type->is_empty(value)) continue;
        writer.ready_key(member.key);
        member.type->write(writer, value);
    }
    writer.end_object();
}

void Record::read(Reader& reader, void* object) const {
    // Anything that is no array goes to read_members(), whose begin_object() reports a wrong kind
    // with the name of the struct.
    reader.peek() == Kind::Array ? read_items(reader, object) : read_members(reader, object);
}

void Record::read_members(Reader& reader, void* object) const {
    uint64_t seen = 0;
    size_t next = 0;  // members mostly come in order
    reader.begin_object(name_);
    while (auto key = reader.next_key()) {
        size_t i = next;
        // Tries the member after the last one found, and only then searches from the start. Input
        // in the described order thus costs one comparison for each key.
        if (i >= members_.size() || members_[i].name != *key)
            for (i = 0; i < members_.size() && members_[i].name != *key;)
                ++i;
        if (i == members_.size()) {
            if (is_closed_) return reader.fail(fmt::format("unknown field `{}`", *key));
            // Skipping may overwrite the buffer that the key points into, so the key must not be
            // used after this.
            reader.skip();
            continue;
        }
        if (seen >> i & 1) return reader.fail(fmt::format("duplicate field `{}`", *key));
        seen |= uint64_t(1) << i;
        next = i + 1;
        read_member(members_[i], reader, object);
    }
    // Runs after a failure as well, where fail() keeps the earlier error.
    for (size_t i = 0; i < members_.size(); ++i)
        if (members_[i].presence == Presence::Required && !(seen >> i & 1))
            return reader.fail(fmt::format("missing field `{}`", members_[i].name));
}

// The members' values alone, in order; those that may be absent can be left off at the end.
void Record::read_items(Reader& reader, void* object) const {
    size_t count = 0;
    reader.begin_array(name_);
    while (reader.next_item()) {
        if (count == members_.size()) return reader.fail("trailing characters");
        read_member(members_[count++], reader, object);
    }
    // The members not reached must all be ones that may be absent.
    const bool complete =
        std::none_of(members_.begin() + count, members_.end(),
                     [](const Member& member) { return member.presence == Presence::Required; });
    if (complete) return;
    // With a constant and two required members, an array of the constant alone is reported as
    // length 0 where 2 elements are expected.
    const size_t word = is_alternative() && count > 0;  // is no element
    const size_t length = members_.size() - word;
    reader.fail(fmt::format("invalid length {}, expected {} with {} element{}", count - word, name_,
                            length, length == 1 ? "" : "s"));
}

void Record::read_member(const Member& member, Reader& reader, void* object) const {
    // The value of a constant is not compared here; for variants choose() has already matched it.
    if (member.presence == Presence::Constant) return reader.skip();
    // A null leaves the member as it was. Other members pass it on to their type, which may refuse
    // it.
    if (member.presence == Presence::Optional && reader.take_null()) return;
    member.type->read(reader, static_cast<char*>(object) + member.offset);
}

// Returns the index of the record that the input names, or the number of records on failure. Each
// record must have its constant as the first member, all under the same name.
size_t Record::choose(Reader& reader, std::span<const Record* const> records) {
    std::vector<std::string_view> words;
    for (const Record* record : records)
        words.push_back(record->members_[0].constant);
    std::string_view name = records[0]->members_[0].name;

    // The search runs on a copy, so on success the caller's reader still stands before the whole
    // value and can read it from the start.
    Reader ahead = reader;
    auto finds_word = [&] {
        if (ahead.peek() == Kind::Array) return ahead.begin_array(), ahead.next_item();
        ahead.begin_object();
        while (auto key = ahead.next_key()) {
            if (*key == name) return true;
            ahead.skip();
        }
        return false;
    };
    if (finds_word()) {
        size_t choice = read_word(ahead, words);
        if (!ahead.failed()) return choice;
    }
    // Takes effect only if the search ended without an error, that is, if the key was not there.
    ahead.fail(fmt::format("missing field `{}`", name));
    // Carries the error over to the caller's reader.
    reader = std::move(ahead);
    return records.size();
}

// Returns the position of the word in the list. A failure also yields an index, so callers must
// ask failed() before they use it.
size_t read_word(Reader& reader, std::span<const std::string_view> words) {
    bool wrapped = reader.peek() == Kind::Object;  // {"rule": null} stands for "rule"
    if (wrapped) reader.begin_object();
    std::string_view word = wrapped ? reader.next_key().value_or("") : reader.string();
    size_t choice = std::ranges::find(words, word) - words.begin();
    if (choice == words.size()) return reader.fail(unknown_variant(word, words)), 0;
    if (wrapped) {
        if (!reader.take_null()) reader.refuse("null");
        // This call is needed even when no second key follows, as it takes the closing brace.
        if (reader.next_key()) reader.fail("expected a single key");
    }
    return choice;
}

}  // namespace torvale::json
