#pragma once

#include <string>

#include "script_worker/link/message.h"

namespace torvale::script_worker {

Message run_jq(Message order);
Message check_jq(Message order);

}  // namespace torvale::script_worker
