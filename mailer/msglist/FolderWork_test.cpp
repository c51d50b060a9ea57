#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QRadioButton>
#include <QTest>

#include "msglist/FolderWork.h"
#include "store/config/Settings.h"
#include "store/msgbase/ExpectedBases.h"
#include "support/Modal.h"
#include "support/TestContext.h"
#include "support/WaitUntil.h"
#include "ui/dialogs/ProgressForm.h"

namespace mailer {
namespace {

// Answers yes to every question, and remembers it.
class Yes final : public UserPrompts {
public:
    Answer Ask(const Prompt& prompt, bool&) override {
        asked.push_back(prompt.text);
        if (const auto act = std::exchange(meanwhile, {})) act();
        return prompt.buttons == Buttons::YesNo ? Answer::Yes : Answer::Ok;
    }
    std::vector<std::string> asked;
    std::function<void()> meanwhile; // while the next question is open
};

TEST(FolderWork, ADeletedFolderGoesOnlyWhenItsMessagesStandInTrash) {
    TestContext test;
    MailStore store(test.context);
    ASSERT_TRUE(store.Load());
    ASSERT_TRUE(store.AddAccount("Ann"));
    TTagManager tags(test.files, test.folder.Path());
    TConfigDB config(test.files, test.folder.Path());
    TaskExecutor executor(test.mainQueue);
    MailActions actions(store, tags, executor);
    FolderJobs jobs(store, actions);
    Yes yes;
    QWidget owner;
    std::string told;
    Settings settings;
    FolderWork work({store, jobs, config, yes, settings}, owner,
                    [&](const std::string& line) { told += line; });

    const auto fill = [&](const char* name) {
        TMailFolder* folder = *store.MakeFolder(name, *store.Accounts().All().front());
        EXPECT_TRUE(folder->Handle()->OpenBase()->AddMessage(NewMessage::FromBytes("Subject: kept\r\n\r\n")));
        return folder;
    };
    const auto until = [&](const std::function<bool()>& condition) {
        ASSERT_TRUE(WaitUntil(
            [&] { return test.mainQueue.Drain(), QCoreApplication::processEvents(), condition(); }));
    };
    TMailFolder* trash = store.FindFolder("\\\\Ann\\Trash");
    WhenOpen("DelFolderConfirm", [](QWidget& dialog) { WindowHand(dialog).Click("b1"); });
    work.Delete(*fill("Old"));
    until([&] { return !store.FindFolder("\\\\Ann\\Old"); });
    EXPECT_EQ(trash->Handle()->OpenBase()->GetCounters()->live, 1);

    {
        TMailFolder* folder = fill("Twice");
        const NewMessage twice = NewMessage::FromBytes("Message-ID: <1@x>\r\nSubject: s\r\n\r\n.");
        ASSERT_TRUE(folder->Handle()->OpenBase()->AddMessages({{twice, twice}}));
        told.clear();
        work.RemoveDuplicates(*folder);
        until([&] { return !told.empty(); });
        EXPECT_EQ(told, "1 duplicate message deleted");
        told.clear();
        work.RemoveDuplicates(*folder);
        until([&] { return !told.empty(); });
        EXPECT_EQ(told, "Looks like no folder processing is necessary");
    }

    {
        TMailFolder* folder = fill("Lost");
        const std::filesystem::path file = folder->Handle()->BaseFile(), away = test.folder.Path() / "away";
        ExpectBase(file, true);
        std::filesystem::rename(file.parent_path(), away);
        work.Delete(*folder);
        EXPECT_THAT(yes.asked.back(), testing::HasSubstr(file.parent_path().string()));
        EXPECT_FALSE(store.FindFolder("\\\\Ann\\Lost"));
        EXPECT_TRUE(std::filesystem::exists(away / file.filename()));
    }

    // An account stands for all of its folders.
    {
        TMailFolder* below = fill("Top\\Below");
        work.MarkRead(below->Tree().Root());
        until([&] { return below->GetCounts().unread == 0; });
    }

    // What arrives while the question is open is not wiped with the rest.
    {
        TMailFolder* folder = fill("Wiped");
        bool isAskedAgain = false;
        WhenOpen("DelFolderConfirm", [&](QWidget& dialog) {
            fill("Wiped");
            dialog.findChild<QRadioButton*>("rb1")->setChecked(true); // "Wipe"
            WindowHand(dialog).Click("b1");
            WhenOpen("DelFolderConfirm", [&](QWidget& again) {
                isAskedAgain = true;
                WindowHand(again).Click("b2");
            });
        });
        work.Delete(*folder);
        until([&] { return isAskedAgain; });
        EXPECT_EQ(folder->Handle()->OpenBase()->GetCounters()->live, 2);
    }

    // Cancel in the progress window stops a job, here while it waits for its turn.
    {
        TMailFolder* folder = fill("Cancelled");
        const FolderTurn busy({folder->Number()});
        work.Empty(*folder);
        const QPointer<TProgressForm> progress = owner.findChildren<TProgressForm*>().back();
        progress->reject();
        until([&] { return QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete), !progress; });
        EXPECT_EQ(folder->GetCounts().total, 1);
    }

    for (const auto act : {&FolderWork::Empty, &FolderWork::MarkRead}) {
        TMailFolder* folder = fill("Short");
        yes.meanwhile = [folder] { EXPECT_TRUE(folder->Tree().Remove(*folder)); };
        (work.*act)(*folder);
        EXPECT_FALSE(store.FindFolder("\\\\Ann\\Short"));
    }
}

}
}
