#pragma once

// For tests of windows: the running program with one account.

#include "msglist/list/MessageListFrame.h"
#include "msglist/list/MessageLists.h"
#include "store/folders/MailStore.h"
#include "support/Program.h"
#include "ui/definitions/Properties.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Selection.h"

namespace mailer {

class MailFixture : public ::testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(program_.Started());
        services_ = &program_.Run().GetServices();
        services_->settings.Set<"Viewer/UseVeloraHtmlViewer">(true);
        services_->settings.Set<"Ticker/ShowMode">(0);
        account_ = *services_->store.AddAccount("Bob");
        inbox_ = services_->store.Folders(*account_).Inbox();
        program_.Window().resize(1100, 800);
        services_->features.Begin();
    }

    template <class Interface>
    Interface& Get() const {
        return *services_->interfaces.Find<Interface>();
    }
    msglist::TMessageListFrame& List() const { return Get<msglist::MessageLists>().MainFrame(); }

    MessageId Store(const std::string& raw) const {
        return {inbox_->Number(), *inbox_->Handle()->OpenBase()->AddMessage(NewMessage::FromBytes(raw))};
    }
    [[nodiscard]] ::testing::AssertionResult Select(MessageId message) const {
        return FocusMessage(*services_, message);
    }

    const TestFolder home_;
    Program program_{home_};
    Services* services_ = nullptr;
    Ref<TUser> account_;
    TMailFolder* inbox_ = nullptr;
};

}
