#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "async/race.h"
#include "net/stream.h"
#include "net/stream_reader.h"

namespace torvale {

// A client's stream, whose server answers the request with a few bytes before its first payload.
class AnsweredStream final : public PassingStream {
  public:
    // How long the answer is that these bytes begin with; absent while they end before it does.
    // Refuses one that makes no sense.
    using ReadAnswer = std::move_only_function<Result<std::optional<size_t>>(Bytes)>;

    enum class Tells : uint8_t {
        Nothing,  // the answer comes whatever becomes of the request
        Outcome,  // it says whether the server has reached the destination
    };

    // How long anybody waits for the answer.
    struct Patience {
        Clock::duration time;
        std::string text = {};  // of the failure, where it has one
    };

    AnsweredStream(ReadAnswer read_answer, std::unique_ptr<Stream> stream,
                   Tells tells = Tells::Nothing, std::optional<Patience> patience = {})
        : PassingStream(std::move(stream)),
          read_answer_(std::move(read_answer)),
          tells_(tells),
          patience_(std::move(patience)),
          reader_(*below_) {}

    // For those who want to know it before they read.
    Task<Result<>> wait_for_answer() {
        if (patience_ && !answer_by_) answer_by_ = Clock::now() + patience_->time;
        auto answered = co_await within(answer_by_, hear_answer());
        if (!answered && patience_ && Clock::now() >= *answer_by_ && !patience_->text.empty())
            co_return fail(ErrorKind::TimedOut, patience_->text);
        co_return answered;
    }

    Task<Result<Buffer>> read() override {
        return [this]() -> Task<Result<Buffer>> {
            if (is_done()) return below_->read();
            return read_first();
        };
    }
    bool is_outcome_pending() const override {
        return (read_answer_ && tells_ == Tells::Outcome) || below_->is_outcome_pending();
    }

  private:
    bool is_done() const override { return !read_answer_ && reader_.buffered().empty(); }

    Task<Result<>> hear_answer() {
        while (read_answer_) {
            const auto length = CO_TRY(read_answer_(reader_.buffered()));
            if (length) {
                reader_.consume(*length);
                read_answer_ = nullptr;
            } else {
                CO_TRY(co_await reader_.more());
            }
        }
        co_return Result<>{};
    }

    Task<Result<Buffer>> read_first() {
        CO_TRY(co_await wait_for_answer());
        if (reader_.buffered().empty()) co_return co_await below_->read();
        co_return reader_.take_rest();
    }

    ReadAnswer read_answer_;  // null once it has been read
    const Tells tells_;
    const std::optional<Patience> patience_;
    std::optional<Clock::time_point> answer_by_;
    StreamReader reader_;
};

}  // namespace torvale
