#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <QLineEdit>
#include <algorithm>
#include <fstream>
#include <functional>
#include "addrbook/AddressBooks.h"
#include "core/DataFiles.h"
#include "core/StoredFiles.h"
#include "editctl/spelling/ui/SpellCommands.h"
#include "editor/AttachmentPane.h"
#include "editor/EditorFeature.h"
#include "editor/EditorStoring.h"
#include "editor/EditorTemplates.h"
#include "message/charsets/Charset.h"
#include "store/config/ConfigDB.h"
#include "support/Modal.h"
#include "support/Program.h"
#include "support/WaitUntil.h"
#include "ui/headergrid/HeaderEditorItems.h"
#include "ui/headergrid/RichTextEditor.h"
#include "ui/shell/MessageWindows.h"

namespace mailer::editor {
namespace {

// What one recipient's template has chosen must not reach another recipient.
struct Residue : testing::Test {
    void SetUp() override {
        program.emplace(home);
        ASSERT_TRUE(program->Started());
        services = &program->Run().GetServices();
        account = *services->store.AddAccount("Ann");
        account->Set(AccountProperty::FromName, "Ann Lee");
        account->Set(AccountProperty::FromAddress, "ann@mail.test");
        account->Set(AccountProperty::NewMessageTemplate, "Hello");
        work = *services->store.AddAccount("Work");
        work->Set(AccountProperty::FromAddress, "ann@work.test");
        ASSERT_TRUE(services->files.Replace(account->GetFile(DataFiles::AccountCard),
                                            "BEGIN:VCARD\r\nVERSION:3.0\r\nFN:Ann\r\nEND:VCARD\r\n",
                                            platform::Previous::Drop));
        std::ofstream(home / "prices.txt") << "for Bob only";
        editors = services->interfaces.Find<MessageEditors>();
    }
    void Contact(const char* address, const std::string& text) {
        addrbook::TAddressItem item;
        item.AddAddress(address);

        item.SetFlag(addrbook::ContactFlag::OwnNewTemplate, true);
        item.SetTemplate(addrbook::TemplateKind::New, text);
        ASSERT_TRUE(
            services->interfaces.Find<addrbook::AddressBooks>()->ResolveAddressBook(nullptr)->AddItem(item));
    }
    TMsgEditor& Compose() {
        editors->Compose({.account = account->Number()});
        TMsgEditor* found = nullptr;
        EXPECT_TRUE(Soon([&] {
            for (const auto& each : services->interfaces.Find<EditorFeature>()->OpenEditorList())
                if (!each.window->IsFinished()) found = each.window.get();
            return found && found->isActiveWindow();
        }));
        return *found;
    }
    static void Retype(TMsgEditor& editor, const char* field, const char* text) {
        editor.Focus(field);
        editor.Header().Editor()->ReplaceText(QLatin1String(text));
        editor.Focus({});
        QCoreApplication::processEvents();
    }
    static std::string Describe(TMsgEditor& editor) {
        const Draft draft = editor.GetDraft();
        std::string text = draft.account->GetName();
        for (const DraftField& field : draft.fields)
            if (!field.text.empty()) text += "\n  " + field.name + ": " + field.text;
        for (const auto& each : draft.attachments) text += "\n  file " + each.part->fileName;
        const DraftOptions& o = draft.options;
        text += "\n  sign" + std::to_string(o.sign) + " enc" + std::to_string(o.encrypt) + " pgp" +
                std::to_string(o.usePgp) + " smime" + std::to_string(o.useSmime) + " mime" +
                std::to_string(int(o.pgpMime)) + " split" + std::to_string(o.split) + " read" +
                std::to_string(o.readConfirm) + " rcpt" + std::to_string(o.receiptConfirm) + " prio" +
                std::to_string(o.priority) + " delay'" + o.delay + "' cs " +
                (o.charset ? std::string(o.charset->Name()) : "-");
        text += "\n  lang " + editor.Spelling().GetLanguages() + " kind" +
                std::to_string(int(editor.Body().Kind()));
        text += "\n  body [" + editor.Body().GetText().toStdString() + "]";
        return text;
    }
    void Close(TMsgEditor& editor) {
        editor.Finish();
        QCoreApplication::processEvents();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    const TestFolder home;
    std::optional<Program> program;
    Services* services = nullptr;
    Ref<TUser> account, work;
    MessageEditors* editors = nullptr;
};

TEST_F(Residue, EachMacroLeavesNothing) {
    const std::string file = (home / "prices.txt").string();
    const std::pair<const char*, std::string> cases[] = {
        {"cc00", "%CC='boss@x.org'"},
        {"bcc0", "%BCC='aud@x.org'"},
        {"subj", "%SUBJECT='Prices'"},
        {"prio", "%PRIORITY='High'"},
        {"acco", "%ACCOUNT='Work'"},
        {"file", "%ATTACHFILE='" + file + "'"},
        {"read", "%READCONFIRM"},
        {"rcpt", "%RCPTCONFIRM"},
        {"spli", "%SPLIT"},
        {"nopg", "%NOUSEPGP"},
        {"smim", "%USESMIME"},
        {"pgpm", "%PGPMIME"},
        {"char", "%CHARSET='iso-8859-1'"},
        {"dela", "%DELAY='1h'"},
        {"vcar", "%ATTACHVCARD"},
        {"vcac", "%ATTACHVCARD='dora@x.org'"},
        {"repl", "%REPLYTO='desk@x.org'"},
        {"from", "%FROM='other@x.org'"},
        {"comm", "%COMMENT='secret'"},
        {"orga", "%ORGANIZATION='Org'"},
        {"head", "%SETHEADER('X-Foo','bar')"},
        {"addh", "%ADDHEADER('X-Bar','baz')"},

        {"accf", "%ACCOUNT='Work'%ATTACHFILE='" + file + "'%ATTACHVCARD"},
        {"clea", "%CLEAR x"}};
    Contact("dora@x.org", "Hi Dora");
    for (const auto& [name, text] : cases) Contact((std::string(name) + "@x.org").c_str(), text + " Dear");
    TMsgEditor& plain = Compose();
    Retype(plain, "To", "eve@y.org");
    const std::string expected = Describe(plain);
    Close(plain);
    for (const auto& [name, text] : cases) {
        TMsgEditor& editor = Compose();
        Retype(editor, "To", (std::string(name) + "@x.org").c_str());
        const std::string during = Describe(editor);
        Retype(editor, "To", "eve@y.org");
        const std::string after = Describe(editor);
        EXPECT_EQ(after, expected) << text;
        Retype(editor, "To", (std::string(name) + "@x.org").c_str());
        const std::string again = Describe(editor);
        EXPECT_EQ(again, during) << text;
        Close(editor);
    }
}

TEST_F(Residue, WhatTheUserHasChosenStays) {
    const std::string file = (home / "prices.txt").string();
    std::ofstream(home / "own.txt") << "my own";
    const std::pair<const char*, std::string> templates[] = {
        {"cc00", "%CC='boss@x.org'"}, {"bcc0", "%BCC='aud@x.org'"}, {"subj", "%SUBJECT='Prices'"},
        {"prio", "%PRIORITY='High'"}, {"acco", "%ACCOUNT='Work'"},  {"file", "%ATTACHFILE='" + file + "'"},
        {"read", "%READCONFIRM"},     {"dela", "%DELAY='1h'"},      {"char", "%CHARSET='iso-8859-1'"},
        {"nopg", "%USEPGP"}};
    const std::pair<const char*, std::function<void(TMsgEditor&)>> edits[] = {
        {"cc", [](TMsgEditor& e) { Retype(e, "CC", "mine@x.org"); }},
        {"cc added",
         [](TMsgEditor& e) {
             const std::string all = e.GetDraft().Get("CC");
             Retype(e, "CC", (all + (all.empty() ? "" : ", ") + "mine@x.org").c_str());
         }},
        {"bcc", [](TMsgEditor& e) { Retype(e, "BCC", "mine@x.org"); }},
        {"subject", [](TMsgEditor& e) { Retype(e, "Subject", "Mine"); }},
        {"replyto", [](TMsgEditor& e) { Retype(e, "Reply-to", "me@x.org"); }},
        {"from", [](TMsgEditor& e) { Retype(e, "From", "alias@mail.test"); }},
        {"priority low", [](TMsgEditor& e) { e.Commands().SetInt("Priority"_id, "Low"_id); }},
        {"crypt on", [](TMsgEditor& e) { e.Commands().FindProperty("Crypt"_id)->Fire(); }},
        {"read on", [](TMsgEditor& e) { e.Commands().SetBool("ReadConfirm"_id, true); }},
        {"account work", [&](TMsgEditor& e) { e.Commands().SetInt("ActiveAccount"_id, work->Number()); }},
        {"same file",
         [&](TMsgEditor& e) {
             e.Attachments().AttachFiles({file});
             Soon([&] { return !e.Attachments().IsLoading(); });
         }},
        {"own file",
         [&](TMsgEditor& e) {
             e.Attachments().AttachFiles({home / "own.txt"});
             Soon([&] { return !e.Attachments().IsLoading(); });
         }},
    };
    for (const auto& [name, text] : templates)
        Contact((std::string(name) + "@x.org").c_str(), text + " Dear");
    for (const auto& [what, edit] : edits) {
        TMsgEditor& plain = Compose();
        Retype(plain, "To", "eve@y.org");
        edit(plain);
        const std::string expected = Describe(plain);
        Close(plain);
        for (const auto& [name, text] : templates) {
            TMsgEditor& editor = Compose();
            Retype(editor, "To", (std::string(name) + "@x.org").c_str());
            edit(editor);
            Retype(editor, "To", "eve@y.org");
            // What the user has chosen as the template did goes with the template, and an edited sender stays
            // whole.
            constexpr std::pair<std::string_view, std::string_view> kMerged[] = {
                {"cc00", "cc added"},     {"acco", "replyto"}, {"acco", "from"},
                {"acco", "account work"}, {"read", "read on"}, {"file", "same file"}};
            if (std::ranges::count(kMerged, std::pair<std::string_view, std::string_view>(name, what)) == 0) {
                EXPECT_EQ(Describe(editor), expected) << text << " and " << what;
            }
            Close(editor);
        }
    }
}
}
}
