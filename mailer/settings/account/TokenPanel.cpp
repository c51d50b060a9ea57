/*
 * Shows the chosen token and whether it holds the login's password, and lets the user pick another
 * token or set, change or remove the password. Three fields carry the state: chosen_ outlives
 * unplugging, token_ is filled while the token is found, and hasPassword_ is empty while the
 * answer is unknown. Refresh works out the last two from the token, and Show turns all three into
 * labels and enabled buttons. Code that changes the state must call Show afterwards.
 */
#include "settings/account/TokenPanel.h"

#include <QFormLayout>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <algorithm>

#include "addrbook/ui/forms/Forms.h"
#include "core/Ascii.h"
#include "crypto/tokens/ui/TokenList.h"
#include "settings/account/TextNames.h"

namespace mailer {

namespace {

using addrbook::Named;
using addrbook::RunWithProgress;
using addrbook::Succeeded;
using addrbook::WorkControl;

// Returns nothing after a cancel.
std::optional<std::string> AskNewPassword(QWidget* owner) {
    OkCancelDialog dialog(owner, "TokenPassword", Lng(NamedText::AcctTokenPassword));
    auto *password = Named<QLineEdit>("ePassword"), *repeated = Named<QLineEdit>("eRepeat");
    auto* fields = new QWidget;
    auto* form = new QFormLayout(fields);
    form->addRow(Lng(NamedText::AcctTokenNewPassword), password);
    form->addRow(Lng(NamedText::AcctTokenRepeat), repeated);
    dialog.Add(fields);
    dialog.setMinimumWidth(420);
    QPushButton& ok = dialog.OkButton();
    // Disabled by hand at first, because textChanged does not fire for fields that start empty.
    // Later "abc" with "ab" keeps OK disabled, and "abc" twice enables it.
    ok.setEnabled(false);
    for (QLineEdit* field : {password, repeated}) {
        field->setEchoMode(QLineEdit::Password);
        QObject::connect(field, &QLineEdit::textChanged, &dialog, [&ok, password, repeated] {
            ok.setEnabled(!password->text().isEmpty() && password->text() == repeated->text());
        });
    }
    password->setFocus();
    return dialog.Run() ? std::optional(password->text().toStdString()) : std::nullopt;
}

}

TokenPanel::TokenPanel(tokens::Token token, std::function<std::string()> getSecretName)
    : chosen_(std::move(token)),
      getSecretName_(std::move(getSecretName)),
      serialLabel_(addrbook::MakeNote("eiKeySerNum", {})),
      name_(addrbook::MakeNote("eiKeyName", {})),
      none_(addrbook::MakeNote("lNoToken", Lng(NamedText::AcctNoToken))) {
    auto* form = form_ = new QFormLayout(this);
    form->setContentsMargins({});
    const auto addButtons = [&](TextId caption, std::initializer_list<QPushButton*> buttons) {
        auto* line = new QHBoxLayout;
        for (QPushButton* button : buttons) line->addWidget(button);
        line->addStretch();
        form->addRow(Lng(caption), line);
    };
    using addrbook::MakeButton;
    addButtons(NamedText::AcctTokenToUse,
               {MakeButton("biKeyBrowse", NamedText::AcctTokenBrowse, [this] { Browse(); }),
                MakeButton("biKeyRefresh", NamedText::AcctTokenRefresh, [this] { Refresh(true); })});
    form->addRow(none_);
    form->addRow(Lng(NamedText::AcctTokenSerial), serialLabel_);
    form->addRow(Lng(NamedText::AcctTokenName), name_);
    addButtons(
        NamedText::AcctTokenPassword,
        {set_ = MakeButton("biKeySetPwd", NamedText::AcctTokenSet, [this] { SetPassword(); }),
         change_ = MakeButton("biKeyChangePwd", NamedText::AcctTokenChange, [this] { SetPassword(); }),
         remove_ = MakeButton("biKeyRemovePwd", NamedText::AcctTokenRemove, [this] { RemovePassword(); })});
    // Measured while all rows are still visible, so the panel does not get narrower when Show
    // hides some. No token has been looked for yet, so Show leaves the password buttons disabled
    // until a Refresh finds one.
    setMinimumWidth(sizeHint().width());
    Show();
}

void TokenPanel::Refresh(bool mayAsk) {
    // Cleared first, so that a failed or cancelled search leaves the token absent and the password
    // unknown instead of showing old results.
    token_.reset();
    hasPassword_.reset();
    const std::string secretName = getSecretName_();
    const auto look = [&](const WorkControl& control) -> Status {
        const Result<std::vector<tokens::Token>> present = tokens::ListTokens(control.stop);
        if (!present) return present.error();
        const tokens::Token* found = tokens::FindIn(*present, chosen_);
        if (!found) return {};
        // The token found replaces the choice too, which fills in a label that was unknown while
        // it was not plugged in.
        token_ = chosen_ = *found;
        // Declared outside the `if` so that it lives until the lambda ends and covers ReadSecret
        // below.
        std::optional<tokens::NoTokenQuestions> quiet;
        if (!mayAsk) quiet.emplace();
        tokens::TokenUse use(control.stop);
        Result<std::string> password = tokens::ReadSecret(*found, secretName, use);
        if (password) Wipe(*password);
        // The password is read just to learn whether it exists. Success means true and NotFound
        // means false; another error, such as one for a PIN that was not given, leaves the answer
        // unknown and is not reported.
        if (password || password.error().kind == ErrorKind::NotFound) hasPassword_ = bool(password);
        return {};
    };
    if (!chosen_.serial.empty()) Succeeded(this, RunWithProgress(this, NamedText::AcctTokenToUse, look));
    Show();
}

void TokenPanel::Show() {
    form_->setRowVisible(none_, chosen_.serial.empty());
    for (QLabel* label : {serialLabel_, name_}) form_->setRowVisible(label, !chosen_.serial.empty());
    serialLabel_->setText(QString::fromStdString(chosen_.serial));
    const QString state = token_ ? QString() : Lng(NamedText::AcctTokenAbsent);
    name_->setText((QString::fromStdString(chosen_.label) + " " + state).trimmed());
    const bool isWritable = token_ && !token_->isReadOnly;
    // An unknown password counts as missing here and as present below, so all three buttons are
    // enabled then. If it is known, either Set or the other two are. An absent or read-only token
    // disables all three.
    set_->setEnabled(isWritable && !hasPassword_.value_or(false));
    for (QPushButton* button : {change_, remove_})
        button->setEnabled(isWritable && hasPassword_.value_or(true));
}

void TokenPanel::Browse() {
    const std::optional<tokens::Token> token =
        tokens::SelectToken(this, Lng(NamedText::AcctTokenToUse), Lng(NamedText::AcctTokenSelect));
    if (!token) return;
    chosen_ = *token;
    Refresh(false);
}

// Serves both Set and Change. It needs token_ to be filled, which holds because Show enables those
// buttons only then.
void TokenPanel::SetPassword() {
    std::optional<std::string> password = AskNewPassword(this);
    if (!password) return;
    const std::string name = getSecretName_();
    const Status stored =
        RunWithProgress(this, NamedText::AcctTokenPassword, [&](const WorkControl& control) {
            tokens::TokenUse use(control.stop);
            return tokens::StoreSecret(*token_, name, *password, use);
        });
    // Wiped before the result is looked at, so a failed or cancelled store clears it too.
    Wipe(*password);
    if (Succeeded(this, stored)) hasPassword_ = true;
    Show();
}

void TokenPanel::RemovePassword() {
    if (!addrbook::Confirm(this, GetLng(NamedText::AcctTokenAskRemove), Buttons::YesNo)) return;
    const std::string name = getSecretName_();
    const Status removed =
        RunWithProgress(this, NamedText::AcctTokenPassword, [&](const WorkControl& control) {
            tokens::TokenUse use(control.stop);
            return tokens::RemoveSecret(*token_, name, use);
        });
    if (Succeeded(this, removed)) hasPassword_ = false;
    Show();
}

}
