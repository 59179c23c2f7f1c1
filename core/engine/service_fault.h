#pragma once

#include <string>

#include "engine/engine.h"

namespace torvale {

// Logs that a service doesn't run, and gives what the status says of it.
ServiceFault log_service_fault(ServiceFault::Service service, std::string name, std::string address,
                               const Error& error, std::string message);

}  // namespace torvale
