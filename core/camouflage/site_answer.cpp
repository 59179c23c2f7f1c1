#include "camouflage/site_answer.h"

#include <algorithm>

#include "crypto/aead.h"
#include "tls13/record_protection.h"
#include "tls13/server_hello.h"

namespace torvale {
namespace {

// Servers send their messages one by one, in four records, or all of them in one long record.
constexpr size_t kMessages = 4;
constexpr size_t kLongRecord = 512;

constexpr size_t kLargestRecord = RecordHead::kLargestContent + 256;

std::optional<RecordHead> head_at(Bytes bytes) {
    if (bytes.size() < RecordHead::kSize) return {};
    const auto head = RecordHead::read(bytes.first<RecordHead::kSize>());
    return head ? *head : RecordHead{RecordType(0), 0};
}

}  // namespace

std::variant<SiteAnswer, UnfinishedAnswer, UnsuitableAnswer> read_answer(Bytes bytes, bool is_all) {
    SiteAnswer answer;
    bool has_changed_cipher = false;
    while (const auto head = head_at(bytes)) {
        const bool is_whole = bytes.size() >= head->record_size();
        const bool is_encrypted = head->type == RecordType::ApplicationData;
        if (head->length > kLargestRecord) return UnsuitableAnswer{};
        if (answer.hello.empty()) {
            if (head->type != RecordType::Handshake) return UnsuitableAnswer{};
            if (!is_whole) return UnfinishedAnswer{};
            const Bytes message = bytes.subspan(RecordHead::kSize, head->length);
            if (!ServerHello::read(message)) return UnsuitableAnswer{};
            answer.hello.assign(message.begin(), message.end());
        } else if (is_encrypted) {
            if (answer.records.size() == kMessages) {
                answer.after = head->record_size();
                return answer;
            }
            const bool is_all_in_one = answer.records.empty() && head->record_size() > kLongRecord;
            if (!is_whole && !is_all_in_one) return UnfinishedAnswer{};
            answer.records.push_back(head->record_size());
            if (is_all_in_one) return answer;
        } else if (head->type != RecordType::ChangeCipherSpec || head->length != 1 ||
                   has_changed_cipher || !answer.records.empty()) {
            return UnsuitableAnswer{};
        } else if (!is_whole) {
            return UnfinishedAnswer{};
        } else {
            has_changed_cipher = true;
        }
        bytes = bytes.subspan(head->record_size());
    }
    const bool may_end = bytes.empty() && !answer.records.empty();
    if (may_end && (is_all || answer.records.size() == kMessages)) return answer;
    return UnfinishedAnswer{may_end};
}

std::optional<std::vector<Bytes>> pour(Bytes messages, const std::vector<size_t>& records) {
    constexpr size_t kAround = RecordHead::kSize + 1 + Aead::kTagSize;
    std::vector<Bytes> contents;
    for (size_t i = 0; i < records.size(); ++i) {
        const size_t to_leave = records.size() - 1 - i;
        if (records[i] <= kAround || messages.size() <= to_leave) return {};
        const size_t size = std::min(records[i] - kAround, messages.size() - to_leave);
        contents.push_back(messages.first(size));
        messages = messages.subspan(size);
    }
    if (!messages.empty()) return {};
    return contents;
}

}  // namespace torvale
