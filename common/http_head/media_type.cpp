#include "http_head/media_type.h"

#include <algorithm>
#include <string>

#include "base/text.h"

namespace torvale::http {
namespace {

struct MediaType {
    std::string_view name;
    std::string_view extensions;  // with a space around each
};
constexpr MediaType kMediaTypes[] = {
    {"application/gzip", " gz "},
    {"application/json", " json "},
    {"application/msword", " doc "},
    {"application/octet-stream", " bin com exe "},
    {"application/pdf", " pdf "},
    {"application/postscript", " ai eps ps "},
    {"application/rdf+xml", " rdf "},
    {"application/rtf", " rtf "},
    {"application/vnd.android.package-archive", " apk "},
    {"application/vnd.ms-excel", " xls "},
    {"application/vnd.ms-powerpoint", " ppt "},
    {"application/vnd.openxmlformats-officedocument.presentationml.presentation", " pptx "},
    {"application/vnd.openxmlformats-officedocument.spreadsheetml.sheet", " xlsx "},
    {"application/vnd.openxmlformats-officedocument.wordprocessingml.document", " docx "},
    {"application/wasm", " wasm "},
    {"application/xhtml+xml", " xht xhtml "},
    {"application/zip", " zip "},
    {"audio/flac", " flac "},
    {"audio/mp4", " m4a "},
    {"audio/mpeg", " mp3 "},
    {"audio/ogg", " oga ogg opus "},
    {"audio/wav", " wav "},
    {"audio/webm", " weba "},
    {"image/apng", " apng "},
    {"image/avif", " avif "},
    {"image/bmp", " bmp "},
    {"image/gif", " gif "},
    {"image/jpeg", " jfif jpeg jpg pjp pjpeg "},
    {"image/png", " png "},
    {"image/svg+xml", " svg "},
    {"image/tiff", " tif tiff "},
    {"image/vnd.microsoft.icon", " ico "},
    {"image/webp", " webp "},
    {"image/x-xbitmap", " xbm "},
    {"message/rfc822", " eml "},
    {"text/calendar; charset=utf-8", " ics "},
    {"text/css; charset=utf-8", " css "},
    {"text/csv; charset=utf-8", " csv "},
    {"text/html; charset=utf-8", " ehtml htm html shtml "},
    {"text/javascript; charset=utf-8", " js mjs "},
    {"text/plain; charset=utf-8", " text txt "},
    {"text/vtt; charset=utf-8", " vtt "},
    {"text/xml; charset=utf-8", " xbl xml xsl "},
    {"video/mp4", " mp4 "},
    {"video/ogg", " ogv "},
    {"video/webm", " webm "},
};

}  // namespace

std::string_view media_type_of_name(std::string_view path) {
    const std::string_view name = path.substr(path.rfind('/') + 1);
    const size_t dot = name.rfind('.');
    if (dot == name.npos || dot == 0 || dot + 1 == name.size()) return {};
    const std::string extension = " " + to_lower(name.substr(dot + 1)) + " ";
    const auto found = std::ranges::find_if(
        kMediaTypes, [&](const MediaType& type) { return type.extensions.contains(extension); });
    return found == std::end(kMediaTypes) ? std::string_view() : found->name;
}

}  // namespace torvale::http
