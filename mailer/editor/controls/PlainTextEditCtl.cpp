#include "editor/controls/PlainTextEditCtl.h"

#include "editctl/buffer/Characters.h"
#include "editctl/profiles/ViewProfiles.h"
#include "editctl/search/Searcher.h"
#include "editctl/view/Utf16.h"
#include "editor/controls/TextFiles.h"
#include "html/text/HtmlToText.h"
#include "message/text/Quoting.h"
#include "message/text/Signature.h"

namespace mailer::editor {

namespace {

using editctl::EditOption;
using editctl::TextPos;
using editctl::TPlainEdW;
using editctl::TStdTextProcessor;
using editctl::ViewOf;
using Span = editctl::TextSpan;

constexpr std::pair<EditCommand, std::string_view> kControlCommands[] = {
    {EditCommand::Evaluate, "Calculate"},
    {EditCommand::AlignLeft, "FormatLeft"},
    {EditCommand::AlignRight, "FormatRight"},
    {EditCommand::AlignCenter, "FormatCenter"},
    {EditCommand::AlignJustify, "FormatJustify"},
    {EditCommand::Undo, "Undo"},
    {EditCommand::Redo, "Redo"},
    {EditCommand::Copy, "Copy"},
    {EditCommand::Cut, "Cut"},
    {EditCommand::Paste, "Paste"},
    {EditCommand::PasteFormatted, "PasteFormatted"},
    {EditCommand::Delete, "ClearSelection"},
    {EditCommand::SelectAll, "SelectAll"},
    {EditCommand::WriteSelection, "BlockWrite"},
    {EditCommand::InsertFile, "BlockRead"},
    {EditCommand::Find, "StartSearch"},
    {EditCommand::Replace, "StartReplace"},
    {EditCommand::FindPrevious, "FindPrev"},
    {EditCommand::FindNext, "FindNext"},
    {EditCommand::Uppercase, "Uppercase"},
    {EditCommand::Lowercase, "Lowercase"},
    {EditCommand::InvertCase, "InvertCase"},
    {EditCommand::Capitalize, "Capitalize"},
};

std::optional<EditOption> OptionOf(EditState state) {
    switch (state) {
        case EditState::AutoWrap:
            return EditOption::AutoWrap;
        case EditState::AutoFormat:
            return EditOption::AutoFormat;
        case EditState::Justify:
            return EditOption::Justify;
        default:
            return {};
    }
}

// An expanded template as plain text, split at the place of the caret.
struct TemplateParts {
    QString before, after;
    bool hasCursor = false;
};

TemplateParts PlainPartsOf(const templates::TEditorTemplate::Applied& applied) {
    std::string text = applied.text;
    std::optional<std::size_t> cursor = applied.cursor;
    if (html::IsHtmlDocumentText(text)) {
        // A noncharacter carries the place through the conversion.
        constexpr std::string_view kMark = "\xEF\xB7\x90";
        if (cursor) text.insert(*cursor, kMark);
        text = html::HtmlToPlainText(text);
        const std::size_t mark = text.find(kMark);
        cursor = mark == text.npos ? std::nullopt : std::optional(mark);
        if (cursor) text.erase(mark, kMark.size());
    }
    const std::size_t split = cursor.value_or(0);
    return {QString::fromStdString(text.substr(0, split)), QString::fromStdString(text.substr(split)),
            cursor.has_value()};
}

void DropFinalBreaks(QString& text) {
    while (text.endsWith(u'\n') || text.endsWith(u'\r')) text.chop(1);
}

bool IsSeparator(std::u16string_view line) {
    return line.starts_with(u'-') && IsSignatureSeparator(editctl::ToQString(line).toStdString());
}

// Returns the last signature with its separator. It ends before any quoted or forwarded text, and before the
// line that introduces a quotation.
std::optional<Span> FindSignature(const TStdTextProcessor& lines) {
    int first = lines.GetLineCount() - 1;
    while (first >= 0 && !IsSeparator(lines.GetLine(first))) --first;
    if (first < 0) return {};
    const auto endsIt = [&](int line) {
        return !GetQuotePrefix(lines.GetLine(line)).empty() || lines.GetLine(line).starts_with(u"-----");
    };
    int last = first;
    while (last + 1 < lines.GetLineCount() && !endsIt(last + 1)) ++last;
    const auto skipEmptyLines = [&] {
        while (last > first && lines.GetLine(last).empty()) --last;
    };
    if (last + 1 < lines.GetLineCount()) {
        skipEmptyLines();
        if (last > first && lines.GetLine(last).ends_with(u':')) --last;
        skipEmptyLines();
    }
    return Span{{first, 0}, lines.LineEnd(last)};
}

}

void RunPlainTextCommand(TPlainEdW& control, EditCommand command) {
    if (command == EditCommand::InsertDate) control.InsertText(CurrentDateText());
    if (command == EditCommand::InsertTime) control.InsertText(CurrentTimeText());
    for (const auto& [each, name] : kControlCommands)
        if (each == command) control.ExecCommand(name);
}

bool GetPlainTextState(const TPlainEdW& control, EditState state) {
    switch (state) {
        case EditState::InsertMode:
            return !control.IsOverwriteMode();
        case EditState::AutoSpell:
            return control.IsOnlineSpellingActive();
        case EditState::CanUndo:
            return control.CanUndo();
        case EditState::CanRedo:
            return control.CanRedo();
        case EditState::CanPaste:
            return control.CanPaste();
        case EditState::InTable:
            return false;
        default:
            return control.GetOption(*OptionOf(state));
    }
}

void SetPlainTextState(TPlainEdW& control, EditState state, bool on) {
    if (const auto option = OptionOf(state)) control.SetOption(*option, on);
    if (state == EditState::InsertMode) control.SetOverwriteMode(!on);
    if (state == EditState::AutoSpell) control.SetOnlineSpelling(on);
}

BlockType BlockTypeOf(const TPlainEdW& control) {
    using enum editctl::SelectionKind;
    const auto kind = control.Editor().Caret().GetSelectionKind();
    return kind == Column ? BlockType::Column : kind == Lines ? BlockType::Lines : BlockType::Stream;
}

void SetBlockTypeOf(TPlainEdW& control, BlockType type) {
    using enum editctl::SelectionKind;
    control.Caret().SetSelectionKind(type == BlockType::Column  ? Column
                                     : type == BlockType::Lines ? Lines
                                                                : Stream);
}

// Counts the changes of the text, and follows the signature that was inserted last.
class TPlainTextEditCtl::Tracker final : public editctl::TEditTextNotificator {
public:
    using TEditTextNotificator::TEditTextNotificator;

    void TextReplaced(const editctl::TextChange& change) override {
        if (!change.keepsPositions) ++revision;
        signature = {change.Follow(signature.start), change.Follow(signature.end, false)};
    }
    void TextReset() override {
        ++revision;
        signature = {};
    }

    std::uint64_t revision = 0;
    Span signature;
};

TPlainTextEditCtl::TPlainTextEditCtl(EditHost& host) : host_(host), control_(std::make_unique<TPlainEdW>()) {
    control_->setObjectName(QStringLiteral("PlainEd"));
    control_->setFrameShape(QFrame::NoFrame);
    control_->UseEmailText().SetDetectSignature(true);
    SetViewProfile(0);
    editctl::ApplyEditorPreferences(*control_);
    control_->SetWordWrap(true); // Each paragraph that is pasted may be one line.
    control_->SetReadOnly(false);
    control_->SetOption(EditOption::FocusClickMovesCaret, false);
    tracker_ = std::make_unique<Tracker>(control_->Lines());
    AttachTextFiler(*control_);
    auto* searcher = new editctl::TWMESearcher(*control_, "SearchText", "ReplaceText");
    searcher->getHistory = [&host] { return host.GetHistory(); };

    const TPlainEdW* control = control_.get();
    connect(control, &TPlainEdW::Changed, this, &TEditCtl::Changed);
    connect(control, &TPlainEdW::CaretMoved, this, &TEditCtl::StateChanged);
    for (const auto signal :
         {&TPlainEdW::SelectionChanged, &TPlainEdW::SelectionTypeChanged, &TPlainEdW::OverwriteModeChanged})
        connect(control, signal, this, &TEditCtl::StateChanged);
    connect(control, &TPlainEdW::BeforePopup, this, &TEditCtl::BeforePopup);
    connect(control, &TPlainEdW::TabPressed, this, &TEditCtl::BackTabPressed);
    connect(control, &TPlainEdW::LinkClicked, this, &TEditCtl::LinkClicked);
}

TPlainTextEditCtl::~TPlainTextEditCtl() { control_->disconnect(this); }

bool TPlainTextEditCtl::HasFeature(EditFeature feature) const {
    return feature >= EditFeature::Redo && feature <= EditFeature::BlockTypes;
}

void TPlainTextEditCtl::SetViewProfile(std::uint32_t profile) {
    control_->SetStyleProvider(editctl::GetViewStyleProvider(profile));
}

std::uint64_t TPlainTextEditCtl::GetRevision() const { return tracker_->revision; }

void TPlainTextEditCtl::LoadFromTemplate(const templates::TEditorTemplate::Applied& applied) {
    const TemplateParts parts = PlainPartsOf(applied);
    control_->SetText(QString(parts.before + parts.after));
    const TextPos caret = editctl::EndOfText({}, editctl::NormaliseText(ViewOf(parts.before)));
    control_->Caret().GoTo(caret, editctl::MoveMode::Plain);
}

void TPlainTextEditCtl::TakeContentFrom(const TEditCtl& other) {
    control_->SetText(other.GetText().replace(QChar::Nbsp, u' '));
    control_->SetCaretToCharIndex(other.GetCaretOffset());
}

void TPlainTextEditCtl::InsertTemplateText(const templates::TEditorTemplate::Applied& applied,
                                           Placement placement) {
    TemplateParts parts = PlainPartsOf(applied);
    DropFinalBreaks(parts.after);
    const QString text = parts.before + parts.after;
    if (placement == Placement::AsSignature)
        InsertSignature(text);
    else if (placement == Placement::ReplaceAll)
        control_->Editor().ReplaceText({{}, control_->Lines().End()}, ViewOf(text));
    else
        control_->Editor().InsertBlock(ViewOf(text), false);
    if (!parts.hasCursor) return;

    // The caret is now after the new text.
    const TStdTextProcessor& lines = control_->Lines();
    const std::int64_t end = lines.OffsetOfPosition(control_->Caret().Position(), 1);
    const std::int64_t offset =
        std::max<std::int64_t>(end - std::ssize(editctl::NormaliseText(ViewOf(parts.after))), 0);
    control_->Caret().GoTo(lines.PositionFromOffset(offset, 1), editctl::MoveMode::Plain);
}

std::optional<Span> TPlainTextEditCtl::SignatureSpan() const {
    return tracker_->signature.IsEmpty() ? FindSignature(control_->Lines()) : tracker_->signature;
}

QString TPlainTextEditCtl::GetSignature() const {
    const std::optional<Span> span = SignatureSpan();
    return span ? editctl::ToQString(control_->Lines().GetTextRange(*span)) : QString();
}

void TPlainTextEditCtl::LimitSignature(int length) {
    if (const std::optional<Span> span = SignatureSpan())
        tracker_->signature = {span->start, control_->Lines().PositionFromOffset(length, 1, span->start)};
}

void TPlainTextEditCtl::TakeSignatureFrom(const TEditCtl& other) {
    const QString text = other.GetSignature();
    const std::optional<Span> old = SignatureSpan();
    if (text.isEmpty() && !old) return;
    const TStdTextProcessor& lines = control_->Lines();
    TextPos caret = control_->Caret().Position();
    const int linesBefore = lines.GetLineCount();
    text.isEmpty() ? control_->Editor().ReplaceText(*old, {}) : InsertSignature(text);
    if (old && caret > old->end) caret.line += lines.GetLineCount() - linesBefore;
    control_->Caret().GoTo(caret, editctl::MoveMode::Plain);
}

void TPlainTextEditCtl::InsertSignature(QString text) {
    const TStdTextProcessor& lines = control_->Lines();
    if (!IsSeparator(ViewOf(text.section(u'\n', 0, 0).remove(u'\r')))) text.prepend(u"-- \n");
    const std::optional<Span> old = SignatureSpan();
    const Span place = old.value_or(Span{lines.End(), lines.End()});
    const bool needsBreak = place.start.column > 0;
    if (needsBreak) text.prepend(u'\n');
    control_->Editor().ReplaceText(place, ViewOf(text));
    tracker_->signature = {{place.start.line + needsBreak, 0}, control_->Caret().Position()};
}

Span TPlainTextEditCtl::WordAtCaret(bool upToSpaces) const {
    const TStdTextProcessor& lines = control_->Lines();
    const auto wordAt = [&](TextPos position) {
        return upToSpaces ? lines.GetSpaceBoundedWordAt(position) : lines.GetWordAt(position);
    };
    const TextPos caret = control_->Caret().Position();
    const Span before = caret.column > 0 ? wordAt({caret.line, caret.column - 1}) : Span();
    return before.IsEmpty() || before.end < caret ? wordAt(caret) : before;
}

QString TPlainTextEditCtl::GetWordAtCaret(bool upToSpaces) const {
    if (HasSelection()) return GetSelText().remove(u'\r').remove(u'\n');
    const Span word = WordAtCaret(upToSpaces);
    return word.IsEmpty() ? QString() : editctl::ToQString(control_->Lines().GetTextRange(word));
}

void TPlainTextEditCtl::DeleteWordAtCaret(bool upToSpaces) {
    if (HasSelection())
        ExecCommand(EditCommand::Delete);
    else if (const Span word = WordAtCaret(upToSpaces); !word.IsEmpty())
        control_->Editor().ReplaceText(word, {});
}

qsizetype TPlainTextEditCtl::GetCaretOffset() const {
    const TStdTextProcessor& lines = control_->Lines();
    return lines.OffsetOfPosition(lines.Clamp(control_->Caret().Position()), 2);
}

std::optional<TEditCtl::CaretPosition> TPlainTextEditCtl::GetCaretPosition() const {
    const TextPos caret = control_->Caret().Position();
    return CaretPosition{caret.line, caret.column};
}

void TPlainTextEditCtl::ExecCommand(EditCommand command, const TProperty*) {
    if (command == EditCommand::PasteQuoted) {
        control_->ExecCommand("PasteQuoted", {host_.GetQuotePrefix()});
    } else if (command == EditCommand::InsertFileQuoted) {
        if (const auto text = AskForTextFile(control_.get(), true)) InsertQuotedText(*text);
    } else {
        RunPlainTextCommand(*control_, command);
    }
}

std::string TPlainTextEditCtl::GetUndoCaption() const {
    const editctl::TMEditCommand* command = control_->Editor().ToUndo();
    return command ? command->GetUndoCaption() : "";
}

std::string TPlainTextEditCtl::GetRedoCaption() const {
    const editctl::TMEditCommand* command = control_->Editor().ToRedo();
    return command ? command->GetRedoCaption() : "";
}

bool TPlainTextEditCtl::GetState(EditState state) const { return GetPlainTextState(*control_, state); }

void TPlainTextEditCtl::SetState(EditState state, bool on) {
    SetPlainTextState(*control_, state, on);
    emit StateChanged();
}

}
