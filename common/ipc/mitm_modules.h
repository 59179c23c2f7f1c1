/*
 * Gives the JSON shape of the calls that read a module's text, report the state of modules and
 * fetch them. Text goes in as MitmModuleReadParams and comes back as MitmModuleView, sorted into
 * arguments, rules, rule sets, network edits and lines without effect, with line numbers that lead
 * back to the text. The status call answers with a MitmModuleState for each module, which shares
 * the records for network, resources and being off with the view. Structs with nothing but nested
 * types group the alternatives of a std::variant, and a constant member in each alternative tells
 * a reader which one it has.
 */
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "ipc/method.h"
#include "ipc/mitm.h"
#include "json/json.h"

// The records of the methods about modules, which bring interception settings, rules and more.
// Lines are those of the module's text, from 1.
namespace torvale::ipc {

// How a module changes one list of the profile.
struct MitmListEdit {
    // Sent even when false, as are the two lists when empty, so an edit that is present is
    // complete.
    bool replace = false;
    std::vector<std::string> before;
    std::vector<std::string> after;

    void describe(json::Record& record) {
        record("replace", replace);
        record("before", before);
        record("after", after);
    }
};

struct MitmDomainEntry {
    std::string domain;
    std::vector<std::string> values;
    // After a trip through JSON this is 0, which is no valid line because lines count from 1. Only
    // the side that parsed the module can report with it.
    uint32_t line = 0;  // for those who report on it; isn't sent

    void describe(json::Record& record) {
        record("domain", domain);
        record("values", values);
    }
};

// The edits are optional so that a list the module doesn't touch differs from one with an edit
// whose lists are empty, which still carries `replace`. The plain vectors make no such difference:
// when empty they are left out and read back as empty.
struct MitmModuleNetwork {
    std::optional<MitmListEdit> nameserver;
    std::optional<MitmListEdit> default_nameserver;
    std::optional<MitmListEdit> fake_ip_filter;
    std::vector<MitmDomainEntry> nameserver_policy;
    std::vector<MitmDomainEntry> hosts;
    std::vector<std::string> route_address;
    std::optional<MitmListEdit> route_exclude_address;
    std::optional<MitmListEdit> bypass_domain;
    std::vector<uint32_t> lines;

    void describe(json::Record& record) {
        record("nameserver", nameserver);
        record("defaultNameserver", default_nameserver);
        record("fakeIpFilter", fake_ip_filter);
        record.unless_empty("nameserverPolicy", nameserver_policy);
        record.unless_empty("hosts", hosts);
        record.unless_empty("routeAddress", route_address);
        record("routeExcludeAddress", route_exclude_address);
        record("bypassDomain", bypass_domain);
        record.unless_empty("lines", lines);
    }
};

enum class MitmOffReason : uint8_t { Requirement, RequirementUnreadable };
// Both words also occur among those of MitmIgnoredReason, but there at index 5 and 6 instead of 0
// and 1, so convert by case and not by value.
constexpr std::array<std::string_view, 2> words(MitmOffReason) {
    return {"requirement", "requirementUnreadable"};
}

// Why a module is off.
struct MitmModuleOff {
    MitmOffReason reason = MitmOffReason::Requirement;

    void describe(json::Record& record) { record("reason", reason); }
};

enum class MitmResourceKind : uint8_t { Script, MapLocal, Jq };
// The order must be that of the enumerators: Jq has the value 2 and takes the third word.
constexpr std::array<std::string_view, 3> words(MitmResourceKind) {
    return {"script", "map-local", "jq"};
}

struct MitmModuleResource {
    std::string url;
    MitmResourceKind kind = MitmResourceKind::Script;
    // A list, since several lines of a module can name the same resource.
    std::vector<uint32_t> lines;

    void describe(json::Record& record) {
        record("url", url);
        record("kind", kind);
        record("lines", lines);
    }
};

// Has one of the two.
struct MitmRulePolicy {
    std::optional<std::string> builtin;
    std::optional<std::string> named;

    // Passes on whatever is set and doesn't check that it is exactly one, so whoever fills the
    // record has to keep to that.
    void describe(json::Record& record) {
        record("builtin", builtin);
        record("named", named);
    }
};

struct MitmModuleReadParams {
    std::string text;
    std::map<std::string, std::string> arguments;
    std::map<std::string, std::string> attachments;  // what the module names, by its name
    std::string language;

    // Only the text is needed for a call; the members that are left out when empty read back as
    // empty maps and an empty language.
    void describe(json::Record& record) {
        record("text", text);
        record.unless_empty("arguments", arguments);
        record.unless_empty("attachments", attachments);
        record.unless_empty("language", language);
    }
};

// Every member is optional, so a module that gives an empty value can be told from one that
// doesn't give it.
struct MitmModuleMeta {
    std::optional<std::string> name;
    std::optional<std::string> desc;
    std::optional<std::string> author;
    std::optional<std::string> icon;
    std::optional<std::string> homepage;
    std::optional<std::string> category;
    std::optional<std::string> system;
    std::optional<std::string> requirement;
    std::optional<std::string> arguments_desc;

    void describe(json::Record& record) {
        record("name", name);
        record("desc", desc);
        record("author", author);
        record("icon", icon);
        record("homepage", homepage);
        record("category", category);
        record("system", system);
        record("requirement", requirement);
        record("argumentsDesc", arguments_desc);
    }
};

// Only a scope for the alternatives of `kind` in MitmModuleArgument; it holds no data and has no
// describe of its own.
struct MitmArgumentKind {
    struct Text {
        // Text and Switch have no other members, so this constant is all that tells them apart in
        // the JSON.
        void describe(json::Record& record) { record.constant("type", "text"); }
    };
    struct Switch {
        void describe(json::Record& record) { record.constant("type", "switch"); }
    };
    struct Select {
        std::vector<std::string> options;

        void describe(json::Record& record) {
            record.constant("type", "select");
            record("options", options);
        }
    };
};

struct MitmModuleArgument {
    std::string name;
    // Holds Text until it is set, as a std::variant starts with its first alternative. Reordering
    // the alternatives changes that default.
    std::variant<MitmArgumentKind::Text, MitmArgumentKind::Switch, MitmArgumentKind::Select> kind;
    bool number = false;
    // Text for each kind, also for a switch or where `number` is set, so whoever uses it has to
    // convert it.
    std::string default_value;
    std::optional<std::string> label;
    std::optional<std::string> desc;
    uint32_t line = 0;

    void describe(json::Record& record) {
        record("name", name);
        record("kind", kind);
        record("number", number);
        // The member can't have the name it is sent under, because `default` is a C++ keyword.
        record("default", default_value);
        record("label", label);
        record("desc", desc);
        record("line", line);
    }
};

struct MitmModuleRule {
    uint32_t line = 0;
    std::string rule;
    MitmRulePolicy policy;
    bool no_resolve = false;
    bool extended_matching = false;
    bool requires_resolve = false;

    void describe(json::Record& record) {
        record("line", line);
        record("rule", rule);
        record("policy", policy);
        record("noResolve", no_resolve);
        record("extendedMatching", extended_matching);
        record("requiresResolve", requires_resolve);
    }
};

struct MitmModuleInlineRule {
    uint32_t line = 0;
    std::string rule;

    void describe(json::Record& record) {
        record("line", line);
        record("rule", rule);
    }
};

// Only a scope for the alternatives of `source` in MitmModuleRuleSet. Their "type" words must stay
// distinct, since the other members don't always settle which one it is.
struct MitmRuleSetSource {
    struct Url {
        std::string url;
        std::optional<uint64_t> interval;

        void describe(json::Record& record) {
            record.constant("type", "url");
            record("url", url);
            // Written as null when there is no interval, so the member is there for each rule set
            // with a URL.
            record.or_null("interval", interval);
        }
    };
    struct Inline {
        std::vector<MitmModuleInlineRule> rules;

        void describe(json::Record& record) {
            record.constant("type", "inline");
            record("rules", rules);
        }
    };
    struct Builtin {
        std::vector<std::string> rules;

        void describe(json::Record& record) {
            // Inline and Builtin both have "rules", of records in one and of plain text in the
            // other. With an empty list both would be {"rules":[]}, and only this constant keeps
            // them apart.
            record.constant("type", "builtin");
            record("rules", rules);
        }
    };
    struct File {
        std::string file;

        void describe(json::Record& record) {
            record.constant("type", "file");
            record("file", file);
        }
    };
};

struct MitmRuleProviderKind {
    std::string behavior;
    std::string format;

    void describe(json::Record& record) {
        record("behavior", behavior);
        record("format", format);
    }
};

struct MitmModuleRuleSet {
    std::string name;
    bool domain = false;
    // Starts as a Url with an empty address, the first alternative, so code that builds a rule set
    // has to assign the source even if it is another kind.
    std::variant<MitmRuleSetSource::Url, MitmRuleSetSource::Inline, MitmRuleSetSource::Builtin,
                 MitmRuleSetSource::File>
        source;
    std::optional<MitmRuleProviderKind> provider;

    void describe(json::Record& record) {
        record("name", name);
        record("domain", domain);
        record("source", source);
        record("provider", provider);
    }
};

// Why a line of a module has no effect.
enum class MitmIgnoredReason : uint8_t {
    Section,
    AppOnly,
    Proxies,
    Setting,
    ManagedCa,
    Requirement,
    RequirementUnreadable,
    ScriptType,
    Event,
    Disabled,
    FinalRule,
    DeviceRule,
    RuleType,
    Policy,
    NestedRuleSet,
    Reflect,
    SkipVerifyAll,
    NoAttachment,
    Unreadable,
    Condition,
    RuntimeValue
};
// With 21 words a shift is easy to miss: ScriptType has the value 7 and needs the eighth word,
// "scriptType". A word put in or taken out above it without its enumerator would give the wrong
// reason for each one after it.
constexpr std::array<std::string_view, 21> words(MitmIgnoredReason) {
    return {"section",
            "appOnly",
            "proxies",
            "setting",
            "managedCa",
            "requirement",
            "requirementUnreadable",
            "scriptType",
            "event",
            "disabled",
            "finalRule",
            "deviceRule",
            "ruleType",
            "policy",
            "nestedRuleSet",
            "reflect",
            "skipVerifyAll",
            "noAttachment",
            "unreadable",
            "condition",
            "runtimeValue"};
}

struct MitmModuleIgnored {
    uint32_t line = 0;
    std::string text;
    // Section is merely the first enumerator and not a neutral value, so a record whose reason was
    // forgotten still names one. Set it each time.
    MitmIgnoredReason reason = MitmIgnoredReason::Section;
    std::optional<std::string> detail;

    void describe(json::Record& record) {
        record("line", line);
        record("text", text);
        record("reason", reason);
        record("detail", detail);
    }
};

// Has a place for everything a module can hold, and its describe leaves out no list for being
// empty. A reader can therefore rely on the lists being there, also for a module that is off.
struct MitmModuleView {
    std::string format;
    MitmModuleMeta meta;
    std::optional<MitmModuleOff> off;
    std::vector<MitmModuleArgument> arguments;
    std::vector<MitmModuleResource> resources;
    std::vector<uint32_t> declared_scripts;
    bool asks_consent = false;
    std::map<std::string, std::vector<MitmIssue>> issues;  // as in `MitmValidateResult`
    std::map<std::string, std::vector<MitmLineEntry>> views;
    std::vector<MitmModuleRule> rules;
    std::vector<MitmModuleRuleSet> rule_sets;
    // Not optional, unlike `off`: a module without network settings has a record in which nothing
    // is set.
    MitmModuleNetwork network;
    std::vector<MitmModuleIgnored> ignored;

    void describe(json::Record& record) {
        record("format", format);
        record("meta", meta);
        record("off", off);
        record("arguments", arguments);
        record("resources", resources);
        record("declaredScripts", declared_scripts);
        record("asksConsent", asks_consent);
        record("issues", issues);
        record("views", views);
        record("rules", rules);
        record("ruleSets", rule_sets);
        record("network", network);
        record("ignored", ignored);
    }
};

// Only a scope for the alternatives of `problem` in MitmModuleState. They are told apart by
// "reason", not by "type" as the other variants here.
struct MitmModuleProblem {
    struct Duplicate {
        void describe(json::Record& record) { record.constant("reason", "duplicate"); }
    };
    struct Unreadable {
        std::string detail;

        void describe(json::Record& record) {
            record.constant("reason", "unreadable");
            record("detail", detail);
        }
    };
};

enum class MitmFetchReason : uint8_t { Http, Dns, Tls, Timeout, Connection, Other };
constexpr std::array<std::string_view, 6> words(MitmFetchReason) {
    return {"http", "dns", "tls", "timeout", "connection", "other"};
}

struct MitmFetchFailure {
    // Other is the last enumerator, chosen so that a failure nobody has classified doesn't pass
    // for the zero value, Http.
    MitmFetchReason reason = MitmFetchReason::Other;
    std::optional<uint16_t> status;
    std::string detail;

    void describe(json::Record& record) {
        record("reason", reason);
        record("status", status);
        record("detail", detail);
    }
};

enum class MitmResourceState : uint8_t { Ok, Missing, Fetching, Failed };
constexpr std::array<std::string_view, 4> words(MitmResourceState) {
    return {"ok", "missing", "fetching", "failed"};
}

struct MitmModuleResourceStatus {
    MitmModuleResource resource;
    std::optional<std::string> file;  // its stored copy
    // Missing and not the zero value Ok, so a resource counts as present only once some code has
    // said so.
    MitmResourceState state = MitmResourceState::Missing;
    std::optional<MitmFetchFailure> error;

    void describe(json::Record& record) {
        // Puts "url", "kind" and "lines" beside the members below instead of in an object of their
        // own. A member added to MitmModuleResource appears here too and must not be called
        // "file", "state" or "error".
        resource.describe(record);
        record("file", file);
        record("state", state);
        record("error", error);
    }
};

struct MitmRefusedRule {
    uint32_t line = 0;
    std::string detail;

    void describe(json::Record& record) {
        record("line", line);
        record("detail", detail);
    }
};

struct MitmModuleState {
    std::string name;
    bool enabled = false;
    // Sent apart from `enabled`, so a reader should take it as it is and not work it out from the
    // other members.
    bool in_force = false;
    // The optional tells whether there is a problem, the variant which one. Without the optional a
    // fresh record would claim a Duplicate, the first alternative.
    std::optional<std::variant<MitmModuleProblem::Duplicate, MitmModuleProblem::Unreadable>>
        problem;
    std::optional<MitmModuleOff> off;
    std::vector<MitmModuleResourceStatus> resources;
    std::vector<MitmRefusedRule> refused_rules;
    MitmModuleNetwork host_network;

    void describe(json::Record& record) {
        record("name", name);
        record("enabled", enabled);
        record("inForce", in_force);
        record("problem", problem);
        record("off", off);
        record("resources", resources);
        record("refusedRules", refused_rules);
        record("hostNetwork", host_network);
    }
};

struct MitmModuleStatusResult {
    std::vector<MitmModuleState> modules;

    void describe(json::Record& record) { record("modules", modules); }
};

struct MitmFetchModuleParams {
    // An empty string isn't the same as absent: it still asks for one module, by an empty name.
    std::optional<std::string> name;  // absent: all modules

    void describe(json::Record& record) { record("name", name); }
};

struct MitmReadModule : MitmMethod<"mitm.readModule", MitmModuleReadParams, MitmModuleView> {};
// Takes no params, for which Nothing stands with a describe that names no members.
struct MitmModuleStatus : MitmMethod<"mitm.moduleStatus", Nothing, MitmModuleStatusResult> {};
// Gives no result type and so takes the default of MitmMethod. What became of the resources is in
// the records of mitm.moduleStatus, as their state and error.
struct MitmFetchModule : MitmMethod<"mitm.fetchModule", MitmFetchModuleParams> {};

}  // namespace torvale::ipc
