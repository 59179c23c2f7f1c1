#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/error.h"
#include "platform/owned_fd.h"

// What the core and a process that runs scripts for it say to each other, over a socket that keeps
// messages apart.
namespace torvale::script_worker {

constexpr size_t kMostRequests = 20;  // of one script, that wait for their answers

// A text or some bytes on their way to the other process. What is long travels as memory that
// nobody can change any more, so that neither process has to trust the other with it.
class Content {
  public:
    enum class Form : uint8_t { None, Text, Bytes };

    Content() = default;  // none
    Content(std::string text) : Content(std::move(text), Form::Text) {}
    Content(std::string bytes, Form form)
        : form_(form), bytes_(std::move(bytes)), size_(bytes_.size()) {}

    // Puts it into such memory now, which takes its time for a long one.
    static Result<Content> sealed(std::string_view bytes, Form form);

    explicit operator bool() const { return form_ != Form::None; }
    Form form() const { return form_; }
    size_t size() const { return size_; }

    Result<std::string> take();  // once

  private:
    friend Result<> send(int socket, const struct Message& message);
    friend Result<struct Message> receive(int socket);

    Form form_ = Form::None;
    std::string bytes_;
    size_t size_ = 0;
    OwnedFd memory_;  // instead of the bytes
};

struct Message {
    enum class Kind : uint8_t {
        // To the worker: what it is to do, one after the other. Each ends with `Done` or `Failed`.
        RunScript,    // the limit of bodies; the source, its input as JSON, and the body
        CheckScript,  // the source
        RunJq,        // how long the output may be; the program and its input
        CheckJq,      // the program

        // Answers to what a script asks for.
        Stored,   // whether it could be written; what was read
        Fetched,  // the number of the request; an answer as JSON, and its body

        // To the core, while a script runs.
        Log,     // the level, and the line
        Notify,  // title, subtitle, body and URL
        Read,    // the key
        Write,   // the key, and the value if it isn't to be removed
        Fetch,   // a number; the request as JSON, and its body

        Ready,   // says the worker at first, and again after each script
        Done,    // what came of it: the script's result as JSON and a body, or jq's output
        Failed,  // a `Failure`; why
    };
    enum class Failure : uint64_t { Other, NotJson, Evaluation, TooLong };

    Kind kind = Kind::Failed;
    uint64_t number = 0;
    std::vector<Content> contents;
};

// Neither waits when the socket doesn't: they fail with EAGAIN then. A message that breaks the
// rules is `InvalidData`; the end of the other process is `UnexpectedEof`.
Result<> send(int socket, const Message& message);
Result<Message> receive(int socket);

}  // namespace torvale::script_worker
