#pragma once

#include "script_worker/js_engine.h"
#include "script_worker/link/message.h"

namespace torvale::script_worker {

// Runs the script of a `RunScript` in a world that nobody has used yet, until it has a result, has
// failed or has nothing left to wait for. What it asks for goes to the core over the socket.
Message run_script(int socket, JsEngine& engine, Message order);

// The functions that every script finds.
void prepare(JsEngine& engine);

Message check_script(JsEngine& engine, Message order);

}  // namespace torvale::script_worker
