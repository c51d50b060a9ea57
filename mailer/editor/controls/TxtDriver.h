#pragma once

#include "editctl/spelling/ui/PlainSpellTarget.h"
#include "editctl/view/PlainEd.h"
#include "editor/controls/EditDriver.h"

namespace mailer::editor {

// The driver "txt", for plain text.
class TTxtDriver final : public TEditDriver {
public:
    TTxtDriver();
    ~TTxtDriver() override;

    static std::vector<NameId> Commands();

    bool IsHtml() const override { return false; }
    std::vector<NameId> GetCommands() const override { return Commands(); }
    QWidget& GetControl() override { return *editor_; }
    editctl::SpellTarget& Spelling() override { return spelling_; }
    void SetPopupMenu(QMenu* menu) override { editor_->SetPopupMenu(menu); }
    void SetProfile(std::uint32_t profile) override;

    void SetText(const QString& text) override { editor_->SetText(text); }
    QString GetText() const override { return editor_->GetText(); }
    TEditContent GetContent() const override { return {{{GetText().toStdString()}}, {}}; }
    void SetContent(const TEditContent& content) override;

    void InsertText(const QString& text) override { editor_->InsertText(text); }
    QString GetSelText() const override { return editor_->GetSelText(); }
    QString GetWordAtCaret() const override;
    void ReplaceWord(const QString& text) override;
    qsizetype GetCaretOffset() const override;
    void SetCaretOffset(qsizetype offset) override { editor_->SetCaretToCharIndex(offset); }

    void ExecCommand(EditCommand command, const TProperty* source = nullptr) override;
    bool GetState(EditState state) const override;
    void SetState(EditState state, bool on) override;
    bool HasSelection() const override { return editor_->HasSelection(); }
    bool IsModified() const override { return editor_->GetModified(); }
    void SetUnmodified() override { editor_->SetModified(false); }

private:
    const std::unique_ptr<editctl::TPlainEdW> editor_;
    editctl::PlainSpellTarget spelling_{*editor_};
};

}
