#include <cstdlib>

#include "rules/ors_file.h"
#include "rules/rule_set_compiler.h"

namespace torvale {
namespace {

constexpr uint64_t kLimit = 1 << 20;

// What providers send is compiled as the profile says, or by its looks. The compact form of domains
// means the same, if there is one.
void check(std::string_view file, std::optional<RuleSetFormat> format,
           std::optional<RuleSetBehavior> behavior) {
    static const auto geo = std::make_shared<GeoDatabases>(Home::open("/nonexistent").value());
    const auto compiled = compile_rule_set_file(file, format, behavior, kLimit, {geo, nullptr});
    if (!compiled) return;
    const auto* domains = std::get_if<DomainSet>(&compiled->set->content);
    if (!domains) return;
    const auto again = read_ors(write_ors(*domains, compiled->set->rule_count),
                                RuleSetBehavior::Domain, 16 * kLimit);
    for (const char* name : {"example.com", "a.example.com", "a.b.example.com", "b"})
        if (again && std::get<DomainSet>(again->content).matches(name) != domains->matches(name))
            abort();
}

}  // namespace
}  // namespace torvale

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace torvale;
    using enum RuleSetBehavior;
    const std::string_view file(reinterpret_cast<const char*>(data), size);
    for (const auto behavior : {std::optional<RuleSetBehavior>(), std::optional(Domain),
                                std::optional(IpCidr), std::optional(Classical)})
        check(file, {}, behavior);
    check(file, RuleSetFormat::Text, Domain);
    check(file, RuleSetFormat::DomainSet, Domain);
    return 0;
}
