#include "net/ui/TlsTrustForm.h"

#include <QApplication>
#include <QDialog>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QLabel>
#include <QPointer>
#include <QPushButton>
#include <QTimer>
#include <algorithm>

#include "net/ui/CertificateChain.h"
#include "net/ui/TextNames.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/AccountWindows.h"

namespace mailer {

namespace {

class TTlsTrustForm final : public QDialog {
public:
    TTlsTrustForm(const net::TrustQuestion& question, TrustedRoots& roots, std::chrono::milliseconds limit,
                  QWidget* owner, bool isFromPlugin = false)
        : QDialog(owner) {
        constexpr int kPictureSize = 48, kTextWidth = 500, kHalfFingerprint = 48;
        setObjectName("TTlsTrustForm");
        setWindowTitle(Lng(NamedText::TrustCaption));
        auto* picture = new QLabel;
        picture->setPixmap(Glyph("dialog_warning").pixmap(kPictureSize, kPictureSize));
        const TextId reason = question.verdict == net::Verdict::RootNotTrusted ? NamedText::TrustRootUnknown
                                                                               : NamedText::TrustRootMissing;
        // Such a certificate is only asked about because of its name.
        const bool isTrusted =
            std::ranges::count(roots.TrustedAuthorities(), question.certificates.front()) > 0;
        QStringList reasons;
        if (!isTrusted) reasons << Lng(reason);
        if (question.isForOtherHost) reasons << Lng(NamedText::TrustOtherHost);
        if (question.wasValidBefore) reasons.prepend(Lng(NamedText::TrustWasValid));
        const QString fingerprint =
            Fingerprint(question.certificates.front()).insert(kHalfFingerprint, u'\n');
        QLabel* caption =
            MakeLiteralLabel(isFromPlugin ? Lng(NamedText::TrustPluginText) + "\n\n" + fingerprint
                                          : reasons.join("\n\n") + "\n\n" +
                                                Lng(NamedText::TrustText, question.host, fingerprint));
        caption->setObjectName("lCaption");
        caption->setWordWrap(true);
        caption->setMinimumWidth(kTextWidth);
        caption->setTextInteractionFlags(Qt::TextSelectableByMouse);
        auto* query = new QLabel(Lng(NamedText::TrustContinue));
        query->setObjectName("lQuery");

        auto* buttons = new QDialogButtonBox(this);
        const auto add = [&](const char* name, TextId text, QDialogButtonBox::ButtonRole role, auto action) {
            QPushButton* button = buttons->addButton(Lng(text), role);
            button->setObjectName(name);
            connect(button, &QPushButton::clicked, this, action);
            return button;
        };
        add("bViewCert", NamedText::TrustView, QDialogButtonBox::ResetRole, [this, &question, &roots] {
            timer_.stop();
            if (ViewCertificate(question.certificates, roots, this)) done(int(TrustChoice::RootAdded));
        });
        add("bAddToTrusted", NamedText::TrustAdd, QDialogButtonBox::ResetRole,
            [this] { done(int(TrustChoice::AddToTrusted)); });
        QPushButton* ok =
            add("bOK", Text::OK, QDialogButtonBox::AcceptRole, [this] { done(int(TrustChoice::Continue)); });
        QPushButton* cancel =
            add("bCancel", Text::Cancel, QDialogButtonBox::RejectRole, [this] { reject(); });

        auto* grid = new QGridLayout(this);
        grid->setSpacing(14);
        grid->addWidget(picture, 0, 0, Qt::AlignTop);
        grid->addWidget(caption, 0, 1);
        grid->addWidget(query, 1, 1);
        grid->addWidget(buttons, 2, 0, 1, 2);
        if (isFromPlugin) { // There is no connection to continue.
            ok->hide();
            query->hide();
        }
        cancel->setDefault(true);
        cancel->setFocus();
        connect(&timer_, &QTimer::timeout, this, &QDialog::reject);
        timer_.start(limit);
    }

private:
    QTimer timer_;
};

}

TrustChoice ShowTlsTrust(const net::TrustQuestion& question, TrustedRoots& roots,
                         std::chrono::milliseconds limit) {
    static_assert(int(TrustChoice::Refuse) == QDialog::Rejected);
    QWidget* const modal = QApplication::activeModalWidget();
    if (question.certificates.empty() || (modal && !modal->property(kWaitsForServer).toBool()))
        return TrustChoice::NotAsked;
    // The dialog is on the heap because its owner may be destroyed while it is open.
    const QPointer dialog = new TTlsTrustForm(question, roots, limit, modal ? modal : ActiveOwner());
    const auto choice = TrustChoice(dialog->exec());
    delete dialog;
    return choice;
}

bool ShowTrustQuestion(const std::string& certificate, TrustedRoots& roots, std::chrono::milliseconds limit) {
    net::TrustQuestion question{};
    question.certificates = {certificate};
    const QPointer dialog = new TTlsTrustForm(question, roots, limit, ActiveOwner(), true);
    const auto choice = TrustChoice(dialog->exec());
    delete dialog;
    return choice == TrustChoice::AddToTrusted || choice == TrustChoice::RootAdded;
}

}
