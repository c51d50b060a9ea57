#include "ui/pages/PageDialog.h"

#include <QDialogButtonBox>
#include <QPushButton>
#include <QRadioButton>
#include <QTabWidget>
#include <QVBoxLayout>

#include "ui/base/Lng.h"
#include "ui/dialogs/RunningDialogs.h"
#include "ui/pages/TextNames.h"

namespace mailer {

namespace {

std::function<void()> pageHelp;

// Without this the focus would start on the buttons, which are made before the pages.
void FocusFirstControl(QWidget& page) {
    for (QWidget* control : page.findChildren<QWidget*>()) {
        const auto* radio = qobject_cast<QRadioButton*>(control);
        if (control->focusPolicy() & Qt::TabFocus && control->isEnabled() && control->isVisibleTo(&page) &&
            (!radio || radio->isChecked()))
            return control->setFocus();
    }
}

}

QDialogButtonBox* MakeOkCancel(QDialog& dialog) {
    auto* buttons = new QDialogButtonBox(&dialog);
    QPushButton* ok = buttons->addButton(Lng(Text::OK), QDialogButtonBox::AcceptRole);
    ok->setObjectName("bOK");
    ok->setDefault(true);
    buttons->addButton(Lng(Text::Cancel), QDialogButtonBox::RejectRole)->setObjectName("bCancel");
    QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
    QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
    return buttons;
}

void SetPageHelp(std::function<void()> showHelp) { pageHelp = std::move(showHelp); }

PageDialog::PageDialog(const char* name, const QString& title, TDataContainer& settings,
                       const crypto::SecretBox& secrets, QWidget* owner)
    : QDialog(owner), settings_(settings), secrets_(secrets), book_(new QTabWidget(this)) {
    setObjectName(QLatin1String(name));
    setWindowTitle(title);
    book_->setObjectName("Book");
    book_->setTabBarAutoHide(true);
    book_->setMinimumWidth(fontMetrics().averageCharWidth() * 64);
    auto* all = new QVBoxLayout(this);
    all->addWidget(book_, 1);
    QDialogButtonBox* buttons = MakeOkCancel(*this);
    all->addWidget(buttons);
    if (!pageHelp) return;
    QPushButton* help = buttons->addButton(Lng(NamedText::PageHelp), QDialogButtonBox::HelpRole);
    help->setObjectName("bHelp");
    help->setAutoDefault(false);
    connect(help, &QPushButton::clicked, this, [] { pageHelp(); });
}

SettingsPage& PageDialog::AddPage(const char* name, std::span<const PageRow> rows, TextId tab) {
    auto* page = pages_.emplace_back(new SettingsPage(name, rows, secrets_));
    page->Fill(settings_);
    book_->addTab(page, tab ? Lng(tab) : QString());
    book_->setDocumentMode(pages_.size() == 1);
    book_->setMinimumWidth(std::max(book_->minimumWidth(), book_->minimumSizeHint().width()));
    if (pages_.size() == 1) FocusFirstControl(*page);
    return *page;
}

bool PageDialog::Run() { return RunLocalDialog(*this); }

void PageDialog::accept() {
    for (SettingsPage* page : pages_)
        if (!page->Check()) return book_->setCurrentWidget(page);
    if (canAccept && !canAccept()) return;
    for (const SettingsPage* page : pages_) page->Store(settings_);
    QDialog::accept();
}

}
