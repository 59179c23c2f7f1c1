#include "realm/events.h"

#include <utility>

#include "base/text.h"

namespace torvale::realm {

std::string write_event(const Event& event) {
    return "event: " + event.name + "\ndata: " + event.data + "\n\n";
}

Result<std::vector<Event>> EventReader::add(Bytes piece) {
    constexpr size_t kLongest = 64 * 1024;
    text_ += as_text(piece);
    std::vector<Event> ended;
    size_t begin = 0;
    for (size_t end; (end = text_.find('\n', begin)) != text_.npos; begin = end + 1) {
        std::string_view line = std::string_view(text_).substr(begin, end - begin);
        if (line.size() > kLongest) return fail(ErrorKind::InvalidData);
        while (line.ends_with('\r'))
            line.remove_suffix(1);
        if (line.empty()) {
            if (!event_.data.empty()) ended.push_back(std::move(event_));
            event_ = {};
        } else if (line.starts_with("event:")) {
            event_.name = trim(line.substr(6));
        } else if (line.starts_with("data:")) {
            if (!event_.data.empty()) event_.data += '\n';
            event_.data += trim(line.substr(5));
            if (event_.data.size() > kLongest) return fail(ErrorKind::InvalidData);
        }
    }
    text_.erase(0, begin);
    if (text_.size() > kLongest) return fail(ErrorKind::InvalidData);
    return ended;
}

}  // namespace torvale::realm
