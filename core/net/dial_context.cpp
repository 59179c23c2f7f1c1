#include "net/dial_context.h"

#include <utility>

#include "net/dial_refusal.h"

namespace torvale {

Result<DialContext> DialContext::enter(NodeName node) const {
    TRY(refuse_barred(*node));
    if (has_step(chain, DialStep::Kind::Node, node))
        return fail(refuse_dial(DialRefusal::Reason::DialerLoop, *node));
    DialContext entered = *this;
    entered.chain = std::make_shared<DialStep>(DialStep::Kind::Node, std::move(node), chain);
    return entered;
}

Result<> DialContext::refuse_barred(std::string_view node) const {
    if (barred_node != node) return {};
    return fail(refuse_dial(DialRefusal::Reason::BarredNode, std::string(node)));
}

}  // namespace torvale
