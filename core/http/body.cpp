#include "http/body.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>
#include <optional>

#include "base/number.h"
#include "base/text.h"

namespace torvale::http {
namespace {

using Form = BodyFraming::Form;

constexpr std::string_view kBlanks = " \t";
constexpr size_t kLongestLine = 4096;  // also all trailers together
constexpr uint64_t kLongestPiece = Buffer::kStreamRead;
constexpr uint64_t kMostOverhead = 16 * 1024;

std::unexpected<Error> refuse(std::string message) {
    return fail(ErrorKind::InvalidData, std::move(message));
}

Result<bool> is_chunked(const Headers& headers) {
    std::optional<std::string_view> coding;
    for (const auto [name, value] : headers) {
        if (!equal_ignoring_case(name, "Transfer-Encoding")) continue;
        if (coding) return refuse("too many transfer encodings");
        coding = trim(value, kBlanks);
    }
    if (coding && !equal_ignoring_case(*coding, "chunked"))
        return refuse("unsupported transfer encoding");
    return coding.has_value();
}

Result<std::optional<uint64_t>> announced_length(const Headers& headers) {
    std::optional<uint64_t> length;
    std::string_view first;
    for (const auto [name, value] : headers) {
        if (!equal_ignoring_case(name, "Content-Length")) continue;
        const std::string_view text = trim(value, kBlanks);
        if (length && text != first) return refuse("conflicting Content-Length");
        first = text;
        length = parse_number<uint64_t>(text);
        if (!length || *length > INT64_MAX) return refuse("invalid Content-Length");
    }
    return length;
}

Result<std::vector<std::string>> announced_trailers(const Headers& headers) {
    std::vector<std::string> names;
    for (const auto [name, value] : headers) {
        if (!equal_ignoring_case(name, "Trailer")) continue;
        for (std::string_view item : Split(value, ',')) {
            item = trim(item, kBlanks);
            if (item.empty()) continue;
            std::string trailer = canonical_name(item);
            if (!is_token(item) || trailer == "Content-Length" || trailer == "Transfer-Encoding" ||
                trailer == "Trailer")
                return refuse("bad trailer key");
            names.push_back(std::move(trailer));
        }
    }
    std::ranges::sort(names);
    names.erase(std::ranges::unique(names).begin(), names.end());
    return names;
}

bool always_tells_length(std::string_view method) {
    return method == "POST" || method == "PUT" || method == "PATCH";
}

// What the headers say; `None` when they say nothing.
Result<BodyFraming> announced_framing(const Headers& headers, bool may_be_chunked) {
    const bool chunked = may_be_chunked && TRY(is_chunked(headers));
    const auto length = TRY(announced_length(headers));
    if (chunked) return BodyFraming{Form::Chunked, 0, TRY(announced_trailers(headers))};
    if (length) return BodyFraming{Form::Sized, *length};
    return BodyFraming{};
}

template <class Head>
bool has_two_meanings(const Head& head) {
    std::optional<std::string_view> host;
    size_t framings = 0;
    for (const auto [name, value] : head.headers) {
        framings += equal_ignoring_case(name, "Content-Length") ||
                    equal_ignoring_case(name, "Transfer-Encoding");
        if (!equal_ignoring_case(name, "Host")) continue;
        if (host && !equal_ignoring_case(*host, value)) return true;
        host = value;
    }
    return framings > 1 || head.has_lone_line_feeds;
}

}  // namespace

bool is_ambiguous(const RequestHead& head) {
    return has_two_meanings(head);
}

bool is_ambiguous(const ResponseHead& head) {
    return has_two_meanings(head);
}

Result<BodyFraming> request_framing(const RequestHead& head) {
    if (head.minor_version == 0 && head.headers.has("Transfer-Encoding"))
        return refuse("transfer encoding in HTTP/1.0");
    BodyFraming framing = TRY(announced_framing(head.headers, true));
    if (!framing.has_bytes())
        framing.form = always_tells_length(head.method) ? Form::Sized : Form::None;
    return framing;
}

Result<BodyFraming> response_framing(const ResponseHead& head, std::string_view request_method) {
    const bool to_head = request_method == "HEAD";
    BodyFraming framing = TRY(announced_framing(head.headers, head.minor_version > 0));
    if (head.status < 200 || head.status == 204 || head.status == 304) {
        const bool tells_length = framing.form == Form::Sized && framing.length > 0 && to_head;
        if (!tells_length)
            framing = {always_tells_length(request_method) ? Form::Sized : Form::None};
    } else if (framing.form == Form::None && !to_head) {
        framing.form = Form::UntilClose;
    }
    framing.is_left_out = to_head;
    return framing;
}

void write_framing(const BodyFraming& framing, std::string& head) {
    if (framing.form == Form::Sized) head += fmt::format("Content-Length: {}\r\n", framing.length);
    if (framing.form != Form::Chunked) return;
    head += "Transfer-Encoding: chunked\r\n";
    if (!framing.trailers.empty())
        head += fmt::format("Trailer: {}\r\n", fmt::join(framing.trailers, ","));
}

BodyReader::BodyReader(StreamReader& reader, BodyFraming framing)
    : reader_(reader), framing_(std::move(framing)), left_(framing_.length) {
    if (!framing_.has_bytes()) return;
    next_ = framing_.form == Form::Chunked ? Next::Size : Next::Data;
    if (framing_.form == Form::UntilClose) left_ = UINT64_MAX;
}

Task<Result<Buffer>> BodyReader::read() {
    if (framing_.form == Form::Chunked) CO_TRY(co_await reach_data());
    if (next_ == Next::Nothing) co_return Buffer();
    Buffer data = CO_TRY(co_await reader_.read(std::min(left_, kLongestPiece)));
    if (framing_.form == Form::UntilClose) {
        if (data.empty()) next_ = Next::Nothing;
        co_return data;
    }
    if (data.empty()) co_return fail(ErrorKind::UnexpectedEof);
    left_ -= data.size();
    if (left_ == 0) next_ = framing_.form == Form::Chunked ? Next::DataEnd : Next::Nothing;
    co_return data;
}

Task<Result<>> BodyReader::reach_data() {
    for (;;) {
        switch (next_) {
            case Next::Data:
            case Next::Nothing:
                co_return Result<>{};
            case Next::DataEnd: {
                const std::string_view end = as_text(CO_TRY(co_await reader_.need(2)));
                if (!end.starts_with("\r\n")) co_return refuse("malformed chunked encoding");
                reader_.consume(2);
                next_ = Next::Size;
                break;
            }
            case Next::Size: {
                const std::string_view line =
                    CO_TRY(co_await need_line(kLongestLine, "chunk line too long"));
                CO_TRY(take_size(line));
                reader_.consume(line.size() + 2);
                break;
            }
            case Next::Trailer: {
                const std::string_view line = CO_TRY(co_await need_line(
                    kLongestLine - trailer_bytes_, "chunked trailers too large"));
                CO_TRY(take_trailer(line));
                trailer_bytes_ += line.size() + 2;
                reader_.consume(line.size() + 2);
                break;
            }
        }
    }
}

// The next line, which is still to be consumed, without its end.
Task<Result<std::string_view>> BodyReader::need_line(size_t limit, const char* too_long) {
    for (;;) {
        const std::string_view text = as_text(reader_.buffered()).substr(0, limit);
        if (const size_t end = text.find('\n'); end != text.npos) {
            const size_t carriage_return = text.substr(0, end).find('\r');
            if (carriage_return == text.npos) co_return refuse("chunked line ends with bare LF");
            if (carriage_return != end - 1) co_return refuse("invalid CR in chunked line");
            co_return text.substr(0, end - 1);
        }
        if (text.size() >= limit) co_return refuse(too_long);
        CO_TRY(co_await reader_.more());
    }
}

Result<> BodyReader::take_size(std::string_view line) {
    std::string_view digits = line.substr(0, line.find_last_not_of(kBlanks) + 1);
    digits = digits.substr(0, digits.find(';'));
    const auto size = parse_number<uint64_t>(digits, 16);
    if (!size || digits.size() > 16) return refuse("invalid chunk size");

    // Every chunk has a few bytes of framing free, and each byte of data pays for two more. So
    // nobody can keep the reader busy with a body of almost nothing.
    const uint64_t justified = 14 + 2 * std::min(*size, kMostOverhead);
    overhead_ += line.size();
    overhead_ -= std::min(overhead_, justified);
    if (*size > 0 && overhead_ > kMostOverhead)
        return refuse("chunked encoding contains too much non-data");
    left_ = *size;
    next_ = left_ > 0 ? Next::Data : Next::Trailer;
    return {};
}

Result<> BodyReader::take_trailer(std::string_view line) {
    if (line.empty()) {
        std::erase_if(trailers_, [&](const auto& trailer) {
            return !std::ranges::binary_search(framing_.trailers, trailer.first);
        });
        next_ = Next::Nothing;
        return {};
    }
    const bool is_continued = kBlanks.contains(line[0]);
    const auto field = is_continued ? std::pair(std::string_view(), line) : split_once(line, ":");
    if (!field || !is_field_value(field->second) ||
        (is_continued ? trailers_.empty() : !is_token(field->first)))
        return refuse("malformed chunked trailer");
    const std::string_view value = trim(field->second, kBlanks);
    if (!is_continued) {
        last_trailer_ = trailers_.emplace(canonical_name(field->first), value);
        return {};
    }
    std::string& last = last_trailer_->second;
    if (!last.empty()) last += ' ';
    last += value;
    return {};
}

Task<Result<>> write_chunk(Stream* stream, Bytes data) {
    const std::string size = fmt::format("{:x}\r\n", data.size());
    Buffer chunk = Buffer::take(size.size() + data.size() + 2);
    for (const Bytes part : {as_bytes(size), data, as_bytes("\r\n")})
        std::memcpy(chunk.append(part.size()).data(), part.data(), part.size());
    co_return co_await stream->write_buffer(std::move(chunk));
}

Task<Result<>> write_last_chunk(Stream* stream, Trailers trailers) {
    std::string end = "0\r\n";
    for (const auto& [name, value] : trailers)
        end += fmt::format("{}: {}\r\n", name, value);
    end += "\r\n";
    co_return co_await stream->write(as_bytes(end));
}

}  // namespace torvale::http
