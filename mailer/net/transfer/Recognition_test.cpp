/*
 * Runs Recognise over a table of fetched messages and compares the whole result, so that a wrong
 * decision about repeating a deletion fails just as a wrong kind does.
 */
#include "net/transfer/Recognition.h"

#include <gtest/gtest.h>

namespace mailer {
namespace {

TEST(Recognise, StoresInDoubtButNothingTwiceAndNothingThatTheUserHasDeleted) {
    using Deletion = FetchedMessage::Deletion;
    using Here = FetchedMessage::Copy;
    using enum Recognition::Kind;
    const struct {
        const char* what;
        // Rows without member names fill isWantedAgain, unconfirmed and copy in this order, and
        // leave hasReusedId false.
        FetchedMessage message;
        // A row that gives only a kind also requires repeatsDeletion to be false. With Unknown,
        // for example, no copy gives {New}, but a deleted copy gives {Deleted, true}, because the
        // matching text ties the message to the earlier deletion.
        Recognition expected;
    } cases[] = {
        {"new mail", {}, {New}},
        {"mail that a restore has brought", {.copy = Here::Kept}, {Copy}},
        {"another copy was kept, and is lost", {.copy = Here::Deleted}, {New}},
        {"the reply to QUIT was lost", {false, Deletion::OfThis, Here::Kept}, {Copy, true}},
        {"and the user has emptied the Trash", {false, Deletion::OfThis, Here::None}, {Deleted, true}},
        {"or not", {false, Deletion::OfThis, Here::Deleted}, {Deleted, true}},
        {"new mail with a used id", {false, Deletion::OfAnother, Here::None}, {New}},
        {"new mail like an old one", {false, Deletion::OfAnother, Here::Deleted}, {New}},
        {"a copy with a used id", {false, Deletion::OfAnother, Here::Kept}, {Copy}},
        {"old or new", {false, Deletion::Unknown, Here::None}, {New}},
        {"old, and here", {false, Deletion::Unknown, Here::Kept}, {Copy, true}},
        {"old, and in the Trash", {false, Deletion::Unknown, Here::Deleted}, {Deleted, true}},
        {"its header has changed", {.copy = Here::Deleted, .hasReusedId = true}, {Deleted}},
        {"the user wants it again", {true, Deletion::OfThis, Here::None}, {New}},
        {"again, from the Trash", {true, Deletion::Unknown, Here::Deleted}, {New}},
    };
    // EXPECT_EQ lets the loop go on after a mismatch, so the text of the row must tell which case
    // failed.
    for (const auto& each : cases) EXPECT_EQ(Recognise(each.message), each.expected) << each.what;
}

}
}
