#pragma once

#include <string_view>

// The service that the program belongs to. Who builds it for another one changes these.
namespace torvale {

// Its addresses, in the order in which they are tried, with commas between them.
inline constexpr std::string_view kServiceApi = "https://api.quillmont.example";
inline constexpr std::string_view kServiceWeb = "https://quillmont.example";

inline constexpr std::string_view kEndpointsPath = "/api/v1/endpoints";
inline constexpr std::string_view kEndpointsUrl = "https://api.quillmont.example/api/v1/endpoints";
inline constexpr std::string_view kServiceDomain = "quillmont.example";  // of its web pages

}  // namespace torvale
