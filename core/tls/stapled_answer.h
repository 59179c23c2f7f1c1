#pragma once

#include "base/bytes.h"

namespace torvale {

// Whether what a server shows of the authority (OCSP) beside its certificate calls that revoked.
// Nobody looks at the signature: a server has no reason to say so of itself.
bool says_revoked(Bytes stapled_answer);

}  // namespace torvale
