#pragma once

#include "editctl/spelling/ui/PlainSpellTarget.h"
#include "editctl/view/PlainEd.h"
#include "editor/controls/EditCtl.h"

namespace mailer::editor {

// Runs a command that needs nothing but the control. Others are ignored.
void RunPlainTextCommand(editctl::TPlainEdW& control, EditCommand command);

bool GetPlainTextState(const editctl::TPlainEdW& control, EditState state);
void SetPlainTextState(editctl::TPlainEdW& control, EditState state, bool on);

BlockType BlockTypeOf(const editctl::TPlainEdW& control);
void SetBlockTypeOf(editctl::TPlainEdW& control, BlockType type);

// The plain-text kind.
class TPlainTextEditCtl final : public TEditCtl {
public:
    explicit TPlainTextEditCtl(EditHost& host);
    ~TPlainTextEditCtl() override;

    EditorKind Kind() const override { return EditorKind::PlainText; }
    bool HasFeature(EditFeature feature) const override;

    QWidget& GetControl() override { return *control_; }
    TDropTarget& GetDropTarget() override { return control_->GetTextTarget(); }
    editctl::SpellTarget& Spelling() override { return spelling_; }
    void SetPopupMenu(QMenu* menu) override { control_->SetPopupMenu(menu); }
    void SetViewProfile(std::uint32_t profile) override;

    std::uint64_t GetRevision() const override;
    void SetText(const QString& text) override { control_->SetText(text); }
    void LoadFromTemplate(const templates::TEditorTemplate::Applied& applied) override;
    void TakeContentFrom(const TEditCtl& other) override;
    QString GetText() const override { return control_->GetText(); }
    TEditContent GetContent() const override { return {{{GetText().toStdString()}}, {}}; }

    void InsertText(const QString& text) override { control_->InsertText(text); }
    void InsertQuotedText(const QString& text) override {
        control_->InsertQuoted(text, host_.GetQuotePrefix());
    }
    void InsertTemplateText(const templates::TEditorTemplate::Applied& applied, Placement placement) override;
    QString GetSignature() const override;
    void LimitSignature(int length) override;
    void TakeSignatureFrom(const TEditCtl& other) override;

    bool HasSelection() const override { return control_->HasSelection(); }
    QString GetSelText() const override { return control_->GetSelText(); }
    QString GetLinkAtCaret() override { return control_->GetLinkAt(false); }
    QString GetWordAtCaret(bool upToSpaces) const override;
    void DeleteWordAtCaret(bool upToSpaces) override;
    qsizetype GetCaretOffset() const override;
    std::optional<CaretPosition> GetCaretPosition() const override;

    void ExecCommand(EditCommand command, const TProperty* source = nullptr) override;
    bool GetState(EditState state) const override;
    void SetState(EditState state, bool on) override;
    std::string GetUndoCaption() const override;
    std::string GetRedoCaption() const override;
    BlockType GetBlockType() const override { return BlockTypeOf(*control_); }
    void SetBlockType(BlockType type) override { SetBlockTypeOf(*control_, type); }

private:
    class Tracker;

    editctl::TextSpan WordAtCaret(bool upToSpaces) const;
    std::optional<editctl::TextSpan> SignatureSpan() const;
    void InsertSignature(QString text);

    EditHost& host_;
    const std::unique_ptr<editctl::TPlainEdW> control_;
    editctl::PlainSpellTarget spelling_{*control_};
    std::unique_ptr<Tracker> tracker_;
};

}
