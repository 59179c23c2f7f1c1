#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>

#include "geo/geosite.h"

// Any file either lacks the list or gives one that can be searched.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace torvale;
    static const int file = memfd_create("geosite", MFD_CLOEXEC);
    if (ftruncate(file, 0) != 0 || pwrite(file, data, size, 0) != static_cast<ssize_t>(size))
        __builtin_trap();
    auto domains = read_geosite_list(file, "cn");
    if (!domains) return 0;
    if (auto list = GeoSiteList::build({.code = "cn"}, *domains))
        (void)list->matches("a.example.cn");
    return 0;
}
