#include "msglist/list/QuickSearch.h"

#include <QApplication>
#include <QBoxLayout>
#include <QLineEdit>
#include <QTimer>
#include <QToolTip>

#include "core/Unicode.h"
#include "msglist/list/ListTabs.h"
#include "msglist/list/TextNames.h"
#include "store/folders/MailStore.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"
#include "ui/tree/XTreeView.h"
#include "ui/widgets/HistoryCombo.h"

namespace mailer::msglist {
namespace {

constexpr std::chrono::milliseconds kTypingPause{200};
constexpr int kRowsPerSlice = 10'000;
constexpr QRgb kFailedBackground = 0xC0392B;

}

const Command<QuickSearch> QuickSearch::kCommands[] = {
    {"QuickSearch"_id, &QuickSearch::TakeText}, {"QSearchNext"_id, &QuickSearch::Step},
    {"QSearchPrev"_id, &QuickSearch::Step},     {"QSearchFilter"_id, &QuickSearch::Filter},
    {"QSearchCut"_id, &QuickSearch::Edit},      {"QSearchCopy"_id, &QuickSearch::Edit},
    {"QSearchPaste"_id, &QuickSearch::Edit},    {"QSearchSelectAll"_id, &QuickSearch::Edit},
    {"HideQSearch"_id, &QuickSearch::Edit},
};

QuickSearch::QuickSearch(TMessageListFrame& frame)
    : frame_(frame),
      panel_(new QWidget(&frame)),
      edit_(new HistoryCombo(panel_)),
      runner_(*this, frame.Commands(), kCommands) {
    edit_->setObjectName(QStringLiteral("eSearch"));
    edit_->lineEdit()->setPlaceholderText(Lng(NamedText::ListQuickSearch));
    edit_->setAccessibleName(Lng(NamedText::ListQuickSearch));
    edit_->setToolTip(Lng(NamedText::ListQuickSearchScope));
    edit_->lineEdit()->setClearButtonEnabled(true);
    edit_->lineEdit()->setContextMenuPolicy(Qt::NoContextMenu); // The box itself has a menu.
    edit_->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    edit_->setMinimumWidth(edit_->fontMetrics().averageCharWidth() * 12);
    edit_->setMaximumWidth(edit_->fontMetrics().averageCharWidth() * 48);
    new QHBoxLayout(panel_);
    panel_->hide();

    typingTimer_.setSingleShot(true);
    typingTimer_.callOnTimeout([this] { RunQuickSearch(0); });
    sliceTimer_.callOnTimeout([this] { SearchSlice(); });
    QObject::connect(edit_, &QComboBox::editTextChanged, &typingTimer_, [this](const QString& text) {
        frame_.Commands().SetText("QuickSearch"_id, text.toStdString(), &runner_);
        if (!text.isEmpty()) return typingTimer_.start(kTypingPause);
        RunQuickSearch(0);
        if (frame_.Tabs().IsSearchSelected()) frame_.Tabs().CloseTab();
    });
    listWatcher_ = frame.stateChanged.Watch([this] { ShowFirstHit(); });
    folderWatcher_ = frame.GetSelection().folderChanged.Watch([this] { OfferHistory(); });
    OfferHistory();
}

void QuickSearch::OfferHistory() {
    MailStore& store = frame_.GetServices().store;
    const Ref<TUser> account = frame_.GetSelection().Account();
    edit_->FillCombo(store.History(account ? *account : store.Root()), "QuickSearch");
}

void QuickSearch::Open(const QString& typed) {
    if (!edit_->isVisible()) {
        panel_->layout()->addWidget(edit_);
        edit_->show();
        panel_->show();
    }
    edit_->setFocus();
    edit_->setEditText(typed);
}

void QuickSearch::Reset() {
    edit_->clearEditText();
    if (edit_->hasFocus()) Hide();
}

void QuickSearch::Hide() {
    panel_->hide();
    frame_.Tree().setFocus();
}

bool QuickSearch::HandleKey(const QObject* receiver, int key, Qt::KeyboardModifiers modifiers) {
    // With Alt, the arrows open the history.
    if (receiver != edit_ || modifiers & Qt::AltModifier) return false;
    if (key == Qt::Key_Return || key == Qt::Key_Enter)
        frame_.Fire("QSearchFilter"_id);
    else if (key == Qt::Key_Down || key == Qt::Key_Up)
        RunQuickSearch(key == Qt::Key_Down ? 1 : -1);
    else if (key == Qt::Key_Escape && !modifiers)
        Hide();
    else
        return false;
    return true;
}

void QuickSearch::RunQuickSearch(int step) {
    typingTimer_.stop();
    sliceTimer_.stop();
    folded_ = FoldCase(edit_->currentText().toStdString());
    if (folded_.empty()) return ShowOutcome(true);
    const TXTVNodes& nodes = frame_.Tree().Nodes();
    backwards_ = step < 0;
    next_ = nodes.SearchRows(nodes.GetFocused(), backwards_, step != 0, [](TreeNode) { return true; });
    remaining_ = nodes.GetCount();
    SearchSlice();
}

void QuickSearch::SearchSlice() {
    bool isFound = false;
    int rows = 0;
    next_ = frame_.Tree().Nodes().SearchRows(next_, backwards_, false, [&](TreeNode node) {
        if (remaining_ == 0 || ++rows > kRowsPerSlice) return true;
        --remaining_;
        const ListEntry* entry = frame_.Model().EntryAt(node);
        return isFound =
                   entry && entry->Texts(ListEntry::SenderName, ListEntry::ReplyToAddress).find(folded_) !=
                                folded_.npos;
    });
    if (!isFound && next_ && remaining_ > 0) return sliceTimer_.start(0);
    sliceTimer_.stop();
    if (isFound) frame_.Tree().SelectNode(next_);
    ShowOutcome(isFound);
}

void QuickSearch::ShowOutcome(bool isFound) {
    QPalette colors;
    if (!isFound) {
        colors.setColor(QPalette::Base, QColor(kFailedBackground));
        colors.setColor(QPalette::Text, Qt::white);
    }
    edit_->setPalette(colors);
    if (std::exchange(hasFailed_, !isFound) == !isFound) return;
    if (isFound) return QToolTip::hideText();
    QApplication::beep();
    // The text of the messages is not searched, which a user may expect.
    if (edit_->hasFocus())
        QToolTip::showText(edit_->mapToGlobal(QPoint(0, edit_->height())),
                           LiteralToolTip(Lng(NamedText::ListQuickSearchFailed)), edit_);
}

void QuickSearch::TakeText(TProperty& text) { edit_->setEditText(QString::fromStdString(text.GetText())); }

void QuickSearch::Step(TProperty& command) { RunQuickSearch(command.Id() == "QSearchNext"_id ? 1 : -1); }

void QuickSearch::Filter(TProperty&) {
    typingTimer_.stop();
    edit_->AddFromCombo();
    awaitsFilter_ = !edit_->currentText().isEmpty();
    frame_.Tabs().SelectSearch(edit_->currentText().toStdString());
    ShowFirstHit();
}

void QuickSearch::ShowFirstHit() {
    if (!awaitsFilter_ || frame_.Model().IsBusy()) return;
    awaitsFilter_ = false;
    QTimer::singleShot(0, panel_, [this] {
        TXTreeView& tree = frame_.Tree();
        if (tree.Nodes().RowCount() > 0) tree.SelectNode(tree.Nodes().RowToNode(0));
    });
}

void QuickSearch::Edit(TProperty& command) {
    QLineEdit& text = *edit_->lineEdit();
    if (command.Id() == "QSearchCut"_id) text.cut();
    if (command.Id() == "QSearchCopy"_id) text.copy();
    if (command.Id() == "QSearchPaste"_id) text.paste();
    if (command.Id() == "QSearchSelectAll"_id) text.selectAll();
    if (command.Id() == "HideQSearch"_id) Hide();
}

}
