#include "script_worker/link/message.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstring>

namespace torvale::script_worker {
namespace {

constexpr size_t kMostContents = 4;
// What is longer travels as memory. All answers that a script may wait for fit the socket together,
// so that neither process waits for the other to read.
constexpr size_t kLongestInside = 2 * 1024;
constexpr int kSeals = F_SEAL_SEAL | F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_WRITE;

struct Head {
    uint64_t number;
    uint32_t kind;
    uint32_t count;
    struct {
        uint32_t form;
        uint32_t inside;  // its length; kMemory: it comes as memory
    } contents[kMostContents];
};
constexpr uint32_t kMemory = UINT32_MAX;

using Packet = std::array<uint8_t, sizeof(Head) + kMostContents * kLongestInside>;
union Descriptors {
    cmsghdr head;
    char room[CMSG_SPACE(kMostContents * sizeof(int))];
};

std::unexpected<Error> broken() {
    return fail(ErrorKind::InvalidData, "a script worker's message can't be read");
}

}  // namespace

Result<Content> Content::sealed(std::string_view bytes, Form form) {
    Content content;
    content.form_ = form;
    content.size_ = bytes.size();
    content.memory_ = OwnedFd(memfd_create("script", MFD_CLOEXEC | MFD_ALLOW_SEALING));
    if (!content.memory_) return fail_errno(errno);
    for (std::string_view rest = bytes; !rest.empty();) {
        const ssize_t count = write(content.memory_.get(), rest.data(), rest.size());
        if (count < 0) return fail_errno(errno);
        rest.remove_prefix(size_t(count));
    }
    if (fcntl(content.memory_.get(), F_ADD_SEALS, kSeals) != 0) return fail_errno(errno);
    return content;
}

Result<std::string> Content::take() {
    if (!memory_) return std::move(bytes_);
    std::string bytes(size_, '\0');
    for (size_t done = 0; done < size_;) {
        const ssize_t count = pread(memory_.get(), bytes.data() + done, size_ - done, off_t(done));
        if (count <= 0) return broken();
        done += size_t(count);
    }
    memory_ = {};
    return bytes;
}

Result<> send(int socket, const Message& message) {
    Head head{.number = message.number,
              .kind = uint32_t(message.kind),
              .count = uint32_t(message.contents.size())};
    std::array<iovec, 1 + kMostContents> pieces{{{&head, sizeof head}}};
    size_t piece_count = 1;
    std::vector<Content> sealed;  // until they are sent
    std::array<int, kMostContents> memories;
    size_t memory_count = 0;
    for (size_t i = 0; i < message.contents.size(); ++i) {
        const Content* content = &message.contents[i];
        head.contents[i] = {uint32_t(content->form_), kMemory};
        if (!content->memory_ && content->bytes_.size() > kLongestInside)
            content = &sealed.emplace_back(TRY(Content::sealed(content->bytes_, content->form_)));
        if (content->memory_) {
            memories[memory_count++] = content->memory_.get();
            continue;
        }
        head.contents[i].inside = uint32_t(content->bytes_.size());
        pieces[piece_count++] = {const_cast<char*>(content->bytes_.data()), content->bytes_.size()};
    }

    msghdr packet{.msg_iov = pieces.data(), .msg_iovlen = piece_count};
    Descriptors descriptors{};
    if (memory_count > 0) {
        packet.msg_control = &descriptors;
        packet.msg_controllen = CMSG_SPACE(memory_count * sizeof(int));
        descriptors.head = {.cmsg_len = CMSG_LEN(memory_count * sizeof(int)),
                            .cmsg_level = SOL_SOCKET,
                            .cmsg_type = SCM_RIGHTS};
        std::memcpy(CMSG_DATA(&descriptors.head), memories.data(), memory_count * sizeof(int));
    }
    while (sendmsg(socket, &packet, MSG_NOSIGNAL) < 0)
        if (errno != EINTR) return fail_errno(errno);
    return {};
}

Result<Message> receive(int socket) {
    Packet room;
    iovec piece{room.data(), room.size()};
    Descriptors descriptors{};
    msghdr packet{.msg_iov = &piece,
                  .msg_iovlen = 1,
                  .msg_control = &descriptors,
                  .msg_controllen = sizeof descriptors};
    ssize_t length;
    while ((length = recvmsg(socket, &packet, MSG_CMSG_CLOEXEC)) < 0)
        if (errno != EINTR) return fail_errno(errno);
    if (length == 0) return fail(ErrorKind::UnexpectedEof);

    std::vector<OwnedFd> memories;
    for (cmsghdr* note = CMSG_FIRSTHDR(&packet); note; note = CMSG_NXTHDR(&packet, note)) {
        if (note->cmsg_type != SCM_RIGHTS) continue;
        for (size_t at = 0; at + sizeof(int) <= note->cmsg_len - CMSG_LEN(0); at += sizeof(int)) {
            int descriptor;
            std::memcpy(&descriptor, CMSG_DATA(note) + at, sizeof descriptor);
            memories.emplace_back(descriptor);
        }
    }

    Head head;
    if (size_t(length) < sizeof head || (packet.msg_flags & (MSG_TRUNC | MSG_CTRUNC)))
        return broken();
    std::memcpy(&head, room.data(), sizeof head);
    if (head.count > kMostContents || head.kind > uint32_t(Message::Kind::Failed)) return broken();
    std::string_view rest(reinterpret_cast<char*>(room.data()) + sizeof head,
                          size_t(length) - sizeof head);
    Message message{.kind = Message::Kind(head.kind), .number = head.number};
    size_t next_memory = 0;
    for (size_t i = 0; i < head.count; ++i) {
        const auto [form, inside] = head.contents[i];
        if (form > uint32_t(Content::Form::Bytes)) return broken();
        if (inside != kMemory) {
            if (inside > rest.size()) return broken();
            message.contents.emplace_back(std::string(rest.substr(0, inside)), Content::Form(form));
            rest.remove_prefix(inside);
            continue;
        }
        if (next_memory == memories.size()) return broken();
        Content& content = message.contents.emplace_back();
        content.form_ = Content::Form(form);
        content.memory_ = std::move(memories[next_memory++]);
        // Other files could change or disappear while they are read, or never come to an end.
        const int seals = fcntl(content.memory_.get(), F_GET_SEALS);
        const off_t size = lseek(content.memory_.get(), 0, SEEK_END);
        if (seals < 0 || (seals & kSeals) != kSeals || size < 0) return broken();
        content.size_ = size_t(size);
    }
    return message;
}

}  // namespace torvale::script_worker
