#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "async/loop.h"
#include "async/task_scope.h"
#include "dns/message.h"
#include "dns/upstream.h"

// What tests of DNS need; not part of the program.
namespace torvale::dns::testing {

inline TaskScope test_scope() {
    return {Loop::here(), std::make_shared<TaskTracker>(), Token()};
}

inline IpAddress ip(std::string_view text) {
    return IpAddress::parse(text).value();
}

inline Message query_for(std::string_view name, Type type = Type::A) {
    return make_query(name, type).value();
}

inline Record address(std::string_view name, std::string_view address, uint32_t ttl) {
    return address_record(Name::parse(name).value(), testing::ip(address), ttl);
}

// Says what it is told to, after a while.
struct FakeUpstream final : Upstream {
    explicit FakeUpstream(std::string own_name) : own_name(std::move(own_name)) {}

    std::string own_name;
    std::function<Result<Message>(const Message& query)> reply;
    Clock::duration delay{};
    int asked = 0;
    bool exclusive = false;

    Task<Result<Message>> exchange(Message query, Asker) override {
        ++asked;
        if (delay.count()) co_await sleep(delay);
        co_return reply(query);
    }
    std::string name() const override { return own_name; }
    bool is_exclusive() const override { return exclusive; }

    void says(std::vector<Record> answers, Code code = Code::NoError) {
        reply = [answers = std::move(answers), code](const Message& query) {
            Message answer = respond(query, code);
            answer.answers = answers;
            return answer;
        };
    }
    void fails(std::string why) {
        reply = [why = std::move(why)](const Message&) { return fail(ErrorKind::Other, why); };
    }
};

}  // namespace torvale::dns::testing
