/*
 * Tests what the configuration database keeps when its file is closed and reopened, and how
 * confirmations and attachment checks decide. The database tests work in a folder of their own
 * through Config, whose Restart() loads everything again from disk, so that later checks see what
 * was really stored. The prompt tests queue their answers beforehand and compare both the result
 * and the number of questions; an empty queue counts as Cancel.
 */
#include <gtest/gtest.h>

#include <deque>

#include "store/config/Confirmations.h"
#include "store/config/OpeningGuard.h"
#include "support/TestData.h"

namespace mailer {
namespace {

// Members are initialised in the order of their declaration, and Open() uses folder and files, so
// db has to stay last. It is also destroyed first, while both still exist.
struct Config {
    TestFolder folder;
    PlainFiles files;
    std::unique_ptr<TConfigDB> db = Open();

    std::unique_ptr<TConfigDB> Open() {
        auto opened = std::make_unique<TConfigDB>(files, folder.Path());
        EXPECT_TRUE(opened->Open());
        return opened;
    }
    // The old database goes before the new one opens the same file. Pointers and references to its
    // objects are invalid afterwards.
    void Restart() {
        db.reset();
        db = Open();
    }
};

// Returns prepared answers and remembers the questions.
class Answers final : public UserPrompts {
public:
    using UserPrompts::Ask;
    // Records the question first, so it counts even when no answer is ready. With an empty queue
    // the check box keeps the state that the caller gave it.
    Answer Ask(const Prompt& prompt, bool& checked) override {
        asked.push_back(prompt);
        if (next.empty()) return Answer::Cancel;
        const auto [answer, box] = next.front();
        next.pop_front();
        checked = box;
        return answer;
    }
    std::deque<std::pair<Answer, bool>> next;
    std::vector<Prompt> asked;
};

TEST(ConfigDB, ANewOneHasTheStandardObjectsOnce) {
    Config config;
    // The second round uses the reopened file and would find 32 header fields if Open() added the
    // 16 standard ones again.
    for (int start = 0; start < 2; ++start) {
        EXPECT_EQ(config.db->HeaderFields().size(), 16u);
        EXPECT_EQ(config.db->ViewModes().size(), 5u);
        EXPECT_EQ(config.db->HeaderFields().front()->GetCaption(), "From:");
        config.Restart();
    }
    EXPECT_TRUE(config.db->IsAddressHeaderField(" reply-TO "));
    EXPECT_FALSE(config.db->IsAddressHeaderField("Subject"));
    EXPECT_EQ(config.db->FindHeaderItem("x-mailer")->GetCaption(), "Mailer:");
    EXPECT_EQ(config.db->FindViewModeByIdent("vmDefToday")->GetCaption(), "Today");
}

TEST(ConfigDB, ConvertsTheTabsOfAnOlderVersionOnce) {
    Config config;
    std::vector<std::unique_ptr<TStoredDC>> old;
    const auto add = [&](std::int32_t kind) -> TOldMLTab& {
        old.push_back(std::make_unique<TOldMLTab>());
        old.back()->Set(TMessageListTab::kKind, kind);
        return static_cast<TOldMLTab&>(*old.back());
    };
    add(TOldMLTab::ViewMode).Set(TMessageListTab::kViewMode, "vmDefToday");
    add(TOldMLTab::QuickFilter).Set(TOldMLTab::kFilterCode, 245092);
    TOldMLTab& folder = add(TOldMLTab::Folder);
    folder.Set(TMessageListTab::kCaption, "Lists");
    folder.Set(TOldMLTab::kFolderId, 7);
    folder.Set(TOldMLTab::kUniqueId, 9);
    ASSERT_TRUE(config.db->AddAll(std::move(old)));
    // The first restart converts the old tabs; the second would show more than three if that
    // happened again.
    for (int start = 0; start < 2; ++start) {
        config.Restart();
        const auto tabs = config.db->Tabs();
        ASSERT_EQ(tabs.size(), 3u);
        EXPECT_EQ(tabs[0]->GetCaption(), "Today");
        EXPECT_EQ(tabs[1]->GetFlagsText(), "\1uf");
        // The folder's two numbers, 7 and 9, are joined by a colon.
        EXPECT_EQ(tabs[2]->Get(TMessageListTab::kFolders), "7:9");
    }
}

TEST(ConfigDB, ListsWithoutFoldersKeepTheirViewMode) {
    Config config;
    TViewMode& own = config.db->GetListKindViewMode(ListKind::SearchResults);
    EXPECT_EQ(&config.db->GetListKindViewMode(ListKind::SearchResults), &own);
    // The view mode made above belongs to one kind of list, so ViewModes() leaves it out and still
    // counts five.
    EXPECT_EQ(config.db->ViewModes().size(), 5u);
    ASSERT_TRUE(config.db->SetListKindViewMode(ListKind::SearchResults,
                                               config.db->FindViewModeByIdent("vmDefToday")));
    // This destroys the object behind own, so that reference can't be used from here on.
    config.Restart();
    EXPECT_EQ(config.db->GetListKindViewMode(ListKind::SearchResults).Get(TViewMode::kIdent), "vmDefToday");
    ASSERT_TRUE(config.db->SetListKindViewMode(ListKind::SearchResults, nullptr));
    EXPECT_TRUE(config.db->GetListKindViewMode(ListKind::SearchResults).Get(TViewMode::kOfListKind));
}

TEST(ConfigDB, ImportReplacesWhatIsTheSameAndAddsTheRest) {
    Config old, config;
    const auto addTab = [](TConfigDB& db, const char* caption, bool flagged) {
        auto tab = std::make_unique<TMessageListTab>();
        tab->Set(TMessageListTab::kCaption, caption);
        tab->Set(TMessageListTab::kQuickFlags, true);
        tab->Set(TMessageListTab::kFlagged, flagged);
        db.Put(std::move(tab));
    };
    addTab(*old.db, "Starred", true);
    addTab(*old.db, "Plain", false);
    auto field = std::make_unique<TRFCHeader>();
    field->Set(TRFCHeader::kName, "X-Mine");
    old.db->Put(std::move(field));
    // The same tab as "Starred", since kind and flags text agree and the caption isn't compared.
    // The import replaces it, which leaves two tabs below and not three.
    addTab(*config.db, "Flagged", true);
    ASSERT_TRUE(config.db->Import(old.files, old.db->Path()));
    config.Restart();
    std::vector<std::string> captions;
    for (const TMessageListTab* tab : config.db->Tabs()) captions.push_back(tab->GetCaption());
    EXPECT_EQ(captions, (std::vector<std::string>{"Starred", "Plain"}));
    // The 16 standard fields, which are matched and not doubled, and X-Mine.
    EXPECT_EQ(config.db->HeaderFields().size(), 17u);
    EXPECT_EQ(config.db->ViewModes().size(), 5u);
}

TEST(ConfigDB, WorksOnWithoutADisk) {
    Config config;
    config.db.reset();
    std::filesystem::remove_all(config.folder.Path());
    TConfigDB db(config.files, config.folder.Path());
    (void)db.Open();
    EXPECT_EQ(db.HeaderFields().size(), 16u);
    db.Single<TMiscOptions>().Set(TMiscOptions::kAutoBackup, false);
    // The default is true, so false shows that Single() returned the changed object again and not
    // a new one.
    EXPECT_FALSE(db.Single<TMiscOptions>().Get(TMiscOptions::kAutoBackup));
}

TEST(ConfigItems, ProfilesAndTabsAnswerForTheirTexts) {
    TMsgViewerProfile profile;
    profile.Set(TMsgViewerProfile::kKeywords, "work, Home;office");
    EXPECT_TRUE(profile.HasKeyword("HOME"));
    EXPECT_FALSE(profile.HasKeyword("work, home"));
    EXPECT_FALSE(profile.HasKeyword(""));
    TMessageListTab tab;
    tab.Set(TMessageListTab::kQuickFlags, true);
    tab.Set(TMessageListTab::kFlagged, true);
    tab.Set(TMessageListTab::kWithAttachments, true);
    EXPECT_EQ(tab.GetFlagsText(), "\1f\1a");
}

TEST(Confirmations, AreSwitchedOffOnlyTogetherWithAYes) {
    Config config;
    Answers answers;
    const auto ask = [&](Confirmation question) {
        return Confirmations(*config.db, answers).Confirm(question, Buttons::OkCancel, {"x"});
    };
    // The rows share one database and build on each other: the third is asked at first only
    // because the two before it left the question switched on.
    const struct {
        Confirmation question;
        Answer answer;
        bool askAgain; // the check box
        bool isAsked;  // the next time
    } cases[] = {
        {Confirmation::DeleteGroups, Answer::Cancel, false, true},
        {Confirmation::DeleteGroups, Answer::Ok, true, true},
        {Confirmation::DeleteGroups, Answer::Ok, false, false},
        {Confirmation::MarkAccountRead, Answer::Ok, false, true}, // has no such box
    };
    for (const auto& c : cases) {
        answers.next = {{c.answer, c.askAgain}};
        EXPECT_EQ(ask(c.question), c.answer == Answer::Ok);
        config.Restart();
        answers.asked.clear();
        answers.next.clear();
        // Nothing is queued now, so a question that is still asked gets Cancel and yields false,
        // while one that is switched off yields true unasked.
        EXPECT_EQ(ask(c.question), !c.isAsked);
        EXPECT_EQ(answers.asked.size(), c.isAsked ? 1u : 0u);
    }
}

TEST(OpeningGuard, NoProgramOpensWhateverItIsCalled) {
    const Settings settings;
    // Shift spares the question for a.txt but doesn't let the programs open. For a.pdf.exe the
    // first question gets Yes, the second finds the queue empty and gets Cancel, and the decision
    // is No.
    const struct {
        const char* name;
        const char* type;
        std::deque<std::pair<Answer, bool>> answers;
        bool shift;
        OpenDecision decision;
        std::size_t questions;
    } cases[] = {
        {"a.jpg", "image/jpeg", {}, false, OpenDecision::Open, 0},
        {"a.txt", "text/plain", {{Answer::Yes, false}}, false, OpenDecision::Save, 1},
        {"a.txt", "text/plain", {{Answer::No, false}}, false, OpenDecision::Open, 1},
        {"a.txt", "text/plain", {}, false, OpenDecision::No, 1},
        {"a.txt", "text/plain", {}, true, OpenDecision::Open, 0},
        {"README", "text/plain", {}, false, OpenDecision::No, 1},
        {"a.exe", "image/jpeg", {}, true, OpenDecision::No, 1},
        {"a.pdf.exe", "", {{Answer::Yes, false}}, false, OpenDecision::No, 2},
        {"Invoice.desktop", "application/pdf", {}, true, OpenDecision::No, 1},
        {"a.AppImage", "", {}, true, OpenDecision::No, 1},
        {"photo.jpg", "Application/X-Executable; name=photo.jpg", {}, false, OpenDecision::No, 1},
        {"run", "text/x-shellscript", {}, true, OpenDecision::No, 1},
    };
    for (const auto& c : cases) {
        Answers answers;
        answers.next = c.answers;
        EXPECT_EQ(CheckOpenAttachment(c.name, c.type, settings, answers, c.shift), c.decision) << c.name;
        EXPECT_EQ(answers.asked.size(), c.questions) << c.name;
    }
    using namespace std::string_view_literals;
    const auto decide = [&](std::string_view content) {
        Answers answers;
        return CheckOpenAttachment("photo.jpg", "image/jpeg", settings, answers, false, content);
    };
    // The sv suffix keeps the zero byte that ends the third text, which a conversion from a plain
    // literal would cut off. In the fourth, the group line comes only after a comment line.
    for (const auto program : {"\177ELF\2"sv, "#!/bin/sh"sv, "MZ\x90\0"sv, "# Hi\n[Desktop Entry]\nExec=x"sv,
                               "!<arch>\ndebian-binary"sv})
        EXPECT_EQ(decide(program), OpenDecision::No) << program;
    // The first two letters are those of a program above, but they alone don't decide.
    EXPECT_EQ(decide("MZ is a motorcycle"), OpenDecision::Open);
}

}
}
