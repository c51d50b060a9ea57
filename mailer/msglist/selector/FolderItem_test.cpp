/*
 * Checks how a folder's kind and message counts become an icon, overlays and font flags. One table
 * drives the single test: each row pairs a state with the expected look, flattened to a line of
 * words.
 */
#include "msglist/selector/FolderItem.h"

#include <gtest/gtest.h>

#include "core/Ascii.h"

namespace mailer {
namespace {

TEST(FolderItem, IconAndFontFollowKindAndCounts) {
    using enum StandardFolder;
    // The two Outbox rows differ in `parked` alone: with 2 of 2 parked the plain icon stays and
    // nothing is bold, with 1 of 2 the look turns to UnsentClosed and bold.
    const std::pair<FolderItemState, const char*> cases[] = {
        {{.standard = Trash, .isImap = true, .total = 1, .unread = 1},
         "UnreadTrash ImapFlag UnemptyTrash bold"},
        {{.standard = Trash, .isImap = true}, "ImapTrash"},
        {{.standard = Outbox, .total = 2, .parked = 2}, "FolderClosed ovrOutboxSign ovrOutboxDraft"},
        {{.standard = Outbox, .total = 2, .parked = 1}, "UnsentClosed ovrOutboxSign ovrOutboxDraft bold"},
        {{.standard = Inbox, .unreadBelow = 3}, "FolderClosed ovrInboxSign UnreadSubfolders bold"},
        {{.isVirtual = true, .total = 1, .unread = 1, .parked = 1}, "RecentClosed faded bold"},
        {{.isImap = true, .isLoading = true}, "FolderClosed ImapFlag msgArrowLoad"},
        {{.standard = Junk, .isReferences = true}, "FolderClosed ovrChat faded"},
    };
    for (const auto& [state, expected] : cases) {
        FolderItemLook look = ChooseFolderLook(state, false);
        std::vector<std::string_view> words = look.overlays;
        words.insert(words.begin(), look.icon);
        if (look.faded) words.push_back("faded");
        if (look.bold) words.push_back("bold");
        EXPECT_EQ(Join(words, " "), expected);
    }
}

}
}
