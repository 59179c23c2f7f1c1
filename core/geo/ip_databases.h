#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "geo/mmdb.h"

namespace torvale {

// The countries of one address. It points into the database that it came from.
class Countries {
  public:
    Countries() = default;  // none

    // `code` is in lower case; some databases have others, which only the second finds.
    bool contains(std::string_view code) const { return contains(code, fold_case_); }
    bool contains_in_any_case(std::string_view code) const { return contains(code, true); }
    std::vector<std::string> codes() const;

  private:
    friend class CountryDatabase;

    bool contains(std::string_view code, bool in_any_case) const;

    std::optional<MmdbValue> value_;  // a code or a list of them
    bool fold_case_ = false;
};

// The autonomous system of one address. The organization's name lies in the database.
struct AsNumber {
    std::string number;  // digits
    std::string_view organization;

    std::string text() const;  // "64500 Example Inc."
};

// Tells the countries of addresses, from any database that has them in one of three known forms.
class CountryDatabase {
  public:
    static Result<CountryDatabase> open(std::string content);

    Countries find(const IpAddress& address) const;
    size_t size() const { return database_.size(); }

  private:
    enum class Form : uint8_t { Record, Codes };

    CountryDatabase(Mmdb database, Form form) : database_(std::move(database)), form_(form) {}

    Mmdb database_;
    Form form_;
};

// Tells the autonomous systems of addresses. A database of an unknown form opens but knows none.
class AsnDatabase {
  public:
    static Result<AsnDatabase> open(std::string content);

    std::optional<AsNumber> find(const IpAddress& address) const;
    size_t size() const { return database_.size(); }

  private:
    enum class Form : uint8_t { GeoLite, IpInfo, Unknown };

    AsnDatabase(Mmdb database, Form form) : database_(std::move(database)), form_(form) {}

    Mmdb database_;
    Form form_;
};

}  // namespace torvale
