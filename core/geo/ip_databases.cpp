/*
 * Tells the countries and the autonomous system of an address from a MaxMind database held in
 * memory. Opening compares the database's type once and picks a form, which decides what each
 * lookup reads from the record it finds. Results keep views into the database, so it must outlive
 * them; the strings from codes() and text() stand alone.
 */
#include "geo/ip_databases.h"

#include "base/text.h"
#include "base/utf8.h"

namespace torvale {

bool Countries::contains(std::string_view code, bool in_any_case) const {
    auto is_code = [&](const MmdbValue& value) {
        auto text = value.text();
        return text && (in_any_case ? equal_ignoring_case(*text, code) : *text == code);
    };
    return value_ && (is_code(*value_) || value_->any_element(is_code));
}

std::vector<std::string> Countries::codes() const {
    std::vector<std::string> codes;
    // Returns false even for a text, so that any_element() goes on to the last element instead of
    // stopping at the first code.
    auto add = [&](const MmdbValue& value) {
        if (auto text = value.text())
            codes.push_back(repair_utf8(fold_case_ ? to_lower(*text) : std::string(*text)));
        return false;
    };
    if (value_ && !add(*value_)) value_->any_element(add);
    return codes;
}

Result<CountryDatabase> CountryDatabase::open(std::string content) {
    Mmdb database = TRY(Mmdb::open(std::move(content)));
    // Compared exactly, case included; every other type is read as a record with country and
    // iso_code.
    bool has_codes = database.type() == "Ostra-geoip0" || database.type() == "plov-geoip";
    return CountryDatabase(std::move(database), has_codes ? Form::Codes : Form::Record);
}

Countries CountryDatabase::find(const IpAddress& address) const {
    Countries countries;
    countries.value_ = database_.find(address);
    // Here the record itself is the code or the list of codes, and its case is kept: "Cn" stays
    // "Cn".
    if (form_ == Form::Codes || !countries.value_) return countries;
    auto country = countries.value_->member("country");
    countries.value_ = country ? country->member("iso_code") : std::nullopt;
    countries.fold_case_ = true;
    return countries;
}

std::string AsNumber::text() const {
    return repair_utf8(number + " " + std::string(organization));
}

Result<AsnDatabase> AsnDatabase::open(std::string content) {
    Mmdb database = TRY(Mmdb::open(std::move(content)));
    Form form = Form::Unknown;
    if (database.type() == "GeoLite2-ASN" ||
        database.type() == "DBIP-ASN-Lite (compat=GeoLite2-ASN)")
        form = Form::GeoLite;
    if (database.type() == "ipinfo generic_asn_free.mmdb") form = Form::IpInfo;
    return AsnDatabase(std::move(database), form);
}

std::optional<AsNumber> AsnDatabase::find(const IpAddress& address) const {
    auto record = form_ == Form::Unknown ? std::nullopt : database_.find(address);
    if (!record) return {};
    const bool is_geo_lite = form_ == Form::GeoLite;
    auto number = record->member(is_geo_lite ? "autonomous_system_number" : "asn");
    auto name = record->member(is_geo_lite ? "autonomous_system_organization" : "name");
    if (!number || !name || !name->text()) return {};
    if (is_geo_lite) {
        if (!number->number()) return {};
        return AsNumber{std::to_string(*number->number()), *name->text()};
    }
    auto text = number->text();  // "AS64500"
    // For a text of one byte or none, substr(2) would throw. "AS64500" becomes "64500".
    if (!text || text->size() < 2) return {};
    return AsNumber{std::string(text->substr(2)), *name->text()};
}

}  // namespace torvale
