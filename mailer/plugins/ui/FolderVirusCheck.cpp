#include "plugins/ui/FolderVirusCheck.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QLabel>
#include <QLocale>
#include <QPlainTextEdit>
#include <QProgressBar>
#include <QPushButton>
#include <QStackedWidget>
#include <QVBoxLayout>
#include <map>

#include "msglist/selector/FolderView.h"
#include "plugins/antivirus/FolderCheck.h"
#include "plugins/ui/TextNames.h"
#include "settings/preferences/PageSection.h"
#include "store/folders/MailStore.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/base/TextMemo.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/pages/Rows.h"
#include "ui/pages/SettingsPage.h"
#include "ui/pages/TextNames.h"
#include "ui/shell/CommandFolder.h"
#include "ui/shell/RunInBackground.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"

namespace mailer::plugins {

namespace {

constexpr TextId kVirusActions[] = {NamedText::AvRemoveParts, NamedText::AvCure, NamedText::AvDelete,
                                    NamedText::AvMoveToQuarantine};

constexpr PageRow kSetup[] = {
    rows::Button("bSelectAll", NamedText::AvSelectAll),
    rows::SameLine(rows::Button("bDeselectAll", NamedText::AvDeselectAll)),
    {.kind = PageRow::Combo,
     .name = "cbAction",
     .caption = NamedText::AvIfDetected,
     .choices = kVirusActions},
    rows::Plain(PageRow::Check, "cbCompress", NamedText::AvCompact),
};

constexpr PageRow kProgress[] = {
    rows::Plain(PageRow::Custom, "pnBars"),
    rows::Plain(PageRow::Value, "lChecked", NamedText::AvChecked),
    rows::Plain(PageRow::Value, "lFound", NamedText::AvFound),
};

class InfectedColumns final : public TXTVFolderColumns {
public:
    static constexpr int kInfected = 100;
    using TXTVFolderColumns::TXTVFolderColumns;

    std::map<std::uint32_t, int> infected; // by folder number

    QString GetText(TreeNode node, NodeData data, int column) const override {
        if (column != kInfected) return TXTVFolderColumns::GetText(node, data, column);
        return InfectedIn(data) ? QLocale().toString(InfectedIn(data)) : QString();
    }
    QString GetHint(TreeNode node, NodeData data, int column) const override {
        const QString hint = TXTVFolderColumns::GetHint(node, data, column);
        return hint.isEmpty() || !InfectedIn(data)
                   ? hint
                   : hint + u'\t' + Lng(Text::InfectedCount, InfectedIn(data));
    }
    QString GetCaption(int column) const override {
        return column == kInfected ? Lng(Text::Infected) : TXTVFolderColumns::GetCaption(column);
    }
    void GetCellLook(TreeNode node, NodeData data, int column, TreeLook& look) const override {
        TXTVFolderColumns::GetCellLook(node, data, column == kInfected ? FolderColumn::OwnTotal : column,
                                       look);
    }
    Qt::Alignment GetCaptionAlignment(int column) const override {
        return TXTVFolderColumns::GetCaptionAlignment(column == kInfected ? FolderColumn::OwnTotal : column);
    }

    bool IsLess(NodeData a, NodeData b, int column) const {
        if (column == kInfected) return InfectedIn(a) < InfectedIn(b);
        const TMailFolder *first = FolderOf(a), *second = FolderOf(b);
        return first && second && Compare(*first, *second, column) < 0;
    }

private:
    int InfectedIn(NodeData data) const {
        const auto found = infected.find(std::uint32_t(data.Key()));
        return found == infected.end() ? 0 : found->second;
    }
};

class TAVDoctorForm final : public QDialog {
public:
    TAVDoctorForm(Services& services, const AntiVirus& antiVirus, QWidget* owner)
        : QDialog(owner),
          services_(services),
          antiVirus_(antiVirus),
          tree_(new FolderView(services.store, std::make_unique<InfectedColumns>(services.store))),
          setup_(new SettingsPage("Default", kSetup, services.secrets)),
          progress_(new SettingsPage("Progress", kProgress, services.secrets)) {
        setObjectName("TAVDoctorForm");
        setWindowTitle(Lng(NamedText::AvCaption));
        BuildTree();
        BuildPages();
        auto* buttons = new QDialogButtonBox;
        start_ = buttons->addButton(QString(), QDialogButtonBox::ActionRole);
        start_->setObjectName("bStart");
        cancel_ = buttons->addButton(QString(), QDialogButtonBox::RejectRole);
        cancel_->setObjectName("bCancel");
        QPushButton* help = buttons->addButton(Lng(NamedText::PageHelp), QDialogButtonBox::HelpRole);
        help->setObjectName("bHelp");
        connect(help, &QPushButton::clicked, this, [this] { preferences::ShowHelp(services_); });
        connect(start_, &QPushButton::clicked, this,
                [this] { book_->currentWidget() == setup_ ? Start() : ShowPage(setup_); });
        connect(cancel_, &QPushButton::clicked, this, &QDialog::reject);
        auto* column = new QVBoxLayout(this);
        column->addWidget(tree_, 1);
        column->addWidget(book_);
        column->addWidget(buttons);
        resize(640, 560);
        ShowPage(setup_);
    }
    ~TAVDoctorForm() override { stop_.request_stop(); }

    void reject() override {
        if (book_->currentWidget() != progress_) return QDialog::reject();
        std::stop_source stop = stop_;
        if (ShowConfirmation(this, {.text = GetLng(NamedText::AvAbort),
                                    .buttons = Buttons::YesNo,
                                    .icon = PromptIcon::Question,
                                    .preset = Answer::No}) == Answer::Yes)
            stop.request_stop();
    }

private:
    InfectedColumns& Columns() { return static_cast<InfectedColumns&>(tree_->Columns()); }

    void BuildTree() {
        tree_->setObjectName("xtFolders");
        for (const int column : {int(FolderColumn::Name), int(FolderColumn::OwnTotal)})
            Columns().AddColumn(column);
        Columns().AddColumn(InfectedColumns::kInfected,
                            Columns().WidthForCaption(InfectedColumns::kInfected));
        Columns().SetStretchedColumn(FolderColumn::Name);
        tree_->SetShowHeader(true);
        tree_->SetOption(xtoHeaderClickSort, true);
        tree_->SetOption(xtoCheckChildren, true);
        Columns().onSortChanged = [this](const std::vector<int>&) {
            tree_->Nodes().SortChildren(
                kNoNode, true, [this, key = Columns().PrimarySortKey()](NodeData a, NodeData b) {
                    return key > 0 ? Columns().IsLess(a, b, key) : Columns().IsLess(b, a, -key);
                });
        };
        tree_->ShowTree(
            {.isListed = [](const TMailFolder& folder) { return folder.Account().IsAccessible(); },
             .hasCheckBox = [](const TMailFolder&) { return true; },
             .expandAsStored = true});
        if (const TMailFolder* folder = CommandFolder(services_); folder && tree_->SelectFolder(*folder))
            tree_->Nodes().SetCheckedTree(tree_->FindRow(folder->Number()), true);
    }

    void BuildPages() {
        for (const bool checks : {true, false})
            connect(&setup_->Get<QPushButton>(checks ? "bSelectAll" : "bDeselectAll"), &QPushButton::clicked,
                    this, [this, checks] { tree_->Nodes().SetCheckedTree(kNoNode, checks); });
        setup_->Get<QComboBox>("cbAction")
            .setCurrentIndex(int(FolderCheck::DefaultAction(antiVirus_.GetSettings().action)));
        setup_->Get<QCheckBox>("cbCompress").setChecked(true);
        const std::pair<QWidget*, const char*> bars[] = {{folderLabel_, "lCurFolder"},
                                                         {folderBar_, "pbCurFolder"},
                                                         {new QLabel(Lng(NamedText::AvOverall)), "lTotal"},
                                                         {totalBar_, "pbTotal"}};
        for (const auto& [widget, name] : bars) {
            widget->setObjectName(name);
            progress_->Get<QWidget>("pnBars").layout()->addWidget(widget);
        }
        log_->setObjectName("eLog");
        log_->setReadOnly(true);
        log_->setAccessibleName(windowTitle());
        for (QWidget* page : std::initializer_list<QWidget*>{setup_, progress_, log_}) book_->addWidget(page);
    }

    void ShowPage(QWidget* page) {
        book_->setCurrentWidget(page);
        tree_->setEnabled(page != progress_);
        start_->setEnabled(page != progress_);
        start_->setText(Lng(page == log_ ? TextId(NamedText::AvNewScan) : NamedText::AvStart));
        cancel_->setText(Lng(page == log_ ? TextId(NamedText::AvClose) : Text::Cancel));
        (page == setup_ ? start_ : cancel_)->setDefault(true);
        if (page != setup_) cancel_->setFocus();
    }

    // Returns a callback for the checking thread that calls `show` on the main thread, unless the dialog is
    // gone.
    template <class... Arguments>
    auto Posted(void (TAVDoctorForm::*show)(Arguments...)) {
        return [&queue = services_.mainQueue, form = QPointer(this), show](Arguments... arguments) {
            queue.Post([=] {
                if (form) (form.data()->*show)(arguments...);
            });
        };
    }

    void Start() {
        FolderCheck check{.action = FolderCheck::Action(setup_->Get<QComboBox>("cbAction").currentIndex()),
                          .compacts = setup_->Get<QCheckBox>("cbCompress").isChecked()};
        expected_.clear();
        int total = 0;
        for (const TMailFolder* folder : tree_->CheckedFolders()) {
            if (!folder->HasMessageBase() || folder->IsVirtual()) continue;
            check.folders.push_back(folder->Handle());
            total += expected_[folder->Number()] = folder->GetCounts().total;
        }
        if (check.folders.empty()) return ShowMessage(this, Lng(NamedText::AvNoFolders), PromptIcon::Error);
        check.folderBegun = Posted(&TAVDoctorForm::BeginFolder);
        check.messageChecked = Posted(&TAVDoctorForm::CountMessage);
        check.found = Posted(&TAVDoctorForm::AddFinding);
        check.compacting = Posted(&TAVDoctorForm::ShowCompacting);
        checked_ = infected_ = unchecked_ = 0;
        Columns().infected.clear();
        log_->clear();
        total_ = total;
        ShowCounts();
        ShowPage(progress_);
        stop_ = {};
        RunInBackground(
            services_.executor, this,
            [check, &antiVirus = antiVirus_, stop = stop_.get_token()] { check.Run(antiVirus, stop); },
            [this](const Status& ended) {
                Finish();
                if (!ended) ShowError(this, ended.error());
            });
    }

    void BeginFolder(std::uint32_t number, std::size_t messages) {
        const TMailFolder* folder = services_.store.FindFolderByNumber(number);
        if (folder) tree_->SelectFolder(*folder);
        folderLabel_->setText(Lng(NamedText::AvCurrentFolder) + ' ' +
                              QString::fromStdString(folder ? folder->GetDisplayName() : ""));
        folderBar_->setRange(0, std::max(int(messages), 1));
        folderBar_->setValue(0);
        total_ += int(messages) - expected_[number];
    }

    void CountMessage() {
        ++checked_;
        folderBar_->setValue(folderBar_->value() + 1);
        ShowCounts();
    }

    void AddFinding(std::uint32_t folder, bool isInfected, std::string text) {
        ++(isInfected ? infected_ : unchecked_);
        if (isInfected) ++Columns().infected[folder];
        tree_->Nodes().NodeChanged(tree_->FindRow(folder));
        log_->appendPlainText(QString::fromStdString(text));
        ShowCounts();
    }

    void ShowCompacting() {
        folderLabel_->setText(Lng(NamedText::AvCompacting));
        folderBar_->setRange(0, 0);
    }

    void ShowCounts() {
        totalBar_->setRange(0, std::max(total_, 1));
        totalBar_->setValue(checked_);
        progress_->Get<QLabel>("lChecked").setText(QLocale().toString(checked_));
        progress_->Get<QLabel>("lFound").setText(QLocale().toString(infected_ + unchecked_));
    }

    void Finish() {
        if (stop_.stop_requested()) log_->appendPlainText(Lng(NamedText::AvAborted));
        if (unchecked_ > 0) log_->appendPlainText(Lng(NamedText::AvUncheckedCount, unchecked_));
        log_->appendPlainText(Lng(NamedText::AvFinished, infected_, std::max(checked_ - unchecked_, 0)));
        ShowPage(log_);
        log_->moveCursor(QTextCursor::End);
    }

    Services& services_;
    const AntiVirus& antiVirus_;
    FolderView* const tree_;
    SettingsPage *const setup_, *const progress_;
    QStackedWidget* const book_ = new QStackedWidget;
    QLabel* const folderLabel_ = MakeLiteralLabel({});
    QProgressBar *const folderBar_ = new QProgressBar, *const totalBar_ = new QProgressBar;
    QPlainTextEdit* const log_ = new TextMemo;
    QPushButton *start_ = nullptr, *cancel_ = nullptr;
    std::stop_source stop_;
    std::map<std::uint32_t, int> expected_; // The folders' counts at the start.
    int total_ = 0, checked_ = 0, infected_ = 0, unchecked_ = 0;
};

}

void OpenFolderVirusCheck(Services& services, const AntiVirus& antiVirus, QWidget* owner) {
    const QPointer dialog = new TAVDoctorForm(services, antiVirus, owner);
    dialog->exec();
    delete dialog;
}

}
