/*
 * Pictures text fields and the question dialog in their states, some of which can be reached only
 * by typing. Each specimen owns its text or its `Floats` through a shared pointer held by its
 * view. The acts then work as a user would: they focus a field or tap to open the question, and
 * send text and keys.
 */
#include "gallery/sheet.h"
#include "kit/forms/question.h"
#include "kit/forms/text_field.h"
#include "kit/layers/floats.h"
#include "toolkit/boxes/press.h"
#include "toolkit/boxes/text.h"

namespace torvale {
namespace {

// The text arrives as a single input and goes to whatever has the focus, so `focus` has to run
// first.
void write(Stage& stage, std::string_view text) {
    stage.ui.input({.kind = Input::type, .text = text});
    stage.wait(0.2);
}

}  // namespace

Picture draw_forms(Look look) {
    const std::string email = look.say("Email", "邮箱"), password = look.say("Password", "密码");
    const auto field = [&](std::string label, std::string text, TextField field,
                           Act act = {}) -> Specimen {
        // The field holds only a plain pointer to its text. The returned lambda captures `cell` as
        // well, though it doesn't use it, because otherwise the text would be gone when the field
        // is drawn.
        const auto cell = std::make_shared<Cell<std::string>>(text);
        if (field.name.empty()) field.name = field.hint = email;
        field.text = cell.get();
        const double height = 54 + (field.lines - 1) * 22 + (field.error.empty() ? 0 : 22);
        return {label, {300, height}, [cell, field] { return field; }, act};
    };
    const std::string invalid = look.say("Enter a valid email address", "请输入有效的邮箱地址");
    const auto ask_name = [&] {
        const auto floats = std::make_shared<Floats>();
        // Captures `look` by copy, since the question is asked at the tap, after `ask_name` has
        // returned.
        const auto open = [look] {
            ask({.title = look.say("Rename", "改名"),
                 .text = look.say("Home office", "家庭办公"),
                 .find_error =
                     [look](const std::string& text) {
                         // An empty string means that there is no error.
                         return text.empty() ? look.say("Enter a name", "请输入名称") : "";
                     },
                 .on_answer = [](const std::string&) {}});
        };
        return [floats, open] {
            return floats->over(Press{.name = "Open", .on_tap = open, .child = Gap{100}});
        };
    };
    const auto erase = [](Stage& stage) {
        tap("Open")(stage);
        // Selects the whole name, deletes it and answers with nothing, which makes `find_error`
        // return its message. The keys have to come in this order.
        stage.ui.input({.kind = Input::key, .text = "A", .control = true});
        stage.ui.input({.kind = Input::key, .text = "Delete"});
        stage.ui.input({.kind = Input::key, .text = "Enter"});
        stage.wait(0.3);
    };
    const Size dialog{400, 260};
    return draw_sheet(
        look, 1000,
        {{
            {"Text field",
             {field("empty", "", {}), field("hover", "", {}, hover),
              field("focus", "", {}, [](Stage& stage) { focus(stage), write(stage, "ada.lin@"); }),
              field("secret", "correct horse", {.name = password, .secret = true}),
              field("revealed", "correct horse", {.name = password, .secret = true},
                    tap(look.say("Show password", "显示密码"))),
              field("too long for it", "a.very.long.name.of.someone@example.com", {}, focus),
              field("error", "ada.lin", {.error = invalid}, [](Stage& stage) { stage.wait(1); }),
              field("error, focus", "ada.lin", {.error = invalid}, focus),
              field("several lines",
                    "192.168.0.0/16\nnas.example.com\nprinter.example.com\nexample.org",
                    {.lines = 3}, focus)}},
            {"Question",
             {{"asked", dialog, ask_name(), tap("Open")},
              {"answered wrongly", dialog, ask_name(), erase}}},
        }});
}

}  // namespace torvale
