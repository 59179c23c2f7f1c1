/*
 * Shows a dialog with one text field and hands the text on once it's found to be fine. The field,
 * the submit button and the Enter key share one `Answer`, which the closures keep alive after
 * `ask` has returned.
 */
#include "kit/forms/question.h"

#include <memory>
#include <utility>

#include "kit/floating/dialog.h"
#include "kit/forms/text_field.h"
#include "texts/texts.h"

namespace torvale {

void ask(Question question) {
    struct Answer {
        // `question` is declared before `text`, so it's already filled when `text` takes its first
        // value from it.
        explicit Answer(Question asked) : question(std::move(asked)), text(question.text) {}
        Question question;
        Cell<std::string> text, error;
    };
    const auto answer = std::make_shared<Answer>(std::move(question));
    above<Floating>().floats->show([answer] {
        const Floating self = above<Floating>();
        const auto submit = [answer, self] {
            const std::string text = *answer->text;
            answer->error = answer->question.find_error(text);
            if (answer->error->empty()) self.then([=] { answer->question.on_answer(text); })();
        };
        return Dialog{
            .title = answer->question.title,
            .content =
                [answer, submit] {
                    // The text asked with isn't called wrong until it's submitted: as long as it's
                    // unchanged, only the error stored by `submit` shows. Any other text is
                    // checked anew each time the content is built.
                    const std::string &text = *answer->text, &before = answer->question.text;
                    return TextField{.text = &answer->text,
                                     .name = answer->question.title,
                                     .hint = {},
                                     .error = text == before ? *answer->error
                                                             : answer->question.find_error(text),
                                     .most = answer->question.most,
                                     .filled = true,
                                     .takes_focus = true,
                                     .on_enter = submit};
                },
            .actions = {{texts::cancel()}, {texts::submit(), submit, false, false}},
            .asks = true,
        };
    });
}

}  // namespace torvale
