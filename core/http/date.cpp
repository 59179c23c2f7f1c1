#include "http/date.h"

#include <ctime>

namespace torvale::http {

std::string write_date(std::chrono::sys_seconds time) {
    const time_t seconds = time.time_since_epoch().count();
    tm parts;
    char text[64];
    if (!gmtime_r(&seconds, &parts)) return "";
    return {text, std::strftime(text, sizeof text, "%a, %d %b %Y %H:%M:%S GMT", &parts)};
}

std::string date_now() {
    return write_date(std::chrono::floor<std::chrono::seconds>(std::chrono::system_clock::now()));
}

std::optional<std::chrono::sys_seconds> read_date(std::string_view text) {
    const std::string whole(text);
    for (const char* form :
         {"%a, %d %b %Y %H:%M:%S GMT", "%A, %d-%b-%y %H:%M:%S GMT", "%a %b %e %H:%M:%S %Y"}) {
        tm parts{};
        const char* end = strptime(whole.c_str(), form, &parts);
        if (end && end == whole.c_str() + whole.size())
            return std::chrono::sys_seconds(std::chrono::seconds(timegm(&parts)));
    }
    return {};
}

}  // namespace torvale::http
