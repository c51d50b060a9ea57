#include "addrbook/ui/contacts/Birthdays.h"

#include <QApplication>
#include <QLabel>
#include <QPushButton>
#include <QVBoxLayout>
#include <QtEndian>

#include "addrbook/ui/contacts/TextNames.h"
#include "addrbook/ui/forms/Forms.h"
#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "store/config/Settings.h"
#include "store/sounds/Sounds.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Services.h"
#include "ui/tree/CheckListBox.h"

namespace mailer::addrbook {

using namespace std::chrono;

namespace {

constexpr sys_days kStoredEpoch = 1899y / 12 / 30;

Binary StoredDay(std::int64_t day) {
    std::string bytes(sizeof day, '\0');
    qToLittleEndian(day, bytes.data());
    return {bytes};
}

}

bool IsBirthdayOn(const TAddressItem& contact, year_month_day day) {
    const auto born = contact.GetBirthday();
    if (!born) return false;
    const year_month_day thisYear = day.year() / born->month() / born->day();
    return day == (thisYear.ok() ? thisYear : year_month_day(day.year() / born->month() / last));
}

BirthdayCheck::BirthdayCheck(BookContext& context) : context_(context) {
    midnight_.setSingleShot(true);
    midnight_.callOnTimeout([this] { Check(); });
    // Timers do not run while the computer sleeps.
    connect(qApp, &QApplication::applicationStateChanged, this, &BirthdayCheck::Check);
    Check();
}

void BirthdayCheck::Check() {
    const Settings& settings = context_.services.settings;
    const LocalTime now = ToLocal(context_.services.clock.NowSeconds());
    const std::int64_t day = (sys_days(now.date) - kStoredEpoch).count();
    midnight_.start(days(1) - now.sinceMidnight + minutes(1));
    if (!settings.Get<"Birthday Check">() || settings.Get<"LastBirthCheckBin">() == StoredDay(day) ||
        std::exchange(startedDay_, day) == day)
        return;
    thread_ = platform::Thread("Birthdays", [this, day, today = now.date](std::stop_token) {
        std::vector<Contact> contacts = context_.books.ResolveName({});
        std::erase_if(contacts, [&](const Contact& contact) { return !IsBirthdayOn(*contact.item, today); });
        QMetaObject::invokeMethod(this, [this, day, contacts] { Report(day, contacts); });
    });
}

void BirthdayCheck::Report(std::int64_t day, const std::vector<Contact>& contacts) {
    context_.services.settings.Set<"LastBirthCheckBin">(StoredDay(day));
    if (contacts.empty()) return;
    auto* dialog = new OkCancelDialog(&context_.services.window.Widget(), "Birthdays",
                                      Lng(NamedText::AbBirthdaysCaption));
    auto* list = Named<TXTVCheckListBox>("lContacts");
    list->setAccessibleName(dialog->windowTitle());
    for (const Contact& contact : contacts) list->AddItem(ToQt(contact->GetQuotedNameAndAddress()), {}, true);
    dialog->Content().addWidget(MakeNote("lNote", Lng(NamedText::AbBirthdaysNote)));
    dialog->Content().addWidget(list, 1);
    dialog->OkButton().setText(Lng(NamedText::AbWriteButton));
    dialog->CancelButton().setText(Lng(Text::Close));
    connect(dialog, &QDialog::accepted, this, [this, list, contacts] {
        if (auto* sounds = context_.services.interfaces.Find<EventSounds>())
            sounds->Play("CreateEditorBirthday");
        for (int i = 0; i < list->Count(); ++i)
            if (list->IsChecked(i)) context_.WriteTo(RecipientsOf({contacts[i]}));
    });
    dialog->resize(440, 240);
    if (auto* sounds = context_.services.interfaces.Find<EventSounds>()) sounds->Play("ConfirmBirthday");
    context_.Show(dialog);
}

}
