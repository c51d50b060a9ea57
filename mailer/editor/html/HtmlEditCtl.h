#pragma once

#include <limits>

#include "editor/controls/EditCtl.h"
#include "editor/html/RichEdit.h"

namespace mailer {
class Settings;
}

namespace mailer::editor {

// The three kinds that use the rich-text control: HTML alone, HTML with a plain alternative, and plain text.
class THTMLEditCtl final : public TEditCtl {
public:
    THTMLEditCtl(EditorKind kind, EditHost& host, const Settings& settings);
    ~THTMLEditCtl() override;

    EditorKind Kind() const override { return kind_; }
    bool HasFeature(EditFeature feature) const override;

    QWidget& GetControl() override { return *control_; }
    TDropTarget& GetDropTarget() override { return *dropTarget_; }
    editctl::SpellTarget& Spelling() override { return control_->Spelling(); }
    void SetPopupMenu(QMenu* menu) override { control_->SetPopupMenu(menu); }
    void SetViewProfile(std::uint32_t profile) override { control_->SetProfile(profile); }

    std::uint64_t GetRevision() const override { return control_->Revision(); }
    void SetText(const QString& text) override;
    void LoadFromTemplate(const templates::TEditorTemplate::Applied& applied) override;
    void LoadHtml(std::string_view html, const TMsgContent& message) override;
    void TakeContentFrom(const TEditCtl& other) override;
    QString GetText() const override;
    TEditContent GetContent() const override;
    bool IsInlinePicture(const TAttach& part) const override;
    std::uint64_t GetPictureBytes() const override;
    QStringList GetMissingPictures() const override;

    void InsertText(const QString& text) override { control_->InsertText(text); }
    void InsertQuotedText(const QString& text) override;
    void InsertTemplateText(const templates::TEditorTemplate::Applied& applied, Placement placement) override;
    QString GetSignature() const override;
    void LimitSignature(int length) override;
    void TakeSignatureFrom(const TEditCtl& other) override;
    bool InsertPictureFile(const std::filesystem::path& file, QPoint dropPoint) override;
    bool InsertPictureData(const std::string& bytes) override;

    bool HasSelection() const override { return control_->textCursor().hasSelection(); }
    QString GetSelText() const override { return control_->GetSelText(); }
    QString GetLinkAtCaret() override { return control_->GetLinkAtCaret(); }
    QString GetWordAtCaret(bool upToSpaces) const override;
    void DeleteWordAtCaret(bool upToSpaces) override {
        control_->WordAtCaret(upToSpaces).removeSelectedText();
    }
    qsizetype GetCaretOffset() const override;
    std::optional<CaretPosition> GetCaretPosition() const override { return std::nullopt; }
    std::optional<TextFormatting> GetFormatting() const override { return control_->GetFormatting(); }

    void ExecCommand(EditCommand command, const TProperty* source = nullptr) override;
    bool GetState(EditState state) const override;
    void SetState(EditState state, bool on) override;

private:
    QString TextUpTo(std::size_t width, int end = std::numeric_limits<int>::max()) const;
    std::optional<QTextCursor> FindOwnSignature() const;
    void SelectSignature(QTextCursor& cursor) const;
    void SetSignature(int start, int end);

    const EditorKind kind_;
    EditHost& host_;
    const Settings& settings_;
    const std::unique_ptr<RichEdit> control_;
    TDropTarget* const dropTarget_;
    QString title_;
    QTextCursor signatureStart_, signatureEnd_; // These follow the signature that was inserted last.
};

}
