#include <cstdint>
#include <string>

#include "geo/ip_databases.h"

// Any file either doesn't open or can be asked for any address.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace torvale;
    const std::string file(reinterpret_cast<const char*>(data), size);
    for (const char* text : {"10.0.0.1", "2001:db8::1", "0.0.0.0"}) {
        const IpAddress address = *IpAddress::parse(text);
        if (auto countries = CountryDatabase::open(file)) countries->find(address).codes();
        if (auto systems = AsnDatabase::open(file))
            if (auto found = systems->find(address)) found->text();
    }
    return 0;
}
