#include "api/method.h"
#include "ipc/core.h"
#include "ipc/mitm.h"
#include "ipc/mitm_modules.h"

// Who builds what one of these asks for moves its line to the file of the subject.
namespace torvale {

SERVE(DebugCrash, not_built);

}  // namespace torvale
