#pragma once

#include <string>

// For requests that anybody on the way can read: they look like those of some browser to some
// content network.
namespace torvale {

std::string any_content_host();
std::string any_browser();  // as its user agent

}  // namespace torvale
