#include "connect/rights.h"

#include <utility>

#include "async/runtime.h"
#include "base/text.h"
#include "helper/install.h"
#include "texts/texts.h"

namespace torvale {
namespace {

std::unexpected<Error> refuse(NoRights::Reason reason, std::string details = {}) {
    return fail(
        {ErrorKind::PermissionDenied, std::make_shared<NoRights>(reason, std::move(details))});
}

std::string explain(const std::string& reason) {
    const bool is_disk_full = reason.find("No space left on device") != reason.npos;
    return texts::helper_not_installed(is_disk_full ? texts::disk_full() : reason);
}

Task<Result<>> ask(std::shared_ptr<HelperClient> helper, std::function<void(std::string)> tell,
                   bool may_be_asked) {
    const auto other =
        co_await run_blocking([places = helper->places()] { return other_owner(places); });
    if (!may_be_asked) {
        if (co_await helper->readiness() == HelperReadiness::Ready) co_return Result<>{};
        if (!other) co_return refuse(NoRights::Reason::Refused);
        co_return refuse(NoRights::Reason::Other, texts::helper_taken(*other));
    }

    struct Telling {
        const std::function<void(std::string)>& tell;
        ~Telling() { tell(""); }
    } const telling{tell};
    tell((other ? texts::takes_helper(*other) + "\n" : "") + texts::password_needed());
    const auto [state, reason] = co_await install_helper(helper.get());
    switch (state) {
        case HelperState::Ready:
        case HelperState::Installed:
            break;
        case HelperState::Refused:
            co_return refuse(NoRights::Reason::Refused);
        case HelperState::NobodyAsks:
            co_return refuse(NoRights::Reason::NobodyAsks);
        case HelperState::InsecureFolder:
            co_return refuse(NoRights::Reason::Other,
                             texts::insecure_helper_folder(helper->places().installed_folder));
        case HelperState::NeedsReinstall:
            co_return refuse(NoRights::Reason::Other, texts::no_helper());
        case HelperState::Failed:
            co_return refuse(NoRights::Reason::Other, explain(reason));
    }
    co_return Result<>{};
}

}  // namespace

std::string NoRights::text() const {
    switch (reason) {
        case Reason::Refused:
            return "nobody gave the rights for the network device";
        case Reason::NobodyAsks:
            return "nothing here asks for an administrator's word";
        case Reason::Other:
            break;
    }
    return details;
}

std::function<Task<Result<>>(bool may_be_asked)> rights_by_helper(
    std::shared_ptr<HelperClient> helper, std::function<void(std::string)> tell) {
    return [helper, tell](bool may_be_asked) { return ask(helper, tell, may_be_asked); };
}

}  // namespace torvale
