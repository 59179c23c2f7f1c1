#pragma once

#include <string>

namespace torvale::script_worker {

// jq knows no whole numbers beyond 2^53, such as the ids of posts: it would change their last
// digits. These two carry them through it as marked texts.
std::string hold_large_numbers(std::string json);
std::string release_large_numbers(std::string json);

}  // namespace torvale::script_worker
