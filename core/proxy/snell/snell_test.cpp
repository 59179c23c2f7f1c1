#include <gtest/gtest.h>

#include "base/base64.h"
#include "dial/refusal.h"
#include "proxy/snell/framing.h"
#include "proxy/snell/request.h"

namespace torvale::snell {
namespace {

// The first record of version 6 with the key "an example of a key" and the text "hello".
constexpr std::string_view kRecord =
    "46c+8fjx8ePZ8cuPl8fl+sc3lzeXx4nls+Z88Zdzx/iPzdLN+Hx85s7T2D62+EHcx5v4+PiPxz479I/4efHLbh89ne"
    "Y+4+PTST3HzY8PvNPx9Hx8XI/xx7NPH8fju9l6x8YffPIfHwKz0+M+8ZvL1q3HO3xePtzxNx98j/R2nuN8efHxbsc3"
    "O3w+mx+ezvQ+H/Ljl+nH9J25ecePj+zjfPgfH5d8PqfZj8fm+Pg743yPfB+Pc8fp5fEv4x89nY8f5uXHx5vxbuyP4z"
    "f4Ptmn+OPLHz5Pjz07Pj6P8eZfTfA1DpoPylJoy9BM3iMAcm1+azWCuY90ecPHHR982XfyJbxBXjF81y9NLz7j0+w9"
    "+PHL+Ph6x3PZ+OPjH3qd+D7HxzfO9I/0lz6Pc3k3zo/xj3x8dvj45h98XuPxx530+OPHfLPp456dbuUfH/Ts0x98fM"
    "2X3B+5O+byj3medtMfjy83sz0f3OzN+Pj4p87H+Mfx452n+E87j48+Hz3s4y+P5c285o+PPuP4fPjTO+nyPrwf2Xr4"
    "09kf5R/49Oye8W5ezT7pj6eP43w3fHrZ0+Pxj/Fn3D562W7lPnzpOz588eNul+mP3Ow+8sf4PuwffG74j5ePPj3Z+P"
    "KPPnrO6R/Nx+PLeo83sx/l4+PTZzcvfHy58nof6Z0f4/HHfOzx+HzL8ePpPrl5bj7443M7Psfx+I983PF6yzfj4+Px"
    "dk+Px49uL0/xbi/j8fjjp7Px+B/LubPT8XN8H3zxfPh2fC9z5bnluY89O3Plx/gfZ83xH+XcXvQfnp0+x/jxPeyb+B"
    "/HfHmbx9zyj5fx5fh2eh98H/jsm+NPs/g+PvjH2T34xy9uvObjzc58vB8+x+z048fl8bN6j247+OUffHzZx5c+8XMv"
    "N/g9vD74+Lz0s4+Px/LxnXrxel74+B/407Pjx/j4m/Jz+J55+MePPpvOj3zNefHj+Mfxs83jH/HTzun4fJfjO+b4Nz"
    "vxPh/4p87mx/jlfOz4fDe8uXk+j/Sd48fc+HxezY/TZ+MfPh+nzsf4H3kfdnrjbuzmx+M+fJ34vPjLPsvj+OPsx/iP"
    "jPiy44X41k9wuYQ+HI969Ng+/8eK";

std::string hear(Framing& framing, Bytes frames) {
    std::string text;
    while (!frames.empty()) {
        const auto frame = framing.take(frames).value().value();
        frames = frames.subspan(frame.length);
        if (frame.data) text += as_text(frame.data->data());
    }
    return text;
}

// What both ends derive from the key belongs to the protocol: peers elsewhere have it too.
TEST(SnellFraming, ReadsWhatOthersHaveSaid) {
    EXPECT_EQ(hear(*make_framing({"an example of a key", 6}), from_base64(kRecord).value()),
              "hello");
}

TEST(SnellAnswer, TellsARefusalFromAFailure) {
    const Error error = read_answer(as_bytes("\2\1\2no")).error();
    const auto* refusal = error.find<DialRefusal>();
    ASSERT_TRUE(refusal);
    EXPECT_EQ(refusal->reason, DialRefusal::Reason::TargetRefused);
    EXPECT_EQ(error.text(), "server reported code: 1, message: no");
}

// Each key makes for other sizes, fillers and exchanges.
TEST(SnellFraming, UnderstandsItselfWithAnyKey) {
    for (int i = 0; i < 300; ++i) {
        const Keys keys{"any of many keys " + std::to_string(i), 6};
        const auto client = make_framing(keys), server = make_framing(keys);
        for (const size_t size : {1, 700, 40'000, 1}) {
            const std::string text(size, char(i));
            std::vector<uint8_t> frames;
            client->add(as_bytes(text), frames);
            ASSERT_EQ(hear(*server, frames), text) << i;
        }
    }
}

}  // namespace
}  // namespace torvale::snell
