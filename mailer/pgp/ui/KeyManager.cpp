#include "pgp/ui/KeyManager.h"

#include <QCoreApplication>
#include <QFileInfo>
#include <QFormLayout>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QSpinBox>
#include <QThread>
#include <QTreeWidget>
#include <algorithm>
#include <future>

#include "addrbook/ui/forms/Forms.h"
#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/LocalTime.h"
#include "core/StoredFiles.h"
#include "pgp/TextNames.h"
#include "pgp/ui/TextNames.h"
#include "store/config/Settings.h"
#include "ui/dialogs/ChoiceQuestion.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"

namespace mailer::pgp {

namespace {

using addrbook::Confirm;
using addrbook::MakeButton;
using addrbook::MakeNote;
using addrbook::Named;
using addrbook::Succeeded;
using addrbook::ToQt;

// The user must be able to read the whole list before agreeing to it.
constexpr std::size_t kMaxListedKeys = 10;
constexpr QSize kCellPadding{16, 8};

// Runs `work` beside the window and shows its error.
bool Work(QWidget* owner, const std::function<Status(std::stop_token)>& work) {
    return Succeeded(owner, addrbook::RunWithProgress(owner, NamedText::PgpKeysCaption,
                                                      [&](const addrbook::WorkControl& control) {
                                                          control.showStatus(GetLng(NamedText::PgpWaiting));
                                                          return work(control.stop);
                                                      }));
}

// Returns all user ids and the fingerprint.
std::string DescribeFully(const Key& key) {
    std::string text;
    for (const UserId& id : key.userIds) text += secure::CleanName(id.text) + "\n";
    return text + secure::GroupDigits(key.fingerprint) +
           (key.hasSecret ? "\n" + GetLng(NamedText::PgpWithSecret) : "");
}

std::string DescribeAll(const std::vector<Key>& keys) {
    std::vector<std::string> texts;
    for (const Key& key : keys)
        if (texts.size() < kMaxListedKeys) texts.push_back(DescribeFully(key));
    if (keys.size() > texts.size())
        texts.push_back(FormatText(NamedText::PgpMoreKeys, keys.size() - texts.size()));
    return Join(texts, "\n\n");
}

TextId StateOf(const Key& key) {
    if (key.isRevoked) return NamedText::PgpStateRevoked;
    if (key.isExpired) return NamedText::PgpStateExpired;
    if (key.isDisabled) return NamedText::PgpStateDisabled;
    if (!key.IsCertified()) return NamedText::PgpStateUnknown;
    return key.hasSecret ? NamedText::PgpStateOwn : NamedText::PgpStateCertified;
}

class KeyManager final : public QDialog {
public:
    KeyManager(Services& services, Gpg& gpg, QWidget* owner)
        : QDialog(owner),
          services_(services),
          gpg_(gpg),
          list_(Named<QTreeWidget>("lvKeys")),
          note_(MakeNote("lFingerprint", {})) {
        setObjectName("KeyManager");
        setWindowTitle(Lng(NamedText::PgpKeysCaption));
        list_->setAccessibleName(windowTitle());
        list_->setHeaderLabels({Lng(NamedText::PgpUserId), Lng(NamedText::PgpKeyId),
                                Lng(NamedText::PgpExpires), Lng(NamedText::PgpState)});
        list_->setRootIsDecorated(false);
        list_->setUniformRowHeights(true);
        list_->setSelectionMode(QAbstractItemView::ExtendedSelection);
        list_->header()->setStretchLastSection(false);
        list_->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
        list_->header()->setSectionResizeMode(0, QHeaderView::Stretch);
        note_->setTextInteractionFlags(Qt::TextSelectableByMouse);

        auto* buttons = new QHBoxLayout;
        buttons->addWidget(MakeButton("bGenerate", NamedText::PgpGenerate, [this] { Generate(); }));
        buttons->addWidget(MakeButton("bImport", NamedText::PgpImport, [this] { Import(); }));
        buttons->addWidget(export_ = MakeButton("bExport", NamedText::PgpExport, [this] { Export(); }));
        buttons->addWidget(certify_ = MakeButton("bCertify", NamedText::PgpCertify, [this] { Certify(); }));
        buttons->addWidget(delete_ = MakeButton("bDelete", NamedText::PgpDelete, [this] { Delete(); }));
        buttons->addStretch();
        buttons->addWidget(MakeButton("bClose", NamedText::PgpClose, [this] { accept(); }));
        auto* column = new QVBoxLayout(this);
        column->addWidget(list_, 1);
        column->addWidget(note_);
        column->addLayout(buttons);
        connect(list_, &QTreeWidget::itemSelectionChanged, this, &KeyManager::ShowSelection);
        resize(760, 440);
        RestorePlace();
    }

    bool Reload(const std::string& selected = {}) {
        Result<std::vector<Key>> keys = keys_;
        if (!Work(isVisible() ? this : parentWidget(),
                  [&](std::stop_token stop) { return StatusOf(keys = gpg_.ListKeys({}, stop)); }))
            return false;
        list_->clear();
        keys_ = std::move(*keys);
        std::ranges::stable_sort(keys_, LessNoCase(), &Key::Name);
        for (const Key& key : keys_) {
            auto* row = new QTreeWidgetItem(
                list_, {ToQt(key.Name()), ToQt(secure::GroupDigits(key.subkeys.front().id)),
                        key.expires ? ToQt(FormatLocalTime(*key.expires, DateStyle::Medium, DateStyle::None))
                                    : Lng(NamedText::PgpNever),
                        Lng(StateOf(key))});
            QFont font = list_->font();
            font.setBold(key.hasSecret);
            row->setFont(0, font);
            for (int column = 0; column < list_->columnCount(); ++column)
                row->setSizeHint(column, fontMetrics().size(0, row->text(column)) + kCellPadding);
            if (key.fingerprint == selected) list_->setCurrentItem(row);
        }
        ShowSelection();
        return true;
    }

    void done(int result) override {
        Settings& settings = services_.settings;
        const QRect place = PlaceOfForm(*this);
        settings.Set<"Digital Keys/Keys Left">(place.x());
        settings.Set<"Digital Keys/Keys Top">(place.y());
        settings.Set<"Digital Keys/Keys Width">(place.width());
        settings.Set<"Digital Keys/Keys Height">(place.height());
        QDialog::done(result);
    }

private:
    void RestorePlace() {
        const Settings& settings = services_.settings;
        const int left = settings.Get<"Digital Keys/Keys Left">(),
                  top = settings.Get<"Digital Keys/Keys Top">(),
                  width = settings.Get<"Digital Keys/Keys Width">(),
                  height = settings.Get<"Digital Keys/Keys Height">();
        if (left != setting_tables::kUnset && top != setting_tables::kUnset && width > 0 && height > 0 &&
            width <= QWIDGETSIZE_MAX && height <= QWIDGETSIZE_MAX)
            PlaceFormOnScreen(*this, {left, top, width, height});
    }

    std::vector<Key> Selected() const {
        std::vector<Key> keys;
        for (int i = 0; i < list_->topLevelItemCount(); ++i)
            if (list_->topLevelItem(i)->isSelected()) keys.push_back(keys_[i]);
        return keys;
    }

    void ShowSelection() {
        const std::vector<Key> keys = Selected();
        export_->setEnabled(!keys.empty());
        delete_->setEnabled(!keys.empty());
        certify_->setEnabled(keys.size() == 1 && keys[0].IsUsable() &&
                             !std::ranges::all_of(keys[0].userIds, &UserId::isCertified));
        note_->setText(keys_.empty() ? Lng(NamedText::PgpNoKeysYet)
                       : keys.size() == 1
                           ? Lng(NamedText::PgpFingerprint, secure::GroupDigits(keys[0].fingerprint))
                           : QString());
    }

    void Generate() {
        constexpr int kUsualYears = 5, kMostYears = 50;
        OkCancelDialog dialog(this, "GenerateKey", Lng(NamedText::PgpGenerateCaption));
        const Ref<TUser> account = services_.selection.Account();
        auto* name =
            Named<QLineEdit>("eName", account ? ToQt(account->Get(AccountProperty::FromName)) : QString());
        auto* address = Named<QLineEdit>(
            "eAddress", account ? ToQt(account->Get(AccountProperty::FromAddress)) : QString());
        auto* years = Named<QSpinBox>("eYears");
        years->setRange(0, kMostYears);
        years->setValue(kUsualYears);
        years->setSpecialValueText(Lng(NamedText::PgpUnlimited));
        auto *passphrase = Named<QLineEdit>("ePassphrase"), *repeated = Named<QLineEdit>("eRepeat");
        for (QLineEdit* field : {passphrase, repeated}) field->setEchoMode(QLineEdit::Password);
        name->setMinimumWidth(fontMetrics().averageCharWidth() * 40);
        auto* form = new QFormLayout;
        form->addRow(Lng(NamedText::PgpName), name);
        form->addRow(Lng(NamedText::PgpAddress), address);
        form->addRow(Lng(NamedText::PgpYears), years);
        form->addRow(Lng(NamedText::PgpPassphrase), passphrase);
        form->addRow(Lng(NamedText::PgpRepeat), repeated);
        dialog.Content().addLayout(form);
        name->setFocus();

        Result<std::string> made = std::string();
        dialog.canAccept = [&] {
            const std::string mail = address->text().trimmed().toStdString(),
                              owner = name->text().simplified().toStdString();
            const std::string userId = owner.empty() ? mail : owner + " <" + mail + ">",
                              secret = passphrase->text().toStdString();
            if (std::ranges::count(mail, '@') != 1 || mail.find_first_of("<> ") != mail.npos ||
                owner.find_first_of("<>") != owner.npos)
                return Succeeded(&dialog, Error(GetLng(NamedText::PgpBadUserId)));
            if (passphrase->text() != repeated->text())
                return Succeeded(&dialog, Error(GetLng(NamedText::PgpPassphrasesDiffer)));
            if (secret.empty() && !Confirm(&dialog, GetLng(NamedText::PgpAskNoPassphrase), Buttons::YesNo))
                return false;
            return Work(&dialog, [&, period = years->value()](std::stop_token stop) {
                return StatusOf(made = gpg_.Generate(userId, secret, period, stop));
            });
        };
        if (dialog.Run()) Reload(*made);
    }

    void Import() {
        TOpenDialog dialog;
        dialog.filter = Lng(NamedText::PgpKeyFiles);
        dialog.initialDir = ToQt(services_.settings.Get<"Last private key import path">());
        if (!dialog.Execute(this)) return;
        services_.settings.Set<"Last private key import path">(
            QFileInfo(dialog.fileName).path().toStdString());
        if (ImportKeys(gpg_, BodyOfPath(dialog.fileName.toStdString()), KeySource::File, this)) Reload();
    }

    void Export() {
        const std::vector<Key> keys = Selected();
        std::optional<int> withSecret = 0;
        if (std::ranges::all_of(keys, &Key::hasSecret))
            withSecret = AskWithChoices(
                this, {.name = "ExportKeys",
                       .caption = windowTitle(),
                       .text = Lng(NamedText::PgpAskExport),
                       .choices = {Lng(NamedText::PgpExportPublic), Lng(NamedText::PgpExportSecret)}});
        if (!withSecret) return;
        TSaveDialog dialog;
        dialog.filter = Lng(NamedText::PgpKeyFiles);
        dialog.defaultExtension = QStringLiteral("asc");
        dialog.initialDir = ToQt(services_.settings.Get<"Last save public key path">());
        dialog.fileName = ToQt(CleanFileName(keys[0].subkeys[0].id + (*withSecret ? "-secret.asc" : ".asc")));
        if (!dialog.Execute(this)) return;
        services_.settings.Set<"Last save public key path">(QFileInfo(dialog.fileName).path().toStdString());
        Work(this, [&, file = dialog.fileName.toStdString()](std::stop_token stop) {
            std::vector<std::string> fingerprints;
            for (const Key& key : keys) fingerprints.push_back(key.fingerprint);
            const Result<std::string> text = gpg_.Export(fingerprints, *withSecret, stop);
            return text ? PlainFiles().Replace(file, *text, platform::Previous::Drop) : text.error();
        });
    }

    void Certify() {
        const Key key = Selected().at(0);
        const TextId question = key.hasSecret ? NamedText::PgpAskOwn : NamedText::PgpAskCertify;
        if (Confirm(this, GetLng(question), Buttons::YesNo, DescribeFully(key)) &&
            Work(this, [&](std::stop_token stop) { return gpg_.CertifyLocally(key, stop); }))
            Reload(key.fingerprint);
    }

    void Delete() {
        const std::vector<Key> keys = Selected();
        std::string question = GetLng(NamedText::PgpAskDelete);
        if (std::ranges::any_of(keys, &Key::hasSecret))
            question += "\n\n" + GetLng(NamedText::PgpWarnDeleteSecret);
        if (!Confirm(this, question, Buttons::YesNo, DescribeAll(keys))) return;
        Work(this, [&](std::stop_token stop) {
            Status status;
            for (const Key& key : keys)
                if (status) status = gpg_.Delete(key, stop);
            return status;
        });
        gpg_.ForgetPassphrases();
        Reload();
    }

    Services& services_;
    Gpg& gpg_;
    std::vector<Key> keys_; // in the order of the rows
    QTreeWidget* const list_;
    QLabel* const note_;
    QPushButton *export_, *certify_, *delete_;
};

}

void LaunchPgpKeyManager(Services& services, Gpg& gpg, QWidget* owner) {
    KeyManager manager(services, gpg, owner);
    if (manager.Reload()) manager.exec();
}

bool ImportKeys(Gpg& gpg, const BodyRef& data, KeySource source, QWidget* owner) {
    Result<std::vector<Key>> keys = std::vector<Key>();
    if (!Work(owner, [&](std::stop_token stop) { return StatusOf(keys = gpg.Inspect(data, stop)); }))
        return false;
    if (source == KeySource::Mail && std::ranges::any_of(*keys, &Key::hasSecret))
        return Succeeded(owner, Error(GetLng(NamedText::PgpSecretInMail)));
    if (source == KeySource::Mail && keys->size() > kMaxListedKeys)
        return Succeeded(owner, Error(FormatText(NamedText::PgpTooManyInMail, keys->size())));
    if (!Confirm(owner, GetLng(NamedText::PgpAskImport), Buttons::YesNo, DescribeAll(*keys))) return false;
    Work(owner, [&](std::stop_token stop) { return gpg.Import(data, stop); });
    return true;
}

std::string ExportKeyForTemplate(Gpg& gpg, std::string_view userId) {
    if (QThread::currentThread() != qApp->thread()) return gpg.ExportPublicKeyArmored(userId).ValueOr({});
    // A window for the usual short wait would take the focus while the user is typing.
    constexpr std::chrono::milliseconds kWaitWithoutWindow(250);
    std::stop_source stop;
    std::future<Result<std::string>> running =
        std::async(std::launch::async, [&] { return gpg.ExportPublicKeyArmored(userId, stop.get_token()); });
    if (running.wait_for(kWaitWithoutWindow) != std::future_status::ready)
        Work(ActiveOwner(), [&](std::stop_token cancel) {
            const std::stop_callback onCancel(cancel, [&] { stop.request_stop(); });
            running.wait();
            return Status();
        });
    const Result<std::string> key = running.get();
    return Succeeded(ActiveOwner(), StatusOf(key)) ? *key : "";
}

}
