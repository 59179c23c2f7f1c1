#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "async/task.h"
#include "base/error.h"
#include "http/head.h"
#include "net/buffer.h"
#include "net/stream.h"
#include "net/stream_reader.h"

namespace torvale::http {

// How a message says where its body ends.
struct BodyFraming {
    enum class Form : uint8_t { None, Sized, Chunked, UntilClose };

    Form form = Form::None;
    uint64_t length = 0;                // with Sized
    std::vector<std::string> trailers;  // with Chunked: the announced names, canonical and sorted
    bool is_left_out = false;           // as in the answer to HEAD: announced, but not sent

    bool has_bytes() const {
        return !is_left_out && form != Form::None && (form != Form::Sized || length > 0);
    }
};

// Both refuse what two readers could understand in different ways.
Result<BodyFraming> request_framing(const RequestHead& head);
Result<BodyFraming> response_framing(const ResponseHead& head, std::string_view request_method);

// Whether they could do so all the same. Whoever writes the message anew for another reader must
// not choose one of its meanings.
bool is_ambiguous(const RequestHead& head);
bool is_ambiguous(const ResponseHead& head);

// Appends the header lines that say the same. There are none for a body that ends with its stream.
void write_framing(const BodyFraming& framing, std::string& head);

using Trailers = std::multimap<std::string, std::string>;

// Reads the content of one message's body and leaves what follows it in the reader. A dropped call
// loses nothing.
class BodyReader {
  public:
    BodyReader(StreamReader& reader, BodyFraming framing);

    Task<Result<Buffer>> read();  // an empty buffer is the end

    bool is_over() const { return next_ == Next::Nothing; }

    // After the end: those that were announced, with canonical names.
    const Trailers& trailers() const { return trailers_; }

  private:
    enum class Next : uint8_t { Size, Data, DataEnd, Trailer, Nothing };

    Task<Result<>> reach_data();
    Task<Result<std::string_view>> need_line(size_t limit, const char* too_long);
    Result<> take_size(std::string_view line);
    Result<> take_trailer(std::string_view line);

    StreamReader& reader_;
    const BodyFraming framing_;
    Next next_ = Next::Nothing;
    uint64_t left_;          // of the body or of the chunk
    uint64_t overhead_ = 0;  // bytes of framing beyond what the data justify
    size_t trailer_bytes_ = 0;
    Trailers trailers_;
    Trailers::iterator last_trailer_;
};

// One piece of a chunked body, which must not be empty, and the end of one.
Task<Result<>> write_chunk(Stream* stream, Bytes data);
Task<Result<>> write_last_chunk(Stream* stream, Trailers trailers = {});

}  // namespace torvale::http
