#include "api/dns_query.h"
#include "controller/endpoints.h"
#include "controller/shapes.h"

namespace torvale::controller {
namespace {

void write_section(json::Writer& out, std::string_view name,
                   const std::vector<ipc::DnsRecord>& records) {
    if (records.empty()) return;
    out.key(name);
    out.begin_array();
    for (const ipc::DnsRecord& record : records) {
        out.begin_object();
        put(out, "name", record.name);
        put(out, "type", record.rtype);
        put(out, "TTL", record.ttl);
        put(out, "data", record.data);
        out.end_object();
    }
    out.end_array();
}

}  // namespace

Task<http::Reply> answer_dns_query(Call call) {
    const auto answer = co_await query_dns(
        call.api.get(), {.name = call.param("name").value_or(""), .qtype = call.param("type")});
    if (!answer) {
        const ipc::ApiError& error = answer.error();
        const bool is_clients_fault = std::holds_alternative<ipc::InvalidParams>(error.data);
        co_return error_reply(is_clients_fault ? 400 : 500, error.message);
    }
    std::string json;
    json::Writer out(json);
    out.begin_object();
    put(out, "Status", answer->rcode);
    out.key("Question");
    out.begin_array();
    for (const ipc::DnsQuestion& question : answer->questions) {
        out.begin_object();
        put(out, "Name", question.name);
        put(out, "Qtype", question.qtype);
        put(out, "Qclass", question.qclass);
        out.end_object();
    }
    out.end_array();
    put(out, "TC", answer->truncated);
    put(out, "RD", answer->recursion_desired);
    put(out, "RA", answer->recursion_available);
    put(out, "AD", answer->authentic_data);
    put(out, "CD", answer->checking_disabled);
    write_section(out, "Answer", answer->answers);
    write_section(out, "Authority", answer->authorities);
    write_section(out, "Additional", answer->additionals);
    out.end_object();
    co_return json_reply(std::move(json));
}

}  // namespace torvale::controller
