#include <cstdlib>

#include "async/runtime.h"
#include "base/bytes.h"
#include "probe/outbound_address.h"
#include "probe/services.h"

namespace torvale {
namespace {

Task<WebAnswer> say(std::string page) {
    WebAnswer answer{
        .outcome = WebAnswer::Outcome::Received, .status = 200, .path = "/" + page, .body = page};
    answer.headers.add("Location", page);
    co_return answer;
}

// Every server gives the same answer, whatever it is asked.
Task<> ask_all(std::string_view page) {
    const AskWeb ask = [page](const WebQuestion& question) {
        if (question.is_enough) question.is_enough(page);
        return say(std::string(page));
    };
    for (const ProbedService& service : probed_services())
        (void)co_await service.probe(&ask);
}

}  // namespace
}  // namespace torvale

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const int kSet = setenv("TORVALE_DISNEY_TOKEN", "any", 1);
    (void)kSet;
    const std::string_view page = torvale::as_text({data, size});
    torvale::Runtime(0, torvale::Loop::Time::Virtual).run(torvale::ask_all(page));
    (void)torvale::tells_public_address(page);
    return 0;
}
