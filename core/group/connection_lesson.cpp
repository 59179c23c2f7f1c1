#include "group/connection_lesson.h"

#include "dial/refusal.h"
#include "group/group.h"
#include "group/smart_book.h"

namespace torvale {

bool tells_of_member(const Error& error) {
    using enum DialRefusal::Reason;
    if (is_resource_exhaustion(error)) return false;
    const auto* refusal = error.find<DialRefusal>();
    if (!refusal) return true;
    switch (refusal->reason) {
        case Loopback:
        case DialerLoop:
        case BarredNode:
        case TargetRefused:
        case UdpUnsupported:
            return false;
        default:
            return true;
    }
}

ConnectionLesson::~ConnectionLesson() {
    if (!is_over_) judge_silence(false);
}

void ConnectionLesson::first_download() {
    is_over_ = true;
    for (const Learner& one : learners_) {
        SmartBook& book = *one.group->group()->book();
        if (start_)
            book.answered(one.member, destination_, Clock::now() - *start_);
        else
            book.succeeded(one.member);
    }
}

void ConnectionLesson::ended(const RelayResult& result) {
    if (is_over_) return;
    is_over_ = true;
    judge_silence(result.first_ended == RelayResult::Side::Remote &&
                  result.end == RelayResult::End::Finished);
}

// Every TLS server answers a hello, so silence means that it can't be reached this way. Clients
// that go away at once may have other reasons.
void ConnectionLesson::judge_silence(bool remote_closed) {
    constexpr std::chrono::seconds kPatience(3);
    if (!tls_ || !start_) return;
    const auto waited = Clock::now() - *start_;
    if (waited < kPatience && !remote_closed) return;
    for (const Learner& one : learners_)
        one.group->group()->book()->failed({.member = one.member,
                                            .destination = destination_,
                                            .cost = waited,
                                            .is_members_fault = false});
}

}  // namespace torvale
