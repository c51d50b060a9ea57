/*
 * Turns a command, a contact or the clipboard's text into a QR payload and shows it in one reused
 * window. The entry points meet in ShowQR, which stores the field values, creates the window if
 * there is none, and then hands it the payload. window_ becomes null when the dialog deletes
 * itself, so the next request builds a new one and fills its pages from remembered_.
 */
#include "cardfile/ui/QrFeature.h"

#include <QGuiApplication>
#include <algorithm>
#include <functional>

#include "cardfile/ui/QrDisplayForm.h"
#include "core/Ascii.h"
#include "ui/base/Clipboard.h"
#include "ui/controls/WindowInput.h"
#include "ui/shell/MainWindow.h"

namespace mailer::qr {

namespace {

constexpr struct TextCommand {
    NameId id;
    PayloadKind kind;
    std::string PayloadFields::* field;
    bool (*accepts)(std::string_view);
} kTextCommands[] = {
    {"ShowQRPhone"_id, PayloadKind::Phone, &PayloadFields::phone, IsPhoneText},
    {"ShowQRURL"_id, PayloadKind::Url, &PayloadFields::url, IsURLText},
    {"ShowQREmail"_id, PayloadKind::Email, &PayloadFields::email, IsEmailText},
    {"ShowQRFreeText"_id, PayloadKind::Text, &PayloadFields::text,
     [](std::string_view text) { return !text.empty(); }},
};

// An id that is not in the table yields the last entry, because the search ends before it and find
// then returns that end. The free text entry must therefore stay last.
const TextCommand& CommandOf(NameId id) {
    return *std::ranges::find(kTextCommands, std::end(kTextCommands) - 1, id, &TextCommand::id);
}

}

const Command<QrFeature> QrFeature::kCommands[] = {
    {"ShowQRForm"_id, &QrFeature::ShowQRForm},
    {"ShowQRClipboardText"_id, &QrFeature::ShowQRClipboardText},
};

QrFeature::QrFeature(Services& services)
    : runner_(*this, services.window.Commands(), kCommands),
      offer_(services.interfaces.Provide<QrCodes>(*this)) {}

QrFeature::~QrFeature() { delete window_; }

bool QrFeature::Accepts(NameId command, std::string_view text) const {
    return CommandOf(command).accepts(text);
}

void QrFeature::Show(NameId id, const std::string& text) {
    const TextCommand& command = CommandOf(id);
    PayloadFields fields;
    // Free text keeps its outer spaces. For the other kinds " 555 " becomes "555".
    fields.*command.field = command.kind == PayloadKind::Text ? text : Trim(text);
    ShowQR(command.kind, BuildPayload(command.kind, fields), fields);
}

void QrFeature::ShowContact(const Contact& contact) {
    ShowQR(PayloadKind::VCard, contact.vCard,
           {.url = contact.url,
            .phone = contact.phone,
            .email = contact.email,
            .firstName = contact.firstName,
            .lastName = contact.lastName,
            .organisation = contact.organisation});
}

void QrFeature::ShowQRForm(TProperty&) { ShowQR(PayloadKind::None, {}, {}); }

void QrFeature::ShowQRClipboardText(TProperty&) {
    if (const QString text = ReadClipboardText(); !text.isEmpty())
        Show("ShowQRFreeText"_id, text.toStdString());
}

void QrFeature::Remember(PayloadKind kind, const PayloadFields& fields) {
    using F = PayloadFields;
    // With a window open, the values of earlier requests are dropped. Without one they add up: a
    // phone number shown before and a URL shown now both fill the new window.
    if (window_) remembered_ = {};
    for (const auto field :
         {&F::url, &F::text, &F::phone, &F::email, &F::firstName, &F::lastName, &F::organisation})
        // A contact replaces even with empty values, so that two people are never mixed.
        if (!(fields.*field).empty() || (kind == PayloadKind::VCard && field != &F::text))
            remembered_.*field = fields.*field;
}

void QrFeature::ShowQR(PayloadKind kind, const std::string& payload, const PayloadFields& fields) {
    // This must run before the window is created, because the constructor takes remembered_, and
    // Remember itself looks at window_.
    Remember(kind, fields);
    if (!window_) {
        window_ = new TQRDisplayForm(remembered_);
        window_->onApplied = std::bind_front(&QrFeature::Remember, this);
    }
    window_->setWindowState(window_->windowState() & ~Qt::WindowMinimized);
    window_->show();
    window_->raise();
    window_->activateWindow();
    PassKeysTo(*window_);
    window_->ShowPayload(kind, payload);
}

}
