#include <gtest/gtest.h>

#include <QLabel>
#include <QRadioButton>
#include <fstream>

#include "store/actions/FolderTurn.h"
#include "support/Modal.h"
#include "support/Program.h"
#include "support/WaitUntil.h"
#include "ui/shell/UserRights.h"

namespace mailer {
namespace {

// Two accounts. "Home" has a folder "Old" with one message.
class Refusals : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(program.Started());
        ASSERT_TRUE(Store().AddAccount("Work"));
        account = *Store().AddAccount("Home");
        TMailFolder* folder = *Store().MakeFolder("Old", *account);
        ASSERT_TRUE(folder->Handle()->OpenBase()->AddMessage(NewMessage::FromBytes("Subject: kept\r\n\r\n")));
        ASSERT_TRUE(Until([&] { return folder->GetCounts().total == 1; }));
        program.Run().GetSelection().SelectFolder(folder);
    }

    MailStore& Store() { return program.Run().Store(); }

    static testing::AssertionResult Until(const std::function<bool()>& condition) {
        return WaitUntil([&] { return QCoreApplication::processEvents(), condition(); });
    }

    // Runs the command and presses a button of its question; null presses Esc.
    void Answer(NameId command, const char* button) {
        bool asked = false;
        WhenOpen([&](QWidget& question) {
            asked = true;
            offersChoice = question.findChild<QRadioButton*>() != nullptr;
            text.clear();
            for (const QLabel* label : question.findChildren<QLabel*>()) text += label->text();
            button ? WindowHand(question).Click(button) : QTest::keyClick(&question, Qt::Key_Escape);
        });
        program.Window().Commands().FindProperty(command)->Fire();
        ASSERT_TRUE(Until([&] { return asked; }));
    }

    // Counts the messages of "Old" after all earlier work on it has finished; -1 if the folder is gone.
    int MessagesLeft() {
        TMailFolder* folder = Store().FindFolder("\\\\Home\\Old");
        if (!folder) return -1;
        const Ref<FolderHandle> handle = folder->Handle();
        bool done = false;
        FolderJobs& jobs = program.Run().Jobs();
        jobs.Run(*jobs.CreateFolderActions(FolderJob::kCompress, {folder}, false, {}),
                 [&](const auto&) { done = true; });
        EXPECT_TRUE(Until([&] { return done; }));
        return Store().FindFolder("\\\\Home\\Old") ? handle->OpenBase()->GetCounters()->live : -1;
    }

    const TestFolder home;
    Program program{home};
    Ref<TUser> account;
    bool offersChoice = false; // the last question
    QString text;              // the same
};

TEST_F(Refusals, NoAndEscapeChangeNothing) {
    for (const NameId command : {"FolderEmpty"_id, "FolderDelete"_id, "AccountDelete"_id})
        for (const char* button : {"b2", static_cast<const char*>(nullptr)}) {
            SCOPED_TRACE(program.Run().Definitions().Names().NameOf(command));
            Answer(command, button);
            EXPECT_TRUE(text.contains("holds 1 message.")) << text.toStdString();
            ASSERT_EQ(Store().Accounts().All().size(), 2u);
            ASSERT_EQ(MessagesLeft(), 1);
        }
}

TEST_F(Refusals, DeletingAnAccountTellsOfMailThatNoFolderShows) {
    Answer("AccountDelete"_id, "b2");
    EXPECT_FALSE(text.contains("no folder shows")) << text.toStdString();
    const std::filesystem::path old = account->GetHomeDir() / "Inbox" / "Customers";
    std::filesystem::create_directories(old);
    std::ofstream(old / "MESSAGES.KVB") << std::string(5000, 'x');
    Answer("AccountDelete"_id, "b2");
    EXPECT_TRUE(text.contains("no folder shows")) << text.toStdString();
}

// The messages that have not been moved yet would be lost.
TEST_F(Refusals, NothingIsDeletedWhileItsMailIsOnItsWay) {
    const TMailFolder& other = *Store().Folders(*Store().Accounts().FindUser("Work")).Inbox();
    const FolderTurn moving({Store().FindFolder("\\\\Home\\Old")->Number(), other.Number()});
    for (const NameId command : {"FolderDelete"_id, "AccountDelete"_id}) {
        Answer(command, "b1");
        EXPECT_FALSE(offersChoice);
        EXPECT_TRUE(Store().FindFolder("\\\\Home\\Old"));
    }
}

TEST_F(Refusals, TheLogOnLimitsFolderAndAccountCommands) {
    UserRights rights{.bits = {}, .account = account->Number()};
    const auto provided = program.Run().GetServices().interfaces.Provide(rights);
    Answer("AccountDelete"_id, "b1");
    EXPECT_EQ(Store().Accounts().All().size(), 2u);

    rights.Add(Restriction::User);
    rights.Add(Restriction::Folders);
    program.Run().GetSelection().stateChanged.Notify();
    for (const NameId command : {"AccountNew"_id, "AccountDelete"_id, "FolderNew"_id, "FolderDelete"_id})
        EXPECT_FALSE(program.Window().Commands().FindProperty(command)->IsVisible());
}

TEST_F(Refusals, ADeletedAccountKeepsItsFilesUnlessTheBoxIsTicked) {
    const auto countFiles = [folder = account->GetHomeDir()] {
        std::error_code missing;
        return std::ranges::count_if(std::filesystem::recursive_directory_iterator(folder, missing),
                                     [](const auto& file) { return file.path().extension() == ".EBB"; });
    };
    const auto before = countFiles();
    ASSERT_GT(before, 0);
    Answer("AccountDelete"_id, "b1");
    ASSERT_TRUE(Until([&] { return Store().Accounts().All().size() == 1; }));
    EXPECT_EQ(countFiles(), before);
}

}
}
