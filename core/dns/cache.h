#pragma once

#include <algorithm>
#include <cstdint>
#include <list>
#include <optional>
#include <unordered_map>
#include <utility>

namespace torvale::dns {

// Which values stay when there is no room for all: those used last, or also those used often. The
// second is the adaptive replacement of Megiddo and Modha, which a long run of keys that nobody
// asks for again can't wash out.
enum class CachePolicy : uint8_t { Recent, Adaptive };

// Keeps up to so many values, and less where these take more memory than usual.
template <class Key, class Value>
class Cache {
  public:
    explicit Cache(size_t capacity, CachePolicy policy = CachePolicy::Recent)
        : capacity_(capacity), policy_(policy) {}

    // Counts as a use. Null: there is none.
    Value* find(const Key& key) {
        const auto known = index_.find(key);
        if (known == index_.end() || !known->second->value) return nullptr;
        touch(known->second);
        return &*known->second->value;
    }

    // Takes the place of an earlier value. `bytes` is what it takes where that may be much. Too
    // much, and it isn't kept.
    void insert(const Key& key, Value value, size_t bytes = 0) {
        if (bytes > kMostBytesOfOne) return erase(key);
        make_room_for_bytes(bytes);
        bytes_ += bytes;
        const auto known = index_.find(key);
        if (known != index_.end()) {
            const auto entry = known->second;
            if (!entry->value) make_room_for_ghost(entry);
            entry->value = std::move(value);
            bytes_ -= std::exchange(entry->bytes, bytes);
            touch(entry);
            return;
        }
        if (policy_ == CachePolicy::Adaptive) make_room_for_new();
        recent_.push_front({key, std::move(value), bytes, &recent_});
        index_.emplace(key, recent_.begin());
        if (policy_ == CachePolicy::Recent && recent_.size() > capacity_) drop_last(recent_);
    }

    void erase(const Key& key) {
        const auto known = index_.find(key);
        if (known == index_.end()) return;
        bytes_ -= known->second->bytes;
        known->second->home->erase(known->second);
        index_.erase(known);
    }

    void clear() {
        index_.clear();
        for (List* list : {&recent_, &frequent_, &recent_ghosts_, &frequent_ghosts_})
            list->clear();
        bytes_ = recent_share_ = 0;
    }

    size_t size() const { return recent_.size() + frequent_.size(); }
    size_t capacity() const { return capacity_; }
    size_t bytes() const { return bytes_; }

  private:
    static constexpr size_t kMostBytes = 64 << 20;
    static constexpr size_t kMostBytesOfOne = 64 << 10;

    struct Entry;
    using List = std::list<Entry>;  // those used last in front
    struct Entry {
        Key key;
        std::optional<Value> value;  // absent: a ghost, which only remembers that there was one
        size_t bytes;
        List* home;
    };
    using Place = typename List::iterator;

    void move(Place entry, List& list) {
        list.splice(list.begin(), *entry->home, entry);
        entry->home = &list;
    }
    void touch(Place entry) { move(entry, policy_ == CachePolicy::Adaptive ? frequent_ : recent_); }
    void drop_last(List& list) {
        bytes_ -= list.back().bytes;
        index_.erase(list.back().key);
        list.pop_back();
    }

    void make_room_for_bytes(size_t bytes) {
        while (bytes_ + bytes > kMostBytes)
            drop_last(frequent_.empty() || recent_.size() > recent_share_ ? recent_ : frequent_);
    }

    void make_room_for_ghost(Place entry) {
        const bool was_frequent = entry->home == &frequent_ghosts_;
        const size_t recent = recent_ghosts_.size();
        const size_t frequent = frequent_ghosts_.size();
        if (was_frequent) {
            recent_share_ -= std::min(recent_share_, std::max<size_t>(recent / frequent, 1));
        } else {
            recent_share_ =
                std::min(capacity_, recent_share_ + std::max<size_t>(frequent / recent, 1));
        }
        replace(was_frequent);
    }

    void make_room_for_new() {
        const size_t recent = recent_.size() + recent_ghosts_.size();
        const size_t all = recent + frequent_.size() + frequent_ghosts_.size();
        if (recent >= capacity_) {
            if (recent_.size() >= capacity_) return drop_last(recent_);
            drop_last(recent_ghosts_);
            replace(false);
        } else if (all >= capacity_) {
            if (all >= 2 * capacity_) drop_last(frequent_ghosts_);
            replace(false);
        }
    }

    // Turns one value into a ghost.
    void replace(bool is_for_frequent) {
        const bool takes_recent =
            !recent_.empty() && (recent_.size() > recent_share_ ||
                                 (recent_.size() == recent_share_ && is_for_frequent));
        List& from = takes_recent ? recent_ : frequent_;
        if (from.empty()) return;
        const Place entry = std::prev(from.end());
        entry->value.reset();
        bytes_ -= std::exchange(entry->bytes, 0);
        move(entry, takes_recent ? recent_ghosts_ : frequent_ghosts_);
    }

    const size_t capacity_;
    const CachePolicy policy_;
    std::unordered_map<Key, Place> index_;
    List recent_;    // used once, or all of them under the policy of that name
    List frequent_;  // used more than once
    List recent_ghosts_;
    List frequent_ghosts_;
    size_t bytes_ = 0;         // of all values
    size_t recent_share_ = 0;  // how many values should be in `recent_`
};

}  // namespace torvale::dns
