#pragma once

#include <chrono>
#include <optional>

#include "mitm/rules/records.h"

namespace torvale::mitm {

// How rules are shown to people and programs. Absent: an empty list shows nothing.
ipc::MitmLineView view_of(const UrlRewrite& rule);
ipc::MitmLineView view_of(const HeaderRewrite& rule);
ipc::MitmLineView view_of(const BodyRewrite& rule);
ipc::MitmLineView view_of(const Mock& mock);
ipc::MitmLineView view_of(const Script& script);
std::optional<ipc::MitmLineView> view_of(const HostList& list);
std::optional<ipc::MitmLineView> view_of(const ClientList& list);

// How long a script may run: as it says, within what its kind allows.
std::chrono::milliseconds time_limit(const Script& script);

}  // namespace torvale::mitm
