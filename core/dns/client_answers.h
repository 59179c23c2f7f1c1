#pragma once

#include "dns/dns_parts.h"

namespace torvale::dns {

// Answers a client's question: from the hosts, by a script, with a fake address, or as the servers
// do. The query has one question.
Task<Result<Message>> answer_client(PartsPtr parts, Message query, Asker asker);

}  // namespace torvale::dns
