#include "ipc/message.h"

namespace torvale::ipc {

ApiError invalid_params(std::string message) {
    InvalidParams about;
    const size_t open = message.find('`');
    const size_t close = message.find('`', open + 1);
    if (open != message.npos && close != message.npos)
        about.path = message.substr(open + 1, close - open - 1);
    return {std::move(about), std::move(message)};
}

}  // namespace torvale::ipc
