#pragma once

#include "editor/controls/EditDriver.h"
#include "editor/html/RichCommands.h"
#include "editor/html/RichEdit.h"
#include "editor/html/TemplatePictures.h"

namespace mailer::editor {

// The driver "html". Its HTML is the user's own: the files that it names are read, and pictures are written
// as the names of files. Never give it received HTML.
class THtmlDriver final : public TEditDriver {
public:
    // `commands` may be null.
    THtmlDriver(TPropertyCollection* commands, TemplatePictures pictures);
    ~THtmlDriver() override;

    static std::vector<NameId> Commands();

    bool IsHtml() const override { return true; }
    std::vector<NameId> GetCommands() const override { return Commands(); }
    QWidget& GetControl() override { return *editor_; }
    editctl::SpellTarget& Spelling() override { return editor_->Spelling(); }
    void SetPopupMenu(QMenu* menu) override { editor_->SetPopupMenu(menu); }
    void SetProfile(std::uint32_t profile) override { editor_->SetProfile(profile); }

    void SetText(const QString& text) override;
    QString GetText() const override { return editor_->Document().GetText(); }
    TEditContent GetContent() const override;
    void SetContent(const TEditContent& content) override;

    void InsertText(const QString& text) override { editor_->InsertText(text); }
    bool InsertPictureFile(const std::filesystem::path& file) override;
    bool InsertPictureData(const std::string& bytes) override;
    void TakeOnlyText() override { editor_->takesOnlyText = true; }
    QString GetSelText() const override { return editor_->GetSelText(); }
    QString GetWordAtCaret() const override;
    void ReplaceWord(const QString& text) override;
    qsizetype GetCaretOffset() const override;
    void SetCaretOffset(qsizetype offset) override;

    void ExecCommand(EditCommand command, const TProperty* source = nullptr) override;
    bool GetState(EditState state) const override { return GetRichState(*editor_, state); }
    void SetState(EditState state, bool on) override;
    bool HasSelection() const override { return editor_->textCursor().hasSelection(); }
    bool IsModified() const override { return namesTemporaryFiles_ || editor_->Document().isModified(); }
    void SetUnmodified() override;

private:
    void UpdateFormatting();

    TPropertyCollection* const commands_;
    const TemplatePictures pictures_;
    const std::unique_ptr<RichEdit> editor_;
    bool isUpdatingFormatting_ = false;
    // The loaded HTML names temporary files. It counts as modified, so that the host stores it with copies.
    bool namesTemporaryFiles_ = false;
};

}
