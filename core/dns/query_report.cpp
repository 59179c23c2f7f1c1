#include "dns/query_report.h"

#include <utility>

#include "dns/record_data.h"

namespace torvale::dns {
namespace {

std::string answer_text(const Record& record) {
    std::string text = data_text(record);
    if (record.type == Type::Cname && text.ends_with('.')) text.pop_back();
    return text;
}

}  // namespace

std::optional<uint64_t> report_query(EventSink* events, const AskedQuestion& asked,
                                     const Result<const Message*>& answer, std::string upstream,
                                     bool is_cached) {
    static uint64_t last_id = 0;
    if (!is_watched(events)) return {};
    DnsQueryRecord record{
        .id = ++last_id,
        .domain = asked.question.name.text(),
        .type = type_text(asked.question.type),
        .purpose = asked.purpose,
        .upstream = std::move(upstream),
        .cached = is_cached,
        .delay = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - asked.start),
        .time = asked.time,
    };
    if (answer) {
        record.response_code = uint16_t((*answer)->code);
        for (const Record& found : (*answer)->answers)
            record.answers.push_back(answer_text(found));
    } else {
        record.error = answer.error().text();
    }
    events->deliver(std::move(record));
    return last_id;
}

}  // namespace torvale::dns
