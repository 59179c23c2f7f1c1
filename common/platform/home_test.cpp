/*
 * Checks the home directory against real files in a temporary folder that each test gets anew. The
 * tests put links, folders and foreign files in place with plain file system calls, behind the
 * back of `Home`, and then compare what it answers: a content, an error text or an error kind. One
 * test races a thread that swaps folders, and another kills saving processes midway. The test for
 * the owner's rights needs to change a folder's owner and is skipped where that fails. The last
 * test sets an environment variable of the whole process and has to clear it again.
 */
#include "platform/home.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <random>
#include <thread>

#include "platform/testing.h"

namespace torvale {
namespace {

namespace fs = std::filesystem;

// Writes past `Home`, so the file gets neither its modes nor its checks. The stream is a temporary
// and is closed at the end of the statement, so the text is there for the next line of a test. The
// folder must exist already.
void put(const fs::path& path, std::string_view text) {
    std::ofstream(path) << text;
}

class HomeTest : public ::testing::Test {
  protected:
    // The folders must be there before the home is opened. No owner is given, so this home is not
    // guarded.
    HomeTest() {
        fs::create_directories(root_ / "home/rules");
        home_ = *Home::open(root_ / "home");
    }

    // The place or the refusal.
    std::string profile_path(const std::string& path) {
        // One string for both outcomes lets a table hold places and refusals side by side.
        const auto resolved = home_->resolve_for_profile(path);
        return resolved ? resolved->text() : resolved.error().text();
    }

    // Must stay above `root_`, which is initialized from it.
    const testing::TemporaryFolder folder_;
    const fs::path root_ = folder_.path;
    std::shared_ptr<Home> home_;
};

TEST_F(HomeTest, ProfilesReachOnlyTheirOwnFiles) {
    fs::create_directory_symlink("/etc", root_ / "home/link");
    // The target is looked up from `rules`, where there is no `mitm`, so this link dangles. It is
    // refused all the same: being a link is enough.
    fs::create_symlink("mitm/ca.key", root_ / "home/rules/key");
    fs::create_directory_symlink(root_ / "home", root_ / "other-name");
    const std::string home = root_ / "home";
    const std::string outside = "path is outside the home directory";
    const std::string is_protected = "profile cannot access protected host state";
    const std::string link = "path crosses a symlink";
    // In "./rules//../new/./a" the empty and "." parts drop out and ".." takes away `rules`, which
    // leaves "new/a". "../home-2/x" begins with the same letters as the home's own path, so
    // comparing texts without regard to the folder's end would let it in. Protected names count in
    // any case of letters and after "..", but "mitmx" and "rules/database.sqlite" show that
    // neither a longer name nor the same name in a subfolder is meant. The text with a zero byte
    // needs its length, or it would end at "a".
    const std::pair<std::string, std::string> cases[] = {
        {"rules/a.yaml", "rules/a.yaml"},
        {"./rules//../new/./a", "new/a"},
        {"", ""},
        {home + "/rules/a", "rules/a"},
        {"mitmx", "mitmx"},
        {"rules/database.sqlite", "rules/database.sqlite"},
        {"../x", outside},
        {"../home-2/x", outside},
        {"/etc/passwd", outside},
        {std::string(50, '.').replace(0, 50, "../../../../../../../../../../x"),
         "path escapes the home directory"},
        {"link/passwd", link},
        {"link", link},
        {"rules/key", link},
        {"MITM/ca.key", is_protected},
        {"rules/../Shared_Preferences.json", is_protected},
        {"database.sqlite-journal", is_protected},
        {"account.dat", is_protected},
        {"./Config.yaml", is_protected},
        {"selected.bin", is_protected},
        {"fake-ip.cache", is_protected},
        {"fake-ip6.cache", is_protected},
        {"GeoSite.dat", is_protected},
        {"routing/profiles.json", is_protected},
        {"tailscale/node.key", is_protected},
        {std::string("a\0b", 3), "invalid input"},
    };
    for (const auto& [path, expected] : cases)
        EXPECT_EQ(profile_path(path), expected) << path;

    // The own folder is matched without regard to case while the text keeps its spelling, and it
    // opens no other protected folder.
    EXPECT_EQ(home_->resolve_for_profile("Tailscale/node", "tailscale")->text(), "Tailscale/node");
    EXPECT_FALSE(home_->resolve_for_profile("mitm/node", "tailscale"));

    // The home is opened by way of a link here, yet an absolute path through the real folder still
    // counts as inside.
    const auto linked = Home::open(root_ / "other-name");
    EXPECT_EQ((*linked)->resolve(home + "/rules")->text(), "rules");
    EXPECT_EQ(Home::open("").error().text(), "invalid home directory");
}

TEST_F(HomeTest, HardLinksDoNotLeadToProtectedFiles) {
    fs::create_directory(root_ / "home/mitm");
    put(root_ / "home/mitm/ca.key", "secret");
    // Both names now lead to one file. The path alone can't show that, so resolving succeeds and
    // the refusal has to come from the opened file.
    fs::create_hard_link(root_ / "home/mitm/ca.key", root_ / "home/rules/a");
    const HomePath path = *home_->resolve_for_profile("rules/a");
    EXPECT_EQ(home_->read(path).error().text(), "not a regular single-link file");
    EXPECT_FALSE(home_->touch(path));
    // Saving puts a new file under the name instead of writing into the shared one. So the key
    // keeps its content, and `rules/a` has a single link afterwards and can be read.
    EXPECT_TRUE(home_->save(path, as_bytes("new")));
    EXPECT_EQ(home_->read("mitm/ca.key"), "secret");
    EXPECT_EQ(home_->read(path), "new");
}

TEST_F(HomeTest, AFolderThatBecomesALinkLeadsNowhere) {
    fs::create_directory(root_ / "outside");
    put(root_ / "outside/file", "outside");
    put(root_ / "outside/file-of-outside", "outside");
    put(root_ / "home/rules/file", "inside");
    fs::create_directory_symlink(root_ / "outside", root_ / "trap");
    std::atomic<bool> done = false;
    std::thread attacker([&] {
        // The exchange is one step for the kernel, so `rules` exists at every moment, now as the
        // folder and now as the link.
        const std::string rules = root_ / "home/rules", trap = root_ / "trap";
        while (!done)
            renameat2(AT_FDCWD, rules.c_str(), AT_FDCWD, trap.c_str(), RENAME_EXCHANGE);
    });
    // Until each has had its turn, on a busy machine too.
    for (int i = 0, reached = 0; i < 3000 || reached == 0 || reached == i; ++i) {
        const auto content = home_->read("rules/file");
        if (content) EXPECT_EQ(*content, "inside");
        // Beyond 3000 rounds the loop goes on until reads have both succeeded and failed. If
        // `reached` equals the number of rounds, the link was never met.
        reached += content.has_value();
        // Whether these two succeed depends on the moment, so their results are dropped. What
        // counts is that the outside folder stays as it was.
        if (i % 30 == 0) (void)home_->save("rules/new", as_bytes("new"));
        if (i % 30 == 0) (void)home_->remove_tree("rules/file-of-outside");
    }
    done = true;
    attacker.join();
    EXPECT_EQ(std::distance(fs::directory_iterator(root_ / "outside"), {}), 2);
}

TEST_F(HomeTest, FilesAreReplacedWholeOrNotAtAll) {
    // Length and letter both differ, so neither a cut nor a mixed file can pass for one of them.
    const std::string contents[] = {std::string(300'000, 'a'), std::string(200'000, 'b')};
    ASSERT_TRUE(home_->save("state/file", as_bytes(contents[0])));
    std::minstd_rand random(1);
    int progress[2];
    ASSERT_EQ(pipe(progress), 0);
    for (int round = 0; round < 100; ++round) {
        const pid_t child = fork();
        if (child == 0)
            for (int i = round;; ++i)
                if (home_->save("state/file", as_bytes(contents[i % 2])))
                    (void)write(progress[1], "", 1);
        // Waits until this child has saved once, so that the kill hits a process busy with saving
        // and not one that is still starting.
        char saved;
        ASSERT_EQ(read(progress[0], &saved, 1), 1);
        // Up to 2999 microseconds, so that the rounds end at different points of a save.
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 3000));
        kill(child, SIGKILL);
        // The signal alone doesn't mean that the child is gone. After this nobody writes to the
        // file any more.
        waitpid(child, nullptr, 0);
        const std::string left = *home_->read("state/file");
        ASSERT_TRUE(left == contents[0] || left == contents[1]);
    }
    // Looks like a temporary file but wasn't made by a save, so the cleanup must leave it.
    put(root_ / "home/.mine.tmp", "");
    (*Home::open(root_ / "home/state"))->remove_leftovers();
    EXPECT_EQ(home_->list("state")->size(), 1u);
    home_->remove_leftovers();
    EXPECT_TRUE(home_->read(".mine.tmp"));
    close(progress[0]);
    close(progress[1]);
}

TEST_F(HomeTest, FoldersAndFilesOfAllKinds) {
    const std::string text(100'000, 'x');
    ASSERT_TRUE(home_->save("a/b/c", as_bytes(text)));
    // The limit is inclusive: 100000 bytes pass at 100000 and fail at 99999.
    EXPECT_EQ(home_->read("a/b/c", text.size()), text);
    EXPECT_EQ(home_->read("a/b/c", text.size() - 1).error().text(),
              "length limit exceeded (limit 99999 bytes)");
    EXPECT_EQ(home_->inspect("a/b/c")->size, text.size());
    EXPECT_EQ(fs::status(root_ / "home/a/b/c").permissions(), fs::perms(0600));
    EXPECT_EQ(fs::status(root_ / "home/a").permissions(), fs::perms(0700));
    EXPECT_EQ(home_->read("a").error().text(), "not a regular file");
    EXPECT_EQ(home_->read("none").error().kind, ErrorKind::NotFound);
    EXPECT_EQ(home_->save("", as_bytes("x")).error().text(), "path has no file name");
    EXPECT_FALSE(home_->save("a/b", as_bytes("over a folder")));
    EXPECT_EQ(home_->list("a")->size(), 1u);  // and no temporary file

    // Writing leaves the file position at the end, so the save below also shows that it copies
    // from the start.
    const OwnedFd scratch = *home_->create_scratch_file();
    ASSERT_TRUE(write_all(scratch, as_bytes("downloaded")));
    ASSERT_TRUE(home_->save("a/download", scratch));
    EXPECT_EQ(home_->read("a/download"), "downloaded");

    fs::create_directory(root_ / "outside");
    put(root_ / "outside/file", "outside");
    // Removing the tree must take away the link itself and not go through it.
    fs::create_directory_symlink(root_ / "outside", root_ / "home/a/b/link");
    EXPECT_TRUE(home_->remove_tree("a"));
    EXPECT_TRUE(home_->remove_tree("a"));
    EXPECT_TRUE(home_->remove_tree("x/y"));
    EXPECT_FALSE(fs::exists(root_ / "home/a"));
    EXPECT_TRUE(fs::exists(root_ / "outside/file"));
}

TEST_F(HomeTest, WorksWithItsOwnersRights) {
    constexpr uid_t kUser = 65534;
    EXPECT_EQ(Home::open(root_ / "home", kUser).error().text(),
              "home directory is not owned by the invoking user");
    // The other user has to pass through this folder to reach the home.
    fs::permissions(root_, fs::perms(0755));
    if (chown((root_ / "home").c_str(), kUser, kUser) != 0)
        GTEST_SKIP() << "needs rights to give up";
    const auto guarded = *Home::open(root_ / "home", kUser);
    ASSERT_TRUE(guarded->save("new/file", as_bytes("x")));
    // `home_` has no owner to answer to, but its new folders and files must still go to the user
    // whom the home belongs to.
    ASSERT_TRUE(home_->save("by/root", as_bytes("x")));  // who leaves him nothing that is closed
    for (const char* path : {"home/new", "home/new/file", "home/by", "home/by/root"}) {
        struct stat facts;
        ASSERT_EQ(stat((root_ / path).c_str(), &facts), 0);
        EXPECT_EQ(facts.st_uid, kUser) << path;
    }
    // The folder is the user's but this file is root's, so the refusal shows that the read was
    // done with the user's rights.
    put(root_ / "home/roots", "secret");
    fs::permissions(root_ / "home/roots", fs::perms(0600));
    EXPECT_EQ(guarded->read("roots").error().kind, ErrorKind::PermissionDenied);
    EXPECT_EQ(home_->read("roots"), "secret");  // this thread has its rights back

    EXPECT_TRUE(guarded->has_policy_of(**Home::open(root_ / "home", kUser)));
    EXPECT_FALSE(guarded->has_policy_of(*home_));
    // The path now names another directory. The error must tell of that, not merely that the file
    // is missing.
    fs::rename(root_ / "home", root_ / "old");
    fs::create_directory(root_ / "home");
    EXPECT_EQ(guarded->read("new/file").error().text(), "home directory identity changed");
}

TEST_F(HomeTest, NamedFilesNeedAHomeWhenOthersAreServed) {
    put(root_ / "profile", "text");
    EXPECT_EQ(read_named_file(nullptr, root_ / "profile"), "text");
    EXPECT_EQ(read_named_file(nullptr, "/dev/null").error().text(), "not a regular file");
    // Only the first is a usable user number; 4294967295 is the value that stands for no user. An
    // unusable one doesn't lift the restriction: reading is refused and no owner is reported.
    for (const char* owner : {"65534", "S-1-5", "-1", "4294967295", ""}) {
        setenv("TORVALE_HOME_OWNER_SID", owner, 1);
        EXPECT_EQ(read_named_file(nullptr, root_ / "profile").error().text(),
                  "elevated process requires an initialized home directory");
        EXPECT_EQ(home_owner_from_environment().has_value(), owner == std::string("65534"));
    }
    // With a home at hand, its own lack of an owner decides, even while the variable is set.
    EXPECT_EQ(read_named_file(home_.get(), root_ / "profile"), "text");
    EXPECT_EQ(read_named_file(home_.get(), "../profile"), "text");
    unsetenv("TORVALE_HOME_OWNER_SID");
}

}  // namespace
}  // namespace torvale
