#pragma once

#include <memory>
#include <string>

#include "async/task.h"
#include "base/error.h"
#include "dial/host_resolver.h"
#include "dial/mesh_route_view.h"
#include "dns/message.h"

// Names that belong to the mesh and are answered there, by nobody else. Without a mesh, no name is
// one of its own.
namespace torvale::dns {

using Mesh = std::shared_ptr<MeshRouteView>;

// Waits until the mesh has made up its mind, for 5 seconds at most.
Task<Result<bool>> belongs_to_mesh(Mesh mesh, std::string host);

Task<Result<Message>> ask_mesh(Mesh mesh, Message query);

// Never without an address.
Task<Result<ResolvedAddresses>> look_up_in_mesh(Mesh mesh, std::string host, IpStrategy strategy);

}  // namespace torvale::dns
