#pragma once

#include <chrono>
#include <optional>

#include "mitm/rules/records.h"
#include "mitm/rules/section.h"

namespace torvale::mitm {

// How rules are shown to people and programs. Absent: an empty list shows nothing.
ipc::MitmLineView view_of(const UrlRewrite& rule);
ipc::MitmLineView view_of(const HeaderRewrite& rule);
ipc::MitmLineView view_of(const BodyRewrite& rule);
ipc::MitmLineView view_of(const Mock& mock);
ipc::MitmLineView view_of(const Script& script);
std::optional<ipc::MitmLineView> view_of(const HostList& list);
std::optional<ipc::MitmLineView> view_of(const ClientList& list);

// Why an entry can't be used as it is, with its patterns tried. Absent: nothing is wrong.
std::optional<LineError> find_fault(const HostList& list);
std::optional<LineError> find_fault(const ClientList& list);
template <class T>
std::optional<LineError> find_fault(const Parsed<T>& rule);

// What is wrong with a section and how its lines were understood, by the keys of their lists.
ipc::MitmValidateResult report_on(const Section& section);

// How long a script may run: as it says, within what its kind allows.
std::chrono::milliseconds time_limit(const Script& script);

}  // namespace torvale::mitm
