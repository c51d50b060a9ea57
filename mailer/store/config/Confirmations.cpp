/*
 * Decides whether a question is put to the user at all, shows it with the texts of a table, and
 * stores the choice to stop asking. Ask() is the centre: it consults IsAsked(), builds the prompt
 * from the question's row and, after a positive answer, passes the check box on to SetAsked() or
 * to the caller. The asked state itself lives in the configuration's TConfirmationStorage, so
 * nothing is cached here.
 */
#include "store/config/Confirmations.h"

#include <variant>

#include "core/Log.h"
#include "store/config/TextNames.h"

namespace mailer {

namespace {

// Some questions have their text in the numbered table, others in that of the names.

struct Row {
    Confirmation question;
    // The first caption is for the list that All() returns, the second for the prompt itself.
    TextId listCaption, caption;
    // The text is a pattern that Ask() fills with the caller's values.
    TextId text, checkText;
    PromptIcon icon;
    bool remembers;       // the check box says whether to ask again
    bool secondIsDefault; // Enter gives the careful answer
};

constexpr Row kRows[] = {
    {Confirmation::DeleteGroups, Text::DeleteMessageGroups, Text::DeleteMessages,
     Text::TheSelectionContainsGroupsDo, Text::AlwaysConfirmGroupDeletion, PromptIcon::Warning, true, false},
    {Confirmation::EmptySubject, Text::SavingAMessageWithEmpty, Text::MessageEditor,
     NamedText::AskEmptySubject, Text::AlwaysPromptWhenSubjectIs, PromptIcon::Question, true, false},
    {Confirmation::DeleteParked,
     Text::DeleteParkedMessages,
     Text::DeleteMessages,
     NamedText::AskDeleteParked,
     {},
     PromptIcon::Warning,
     true,
     true},
    {Confirmation::MarkAccountRead,
     Text::MarkingAccountAsRead,
     Text::MarkAccountAsRead,
     Text::MarkALLMessagesOfThis,
     {},
     PromptIcon::Question,
     false,
     true},
    {Confirmation::MarkFolderRead, Text::MarkingFoldersAsRead, Text::MarkFolderAsRead,
     NamedText::AskMarkFolderRead, Text::ProcessSubfoldersAsWell, PromptIcon::Question, false, false},
    {Confirmation::DeleteFromPreview, Text::DeleteFromAPreviewPane, Text::DeleteMessagesCaption,
     Text::DeleteTheMessageS, Text::AlwaysConfirmDeletionFromA, PromptIcon::Question, true, false},
    {Confirmation::PostponedSending, Text::ShowPostponedSendingInformation, Text::PostponeMessageSending,
     Text::ThisMessageWillBeSentOn, Text::AlwaysWarnAboutPostponedSending, PromptIcon::Information, true,
     false},
    {Confirmation::PrintSeveral, Text::ConfirmPrintingOfMultipleMessages, Text::PrintMultipleMessages,
     Text::OKToPrintMessages, Text::AlwaysConfirmPrintingOfMultiple, PromptIcon::Information, true, false},
};

const Row& RowOf(Confirmation question) {
    for (const Row& row : kRows)
        if (row.question == question) return row;
    // A question without a row would appear with the texts of the first one, so a new enumerator
    // needs a row too.
    return kRows[0];
}

Property<bool> AskedProperty(Confirmation question) {
    // The properties differ by number alone, which is the enumerator's value. Renumbering would
    // attach stored choices to other questions.
    return {static_cast<std::uint32_t>(question), "Asked", true};
}

Answer PositiveAnswer(Buttons buttons) {
    return buttons == Buttons::Ok || buttons == Buttons::OkCancel ? Answer::Ok : Answer::Yes;
}

Answer SecondAnswer(Buttons buttons) {
    // With a single button there is no second answer, so this one equals the positive one.
    if (buttons == Buttons::Ok) return Answer::Ok;
    return buttons == Buttons::OkCancel ? Answer::Cancel : Answer::No;
}

}

std::vector<Confirmations::Entry> Confirmations::All() {
    std::vector<Entry> entries;
    for (const Row& row : kRows) entries.push_back({row.question, row.listCaption});
    return entries;
}

bool Confirmations::IsAsked(Confirmation question) const {
    return config_.Single<TConfirmationStorage>().Get(AskedProperty(question));
}

Status Confirmations::SetAsked(Confirmation question, bool asked) {
    // Skipping an unchanged value spares a write each time a question is answered with its box
    // left as it was.
    if (IsAsked(question) == asked) return {};
    TConfirmationStorage& storage = config_.Single<TConfirmationStorage>();
    storage.Set(AskedProperty(question), asked);
    return config_.Write(storage);
}

Answer Confirmations::Ask(Confirmation question, Buttons buttons, std::initializer_list<TextValue> values,
                          bool* checked) {
    const Answer positive = PositiveAnswer(buttons);
    // A question that is switched off leaves *checked untouched, so the caller's initial value
    // stands.
    if (!IsAsked(question)) return positive;
    const Row& row = RowOf(question);
    Prompt prompt{GetLng(row.caption),
                  FormatPattern(GetLng(row.text), values),
                  buttons,
                  row.icon,
                  row.secondIsDefault ? SecondAnswer(buttons) : positive,
                  row.remembers || checked ? GetLng(row.checkText) : std::string()};
    // For a remembering row a ticked box means "keep asking", so it starts ticked. Otherwise the
    // box starts with the caller's value.
    bool box = row.remembers || (checked && *checked);
    const Answer answer = prompts_.Ask(prompt, box);
    // Leaving here keeps both the stored state and *checked as they were. With Yes and No buttons,
    // clearing the box and choosing No stores nothing, while clearing it and choosing Yes stores
    // false, and the next call returns Yes without a prompt.
    if (answer != positive) return answer;
    if (row.remembers) {
        // A failed write is just logged, since the user's answer still holds for the action at
        // hand.
        if (auto stored = SetAsked(question, box); !stored) LogError("Config", stored.error().text);
    } else if (checked) {
        *checked = box;
    }
    return answer;
}

bool Confirmations::Confirm(Confirmation question, Buttons buttons, std::initializer_list<TextValue> values,
                            bool* checked) {
    return Ask(question, buttons, values, checked) == PositiveAnswer(buttons);
}

}
