#pragma once

namespace torvale {

// Whether the calling thread has hardly had a pause lately, so that its loop could be the one that
// others wait for. Ask now and then: it looks at the time since it was asked before.
bool is_thread_loaded();

}  // namespace torvale
