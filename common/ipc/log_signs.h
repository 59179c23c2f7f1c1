#pragma once

#include <string_view>

// How the lines of the core's log begin that the GUI acts on. Nothing that strangers could have
// written stands there.
namespace torvale::ipc {

inline constexpr std::string_view kNodeRejects = "[Hysteria2] authentication rejected";
inline constexpr std::string_view kNodeCloses = "[Hysteria2] connection closed by the node";
inline constexpr std::string_view kDialFails = "[TCP] dial ";  // then a node or group and a space

}  // namespace torvale::ipc
