#include <cassert>

#include "http/body.h"
#include "http/head.h"
#include "net/testing.h"

namespace torvale::http {
namespace {

Result<BodyFraming> framing_of(const RequestHead& head) {
    return request_framing(head);
}
Result<BodyFraming> framing_of(const ResponseHead& head) {
    return response_framing(head, head.minor_version ? "GET" : "HEAD");
}

// Passes one message after the other on, until one is broken.
template <auto read_head>
Task<Result<>> repeat_all(StreamReader* reader, std::string* out) {
    for (;;) {
        const auto head = CO_TRY(co_await read_head(reader, 1000));
        head.headers.write_to(*out);
        const BodyFraming framing = CO_TRY(framing_of(head));
        write_framing(framing, *out);
        BodyReader body(*reader, framing);
        for (;;) {
            const Buffer data = CO_TRY(co_await body.read());
            if (data.empty()) break;
            *out += as_text(data.data());
        }
        for (const auto& [name, value] : body.trailers())
            *out += name + value;
    }
}

template <auto read_head>
std::string repeat_all(std::string_view text, size_t piece) {
    testing::ScriptedStream stream(text, piece);
    StreamReader reader(stream);
    std::string out;
    (void)Runtime().run(repeat_all<read_head>(&reader, &out));
    return out;
}

template <auto read_head>
void check_pieces(std::string_view text) {
    assert(repeat_all<read_head>(text, SIZE_MAX) == repeat_all<read_head>(text, 1));
}

}  // namespace
}  // namespace torvale::http

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace torvale;
    const std::string_view text = as_text({data, size});
    http::check_pieces<http::read_request_head>(text);
    http::check_pieces<http::read_response_head>(text);
    return 0;
}
