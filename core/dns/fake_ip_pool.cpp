#include "dns/fake_ip_pool.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "base/big_endian.h"
#include "base/ip_range_set.h"
#include "base/text.h"
#include "base/utf8.h"

namespace torvale::dns {
namespace {

constexpr std::string_view kMagic = "TFI1";
constexpr size_t kNumberSize = 16;
constexpr size_t kHeaderSize = 53;  // magic, first, last, cursor and a byte without a meaning

using Number = unsigned __int128;

void append_number(std::vector<uint8_t>& out, Number number, size_t size) {
    for (size_t i = 0; i < size; ++i, number >>= 8)
        out.push_back(uint8_t(number));
}

Number take_number(Bytes& from, size_t size) {
    Number number = 0;
    for (size_t i = size; i-- > 0;)
        number = number << 8 | from[i];
    from = from.subspan(size);
    return number;
}

}  // namespace

Result<std::shared_ptr<FakeIpPool>> FakeIpPool::create(const IpNetwork& range, size_t capacity) {
    IpRanges ranges;
    ranges.add(range);
    const bool is_v4 = range.address.is_v4();
    const Number network = is_v4 ? ranges.v4[0].first : ranges.v6[0].first;
    const Number last = is_v4 ? ranges.v4[0].last : ranges.v6[0].last;
    if (last - network <= 4) return fail(ErrorKind::InvalidInput, "ipnet don't have valid ip");
    return std::shared_ptr<FakeIpPool>(
        new FakeIpPool(range.address.family, network, last, capacity));
}

FakeIpPool::FakeIpPool(IpAddress::Family family, Number network, Number last, size_t capacity)
    : family_(family),
      gateway_(network + 1),
      first_(network + 4),
      last_(last),
      capacity_(capacity),
      cursor_(first_ - 1) {}

FakeIpPool::Number FakeIpPool::to_number(const IpAddress& address) {
    return big_endian<Number>(address.octets());
}

IpAddress FakeIpPool::to_address(Number number) const {
    IpAddress address{family_};
    write_big_endian(number, std::span(address.bytes).first(address.octets().size()));
    return address;
}

bool FakeIpPool::contains(const IpAddress& address) const {
    if (address.family != family_) return false;
    const Number number = to_number(address);
    return number + 1 >= gateway_ && number < last_ && number != gateway_;
}

bool FakeIpPool::is_like(const FakeIpPool& other) const {
    return family_ == other.family_ && first_ == other.first_ && last_ == other.last_ &&
           capacity_ == other.capacity_;
}

// Questions cost nothing, so that somebody could ask until every other name has gone. But what is
// asked for needs a moment before it can be used.
FakeIpPool::Entries::iterator FakeIpPool::least_wanted() {
    const size_t room_to_ask = std::max<size_t>(limit() / 8, 1);
    Entries& from = used_.empty() || asked_.size() > room_to_ask ? asked_ : used_;
    return std::prev(from.end());
}

// The next one in order that nobody has, so that an address stays unused for as long as possible.
FakeIpPool::Number FakeIpPool::choose_address() {
    if (size() >= last_ - first_) return to_number(least_wanted()->address);
    Number next = cursor_;
    do
        next = next + 1 < last_ ? next + 1 : first_;
    while (by_address_.contains(to_address(next)));
    return next;
}

IpAddress FakeIpPool::address_for(std::string_view host) {
    const std::string name = to_lower(host);
    if (const auto known = by_host_.find(name); known != by_host_.end()) {
        Entries& home = home_of(*known->second);
        home.splice(home.begin(), home, known->second);
        return known->second->address;
    }
    cursor_ = choose_address();
    const IpAddress address = to_address(cursor_);
    insert({address, name});
    note_change();
    return address;
}

const std::string* FakeIpPool::host_of(const IpAddress& address) const {
    const auto known = by_address_.find(address);
    return known == by_address_.end() ? nullptr : &known->second->host;
}

const std::string* FakeIpPool::use(const IpAddress& address) {
    const auto known = by_address_.find(address);
    if (known == by_address_.end()) return nullptr;
    const auto entry = known->second;
    used_.splice(used_.begin(), home_of(*entry), entry);
    entry->is_used = true;
    return &entry->host;
}

void FakeIpPool::insert(Entry entry) {
    if (const auto old = by_address_.find(entry.address); old != by_address_.end())
        erase(old->second);
    if (const auto old = by_host_.find(entry.host); old != by_host_.end()) erase(old->second);
    Entries& home = home_of(entry);
    home.push_front(std::move(entry));
    by_host_.emplace(home.front().host, home.begin());
    by_address_.emplace(home.front().address, home.begin());
    if (size() > capacity_) erase(least_wanted());
}

void FakeIpPool::erase(Entries::iterator entry) {
    by_host_.erase(entry->host);
    by_address_.erase(entry->address);
    home_of(*entry).erase(entry);
}

void FakeIpPool::clear() {
    by_host_.clear();
    by_address_.clear();
    asked_.clear();
    used_.clear();
    cursor_ = first_ - 1;
    note_change();
}

void FakeIpPool::note_change() {
    ++version_;
    changed_.wake_all();
}

Task<> FakeIpPool::changed() {
    if (version_ <= saved_version_) co_await changed_.wait();
}

size_t FakeIpPool::bytes() const {
    constexpr size_t kIndexes = 2 * 4 * sizeof(void*);
    size_t bytes = 0;
    for (const Entries* entries : {&asked_, &used_})
        for (const Entry& entry : *entries)
            bytes += sizeof(Entry) + entry.host.size() + kIndexes;
    return bytes;
}

void FakeIpPool::take_over(const FakeIpPool& older) {
    std::optional<Number> highest;
    for (const Entries* entries : {&older.asked_, &older.used_})
        for (const Entry& entry : *entries | std::views::reverse) {
            const Number number = to_number(entry.address);
            if (entry.address.family != family_ || number < first_ || number >= last_) continue;
            insert(entry);
            highest = std::max(highest.value_or(0), number);
        }
    const bool is_same_range = first_ == older.first_ && last_ == older.last_;
    if (is_same_range)
        cursor_ = older.cursor_;
    else if (highest)
        cursor_ = *highest;
    if (is_same_range ? older.was_used() : highest.has_value()) note_change();
    may_lose_file_ = !is_same_range;
}

std::optional<FakeIpPool::Image> FakeIpPool::image() const {
    if (version_ <= saved_version_) return {};
    Image image{version_, {kMagic.begin(), kMagic.end()}};
    for (const Number number : {first_, last_, cursor_})
        append_number(image.bytes, number, kNumberSize);
    image.bytes.push_back(0);
    for (const Entries* entries : {&asked_, &used_})
        for (const Entry& entry : *entries | std::views::reverse) {
            if (entry.host.size() > UINT16_MAX) continue;
            append_number(image.bytes, to_number(entry.address), kNumberSize);
            append_number(image.bytes, entry.host.size(), 2);
            image.bytes.insert(image.bytes.end(), entry.host.begin(), entry.host.end());
        }
    return image;
}

bool FakeIpPool::restore(Bytes file) {
    if (file.size() < kHeaderSize || !as_text(file).starts_with(kMagic)) return false;
    file = file.subspan(kMagic.size());
    const Number first = take_number(file, kNumberSize);
    const Number last = take_number(file, kNumberSize);
    const Number cursor = take_number(file, kNumberSize);
    file = file.subspan(1);
    if (first != first_ || last != last_ || cursor < first - 1 || cursor >= last) return false;

    std::vector<Entry> entries;
    while (!file.empty()) {
        if (file.size() < kNumberSize + 2) return false;
        const Number address = take_number(file, kNumberSize);
        const auto size = size_t(take_number(file, 2));
        if (size > file.size() || address < first || address >= last) return false;
        const std::string_view host = as_text(file.first(size));
        if (!is_utf8(host)) return false;
        // The file doesn't say which were used, but they are the last ones in it.
        entries.push_back({to_address(address), std::string(host), true});
        file = file.subspan(size);
    }
    clear();
    cursor_ = cursor;
    for (Entry& entry : entries)
        insert(std::move(entry));
    if (!may_lose_file_) mark_saved(version_);
    return true;
}

}  // namespace torvale::dns
