#include "editctl/buffer/TextEditor.h"

#include <ranges>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "core/Unicode.h"

namespace mailer::editctl {

namespace {

using namespace commands;

// Positions from parameters are limited to this, so that filling virtual space cannot exhaust the memory.
constexpr int kMaxVirtualDistance = 10'000;

int NumberAt(CommandParams params, std::size_t index, int otherwise) {
    return index < params.size() ? ParseInteger<int>(Utf8Of(params[index])).value_or(otherwise) : otherwise;
}

TextPos PositionOf(const EditContext& edit, CommandParams params) {
    const TextPos caret = edit.caret.Position();
    const int line =
        std::clamp(NumberAt(params, 0, caret.line), 0, edit.text.GetLineCount() + kMaxVirtualDistance);
    return {line, std::clamp(NumberAt(params, 1, caret.column), 0,
                             edit.text.GetLineLength(line) + kMaxVirtualDistance)};
}

void DeleteAt(EditContext& edit, CommandParams params) {
    DeleteChunk(edit, PositionOf(edit, params), NumberAt(params, 2, 1));
}

template <bool removeSource>
void CopyTo(EditContext& edit, CommandParams params) {
    CopySelection(edit, PositionOf(edit, params), removeSource);
}

void ReplaceAtCaret(EditContext& edit, CommandParams params) {
    const TextSpan matched = CharactersFrom(edit.text, edit.caret.Position(), NumberAt(params, 0, 1));
    ReplaceSpans(edit, {{matched, params.size() > 1 ? NormaliseText(params[1]) : u""}});
}

// Adapts a command that takes no parameters.
template <auto command, auto... arguments>
void With(EditContext& edit, CommandParams) {
    command(edit, arguments...);
}

struct NamedCommand {
    std::string_view name;
    EditKind kind;
    void (*run)(EditContext&, CommandParams);
};

constexpr NamedCommand kCommands[] = {
    {"Delete", EditKind::Delete, With<Delete>},
    {"DeleteWordRight", EditKind::Delete, With<DeleteWordRight>},
    {"DeleteToEoln", EditKind::Delete, With<DeleteToEndOfLine>},
    {"DeleteChunk", EditKind::Delete, DeleteAt},
    {"DeleteBack", EditKind::BackDelete, With<DeleteBack>},
    {"DeleteWordLeft", EditKind::BackDelete, With<DeleteWordLeft>},
    {"ClearSelection", EditKind::ClearSelection, With<DeleteSelections>},
    {"Uppercase", EditKind::ChangeCase, With<ChangeSelectedCase, CaseChange::Upper>},
    {"Lowercase", EditKind::ChangeCase, With<ChangeSelectedCase, CaseChange::Lower>},
    {"Capitalize", EditKind::ChangeCase, With<ChangeSelectedCase, CaseChange::Capitalize>},
    {"InvertCase", EditKind::ChangeCase, With<ChangeSelectedCase, CaseChange::Invert>},
    {"CopySelection", EditKind::CopySelection, CopyTo<false>},
    {"MoveSelection", EditKind::MoveSelection, CopyTo<true>},
    {"Replace", EditKind::Replace, ReplaceAtCaret},
    {"Calculate", EditKind::Calculate, With<CalculateSelection>},
    {"Tab", EditKind::Type, With<Tab>},
    {"DeleteLine", EditKind::LineDelete, With<DeleteLine>},
    {"LineCR", EditKind::LineSplit, With<SplitLine>},
    {"FormatLeft", EditKind::Format, With<Format, Alignment::Left>},
    {"FormatRight", EditKind::Format, With<Format, Alignment::Right>},
    {"FormatCentre", EditKind::Format, With<Format, Alignment::Centre>},
    {"FormatCenter", EditKind::Format, With<Format, Alignment::Centre>},
    {"FormatJustify", EditKind::Format, With<Format, Alignment::Justify>},
    {"Indent", EditKind::Indent, With<Indent, false>},
    {"Unindent", EditKind::Unindent, With<Indent, true>},
    {"PerformAutoWrap", EditKind::AutoWrap, With<AutoWrap, 1>},
    {"Sort", EditKind::Sort, With<Sort>},
};

bool EditsCaretLine(EditKind kind) {
    return kind == EditKind::Type || kind == EditKind::Delete || kind == EditKind::BackDelete ||
           kind == EditKind::LineSplit || kind == EditKind::AutoWrap || kind == EditKind::Format;
}

// Records the changes of a processor for as long as it lives.
class Recording {
public:
    Recording(TStdTextProcessor& text, std::vector<TextEdit>& edits) : text_(text) {
        text_.SetJournal(&edits);
    }
    ~Recording() { text_.SetJournal(nullptr); }

private:
    TStdTextProcessor& text_;
};

}

TextEditor::TextEditor(TStdTextProcessor& text, IEditTextDisplayProcessor& display, EditorHost& host)
    : display_(display),
      host_(host),
      text_(text),
      caret_(text_, display, *this),
      search_(text_, caret_, [&host] { host.RepaintAll(); }),
      spelling_(text_, [&host](int line) { host.RepaintLine(line); }) {}

void TextEditor::SetOption(EditOption option, bool on) {
    options_.Set(option, on);
    if (option == EditOption::PersistentSelection) caret_.SetPersistentSelection(on);
    if (option == EditOption::MultipleSelections) caret_.SetMultipleSelections(on);
}

void TextEditor::SetText(std::u16string_view text) {
    ChangeWithoutHistory([&] { text_.SetText(NormaliseText(text)); });
}

void TextEditor::SetStrings(std::unique_ptr<TWTextStrings> strings) {
    ChangeWithoutHistory([&] { text_.SetStrings(std::move(strings)); });
}

void TextEditor::AppendText(std::u16string_view text) {
    ChangeWithoutHistory([&] { text_.InsertText(text_.End(), NormaliseText(text)); });
}

void TextEditor::ChangeWithoutHistory(const std::function<void()>& change) {
    {
        const TMETextCaret::Freeze freeze(caret_);
        ForgetHistory();
        hasRunCommand_ = markedModified_ = false;
        change();
        ++revision_;
        host_.LinesChanged();
    }
    host_.HistoryChanged();
}

bool TextEditor::ExecCommand(std::string_view name, CommandParams params) {
    if (EqualNoCase(name, "ReplaceAll")) {
        const Result<bool> replaced = ReplaceAll(params.empty() ? u"" : params[0], NumberAt(params, 1, 0));
        if (!replaced) host_.ShowNotice(replaced.error().text, true);
        return true;
    }
    for (const NamedCommand& command : kCommands) {
        if (!EqualNoCase(command.name, name)) continue;
        ExecuteCommand(command.kind, [&](EditContext& edit) { command.run(edit, params); });
        return true;
    }
    return false;
}

void TextEditor::ExecuteCommand(EditKind kind, const std::function<void(EditContext&)>& work) {
    if (readOnly_) return;
    TMEditCommand command{.kind = kind, .start = caret_.Position(), .selectionsBefore = caret_.Selections()};
    EditContext edit{text_, caret_, display_, options_, command};
    bool changed = false;
    {
        const TMETextCaret::Freeze freeze(caret_);
        {
            const Recording recording(text_, command.edits);
            work(edit);
        }
        changed = !command.edits.empty();
        if (changed) {
            caret_.SetPosition(caret_.Position());
            caretAfterCommand_ = command.end = caret_.Position();
            command.selectionsAfter = caret_.Selections();
            editedLine_ = EditsCaretLine(command.kind) ? std::optional(command.end.line) : std::nullopt;
            history_.File(std::move(command));
            hasRunCommand_ = true;
            ++revision_;
            host_.LinesChanged();
        }
    }
    if (changed) host_.HistoryChanged();
    if (!edit.error.empty()) host_.ShowNotice(edit.error, true);
}

void TextEditor::Type(std::u16string_view text) {
    InsertText(text);
    if (options_.Has(EditOption::AutoFormat)) {
        // With a selection left over, formatting would take that block instead of the paragraph being typed.
        if (!caret_.HasSelection())
            ExecCommand(options_.Has(EditOption::Justify) ? "FormatJustify" : "FormatLeft");
    } else if (options_.Has(EditOption::AutoWrap)) {
        ExecuteCommand(EditKind::AutoWrap, [&](EditContext& edit) { AutoWrap(edit, Length(text)); });
    }
}

void TextEditor::InsertText(std::u16string_view text) {
    const std::u16string normal = NormaliseText(text);
    if (normal.find(u'\n') == normal.npos)
        return ExecuteCommand(EditKind::Type, [&](EditContext& edit) { commands::Type(edit, normal); });
    ExecuteCommand(EditKind::Insert, [&](EditContext& edit) {
        Insert(edit, normal, false, std::nullopt);
        caret_.ClearSelections();
    });
}

void TextEditor::InsertBlock(std::u16string_view text, bool asColumn, std::optional<TextPos> target) {
    ExecuteCommand(EditKind::Insert,
                   [&](EditContext& edit) { Insert(edit, NormaliseText(text), asColumn, target); });
}

void TextEditor::InsertQuoted(std::u16string_view text, std::u16string_view initials) {
    ExecuteCommand(EditKind::Insert,
                   [&](EditContext& edit) { commands::InsertQuoted(edit, NormaliseText(text), initials); });
}

void TextEditor::InsertRewrapped(std::u16string_view text) {
    ExecuteCommand(EditKind::Insert,
                   [&](EditContext& edit) { commands::InsertRewrapped(edit, NormaliseText(text)); });
}

void TextEditor::ReplaceText(TextSpan span, std::u16string_view text) {
    ExecuteCommand(EditKind::Replace,
                   [&](EditContext&) { caret_.SetPosition(text_.ReplaceText(span, NormaliseText(text))); });
}

Result<bool> TextEditor::ReplaceMatchAtCaret(std::u16string_view replacement, bool backwards) {
    const auto plan = search_.PlanReplacementAtCaret(replacement);
    if (!plan) return plan.error();
    if (!*plan) return false;
    const Replacement& match = **plan;
    // The caret moves past the new text, so that the search does not find that again.
    ExecuteCommand(EditKind::Replace, [&](EditContext&) {
        const TextPos end = text_.ReplaceText(match.span, match.text);
        caret_.SetPosition(backwards ? match.span.start : end);
    });
    return true;
}

Result<bool> TextEditor::ReplaceAll(std::u16string_view replacement, int direction) {
    auto plan = search_.PlanReplacements(replacement);
    if (!plan) return plan.error();
    if (plan->empty() || readOnly_) return !plan->empty();

    const TextPos caret = caret_.Position();
    const auto isBehind = [&](const Replacement& match) {
        return direction > 0 ? match.span.start < caret : direction < 0 && match.span.start > caret;
    };
    if (const auto behind = search_.Query().selectionOnly ? 0 : std::ranges::count_if(*plan, isBehind)) {
        const auto ahead = std::ssize(*plan) - behind;
        const std::uint64_t revision = revision_;
        const Answer reply = host_.Ask(ahead == 0 ? FormatText(NamedText::MCNoMatchesInDir, behind)
                                                  : FormatText(NamedText::MCReplacesInDir, ahead, behind));
        if (reply == Answer::Cancel || revision != revision_) return true;
        if (reply == Answer::No) std::erase_if(*plan, isBehind);
        if (plan->empty()) return true;
    }
    search_.ClearSearchResults();
    ExecuteCommand(EditKind::ReplaceAll, [&](EditContext& edit) {
        edit.command.replaceCount = static_cast<int>(plan->size());
        ReplaceSpans(edit, *plan);
    });
    host_.ShowNotice(FormatText(NamedText::MCFmtReplacesMade, plan->size()), false);
    return true;
}

void TextEditor::Undo() {
    const TMEditCommand* command = ToUndo();
    if (!command) return;
    if (caret_.Position() != caret_.Allowed(command->end)) {
        caret_.MoveTo(command->end, MoveMode::Plain);
        historyRevision_ = revision_;
        return;
    }
    {
        const TMETextCaret::Freeze freeze(caret_);
        editedLine_.reset();
        for (const TextEdit& edit : command->edits | std::views::reverse) text_.Revert(edit);
        caret_.SetSelections(command->selectionsBefore);
        caret_.SetPosition(command->start);
        history_.StepBack();
        historyRevision_ = ++revision_;
        host_.LinesChanged();
    }
    host_.HistoryChanged();
}

void TextEditor::Redo() {
    const TMEditCommand* command = ToRedo();
    if (!command) return;
    {
        const TMETextCaret::Freeze freeze(caret_);
        if (caret_.Position() != caret_.Allowed(command->start)) {
            caret_.SetSelections(command->selectionsBefore);
            return caret_.SetPosition(command->start);
        }
        for (const TextEdit& edit : command->edits) text_.Repeat(edit);
        caret_.SetSelections(command->selectionsAfter);
        caret_.SetPosition(command->end);
        history_.StepForward();
        historyRevision_ = ++revision_;
        host_.LinesChanged();
    }
    host_.HistoryChanged();
}

void TextEditor::SetModified(bool modified) {
    markedModified_ = modified;
    if (!modified) ClearHistory();
}

void TextEditor::ClearHistory() {
    ForgetHistory();
    hasRunCommand_ = false;
    host_.HistoryChanged();
}

void TextEditor::ForgetHistory() {
    history_.Clear();
    editedLine_.reset();
}

void TextEditor::CaretMoved() {
    if (caret_.Position() != caretAfterCommand_) spelling_.FlushDeferredSpellCheck();
    if (editedLine_ && *editedLine_ != caret_.Position().line) TrimLineLeft();
    host_.CaretMoved();
}

// Trimming becomes part of the step that edited the line, so undoing that step finds the text as it left it.
void TextEditor::TrimLineLeft() {
    const int line = *std::exchange(editedLine_, std::nullopt);
    if (readOnly_ || !caret_.HasVirtualSpace() || options_.Has(EditOption::KeepTrailingSpaces)) return;
    std::vector<TextEdit> edits;
    {
        const Recording recording(text_, edits);
        text_.TrimLine(line);
    }
    if (edits.empty()) return;
    history_.Amend(std::move(edits));
    ++revision_;
    host_.LinesChanged();
}

}
