#include "editor/controls/TxtDriver.h"

#include "editctl/profiles/ViewProfiles.h"
#include "editctl/search/Searcher.h"
#include "editctl/view/Utf16.h"
#include "editor/controls/PlainTextEditCtl.h"
#include "editor/controls/TextFiles.h"
#include "html/text/HtmlToText.h"

namespace mailer::editor {

namespace {

using editctl::TPlainEdW;

}

TTxtDriver::TTxtDriver() : editor_(std::make_unique<TPlainEdW>()) {
    editor_->setFrameShape(QFrame::NoFrame);
    editor_->UseEmailText().SetDetectSignature(true);
    SetProfile(0);
    editctl::ApplyEditorPreferences(*editor_);
    AttachTextFiler(*editor_);
    auto* searcher = new editctl::TWMESearcher(*editor_, "QTSearch", "QTReplace");
    searcher->getHistory = [this] { return getHistory ? getHistory() : nullptr; };

    connect(editor_.get(), &TPlainEdW::Changed, this, &TEditDriver::Changed);
    connect(editor_.get(), &TPlainEdW::SelectionChanged, this, &TEditDriver::SelectionChanged);
    connect(editor_.get(), &TPlainEdW::CaretMoved, this, &TEditDriver::SelectionChanged);
    connect(editor_.get(), &TPlainEdW::LinkClicked, this, &TEditDriver::LinkClicked);
    connect(editor_.get(), &TPlainEdW::BeforePopup, this,
            [this] { emit BeforePopup(editor_->GetMisspelledWordAt(editor_->Caret().Position())); });
}

TTxtDriver::~TTxtDriver() { editor_->disconnect(this); }

std::vector<NameId> TTxtDriver::Commands() {
    return {"alignleft"_id, "aligncenter"_id, "alignright"_id, "alignjustify"_id};
}

void TTxtDriver::SetProfile(std::uint32_t profile) {
    editor_->SetStyleProvider(editctl::GetViewStyleProvider(profile));
}

void TTxtDriver::SetContent(const TEditContent& content) {
    if (content.parts.empty()) return editor_->Clear();
    const TEditContentPart& part = content.parts.front();
    SetText(QString::fromStdString(part.contentType == "text/html" ? html::HtmlToPlainText(part.text)
                                                                   : part.text));
}

QString TTxtDriver::GetWordAtCaret() const {
    const editctl::TextSpan word = editor_->Lines().GetWordAt(editor_->Caret().Position());
    return word.IsEmpty() ? QString() : editctl::ToQString(editor_->Lines().GetTextRange(word));
}

void TTxtDriver::ReplaceWord(const QString& text) {
    editor_->GetSearchText(true, true);
    editor_->InsertText(text);
}

qsizetype TTxtDriver::GetCaretOffset() const {
    return editor_->Lines().OffsetOfPosition(editor_->Lines().Clamp(editor_->Caret().Position()), 2);
}

void TTxtDriver::ExecCommand(EditCommand command, const TProperty*) {
    RunPlainTextCommand(*editor_, command);
}

bool TTxtDriver::GetState(EditState state) const { return GetPlainTextState(*editor_, state); }

void TTxtDriver::SetState(EditState state, bool on) { SetPlainTextState(*editor_, state, on); }

}
