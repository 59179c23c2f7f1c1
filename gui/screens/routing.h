#pragma once

#include <functional>
#include <memory>
#include <string>

#include "async/task_scope.h"
#include "cells/cell.h"
#include "kit/floating/banners.h"
#include "kit/layers/floats.h"
#include "routing/choice.h"
#include "toolkit/view/view.h"

namespace torvale {

// The pages on which the user chooses how his traffic is led, and writes down ways of his own.
class RoutingPages {
  public:
    struct Parts {
        RoutingChoice* choice;
        Floats* floats;
        Banners* banners;
        TaskScope scope;
        std::function<size_t(View page)> open;  // over the others; gives its key
        std::function<void()> back;
        std::function<void(size_t page)> close;  // if it's still open
    };
    explicit RoutingPages(Parts parts) : parts_(std::move(parts)) {}

    View list();

    void refresh_if_old();  // as the list is opened

  private:
    using ProfileRef = std::shared_ptr<const RoutingProfile>;
    struct LinkForm;
    struct CustomForm;

    View presets();
    View own();
    View row(ProfileRef profile);
    View more_button(ProfileRef profile);
    View link_page(std::shared_ptr<LinkForm> form);
    View custom_page(std::shared_ptr<CustomForm> form);

    void open_link_page();
    void open_custom_page(ProfileRef profile);  // null: a new one
    void open_menu_of(ProfileRef profile);
    void rename(ProfileRef profile);
    void ask_to_remove(ProfileRef profile);

    // Marks the profile's row for as long as the change takes, and says why it fails.
    void change(std::string id, Task<Result<>> change);

    Task<> select(ProfileRef profile);
    Task<> carry_out(std::string id, Task<Result<>> change);
    Task<Result<>> update(std::string id);
    Task<> refresh();
    Task<> save_link(std::shared_ptr<LinkForm> form);
    Task<> save_custom(std::shared_ptr<CustomForm> form);
    void tell_skipped(int64_t count);

    const Parts parts_;
    Cell<std::string> changing_;  // the profile that is being changed; empty: none
};

}  // namespace torvale
