#include "organizer/actions/MessageActions.h"

#include <gmock/gmock.h>

#include <fstream>
#include <thread>

#include "organizer/actions/SendFileAction.h"
#include "store/actions/ActionRegistry.h"
#include "store/config/QuickTemplates.h"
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

TEST_F(MessageActions, AMissingQuickTemplateSendsNothing) {
    auto quick = std::make_unique<TQTemplate>();
    quick->Set(TQTemplate::kHandle, "monthly");
    quick->Set(TQTemplate::kText, "The monthly report");
    ASSERT_TRUE(store.QuickTemplates(*ann).Add(std::move(quick)));
    TNewMsgAction message(services);
    message.SetPropertiesText("User:Ann;UseAddr:1;To:bob@x.org;Source:1;Action:1");
    const std::tuple<const char*, bool, int> cases[] = {
        {"monthly", true, 1}, {"yearly", false, 1}, {"", true, 2}};
    for (const auto& [name, isSent, count] : cases) {
        message.Set(MessageProperty::QTName, name);
        EXPECT_EQ(bool(message.Execute(run)), isSent) << name;
        EXPECT_EQ(CountOutgoing(), count) << name;
    }

    // While the program is being closed, it is not known whether there is such a template.
    std::stop_source closing;
    closing.request_stop();
    run.stop = closing.get_token();
    std::thread([&] { EXPECT_EQ(message.Execute(run).error().kind, ErrorKind::Cancelled); }).join();
    EXPECT_EQ(CountOutgoing(), 2);
}

}
}
