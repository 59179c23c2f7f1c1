#include "engine/service_fault.h"

#include <utility>

#include "log/log.h"

namespace torvale {
namespace {

ServiceFault::Reason reason_of(const Error& error) {
    switch (error.kind) {
        case ErrorKind::AddressInUse:
            return ServiceFault::Reason::AddressInUse;
        case ErrorKind::AddressNotAvailable:
            return ServiceFault::Reason::AddressNotAvailable;
        case ErrorKind::PermissionDenied:
            return ServiceFault::Reason::PermissionDenied;
        default:
            return ServiceFault::Reason::Other;
    }
}

}  // namespace

ServiceFault log_service_fault(ServiceFault::Service service, std::string name, std::string address,
                               const Error& error, std::string message) {
    log_error("{}", message);
    return {service, std::move(name), std::move(address), reason_of(error), std::move(message)};
}

}  // namespace torvale
