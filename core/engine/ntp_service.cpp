#include "engine/ntp_service.h"

#include "engine/ntp.h"

namespace torvale {

Task<> NtpService::reconcile(AppliedProfile applied, HostSettings) {
    if (profile_ == applied.profile) co_return;
    co_await stop();
    profile_ = applied.profile;
    const NtpConfig& ntp = profile_->ntp;
    if (!ntp.enable || ntp.server.empty() || !ntp.interval) co_return;
    stopped_ = scope_.token().child();
    scope_.with_token(stopped_).spawn_until_cancelled(run_ntp(ntp, tunnel_));
}

Task<> NtpService::stop() {
    stopped_.cancel();
    profile_.reset();
    co_return;
}

}  // namespace torvale
