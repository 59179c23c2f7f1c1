#include "connect/rights.h"

#include <utility>

#include "helper/install.h"
#include "texts/texts.h"

namespace torvale {
namespace {

Task<Result<>> ask(std::shared_ptr<HelperClient> helper, std::function<void(std::string)> explain) {
    switch (co_await install_helper(helper.get())) {
        case HelperState::Ready:
        case HelperState::Installed:
            co_return Result<>{};
        case HelperState::InsecureFolder:
            explain(texts::insecure_helper_folder(helper->places().installed_folder));
            break;
        case HelperState::NeedsReinstall:
            explain(texts::no_helper());
            break;
        case HelperState::NobodyAsks:
            co_return fail({ErrorKind::PermissionDenied, std::make_shared<NobodyAsks>()});
        case HelperState::Failed:
            break;
    }
    co_return fail(ErrorKind::PermissionDenied, texts::no_permission());
}

}  // namespace

std::function<Task<Result<>>()> rights_by_helper(std::shared_ptr<HelperClient> helper,
                                                 std::function<void(std::string)> explain) {
    return [helper, explain] { return ask(helper, explain); };
}

}  // namespace torvale
