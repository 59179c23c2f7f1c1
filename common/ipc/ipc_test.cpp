/*
 * Tests the parts of the protocol from the bytes up: frames, handshake, addresses and runtime
 * folder, the table of methods, and the exact JSON of errors, messages and parameters. The JSON is
 * compared as whole strings, so the order of fields counts too. The folder tests work on real
 * folders under /tmp and count file lookups through an lstat of their own.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>

#include "ipc/connections.h"
#include "ipc/core.h"
#include "ipc/endpoint.h"
#include "ipc/frame.h"
#include "ipc/handshake.h"
#include "ipc/message.h"
#include "ipc/methods.h"
#include "ipc/proxies.h"

static int looks = 0;  // at files by their names

// Stands in for the C library's function in this program, so that the folder search is counted
// without knowing of it. It goes through fstatat, as calling lstat would end up here again.
extern "C" int lstat(const char* path, struct stat* facts) noexcept {
    ++looks;
    return fstatat(AT_FDCWD, path, facts, AT_SYMLINK_NOFOLLOW);
}

namespace torvale::ipc {
namespace {

using testing::ElementsAre;

std::string frame(std::string_view message) {
    const auto header = frame_header(message.size(), kLargestFromCore).value();
    return std::string(as_text(header)) + std::string(message);
}

TEST(Frames, AreFoundHoweverTheBytesArrive) {
    // With their headers the four messages take 32 bytes, and each step from 1 to 32 is tried. The
    // reader's limit is 5: "12345" just fits, and "too long" with its 8 bytes does not.
    const std::string stream = frame("abc") + frame("") + frame("too long") + frame("12345");
    for (size_t step = 1; step <= stream.size(); ++step) {
        FrameReader reader(5);
        std::vector<std::string> found;
        for (size_t at = 0; at < stream.size(); at += step) {
            Bytes bytes = as_bytes(std::string_view(stream).substr(at, step));
            // One piece can complete several messages, at step 32 all four, so the reader is asked
            // until it has no more.
            while (auto next = reader.read(bytes)) {
                const auto* too_long = std::get_if<FrameReader::TooLong>(&*next);
                // A message over the limit is noted by its length, hence the "8" below.
                found.push_back(too_long ? std::to_string(too_long->length)
                                         : std::get<std::string>(*next));
            }
        }
        EXPECT_THAT(found, ElementsAre("abc", "", "8", "12345"));
        EXPECT_TRUE(reader.is_between_frames());
    }
}

TEST(Frames, OnlyAMessageCutShortIsAnError) {
    FrameReader reader(100);
    const std::string stream = frame("abc");
    // The cut falls inside the header. The second piece has the header's other two bytes and "ab",
    // so the message lacks its last byte.
    Bytes header = as_bytes(stream).first(2), rest = as_bytes(stream).subspan(2, 4);
    reader.read(header);
    EXPECT_TRUE(reader.is_between_frames());
    reader.read(rest);
    EXPECT_FALSE(reader.is_between_frames());
}

TEST(Frames, HaveALimit) {
    EXPECT_THAT(*frame_header(0x01020304, kLargestFromCore), ElementsAre(4, 3, 2, 1));
    EXPECT_TRUE(frame_header(kLargestFromCore, kLargestFromCore));
    EXPECT_EQ(frame_header(kLargestFromCore + 1, kLargestFromCore).error().text(),
              "message exceeds 1073741824 bytes");
    // This length is over the limit as well; the text shows that the check against 32 bits comes
    // first.
    EXPECT_EQ(frame_header(1UL << 32, kLargestFromCore).error().text(),
              "message does not fit a frame");
}

constexpr std::string_view kToken = "0123456789abcdef0123456789abcdef";

TEST(Handshake, ProvesToBothThatTheOtherKnowsTheToken) {
    const CoreHandshake core(kToken);
    const GuiHandshake gui(kToken, core.opening());
    const auto proof = core.finish(gui.answer());
    ASSERT_TRUE(proof);
    EXPECT_TRUE(gui.accepts(*proof));

    // Differs from the right token in its first digit alone, and has seen the same opening.
    const GuiHandshake stranger("f123456789abcdef0123456789abcdef", core.opening());
    EXPECT_FALSE(core.finish(stranger.answer()));
    EXPECT_FALSE(stranger.accepts(*proof));

    // The GUI's own proof, sent back to it, is none.
    Proof echo;
    // The proof lies behind the nonce in the answer, so the copy starts after its 16 bytes.
    std::copy_n(gui.answer().begin() + sizeof(Nonce), echo.size(), echo.begin());
    EXPECT_FALSE(gui.accepts(echo));
}

TEST(Endpoint, IsAPortOrASocket) {
    const std::string id = "0123456789abcdef0123456789abcdef";
    auto path = [](std::string_view address) {
        return std::get<SocketPath>(read_endpoint(address, "/run").value()).path;
    };
    EXPECT_EQ(std::get<TcpPort>(*read_endpoint("0008080", "/run")).number, 8080);
    EXPECT_EQ(read_endpoint("65536", "/run").error().text(), "port 65536: too large");
    EXPECT_EQ(path(R"(\\.\pipe\QuillmontCore_)" + id), "/run/QuillmontCore_" + id + ".sock");
    // Puts "../" in place of three digits, so the length is still right and only the check of the
    // digits can refuse it. The address then comes back unchanged, as a plain path.
    EXPECT_EQ(path(R"(\\.\pipe\QuillmontCore_../)" + id.substr(3)),
              R"(\\.\pipe\QuillmontCore_../)" + id.substr(3));
    EXPECT_EQ(path("80a"), "80a");
    EXPECT_EQ(path(""), "");
}

TEST(RuntimeFolder, IsInAFolderOfThisUser) {
    char name[] = "/tmp/ipc_test.XXXXXX";
    const char* own = mkdtemp(name);
    ASSERT_TRUE(own);
    setenv("XDG_RUNTIME_DIR", own, 1);
    EXPECT_EQ(runtime_folder(), std::string(own) + "/quillmont");
    std::filesystem::remove(own);
    // No path at all, a folder that has just been removed, and something that is no folder: each
    // has to lead to the usual place.
    for (const char* other : {"", own, "/proc/version"}) {
        setenv("XDG_RUNTIME_DIR", other, 1);
        EXPECT_EQ(runtime_folder(), usual_runtime_folder()) << other;
    }
    // Only the parent has to exist, because runtime_folder() names the folder but does not make
    // it.
    EXPECT_TRUE(std::filesystem::exists(std::filesystem::path(runtime_folder()).parent_path()));
}

TEST(RuntimeFolder, GetsAnotherNameWhereTheUsualOneIsTaken) {
    char shared[] = "/tmp/ipc_test.XXXXXX";
    ASSERT_TRUE(mkdtemp(shared));
    const std::string usual = runtime_folder_in(shared);
    std::filesystem::create_symlink("/", usual);  // as good as another user's folder
    const std::string other = runtime_folder_in(shared);
    EXPECT_NE(other, usual);
    std::filesystem::create_directory(other);
    // The usual name is free again, yet the folder made under the other name has to be found, or
    // programs started before and after would not meet.
    std::filesystem::remove(usual);
    EXPECT_EQ(runtime_folder_in(shared), other);
    std::filesystem::remove_all(shared);
}

TEST(RuntimeFolder, IsSearchedAgainOnlyAfterChanges) {
    char shared[] = "/tmp/ipc_test.XXXXXX";
    ASSERT_TRUE(mkdtemp(shared));
    // Tells how many lookups one call costs; 0 means that the answer came from memory.
    const auto looks_for_one = [&] {
        const int before = looks;
        runtime_folder_in(shared);
        return looks - before;
    };
    EXPECT_GT(looks_for_one(), 0);
    // Just after a change, another one could bear the same time.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
    // Asks again until the clock has passed the folder's last change and the answer is kept. The
    // deadline makes a failure end in the check below instead of a loop without end.
    while (looks_for_one() > 0 && std::chrono::steady_clock::now() < end) {
    }
    EXPECT_EQ(looks_for_one(), 0);
    // A new entry changes the folder's time even though its name has nothing to do with the
    // search.
    std::filesystem::create_directory(std::string(shared) + "/new");
    const int after_change = looks_for_one();
    EXPECT_GT(after_change, 0);
    // As many as the names that the search tries at most.
    EXPECT_LE(after_change, 10);  // some programs change it a thousand times a second
    std::filesystem::remove_all(shared);
}

TEST(Methods, AreOfferedAsFarAsTheCoreHasThem) {
    const auto names = advertised_methods(true, false);
    // The numbers have to be changed along with the table of methods. The first flag makes the
    // difference between 81 and 69, which is 12 methods, and these stand at the end.
    EXPECT_EQ(names.size(), 81);
    EXPECT_EQ(names.front(), "core.hello");
    EXPECT_EQ(names.back(), "mitm.body");
    EXPECT_EQ(advertised_methods(false, false).back(), "probe.services");
    EXPECT_EQ(advertised_methods(false, false).size(), 69);
    EXPECT_EQ(find_method("events.watch")->stream_class, StreamClass::Resync);
    // Names are matched with their case.
    EXPECT_EQ(find_method("Core.hello"), nullptr);
}

TEST(Errors, CarryTheirKindAndItsFields) {
    std::pair<ApiError, std::string_view> cases[] = {
        {{InvalidParams{}, "m"},
         R"({"code":-32602,"message":"m","data":{"kind":"invalid_params"}})"},
        {{Unavailable{""}, "m"},
         R"({"code":-32016,"message":"m","data":{"kind":"unavailable","target":""}})"},
        {ApiError::rejected("m", true),
         R"({"code":-32011,"message":"m","data":{"kind":"rejected","issues":[{"message":"m"}],"fellBack":true}})"},
        {ApiError::not_found("provider", "p1"),
         R"({"code":-32010,"message":"provider not found: p1","data":{"kind":"not_found","entity":"provider","name":"p1"}})"},
        {ApiError::too_large(67108864),
         R"({"code":-32017,"message":"the message is larger than 67108864 bytes","data":{"kind":"payload_too_large","limit":67108864}})"},
        {ApiError::cancelled(),
         R"({"code":-32014,"message":"the request was cancelled","data":{"kind":"cancelled"}})"},
    };
    for (const auto& [error, text] : cases) {
        EXPECT_EQ(json::write(error), text);
        // Reads the text and writes it again, so a field that is lost in reading shows up as a
        // difference.
        EXPECT_EQ(json::write(json::read<ApiError>(text).value()), text);
    }
    // The text for people has the kind and the message, without the conflict's own field
    // "created".
    EXPECT_EQ((ApiError{Conflict{"created"}, "core.init has not run"}.text()),
              "conflict: core.init has not run");
}

TEST(Messages, HaveTheirExactForm) {
    EXPECT_EQ(json::write(Answer{.id = {"7"}, .result = json::Raw{"true"}}),
              R"({"jsonrpc":"2.0","id":7,"result":true})");
    // An answer without an id says null instead of leaving it out, as JSON-RPC wants it for a
    // request whose id could not be read.
    EXPECT_EQ(json::write(Answer{.error = ApiError{Internal{}, "m"}}),
              R"({"jsonrpc":"2.0","id":null,"error":{"code":-32603,"message":"m",)"
              R"("data":{"kind":"internal"}}})");
    EXPECT_EQ(json::write(EventNotification{{.sub = 1, .seq = 2, .data = {{{"3"}, {"{}"}}}}}),
              R"({"jsonrpc":"2.0","method":"$/event","params":{"sub":1,"seq":2,"data":[3,{}]}})");
    // Data that is there but empty is written as [], while the next case has none and leaves the
    // field out.
    EXPECT_EQ(json::write(Event{.sub = 1, .seq = 2, .data = {{}}, .dropped = 5}),
              R"({"sub":1,"seq":2,"data":[],"dropped":5})");
    EXPECT_EQ(json::write(Event{.sub = 1, .seq = 2, .resync = true}),
              R"({"sub":1,"seq":2,"resync":true})");
}

TEST(Messages, OfAClientReachTheCoreAsTheyWereMeant) {
    const std::string text = json::write(call_of<ProxySelect>(7, {"group", "proxy"}));
    EXPECT_EQ(text, R"({"jsonrpc":"2.0","id":7,"method":"proxy.select",)"
                    R"("params":{"group":"group","proxy":"proxy"}})");
    const auto request = read_request(text);
    EXPECT_EQ(read_params<ProxySelect::Params>(request->params)->proxy, "proxy");
    // A method without parameters sends no "params" at all.
    EXPECT_EQ(json::write(call_of<EngineStart>(8, {})),
              R"({"jsonrpc":"2.0","id":8,"method":"engine.start"})");

    TrafficWatch::Params params{.interval_ms = 1000};
    // A credit of 0 differs from no credit given, so it has to appear in the text.
    credit_of(params).credit = 0;
    EXPECT_EQ(json::write(params), R"({"intervalMs":1000,"credit":0})");
}

TEST(Messages, AreReadFromObjectsAndArrays) {
    auto read = [](std::string_view text) -> std::string {
        const auto request = read_request(text);
        if (!request) return request.error().text();
        auto raw = [](const std::optional<json::Raw>& part) { return part ? part->text : "-"; };
        return raw(request->id) + " " + request->method.value_or("-") + " " + raw(request->params);
    };
    // The value of "jsonrpc" is not checked. The parts are kept as they came, with the spaces
    // inside them but not those around them.
    EXPECT_EQ(read(R"({"jsonrpc":9,"id": "a" ,"method":"m","params": {"b" : 1} })"),
              R"("a" m {"b" : 1})");
    // A null counts as absent, for the id as for the parameters.
    EXPECT_EQ(read(R"({"id":null,"params":null})"), "- - -");
    EXPECT_EQ(read(R"([1,"core.hello",{}])"), "1 core.hello {}");
    // The first element of an array is the id, even an object that looks like a message itself.
    EXPECT_EQ(read(R"([{"id":1}])"), R"({"id":1} - -)");
    EXPECT_EQ(read("[]"), "- - -");
    // In turn: one element too many, a method that is no string, a field given twice, text after
    // the end, neither object nor array, and again a method that is no string.
    for (std::string_view broken :
         {"[1,\"m\",{},4]", "[{},{}]", R"({"id":1,"id":1})", "{} {}", "7", R"({"method":1})"})
        EXPECT_FALSE(read_request(broken)) << broken;
    // With the outer brackets that makes 128 levels, which are read, and 129, which are not.
    for (size_t depth : {127, 128})  // and one level for the message
        EXPECT_EQ(
            read_request("[" + std::string(depth, '[') + std::string(depth, ']') + "]").has_value(),
            depth == 127);
}

struct Profile {
    std::string path;

    void describe(json::Record& record) { record("path", path); }
};

TEST(Params, AreAnObjectOrAbsentAndNameWhatIsWrong) {
    // The field "x" is unknown to Profile and is passed over.
    EXPECT_EQ(read_params<Profile>(json::Raw{R"({"path":"a","x":1})"})->path, "a");
    const auto missing = read_params<Profile>({}).error();
    // Absent parameters fail just as an empty object would, which is where the line and column
    // come from.
    EXPECT_EQ(missing.message, "missing field `path` at line 1 column 2");
    EXPECT_EQ(std::get<InvalidParams>(missing.data).path, "path");
    const auto array = read_params<Profile>(json::Raw{R"(["a"])"}).error();
    EXPECT_EQ(array.message, "params must be an object");
    // Here no single field is at fault, so the error names none.
    EXPECT_EQ(std::get<InvalidParams>(array.data).path, std::nullopt);
}

}  // namespace
}  // namespace torvale::ipc
