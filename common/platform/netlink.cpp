/*
 * Sends one question to the kernel over a socket of its own and hands the messages of the answer
 * to a callback, in the order in which they come. The callback runs before the next message is
 * looked at and must not keep the reference, since the buffer is used again.
 */
#include "platform/netlink.h"

#include <sys/socket.h>

#include <cerrno>
#include <cstring>
#include <vector>

#include "platform/owned_fd.h"

namespace torvale {

Result<> ask_netlink(int protocol, uint16_t type, uint16_t flags, Bytes question,
                     const std::function<void(const nlmsghdr&)>& each) {
    const OwnedFd socket(::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, protocol));
    if (!socket) return fail_errno(errno);
    const int on = 1;  // or a whole table comes, whatever part of it is asked for
    setsockopt(socket.get(), SOL_NETLINK, NETLINK_GET_STRICT_CHK, &on, sizeof on);
    nlmsghdr head{};
    head.nlmsg_len = uint32_t(NLMSG_LENGTH(question.size()));
    head.nlmsg_type = type;
    head.nlmsg_flags = uint16_t(NLM_F_REQUEST | flags);
    // Zeros fill the gap up to the aligned length.
    std::vector<uint8_t> request(NLMSG_ALIGN(head.nlmsg_len));
    std::memcpy(request.data(), &head, sizeof head);
    std::memcpy(request.data() + NLMSG_HDRLEN, question.data(), question.size());
    if (send(socket.get(), request.data(), request.size(), 0) < 0) return fail_errno(errno);

    alignas(nlmsghdr) uint8_t answer[32 * 1024];
    // An answer may take several datagrams. It ends with a closing message, an error message, or a
    // first message that isn't marked as part of a series.
    for (;;) {
        const ssize_t count = recv(socket.get(), answer, sizeof answer, 0);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return fail_errno(errno);
        auto left = size_t(count);
        for (auto* message = reinterpret_cast<nlmsghdr*>(answer); NLMSG_OK(message, left);
             message = NLMSG_NEXT(message, left)) {
            if (message->nlmsg_type == NLMSG_DONE) return {};
            if (message->nlmsg_type == NLMSG_ERROR) {
                const auto* error = static_cast<nlmsgerr*>(NLMSG_DATA(message));
                // The kernel sends error numbers negated; zero is a mere acknowledgement and
                // counts as success.
                if (error->error) return fail_errno(-error->error);
                return {};
            }
            each(*message);
            if (!(message->nlmsg_flags & NLM_F_MULTI)) return {};
        }
    }
}

}  // namespace torvale
