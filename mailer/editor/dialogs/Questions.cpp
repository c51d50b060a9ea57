#include "editor/dialogs/Questions.h"

#include <QDialog>
#include <QDialogButtonBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QVBoxLayout>
#include <algorithm>
#include <set>

#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "core/OneLine.h"
#include "editor/dialogs/TextNames.h"
#include "message/rfc822/AddressList.h"
#include "message/rfc822/LocalFiles.h"
#include "message/rfc822/Tokens.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/dialogs/Confirm.h"

namespace mailer::editor {

namespace {

constexpr std::size_t kMostShown = 10;

void LayOut(QDialog& dialog, std::initializer_list<QWidget*> controls) {
    auto* layout = new QVBoxLayout(&dialog);
    for (QWidget* control : controls) layout->addWidget(control);
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
    QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
    layout->addWidget(buttons);
}

bool HasBareAt(std::string_view text) { return !text.starts_with('"') && text.find('@') != text.npos; }

// Whether there are words beside the address in angle brackets: after it, or within them, as in
// "Ann <Bob Lee <bob@x.org>>". They would be dropped or become part of the address, although they may be a
// recipient. Comments, full stops and invisible characters, which come with copied text, are no words.
bool HasWordBesideAddress(std::string_view entry) {
    char bracket = '\0'; // the last one
    bool hasWord = false;
    for (const TRFCToken& token : TokenizeRFC822(entry)) {
        if (token.Is('<') && bracket == '<' && hasWord) return true;
        if (token.Is('<') || token.Is('>')) {
            bracket = token.text[0];
            hasWord = false;
        } else if (bracket == '<') {
            hasWord = true;
        } else if (bracket == '>' && token.kind == TRFCToken::Atom) {
            const QString text = QString::fromStdString(token.text);
            hasWord |= std::ranges::any_of(text, [](QChar c) { return c.isLetterOrNumber(); });
        }
    }
    return bracket == '>' && hasWord;
}

// Whether mail reaches every address that was typed into this entry of an address list.
bool IsComplete(std::string_view entry) {
    if (HasWordBesideAddress(entry)) return false;
    std::ptrdiff_t kept = 0;
    for (const TRFCAddressItem& item : TRFCAddressList(entry)) {
        if (IsLocalRecipient(item)) return true;
        if (item.localPart.empty() || item.domain.empty() || HasBareAt(item.localPart)) return false;
        // Without a comma between two addresses, the first one counts as the name of the second.
        // Some programs put the address between single quotes as its own name.
        const std::string address = item.GetAddress();
        if (HasBareAt(item.name) && !EqualNoCase(item.name, address) &&
            !EqualNoCase(item.name, "'" + address + "'"))
            return false;
        kept += std::ranges::count(item.GetFullAddress(), '@');
    }
    // What follows an address in angle brackets is dropped.
    return kept >= std::ranges::count(entry, '@');
}

}

std::vector<std::string> FindIncompleteAddresses(std::string_view recipients) {
    std::vector<std::string> entries = SplitAddressList(recipients);
    std::erase_if(entries, IsComplete);
    return entries;
}

bool ConfirmIncompleteAddresses(QWidget* owner, const std::vector<std::string>& addresses) {
    if (addresses.empty()) return true;
    std::vector<std::string> shown;
    for (const std::string& each : addresses) shown.push_back(WholeOnOneLine(each));
    if (shown.size() > kMostShown) {
        shown.resize(kMostShown);
        shown.emplace_back("...");
    }
    return AskToConfirm(
        owner, GetLng(NamedText::EdAskIncompleteAddresses), Buttons::YesNo, Answer::No,
        FormatText(NamedText::EdIncompleteAddresses, addresses.size()) + "\n" + Join(shown, "\n"));
}

std::string CheckTypedRecipients(const std::vector<std::string>& recipients, std::string_view typed) {
    const std::set<std::string, LessAddress> expected(recipients.begin(), recipients.end());
    std::set<std::string, LessAddress> missing = expected, stray;
    for (const TRFCAddressItem& item : TRFCAddressList(typed)) {
        missing.erase(item.GetAddress());
        if (!expected.contains(item.GetAddress())) stray.insert(item.GetAddress());
    }
    if (stray.size() > 1) return FormatText(Text::TheFollowingAddressesThatYouve, Join(stray, ", "));
    if (stray.size() == 1)
        return expected.size() == 1
                   ? FormatText(Text::TheAddressThatYouveEnteredDoes, *stray.begin(), *expected.begin())
                   : FormatText(Text::TheAddressThatYouveEntered, *stray.begin());
    if (missing.empty()) return {};
    return FormatText(
        missing.size() == 1 ? Text::PleaseEnterTheRecipientAddress : Text::YouDidntEnterTheFollowing,
        Join(missing, ", "));
}

bool ConfirmUnencryptedSend(QWidget* owner, const std::vector<std::string>& recipients) {
    if (recipients.empty()) return false;
    QDialog dialog(owner);
    dialog.setWindowTitle(Lng(Text::ConfirmUnencryptedSend));
    QLabel* prompt = MakeLiteralLabel(
        recipients.size() == 1 ? Lng(Text::TheMessageToTheFollowingRecipient, recipients.front())
                               : Lng(Text::TheMessageToTheFollowing) +
                                     QString::fromStdString("\n\n" + Join(recipients, ", ") + "\n\n") +
                                     Lng(Text::PleaseConfirmByTypingAll));
    prompt->setWordWrap(true);
    auto* typed = new QLineEdit;
    typed->setObjectName(QStringLiteral("eText"));
    typed->setAccessibleName(prompt->text());
    typed->setMinimumWidth(60 * dialog.fontMetrics().averageCharWidth());
    LayOut(dialog, {prompt, typed});
    while (dialog.exec() == QDialog::Accepted) {
        const std::string problem = CheckTypedRecipients(recipients, typed->text().toStdString());
        if (problem.empty()) return true;
        ShowError(owner, Error(problem));
    }
    return false;
}

}
