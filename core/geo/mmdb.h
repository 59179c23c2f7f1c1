#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/address.h"
#include "base/error.h"

namespace torvale {

// A value in a MaxMind database, read no further than somebody asks. It points into the database.
// In a damaged or hostile file such values lack what is asked for; no file can make them read
// beyond it, nest without end or take long.
class MmdbValue {
  public:
    // The first value of a section; pointers lead to other places in it.
    static std::optional<MmdbValue> first_of(std::string_view section) { return at(section, 0); }

    std::optional<std::string_view> text() const;
    std::optional<uint64_t> number() const;

    // The value of a map's key. A map that has the key twice doesn't have it.
    std::optional<MmdbValue> member(std::string_view key) const;

    // Whether the test holds for an element of this array; none are left out before that.
    template <class Test>
    bool any_element(Test test) const {
        size_t position = start_;
        size_t budget = kMostValues;
        for (uint32_t i = 0; type_ == Type::Array && i < size_; i++) {
            auto element = at(section_, position);
            if (!element) return false;
            if (test(*element)) return true;
            if (!skip(position, budget)) return false;
        }
        return false;
    }

  private:
    friend class Mmdb;

    enum class Type : uint8_t {
        Pointer = 1,
        Text,
        Double,
        Bytes,
        Uint16,
        Uint32,
        Map,
        Int32,
        Uint64,
        Uint128,
        Array,
        Container,
        End,
        Bool,
        Float,
    };
    static constexpr size_t kMostValues = 65'536;

    static std::optional<MmdbValue> at(std::string_view section, size_t position);
    static std::optional<MmdbValue> header(std::string_view section, size_t position);
    size_t length() const;
    bool skip(size_t& position, size_t& budget) const;

    std::string_view section_;
    Type type_ = Type::End;
    uint32_t size_ = 0;  // bytes, elements, or where a pointer leads
    size_t start_ = 0;   // of the content
};

// Looks addresses up in a MaxMind database, which it holds in memory.
class Mmdb {
  public:
    static Result<Mmdb> open(std::string content);

    std::string_view type() const { return type_; }  // such as GeoLite2-Country

    std::optional<MmdbValue> find(const IpAddress& address) const;

    size_t size() const { return content_.size(); }

  private:
    Mmdb() = default;
    uint32_t next_node(uint32_t node, bool bit) const;

    std::string content_;  // the search tree, then the data, then the metadata
    std::string type_;
    size_t data_start_ = 0;
    size_t data_end_ = 0;
    uint32_t nodes_ = 0;
    uint32_t record_bits_ = 0;
    bool has_v6_ = false;
    uint32_t v4_start_ = 0;
};

}  // namespace torvale
