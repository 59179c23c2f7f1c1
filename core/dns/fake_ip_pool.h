#pragma once

#include <algorithm>
#include <cstdint>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "async/sync.h"
#include "base/address.h"
#include "base/bytes.h"
#include "base/error.h"

namespace torvale::dns {

// Gives names private addresses of one range, and knows the name when somebody connects to one. A
// name keeps its address; when there is no room for more, one has to go that was asked for but
// never used, or else the one used longest ago. Outlives the profiles that use the same range.
// Lives on the main loop.
class FakeIpPool {
  public:
    static Result<std::shared_ptr<FakeIpPool>> create(const IpNetwork& range, size_t capacity);

    IpAddress address_for(std::string_view host);
    const std::string* host_of(const IpAddress& address) const;  // null: it was never given out
    const std::string* use(const IpAddress& address);            // the same for a connection there

    // Whether it is one that only this pool can make sense of.
    bool contains(const IpAddress& address) const;

    bool is_like(const FakeIpPool& other) const;  // the same range and size
    size_t size() const { return asked_.size() + used_.size(); }
    size_t limit() const { return size_t(std::min<Number>(capacity_, last_ - first_)); }
    size_t bytes() const;  // estimated
    void clear();

    // Also when it is empty now: that is somebody's wish.
    bool was_used() const { return version_ > 0; }

    // From a pool of another range or size: what is in this range too.
    void take_over(const FakeIpPool& older);

    // The whole pool for a file, if it has changed since the one that was saved last.
    struct Image {
        uint64_t version;
        std::vector<uint8_t> bytes;
    };
    std::optional<Image> image() const;
    void mark_saved(uint64_t version) { saved_version_ = std::max(saved_version_, version); }
    Task<> changed();  // at once, when it has since then

    // Replaces everything, or nothing when the file is damaged or of another range.
    bool restore(Bytes file);

  private:
    using Number = unsigned __int128;
    struct Entry {
        IpAddress address;
        std::string host;  // in lower case
        bool is_used = false;
    };
    using Entries = std::list<Entry>;  // the latest in front

    FakeIpPool(IpAddress::Family family, Number network, Number last, size_t capacity);

    static Number to_number(const IpAddress& address);
    IpAddress to_address(Number number) const;
    Entries& home_of(const Entry& entry) { return entry.is_used ? used_ : asked_; }
    Entries::iterator least_wanted();
    Number choose_address();
    void insert(Entry entry);
    void erase(Entries::iterator entry);
    void note_change();

    const IpAddress::Family family_;
    const Number gateway_;  // the device's own address
    const Number first_;
    const Number last_;  // behind the last one that is given out
    const size_t capacity_;

    Entries asked_;
    Entries used_;
    std::unordered_map<std::string_view, Entries::iterator> by_host_;
    std::unordered_map<IpAddress, Entries::iterator> by_address_;
    Number cursor_;  // given out last
    uint64_t version_ = 0;
    uint64_t saved_version_ = 0;
    bool may_lose_file_ = false;  // to a pool of another range, which is still to be saved
    WaitList changed_;
};

}  // namespace torvale::dns
