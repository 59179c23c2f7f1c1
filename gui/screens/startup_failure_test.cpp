/*
 * Plays the startup failure page on a stage, taps its buttons by name and checks which callbacks
 * ran and in what order. The cases are a clearing that fails and then succeeds, a full disk, and
 * both answers to the question whether to start over.
 */
#include "screens/startup_failure.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "toolkit/view/stage.h"

namespace torvale {
namespace {

TEST(StartupFailure, OffersWaysOut) {
    std::string copied;
    int left = 0;
    // The callback returns this by reference to the variable, so the test can turn failure into
    // success halfway.
    Result<> cleared = fail(ErrorKind::PermissionDenied, "it's read-only");
    StartupFailure failure({ErrorKind::Other, "read the preferences: input/output error"},
                           {.copy = [&](std::string text) { copied = text; },
                            .clear_data = [&] { return cleared; },
                            .leave = [&] { ++left; }});
    Stage stage(failure.view(), {680, 580}, 1);
    stage.wait(0.4);

    stage.tap(Role::button, "Copy");
    EXPECT_EQ(copied, "read the preferences: input/output error");

    stage.tap(Role::button, "Clear data");
    stage.wait(0.4);
    stage.tap(Role::button, "Cancel");
    stage.wait(0.4);
    stage.tap(Role::button, "Clear data");
    stage.wait(0.4);
    stage.tap(Role::button, "Confirm");
    stage.wait(0.4);
    // Covers both rounds so far: the cancelled one and the one where clearing failed.
    EXPECT_EQ(left, 0);
    (void)stage.find(Role::text, "Couldn't clear the data: it's read-only");

    cleared = {};
    stage.tap(Role::button, "Clear data");
    stage.wait(0.4);
    stage.tap(Role::button, "Confirm");
    // Clearing worked this time, so clear has left by itself; the tap on Exit below makes it two.
    EXPECT_EQ(left, 1);
    stage.wait(0.4);
    stage.tap(Role::button, "Exit");
    EXPECT_EQ(left, 2);
}

TEST(StartupFailure, ClearsNothingWhereTheDiskIsTheReason) {
    // The callbacks are all empty, so no button that calls one may be tapped here.
    StartupFailure failure(Error::from_errno(ENOSPC).while_doing("write settings.key"), {});
    Stage stage(failure.view(), {680, 580}, 1);
    stage.wait(0.4);
    (void)stage.find(Role::button, "Exit");
    // find throws when there is nothing of that name, which also makes the bare calls of it into
    // checks.
    EXPECT_ANY_THROW((void)stage.find(Role::button, "Clear data"));
}

TEST(StartupFailure, AsksWhetherToStartOverWithoutDamagedSettings) {
    // A new failure is made for each answer, as the dialog is gone once it's answered.
    for (const char* answer : {"Cancel", "Confirm"}) {
        std::string done;
        StartupFailure failure({ErrorKind::Other, "damaged"}, {.clear_data =
                                                                   [&] {
                                                                       done += "clear ";
                                                                       return Result<>();
                                                                   },
                                                               .leave = [&] { done += "leave"; }});
        failure.ask_to_start_over();
        Stage stage(failure.view(), {680, 580}, 1);
        stage.wait(0.4);
        stage.tap(Role::button, answer);
        // The string_view makes this compare the text; two plain pointers would be compared by
        // address. "clear leave" also proves the order.
        EXPECT_EQ(done, answer == std::string_view("Cancel") ? "leave" : "clear leave");
    }
}

}  // namespace
}  // namespace torvale
