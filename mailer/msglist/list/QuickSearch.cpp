#include "msglist/list/QuickSearch.h"

#include <QApplication>
#include <QBoxLayout>
#include <QLineEdit>
#include <QTimer>
#include <QToolTip>

#include "msglist/list/ListTabs.h"
#include "msglist/list/MessageLists.h"
#include "msglist/list/TextNames.h"
#include "store/folders/MailStore.h"
#include "ui/base/Clipboard.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"
#include "ui/tree/XTreeView.h"
#include "ui/widgets/HistoryCombo.h"

namespace mailer::msglist {
namespace {

constexpr std::chrono::milliseconds kTypingPause{200};
// Up to this size a list is searched on the main thread, in a few milliseconds.
constexpr std::size_t kSearchedAtOnce = 2000;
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
    QObject::connect(edit_, &QComboBox::editTextChanged, &typingTimer_, [this](const QString& text) {
        frame_.Commands().SetText("QuickSearch"_id, text.toStdString(), &runner_);
        startedAt_ = IdOf(frame_.Model().GetExpectedFocus());
        hasStepped_ = false;
        if (!text.isEmpty()) return typingTimer_.start(kTypingPause);
        RunQuickSearch(0);
        if (frame_.Tabs().IsSearchSelected()) frame_.Tabs().CloseTab();
    });
    listWatcher_ = frame.stateChanged.Watch([this] { ListChanged(); });
    folderWatcher_ = frame.GetSelection().folderChanged.Watch([this] {
        search_.request_stop(); // Its result, and the colour of a failure, are about the folder before.
        ShowOutcome(true);
        OfferHistory();
    });
    modelWatcher_ = frame.Model().changed.Watch([this] { hits_.reset(); });
    OfferHistory();
}

void QuickSearch::OfferHistory() {
    MailStore& store = frame_.GetServices().store;
    const Ref<TUser> account = frame_.GetSelection().Account();
    edit_->FillCombo(store.History(account ? *account : store.Root()), "QuickSearch");
}

QuickSearch::~QuickSearch() { search_.request_stop(); }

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
    if (edit_->window() != frame_.window()) frame_.activateWindow(); // from a floating toolbar
}

bool QuickSearch::HandleKey(const QObject* receiver, int key, Qt::KeyboardModifiers modifiers) {
    // With Alt, the arrows open the history.
    if (receiver != edit_ || modifiers & Qt::AltModifier) return false;
    if (key == Qt::Key_Return || key == Qt::Key_Enter) {
        if (!hasStepped_ || !frame_.Tabs().IsSearchSelected())
            frame_.Fire("QSearchFilter"_id);
        else if (frame_.isVisible()) // A message window without its list shows the message already.
            frame_.Fire("OpenMessage"_id);
    } else if (key == Qt::Key_Down || key == Qt::Key_Up) {
        RunQuickSearch(key == Qt::Key_Down ? 1 : -1);
        hasStepped_ = true;
    } else if (key == Qt::Key_Escape && !modifiers) {
        Hide();
    } else {
        return false;
    }
    return true;
}

void QuickSearch::RunQuickSearch(int step) {
    typingTimer_.stop();
    search_.request_stop();
    if (step != 0) startedAt_ = IdOf(frame_.Model().GetExpectedFocus());
    backwards_ = step < 0;
    skipsFocused_ = step != 0;
    const std::string typed = edit_->currentText().toStdString();
    if (std::exchange(typed_, typed) != typed) hits_.reset();
    const SearchWords words(typed);
    if (words.Words().empty()) return ShowOutcome(true);
    if (hits_) return ShowNextHit();

    const TXTMessages& model = frame_.Model();
    const auto entries =
        std::make_shared<const Entries>(model.Holder() ? model.Holder()->GetEntries() : Entries());
    const auto find = [entries, texts = model.Texts(), words](std::stop_token stop) {
        return FindText(*texts, *entries, EntryTexts::SenderName, EntryTexts::ReplyToAddress, words, stop);
    };
    if (entries->size() <= kSearchedAtOnce) {
        hits_ = find({});
        return ShowNextHit();
    }
    search_ = std::stop_source();
    const auto found = std::make_shared<std::vector<MessageKey>>();
    frame_.Lists().Holders().StartFillThread(
        [find, found, own = search_](std::stop_token closing) mutable {
            const std::stop_callback forward(closing, [&] { own.request_stop(); });
            *found = find(own.get_token());
        },
        [this, found, stop = search_.get_token()] {
            if (stop.stop_requested()) return;
            hits_ = std::move(*found);
            ShowNextHit();
        });
}

void QuickSearch::ShowNextHit() {
    const TXTVNodes& nodes = frame_.Tree().Nodes();
    const TreeNode hit =
        hits_->empty() ? kNoNode
                       : nodes.SearchRows(nodes.GetFocused(), backwards_, skipsFocused_, [&](TreeNode node) {
                             return std::ranges::binary_search(*hits_, nodes.GetData(node).Key());
                         });
    if (!hit && !hits_->empty() && frame_.Tabs().IsSearchSelected() && frame_.ShowsSource()) {
        awaitsAllRows_ = true;
        frame_.Tabs().SelectAll();
        return ListChanged();
    }
    if (hit) Select(hit);
    ShowOutcome(hit != kNoNode);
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
    search_.request_stop();
    ShowOutcome(true);
    edit_->AddFromCombo();
    hasStepped_ = false;
    frame_.Tabs().SelectSearch(edit_->currentText().toStdString());
    startedAt_ = IdOf(frame_.Model().GetExpectedFocus());
    awaitsFilter_ = !edit_->currentText().isEmpty(); // The rows before the filter don't count.
    ListChanged();
}

void QuickSearch::ListChanged() {
    if (const MessageId current = frame_.CurrentMessage(); current && current != startedAt_) {
        typingTimer_.stop();
        search_.request_stop();
        awaitsFilter_ = awaitsAllRows_ = false;
    }
    awaitsFilter_ = awaitsFilter_ && frame_.Tabs().IsSearchSelected(); // It may have been closed meanwhile.
    if (!awaitsFilter_ && !awaitsAllRows_) return;
    // A folder may take long to be read or tested. Its first rows are enough.
    const TXTMessages& model = frame_.Model();
    if (!model.IsFilterShown() || (model.IsBusy() && frame_.Tree().Nodes().RowCount() == 0)) return;
    // The list is not changed while it reports a change.
    QTimer::singleShot(0, panel_, [this] {
        if (std::exchange(awaitsFilter_, false)) ShowFirstHit();
        if (std::exchange(awaitsAllRows_, false)) RunQuickSearch(0);
    });
}

void QuickSearch::Select(TreeNode hit) {
    startedAt_ = IdOf(frame_.Tree().Nodes().GetData(hit).Key());
    frame_.Model().SelectMessage(hit);
}

void QuickSearch::ShowFirstHit() {
    const TXTVNodes& nodes = frame_.Tree().Nodes();
    TreeNode first = nodes.NextInTree(kNoNode);
    while (nodes.IsFullRow(first)) first = nodes.NextInTree(first);
    if (first) Select(first);
    ShowOutcome(first != kNoNode);
}

void QuickSearch::Edit(TProperty& command) {
    QLineEdit& text = *edit_->lineEdit();
    if (command.Id() == "QSearchCut"_id) text.cut();
    if (command.Id() == "QSearchCopy"_id) text.copy();
    if (command.Id() == "QSearchPaste"_id && ReadClipboard()) text.paste();
    if (command.Id() == "QSearchSelectAll"_id) text.selectAll();
    if (command.Id() == "HideQSearch"_id) Hide();
}

}
