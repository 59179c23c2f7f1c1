#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "quic/send_turns.h"

namespace torvale::quic {
namespace {

TEST(StreamState, GivesOutEachByteOnceInWhateverPiecesTheyLeaveAndArrive) {
    std::minstd_rand random(7);
    StreamState stream(0);
    std::string written;
    std::string sent;
    while (!stream.is_finished || stream.sent < stream.end) {
        if (written.size() < 200'000) {
            const std::string piece(1 + random() % 3000, char('a' + random() % 26));
            written += piece;
            stream.written.push_back(Buffer::copy_of(as_bytes(piece)));
            stream.end += piece.size();
        } else {
            stream.is_finished = true;
        }
        ngtcp2_vec parts[4];
        bool is_last = false;
        const size_t count = stream.unsent(parts, &is_last);
        std::string offered;
        for (const ngtcp2_vec& part : std::span(parts).first(count))
            offered += as_text({part.base, part.len});
        EXPECT_EQ(is_last, stream.is_finished && sent.size() + offered.size() == written.size());
        offered.resize(random() % (offered.size() + 1));
        sent += offered;
        stream.take_sent(offered.size());
        stream.take_acked(stream.acked + random() % (stream.sent - stream.acked + 1));
    }
    EXPECT_TRUE(sent == written);
    stream.take_acked(stream.end);
    EXPECT_TRUE(stream.written.empty());
}

TEST(SendTurns, LetStreamsTakeTurnsButFinishShortMessages) {
    SendTurns turns;
    std::vector<std::shared_ptr<StreamState>> streams;
    for (const uint64_t size : {4000, 1200, 3000, 5000}) {
        streams.push_back(std::make_shared<StreamState>(int64_t(streams.size())));
        streams.back()->end = size;
        turns.add(*streams.back());
        turns.add(*streams.back());
    }
    turns.remove(*streams[3]);
    std::vector<int64_t> order;
    while (StreamState* stream = turns.next()) {
        order.push_back(stream->id);
        stream->sent = std::min(stream->sent + 1000, stream->end);
        turns.pass_on();
    }
    EXPECT_THAT(order, ::testing::ElementsAre(0, 1, 1, 2, 0, 2, 2, 0, 0));
}

}  // namespace
}  // namespace torvale::quic
