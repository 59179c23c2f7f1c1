#include "api/method.h"
#include "ipc/core.h"
#include "ipc/mitm.h"
#include "ipc/mitm_exchanges.h"
#include "ipc/mitm_modules.h"

// Who builds what one of these asks for moves its line to the file of the subject.
namespace torvale {

SERVE(DebugCrash, not_built);
SERVE(MitmRunScript, not_built);
SERVE(MitmExchanges, not_built);
SERVE(MitmQuery, not_built);
SERVE(MitmExchange, not_built);
SERVE(MitmBody, not_built);

}  // namespace torvale
