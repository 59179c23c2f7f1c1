#include "tls/stapled_answer.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    (void)torvale::says_revoked({data, size});
    return 0;
}
