#include <gtest/gtest.h>

#include <QAbstractScrollArea>
#include <QScrollBar>

#include "editor/controls/EditCtl.h"
#include "editor/controls/EditDriver.h"

namespace mailer::editor {
namespace {

struct Host final : EditHost {
    QString GetQuotePrefix() const override { return {}; }
    std::shared_ptr<TInputHistory> GetHistory() const override { return {}; }
};

std::string TextOf(const TEditCtl& control) { return control.GetText().remove(u'\r').toStdString(); }

TEST(PlainTextKind, ANewSignatureReplacesOnlyTheOldOne) {
    const std::pair<const char*, const char*> cases[] = {
        {"Hi", "Hi\n-- \nNew"},
        {"Hi\n-- ", "Hi\n-- \nNew"},
        {"Hi\n-- \nOld\nname", "Hi\n-- \nNew"},
        {"Hi\n-- \nOld\n\nBob wrote:\n> text", "Hi\n-- \nNew\n\nBob wrote:\n> text"},
    };
    Host host;
    for (const auto& [before, after] : cases) {
        const auto control = CreateEditControl(EditorKind::PlainText, host);
        control->SetText(before);
        for (const char* signature : {"First\r\ntry\r\n", "New"})
            control->InsertTemplateText({signature, {}, {}, {}}, TEditCtl::Placement::AsSignature);
        EXPECT_EQ(TextOf(*control), after);
    }
}

TEST(PlainTextKind, PutsTheCaretWhereTheTemplateSays) {
    Host host;
    const auto control = CreateEditControl(static_cast<EditorKind>(7), host);
    control->LoadFromTemplate({"é\r\nab", 5, {}, {}});
    const std::uint64_t revision = control->GetRevision();
    control->InsertTemplateText({"(\r\n)", 1, {}, {}}, TEditCtl::Placement::AtCaret);
    control->InsertText("x");
    EXPECT_EQ(TextOf(*control), "é\na(x\n)b");
    EXPECT_NE(control->GetRevision(), revision);
}

TEST(PlainTextKind, ALongParagraphFitsTheWindow) {
    Host host;
    const auto control = CreateEditControl(EditorKind::PlainText, host);
    control->InsertText(QString("word ").repeated(1000));
    const auto& view = dynamic_cast<QAbstractScrollArea&>(control->GetControl());
    EXPECT_GT(view.verticalScrollBar()->maximum(), 0);
    EXPECT_EQ(view.horizontalScrollBar()->maximum(), 0);
}

TEST(EditDrivers, AreFoundByNameAndExchangeTheirText) {
    EXPECT_EQ(CreateEditDriver("tx"), nullptr);
    const auto first = CreateEditDriver("TXT"), second = CreateEditDriver("txt");
    first->SetContent({{{"<p>one two</p>", "text/html"}}, {}});
    second->SetContent(first->GetContent());
    second->SetCaretOffset(5);
    EXPECT_FALSE(second->IsModified());
    second->ReplaceWord("три");
    EXPECT_EQ(second->GetText().trimmed().toStdString(), "one три");
    EXPECT_TRUE(second->IsModified());
}

}
}
