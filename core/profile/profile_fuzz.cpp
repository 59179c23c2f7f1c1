#include "profile/profile.h"

// Whatever a file holds, loading it ends in a profile or an error.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    auto profile = torvale::load_profile(torvale::as_text({data, size}));
    if (profile) return 0;
    const bool is_explained = profile.error().find<torvale::TextFault>() ||
                              profile.error().find<torvale::mitm::LimitsError>();
    if (!is_explained) __builtin_trap();
    return 0;
}
