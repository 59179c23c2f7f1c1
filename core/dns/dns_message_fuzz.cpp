#include <cassert>

#include "dns/message.h"
#include "dns/record_data.h"

using namespace torvale;

// Whatever is read is written so that it reads the same again, also where little room is left, and
// has a text.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto message = dns::decode({data, size});
    if (!message) return 0;
    const auto written = dns::encode(*message);
    if (written.size() <= UINT16_MAX) assert(dns::decode(written).value() == *message);
    const auto cut = dns::encode(*message, 512);
    assert(message->questions.size() > 1 || cut.size() <= 512);
    assert(dns::decode(cut));
    dns::for_each_record(*message, [](dns::Record record) {
        dns::data_text(record);
        dns::remove_service_parameters(record, {{dns::ServiceKey::Ipv6Hint}});
        assert(!dns::service_parameter(record, dns::ServiceKey::Ipv6Hint));
    });
    return 0;
}
