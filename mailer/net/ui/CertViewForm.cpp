/*
 * Shows a certificate in a dialog with three pages: a summary, the list of its fields and the path
 * up to its root. ViewCertificate turns the DER texts into a chain with DescribeChain, and the
 * dialog only reads that chain. Index 0 is the certificate in question, and higher indexes are its
 * issuers. When the user adds a root, the dialog closes with kChanged, and ViewCertificate builds
 * a new chain and a new dialog, because the validity of the entries may have changed. An issuer is
 * shown by a nested call of the same function, which passes such a change outwards.
 */
#include "net/ui/CertViewForm.h"

#include <QDialog>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLabel>
#include <QPlainTextEdit>
#include <QPointer>
#include <QPushButton>
#include <QTabWidget>
#include <QTreeWidget>

#include "net/ui/CertificateChain.h"
#include "net/ui/TextNames.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/base/TextMemo.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/RunningDialogs.h"

namespace mailer {

namespace {

// The result with which the viewer asks to be shown again with fresh data.
constexpr int kChanged = 6;

// Returns the widget with its own type, so that it can be created, named and used in one
// expression.
template <class T>
T* Named(const char* name, T* widget) {
    widget->setObjectName(name);
    return widget;
}

QLabel* Paragraph(const QString& text) {
    QLabel* label = MakeLiteralLabel(text);
    label->setWordWrap(true);
    label->setMinimumWidth(1); // A certificate's names must not make the window wide.
    label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    return label;
}

QPlainTextEdit* ReadOnlyText(const char* name, TextId title) {
    auto* text = Named(name, new TextMemo);
    text->setAccessibleName(Lng(title));
    text->setReadOnly(true);
    return text;
}

QIcon GlyphOf(const CertificateInfo& info) {
    // An entry without DER is an issuer that was not found. It is never valid, and it gets the
    // question mark because nothing is known to be wrong with it.
    return Glyph(info.isValid ? "dialog_ok" : info.der.empty() ? "dialog_question" : "dialog_error");
}

class TCertViewForm final : public QDialog {
public:
    TCertViewForm(std::vector<CertificateInfo> chain, TrustedRoots& roots, QWidget* owner)
        : QDialog(owner), chain_(std::move(chain)), roots_(roots) {
        setObjectName("TCertViewForm");
        setWindowTitle(Lng(NamedText::CertCaption));
        auto* pages = Named("PageControl", new QTabWidget);
        pages->addTab(MakeGeneral(), Lng(Text::General));
        pages->addTab(MakeDetails(), Lng(NamedText::CertDetails));
        pages->addTab(MakePath(), Lng(NamedText::CertPath));
        auto* buttons = new QDialogButtonBox;
        QPushButton* ok = Named("bOK", buttons->addButton(Lng(Text::OK), QDialogButtonBox::AcceptRole));
        connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
        // Without the callback there is nothing to call, so the button is not even created.
        if (roots_.addToAddressBook) {
            QPushButton* add = Named("bAddToAddrBook", buttons->addButton(Lng(NamedText::CertAddToBook),
                                                                          QDialogButtonBox::ActionRole));
            connect(pages, &QTabWidget::currentChanged, add, [add](int page) { add->setVisible(page == 0); });
            connect(add, &QPushButton::clicked, this, [this] { AddToAddressBook(); });
        }
        auto* all = new QVBoxLayout(this);
        all->addWidget(pages);
        all->addWidget(buttons);
        ok->setDefault(true); // This has an effect only once the button is inside the dialog.
        resize(600, 480);
    }

private:
    QWidget* MakeGeneral() const {
        const CertificateInfo& info = chain_.front();
        auto* page = Named("tsGeneral", new QWidget);
        auto* form = new QFormLayout(page);
        auto* picture = new QLabel;
        picture->setPixmap(GlyphOf(info).pixmap(32, 32));
        // For an invalid certificate the general verdict comes first, then an empty line and the
        // reason found by the verification.
        QLabel* status =
            Named("lGeneralStatus",
                  Paragraph(info.isValid ? info.status : Lng(NamedText::CertInvalid) + "\n\n" + info.status));
        QFont bold = status->font();
        bold.setBold(true);
        status->setFont(bold);
        form->addRow(picture, status);
        for (const QString& statement : info.qualifiedStatements) form->addRow(Paragraph(statement));
        const auto has = [&](CertificateInfo::Purpose purpose) {
            return Lng(info.purposes[purpose] ? NamedText::CertYes : NamedText::CertNo);
        };
        // The inner text takes the three answers and becomes the argument of the outer one. The
        // purposes are worked out apart from validity, so an invalid certificate still lists them,
        // but as recognised and not as usable.
        form->addRow(Paragraph(Lng(info.isValid ? NamedText::CertUsableFor : NamedText::CertRecognisedFor,
                                   Lng(NamedText::CertPurposes, has(CertificateInfo::kEncryption),
                                       has(CertificateInfo::kSignatures), has(CertificateInfo::kTls)))));
        form->addRow(Lng(NamedText::CertIssuedTo), Paragraph(info.name));
        form->addRow(Lng(NamedText::CertIssuedBy), Paragraph(info.issuer));
        form->addRow(Lng(NamedText::CertValidFrom),
                     Paragraph(Lng(NamedText::CertPeriod, info.validFrom, info.validTo)));
        // A token is the more precise answer, so HasPrivateKey is asked only if no token is named.
        // At most one row is added.
        if (const std::string token = roots_.DescribeToken(info.der); !token.empty())
            form->addRow(Named("lPrivateKey", Paragraph(QString::fromStdString(token))));
        else if (roots_.HasPrivateKey(info.der))
            form->addRow(Named("lPrivateKey", Paragraph(Lng(NamedText::CertHasPrivateKey))));
        form->setVerticalSpacing(14);
        return page;
    }

    QWidget* MakeDetails() const {
        auto* list = Named("lvDetails", new QTreeWidget);
        list->setAccessibleName(Lng(NamedText::CertDetails));
        list->setRootIsDecorated(false);
        list->setHeaderLabels({Lng(NamedText::CertField), Lng(NamedText::CertValue)});
        list->setColumnWidth(0, 200);
        // The list shows only the first line of a value, and the user role keeps all of it for the
        // text below. A value "a\nb" is listed as "a" and shown in full once it is selected.
        const auto add = [list](const QString& name, const QString& value) {
            (new QTreeWidgetItem(list, {name, value.section(u'\n', 0, 0)}))->setData(0, Qt::UserRole, value);
        };
        // Field names are text identifiers and need Lng, while the names of extensions are already
        // finished text.
        for (const auto& [name, value] : chain_.front().fields) add(Lng(name), value);
        for (const auto& [name, value] : chain_.front().extensions) add(name, value);
        QPlainTextEdit* text = ReadOnlyText("mDetails", NamedText::CertValue);
        // The item is null when the list has no current one, and the last text then stays. With
        // `text` as the context, the connection ends when that widget is destroyed.
        connect(list, &QTreeWidget::currentItemChanged, text, [text](QTreeWidgetItem* item) {
            if (item) text->setPlainText(item->data(0, Qt::UserRole).toString());
        });
        auto* page = Named("tsDetails", new QWidget);
        auto* all = new QVBoxLayout(page);
        all->addWidget(list, 2);
        all->addWidget(text, 1);
        return page;
    }

    QWidget* MakePath() {
        auto* tree = Named("tvPath", new QTreeWidget);
        tree->setAccessibleName(Lng(NamedText::CertPath));
        tree->setHeaderHidden(true);
        tree->setRootIsDecorated(false);
        tree->setItemsExpandable(false);
        QTreeWidgetItem* node = tree->invisibleRootItem();
        // Runs from the root down to index 0, each item becoming the child of the one before: a
        // chain of three gives 2, 1, 0. The test comes before the decrement, so the unsigned index
        // does not wrap inside the body. Afterwards `node` is the item of the certificate in
        // question.
        for (std::size_t i = chain_.size(); i-- > 0;) {
            node = new QTreeWidgetItem(node, {chain_[i].name});
            node->setIcon(0, GlyphOf(chain_[i]));
            node->setData(0, Qt::UserRole, uint(i));
        }
        // The user cannot open or close branches here, so they have to be expanded once all the
        // items exist.
        tree->expandAll();
        auto* view = Named("bView", new QPushButton(Lng(NamedText::CertView)));
        auto* trust = Named("bAddTrustedRoot", new QPushButton(Lng(NamedText::TrustAdd)));
        QPlainTextEdit* status = ReadOnlyText("mStatus", NamedText::CertStatus);
        connect(tree, &QTreeWidget::currentItemChanged, status,
                [this, view, trust, status](QTreeWidgetItem* item) {
                    if (!item) return;
                    selected_ = item->data(0, Qt::UserRole).toUInt();
                    const CertificateInfo& info = chain_[selected_];
                    // Index 0 is the certificate that this dialog already shows, and an issuer
                    // that was not found has nothing to open.
                    view->setEnabled(selected_ > 0 && !info.der.empty());
                    // Only a root that fails verification can gain from being trusted. The entry
                    // for a missing issuer is not marked as self-issued, so it cannot get here
                    // either.
                    trust->setEnabled(info.isSelfIssued && !info.isValid);
                    status->setPlainText(info.status);
                });
        // This has to follow the connection above: the handler then sets selected_, both buttons
        // and the status for the first display.
        tree->setCurrentItem(node);
        // click() does nothing on a disabled button, so a double click obeys the same conditions
        // as the button.
        connect(tree, &QTreeWidget::itemDoubleClicked, view, &QPushButton::click);
        connect(view, &QPushButton::clicked, this, [this] { ViewSelected(); });
        connect(trust, &QPushButton::clicked, this, [this] { TrustSelected(); });

        auto* buttons = new QHBoxLayout;
        buttons->addStretch();
        buttons->addWidget(view);
        buttons->addWidget(trust);
        auto* page = Named("tsPath", new QWidget);
        auto* all = new QVBoxLayout(page);
        all->addWidget(tree, 2);
        all->addLayout(buttons);
        all->addWidget(new QLabel(Lng(NamedText::CertStatus)));
        all->addWidget(status, 1);
        return page;
    }

    // Opens the selected issuer with the rest of the chain as candidates for its own issuers; with
    // index 1 of three, entries 1 and 2 are passed. A missing issuer adds an empty text, which
    // DescribeChain skips as unreadable. A true result also means that this dialog, the owner,
    // still exists and can be closed with kChanged.
    void ViewSelected() {
        std::vector<std::string> certificates;
        for (std::size_t i = selected_; i < chain_.size(); ++i) certificates.push_back(chain_[i].der);
        if (ViewCertificate(certificates, roots_, this)) done(kChanged);
    }

    void AddToAddressBook() {
        const CertificateInfo& info = chain_[chain_[selected_].der.empty() ? 0 : selected_];
        // Filing a certificate does not change what is trusted, so the dialog stays open with its
        // chain whatever the outcome.
        const Result<std::string> report = roots_.addToAddressBook(info.der);
        report ? ShowMessage(this, QString::fromStdString(*report)) : ShowError(this, report.error());
    }

    void TrustSelected() {
        // A root can be on the user's list and still be invalid, for example because it has
        // expired. Adding it again would not help.
        if (chain_[selected_].isTrustedRoot)
            return ShowMessage(this, Lng(NamedText::CertAlreadyTrusted), PromptIcon::Warning);
        const Prompt question{.text = GetLng(NamedText::CertAskTrustRoot),
                              .buttons = Buttons::YesNo,
                              .icon = PromptIcon::Warning,
                              .preset = Answer::No};
        if (ShowConfirmation(this, question) != Answer::Yes) return;
        // On success the dialog closes, so that ViewCertificate verifies the chain again with the
        // new root. On failure it stays open and nothing is rebuilt.
        const Status added = roots_.AddTrustedRoot(chain_[selected_].der);
        added ? done(kChanged) : ShowError(this, added.error());
    }

    const std::vector<CertificateInfo> chain_; // never empty
    TrustedRoots& roots_;
    // An index into chain_, kept in step with the current item of the path page.
    std::size_t selected_ = 0;
};

}

bool ViewCertificate(const std::vector<std::string>& certificates, TrustedRoots& roots, QWidget* owner) {
    // Tells an owner that was destroyed meanwhile from one that was null from the start.
    const QPointer keptOwner(owner);
    // Another round starts only after kChanged, so `changed` is true from the second round on. If
    // the user adds a root and then closes the new dialog with OK, the first result is 6, the
    // second is not, and true is returned.
    for (bool changed = false;; changed = true) {
        // The authorities are read anew in each round, since the previous one may have added a
        // root.
        std::vector<CertificateInfo> chain = DescribeChain(certificates, roots.TrustedAuthorities());
        if (chain.empty()) return changed;
        TCertViewForm form(std::move(chain), roots, owner);
        RunLocalDialog(form);
        // Comes before the result is looked at: callers take true as a promise that the owner
        // exists, even if a root was added.
        if (owner && !keptOwner) return false;
        if (form.result() != kChanged) return changed;
    }
}

}
