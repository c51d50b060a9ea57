#include "organizer/actions/MessageActions.h"

#include <gmock/gmock.h>

#include <fstream>

#include "organizer/actions/SendFileAction.h"
#include "store/actions/ActionRegistry.h"
#include "support/TestStore.h"

namespace mailer::organizer {
namespace {

struct MessageActions : TestStore, ActionHost {
    void CheckMail(TUser&, const TDataContainer&) override {}
    void Maintain(const TDataContainer&) override {}
    void Refilter(const std::vector<TMailFolder*>&, const TDataContainer&) override {}
    void Send(TUser&, std::vector<MessageNumber>) override {}
    void OpenLink(const std::string&) override {}
    void OpenMessages(const std::vector<MessageRef>&) override {}

    void SetUp() override {
        TestStore::SetUp();
        test.mainQueue.Drain();
        ann->Set(AccountProperty::FromAddress, "ann@x.org");
    }
    int CountOutgoing() { return Folders().Outbox()->Handle()->OpenBase()->GetCounters()->live; }

    TEventList events{test.files, test.folder / "events", test.clock};
    templates::TemplateHelp help{.maker = {test.clock}, .store = &store};
    ActionServices services{store, help, events, *this};
    ActionRun run;
};

TEST_F(MessageActions, ADraftNeedsNoRecipientUnlessItTakesFilesAlong) {
    const std::filesystem::path file = test.folder / "watched/a.txt";
    std::filesystem::create_directory(file.parent_path());
    std::ofstream(file) << "text";
    TSendFileAction files(services);
    files.SetPropertiesText("User:Ann;Template:To do;Action:3;KillFile:1");
    files.Set(FileProperty::SearchDir, file.parent_path().string());
    EXPECT_FALSE(files.Execute(run));
    EXPECT_TRUE(exists(file));

    TNewMsgAction message(services);
    message.SetPropertiesText("User:Ann;Template:To do;Action:1");
    EXPECT_FALSE(message.Execute(run));
    EXPECT_EQ(CountOutgoing(), 0);
    message.Set(MessageProperty::Action, 3);
    for (const bool isSeparate : {false, true}) {
        message.Set(MessageProperty::Separate, isSeparate);
        EXPECT_TRUE(message.Execute(run));
    }
    EXPECT_EQ(CountOutgoing(), 2);
    EXPECT_TRUE(Folders().Outbox()->Handle()->OpenBase()->GetRecord(1)->Is(MessageFlag::Parked));
}

}
}
