#pragma once

#include <cstdint>
#include <string>

#include "base/error.h"
#include "options/xhttp_form.h"

namespace torvale {

// Where requests of the xhttp transport carry what isn't payload, as both ends must have agreed.
struct XhttpLayout {
    enum class In : uint8_t { Path, Query, Header, Cookie };
    struct Place {
        In in;
        std::string key;  // empty within the path
    };
    enum class Data : uint8_t { Body, Auto, Header, Cookie };
    struct Padding {
        enum class In : uint8_t { Nowhere, Query, Header, Cookie, QueryInHeader };

        bool is_obfuscated = false;  // else it is in the referrer, whatever the rest says
        In in = In::QueryInHeader;
        std::string key = "x_padding";
        std::string header = "Referer";
        std::string method;
    };

    Place session;
    Place sequence;
    Data data = Data::Body;  // `Auto`: wherever there is some
    std::string data_key;
    Padding padding;

    bool uses_cookies() const {
        return session.in == In::Cookie || sequence.in == In::Cookie || data == Data::Cookie ||
               padding.in == Padding::In::Cookie;
    }

    // Refuses words that mean nothing: payload would be lost in silence.
    static Result<XhttpLayout> parse(const XhttpForm& form);
};

// The path that requests go to, or that a listener takes: with a slash at its end where a session's
// name follows it.
std::string xhttp_path(std::string path, const XhttpLayout& layout);

}  // namespace torvale
