#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/value_range.h"
#include "http/body.h"
#include "http/http2_connection.h"
#include "options/xhttp.h"
#include "transport/xhttp_layout.h"

namespace torvale {

// A request of the xhttp transport, which looks like one of a browser.
class XhttpRequest {
  public:
    XhttpRequest(std::string method, std::string host, std::string path, TextMap headers);

    void set_header(std::string_view name, std::string value);  // in place of all of that name
    void add_cookie(std::string name, std::string value);
    void place(const XhttpLayout::Place& place, const std::string& value);
    void pad(const XhttpLayout::Padding& padding, ValueRange length);

    // It goes on with what others have begun, and waits as those do while the line stands still.
    void go_on() { is_new_ = false; }
    bool is_new() const { return is_new_; }

    // For HTTP/1, and for the others.
    Result<std::string> write_head(const http::BodyFraming& framing) const;
    http::Http2Request for_http2(bool has_body) const;

  private:
    std::string target() const;
    TextMap all_headers() const;  // with the cookies in one

    std::string method_;
    std::string host_;
    std::string path_;  // as it is, without escapes
    TextMap headers_;
    TextMap cookies_;
    std::map<std::string, std::string> query_;
    bool is_new_ = true;
};

// The names that a node gives its sessions.
class SessionNames {
  public:
    static Result<SessionNames> parse(const std::string& table, const std::string& length);

    std::string next() const;

  private:
    enum class Form : uint8_t { Hex, Uuid, Letters };

    Form form_ = Form::Hex;
    std::string letters_;
    ValueRange length_;
};

// Versions that people have today, some of whom are late to update. A node keeps to one of each.
struct BrowserVersions {
    BrowserVersions();

    int chrome, curl, firefox;
    std::string safari;
};

// What a node's own headers are sent with: those of the browser that they name, or of a usual one.
TextMap browser_headers(const TextMap& own, const BrowserVersions& versions);

}  // namespace torvale
