#include "group/connection_lesson.h"

#include "dial/refusal.h"
#include "group/group.h"

namespace torvale {
namespace {

constexpr std::chrono::seconds kPatience(3);

}  // namespace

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

bool is_refused_by_server(const Error& error) {
    const auto* refusal = error.find<DialRefusal>();
    return refusal && refusal->reason == DialRefusal::Reason::TargetRefused;
}

ConnectionLesson::~ConnectionLesson() {
    judge_silence(false);
}

void ConnectionLesson::first_upload(bool is_tls) {
    start_ = Clock::now();
    is_tls_ = is_tls;
    if (is_tls) scope_.spawn_until_cancelled(judge_later(weak_from_this()));
}

Task<> ConnectionLesson::judge_later(std::weak_ptr<ConnectionLesson> weak) {
    co_await sleep(kPatience);
    if (const auto lesson = weak.lock()) lesson->judge_silence(false);
}

void ConnectionLesson::first_download() {
    is_over_ = true;
    std::optional<Clock::duration> waited;
    if (start_) waited = Clock::now() - *start_;
    for (const Learner& one : learners_)
        one.group->group()->book()->answered(one.member, destination_, waited);
}

void ConnectionLesson::ended(const RelayResult& result) {
    if (!is_over_ && result.error && is_refused_by_server(*result.error))
        fail(SmartBook::Blame::Destination);
    judge_silence(result.first_ended == RelayResult::Side::Remote &&
                  result.end == RelayResult::End::Finished);
    is_over_ = true;
}

// Every TLS server answers a hello, so silence means that it can't be reached this way. Clients
// that go away at once may have other reasons.
void ConnectionLesson::judge_silence(bool remote_closed) {
    if (is_over_ || !is_tls_ || !start_) return;
    if (remote_closed || Clock::now() - *start_ >= kPatience)
        fail(SmartBook::Blame::MemberOrNetwork);
}

void ConnectionLesson::fail(SmartBook::Blame blame) {
    is_over_ = true;
    const auto now = Clock::now();
    for (const Learner& one : learners_)
        one.group->group()->book()->failed(
            {one.member, destination_, start_.value_or(now), now, blame, true});
}

}  // namespace torvale
