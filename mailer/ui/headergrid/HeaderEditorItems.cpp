#include "ui/headergrid/HeaderEditorItems.h"

#include <QKeyEvent>
#include <QListWidget>
#include <QMouseEvent>
#include <QPointer>
#include <QScreen>
#include <QToolButton>
#include <algorithm>

#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/headergrid/HeaderRow.h"
#include "ui/headergrid/TextNames.h"

namespace mailer {
namespace {

constexpr int kDropDownRows = 10;
constexpr int kPinned = Qt::UserRole;

// In the order in which they are shown.
constexpr struct {
    HeaderButton button;
    const char *name, *glyph;
    TextId hint;
} kButtons[] = {
    {HeaderButton::AddToAddressBook, "bAddToBook", "contact_new", NamedText::HeaderAddToBook},
    {HeaderButton::AddressBook, "bAddressBook", "AddrBook", NamedText::HeaderAddressBook},
    {HeaderButton::Tags, "bTags", "tag", NamedText::HeaderSelectTags},
    {HeaderButton::History, "bHistory", "DropDown", NamedText::HeaderViewHistory},
};

bool IsEnter(const QKeyEvent& key) { return key.key() == Qt::Key_Return || key.key() == Qt::Key_Enter; }

bool IsCommand(const QKeyEvent& key) { return key.modifiers() & (Qt::ControlModifier | Qt::AltModifier); }

bool IsPrintable(const QKeyEvent& key) { return !key.text().isEmpty() && key.text().front().isPrint(); }

void ShowPin(QListWidgetItem& item, bool pinned) {
    item.setData(kPinned, pinned);
    item.setIcon(pinned ? Glyph("window_pin") : QIcon());
    item.setData(Qt::AccessibleDescriptionRole, pinned ? Lng(NamedText::HeaderPinned) : QString());
}

}

TXTHeaderEditorItems::TXTHeaderEditorItems(QWidget* parent)
    : TXTHeaderViewerItems(true, parent), dropDown_(new QListWidget(this)) {
    // The keyboard stays in the field while the list is open.
    dropDown_->setWindowFlags(Qt::ToolTip | Qt::WindowDoesNotAcceptFocus);
    dropDown_->setFocusPolicy(Qt::NoFocus);
    dropDown_->setObjectName("dropDown");
    dropDown_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    dropDown_->setUniformItemSizes(true);
    // A styled frame is too faint: a single entry would look like the value of the next field.
    dropDown_->setFrameStyle(QFrame::Box | QFrame::Plain);
    // The mouse may slip to another entry before the button is released. Then a click would choose none, and
    // the field would keep the recipient that it proposes.
    connect(dropDown_, &QListWidget::itemPressed, this, [this] { CloseDropDown(true); });
    dropDown_->viewport()->installEventFilter(this);
    connect(dropDown_, &QListWidget::currentItemChanged, this, [this](const QListWidgetItem* item) {
        if (item) HandlerOf(CurrentRow()).EntryFocused(item->text(), openedByTyping_);
    });
}

TXTHeaderEditorItems::~TXTHeaderEditorItems() { delete dropDown_; }

TXTHeaderEditorHandler& TXTHeaderEditorItems::HandlerOf(const HeaderRow* row) const {
    static TXTHeaderEditorHandler none;
    const auto found = handlers_.find(row);
    return found == handlers_.end() || !found->second ? none : *found->second;
}

void TXTHeaderEditorItems::RowAdded(HeaderRow& row) {
    handlers_[&row] = onGetHandler ? onGetHandler(row.Field()) : nullptr;
    const std::vector<HeaderButton> wanted = HandlerOf(&row).GetButtons(row.Field());
    const auto isWanted = [&](HeaderButton button) {
        return std::ranges::find(wanted, button) != wanted.end();
    };
    for (const auto& known : kButtons) {
        if (!isWanted(known.button)) continue;
        QToolButton* button = row.AddButton(Glyph(known.glyph, GlyphTone::Grey), Lng(known.hint));
        button->setObjectName(known.name);
        connect(button, &QToolButton::clicked, this, [this, &row, id = known.button] { RunButton(row, id); });
    }
    const bool isLink = isWanted(HeaderButton::AddressBook);
    row.SetCaptionIsLink(isLink);
    connect(&row, &HeaderRow::CaptionClicked, this, [this, &row, isLink] {
        isLink ? RunButton(row, HeaderButton::AddressBook) : row.Editor().setFocus();
    });
    connect(&row.Editor(), &QTextEdit::textChanged, this,
            [this, &row] { emit FieldChanged(row.Field().name); });
}

void TXTHeaderEditorItems::RowsCleared() {
    dropDown_->hide();
    handlers_.clear();
}

void TXTHeaderEditorItems::RunButton(HeaderRow& row, HeaderButton button) {
    const bool wasOpen = dropDown_->isVisible() && !openedByTyping_ && CurrentRow() == &row;
    CloseDropDown(false);
    row.Editor().setFocus();
    if (button != HeaderButton::History) return HandlerOf(&row).RunCommand(button);
    if (!wasOpen) OpenHistory();
}

void TXTHeaderEditorItems::EndEdit(bool cancel) {
    cancel ? CloseDropDown(false) : LeaveDropDown();
    if (HeaderRow* row = CurrentRow()) cancel ? row->SetText(QString(row->StoredText())) : Store(*row);
}

bool TXTHeaderEditorItems::IsEdited() const {
    const HeaderRow* row = CurrentRow();
    return row && row->Field().text != row->StoredText();
}

QString TXTHeaderEditorItems::StoredText() const {
    const HeaderRow* row = CurrentRow();
    return row ? row->StoredText() : QString();
}

void TXTHeaderEditorItems::StoreField(const QString& name, const QString& text) {
    HeaderRow* row = FindRow(name);
    if (!row) return;
    const bool changes = text != row->StoredText();
    row->SetText(text);
    if (changes) emit FieldStored(row->Field().name);
}

void TXTHeaderEditorItems::Store(HeaderRow& row) {
    QString text = row.Field().text;
    if (text == row.StoredText()) return;
    HandlerOf(&row).BeforeStore(text);
    row.SetText(text);
    emit FieldStored(row.Field().name);
}

void TXTHeaderEditorItems::ShowRefused(const QString& name, const QString& address) {
    if (!FocusField(name)) return;
    const QString text = Editor()->Text();
    std::vector<TextSpan> spans = FindAddresses(text);
    const auto textOf = [&](TextSpan span) { return text.mid(span.start, span.end - span.start); };
    // "ann@b" must not mark "joann@b.org" if both are there, so the shortest match is taken.
    std::erase_if(spans, [&](TextSpan span) { return !textOf(span).contains(address, Qt::CaseInsensitive); });
    const auto best = std::ranges::min_element(spans, {}, [&](TextSpan span) {
        return std::pair(!textOf(span).contains(u'<' + address + u'>', Qt::CaseInsensitive),
                         span.end - span.start);
    });
    Editor()->MarkError(best == spans.end() || address.isEmpty() ? TextSpan{0, int(text.size())} : *best);
}

bool TXTHeaderEditorItems::HasAdvancedSearch() const { return HandlerOf(CurrentRow()).HasAdvancedSearch(); }

void TXTHeaderEditorItems::AdvancedSearch(bool backwards) {
    HandlerOf(CurrentRow()).AdvancedSearch(backwards);
}

// The drop-down list

void TXTHeaderEditorItems::OpenHistory() {
    dropDown_->clear();
    openedByTyping_ = false;
    AddEntries(HandlerOf(CurrentRow()).GetHistory());
    dropDown_->setCurrentRow(0);
}

void TXTHeaderEditorItems::ShowSuggestions(const QStringList& suggestions) {
    if (dropDown_->isVisible() && !openedByTyping_) return;
    dropDown_->clear();
    AppendSuggestions(suggestions);
}

void TXTHeaderEditorItems::AppendSuggestions(const QStringList& suggestions) {
    if (!Editor() || !Editor()->hasFocus() || (dropDown_->isVisible() && !openedByTyping_)) return;
    if (!dropDown_->isVisible()) dropDown_->clear();
    openedByTyping_ = true;
    std::vector<DropDownEntry> entries;
    for (const QString& text : suggestions) entries.push_back({text});
    AddEntries(entries);
}

void TXTHeaderEditorItems::AddEntries(const std::vector<DropDownEntry>& entries) {
    for (const DropDownEntry& entry : entries) {
        auto* item = new QListWidgetItem(entry.text, dropDown_);
        item->setSizeHint({0, fontMetrics().height() + 2 * ValueLayout::kPadding});
        ShowPin(*item, entry.pinned);
    }
    PlaceDropDown();
}

void TXTHeaderEditorItems::PlaceDropDown() {
    if (dropDown_->count() == 0 || !Editor()) return dropDown_->hide();
    const QRect field(Editor()->mapToGlobal(QPoint()), Editor()->size());
    QRect place(field.left(), field.bottom() + 3, field.width(),
                std::min(dropDown_->count(), kDropDownRows) * dropDown_->sizeHintForRow(0) +
                    2 * dropDown_->frameWidth());
    if (place.bottom() > screen()->availableGeometry().bottom()) place.moveBottom(field.top() - 1);
    // The field has the focus, so the list would otherwise draw its current entry as inactive.
    QPalette colors;
    for (const auto role : {QPalette::Highlight, QPalette::HighlightedText})
        colors.setColor(role, palette().color(QPalette::Active, role));
    colors.setColor(QPalette::WindowText, palette().color(QPalette::PlaceholderText)); // the frame
    dropDown_->setPalette(colors);
    dropDown_->setGeometry(place);
    dropDown_->show();
    window()->installEventFilter(this);
}

void TXTHeaderEditorItems::CloseDropDown(bool accept) {
    if (!dropDown_->isVisible()) return;
    const QListWidgetItem* item = dropDown_->currentItem();
    const QString text = item ? item->text() : QString();
    dropDown_->hide();
    HandlerOf(CurrentRow()).EntryChosen(text, accept && item);
}

// A message must not leave to the recipient whom the field proposes if the user has gone on to another one in
// the list.
void TXTHeaderEditorItems::LeaveDropDown() {
    CloseDropDown(openedByTyping_ && HandlerOf(CurrentRow()).LeavingTakesSuggestion());
}

void TXTHeaderEditorItems::DismissSuggestions(const HeaderRow& row) {
    dropDown_->hide();
    HandlerOf(&row).EntryChosen({}, false);
}

bool TXTHeaderEditorItems::HandleDropDownKey(const QKeyEvent& key) {
    using Action = TXTHeaderEditorHandler::EntryAction;
    QListWidgetItem* item = dropDown_->currentItem();
    const auto move = [this](int rows) {
        dropDown_->setCurrentRow(std::clamp(dropDown_->currentRow() + rows, 0, dropDown_->count() - 1));
        return true;
    };
    switch (key.key()) {
        case Qt::Key_Up:
        case Qt::Key_Down:
            return move(key.key() == Qt::Key_Up ? -1 : 1);
        case Qt::Key_PageUp:
        case Qt::Key_PageDown:
            return move(key.key() == Qt::Key_PageUp ? -kDropDownRows : kDropDownRows);
        case Qt::Key_Escape:
            CloseDropDown(false);
            return true;
        case Qt::Key_Return:
        case Qt::Key_Enter:
            if (!item && openedByTyping_ && HandlerOf(CurrentRow()).EnterTakesFirstSuggestion()) move(1);
            CloseDropDown(true);
            return true;
        case Qt::Key_Tab:
            if (!item && openedByTyping_ && HandlerOf(CurrentRow()).TabTakesOnlySuggestion()) move(1);
            CloseDropDown(openedByTyping_);
            return false;
        case Qt::Key_Left: // The user returns to the text.
        case Qt::Key_Right:
        case Qt::Key_Home:
        case Qt::Key_End:
            if (item && openedByTyping_) CloseDropDown(false);
            return false;
        case Qt::Key_Comma:
        case Qt::Key_Semicolon:
            if (openedByTyping_ && !IsCommand(key) &&
                HandlerOf(CurrentRow()).SeparatorTakesSuggestion(item != nullptr)) {
                if (!item) move(1);
                CloseDropDown(true);
            }
            return false; // The field may still need the separator.
        case Qt::Key_Space:
        case Qt::Key_Delete: {
            if (!item) return false;
            const DropDownEntry entry{item->text(), item->data(kPinned).toBool()};
            const bool pins = key.key() == Qt::Key_Space;
            TXTHeaderEditorHandler& handler = HandlerOf(CurrentRow());
            const Action action = pins ? handler.TogglePin(entry) : handler.DeleteEntry(entry);
            if (action == Action::Changed && item == dropDown_->currentItem()) {
                pins ? ShowPin(*item, !entry.pinned) : delete item;
                PlaceDropDown();
            }
            return action != Action::Ignored;
        }
        default:
            return false;
    }
}

// Input

// A click between the last field and the text is meant for the text. Otherwise, what is typed next would go
// into the field that has the focus.
void TXTHeaderEditorItems::mousePressEvent(QMouseEvent* event) {
    const std::vector<HeaderRow*> rows = VisibleRows();
    const auto isBelow = [&](HeaderRow& last) {
        return event->position().y() > last.mapTo(this, last.Editor().geometry().bottomLeft()).y();
    };
    if (event->button() == Qt::LeftButton && !rows.empty() && isBelow(*rows.back()))
        emit FocusPassed(true);
    else
        event->ignore();
}

// Returns whether the field takes a key that may also be a shortcut of the window.
bool TXTHeaderEditorItems::WantsKey(const HeaderRow& row, const QKeyEvent& key) const {
    const int code = key.key();
    if (code == Qt::Key_Escape) return dropDown_->isVisible();
    if (code == Qt::Key_Down && key.modifiers() & Qt::AltModifier) return true;
    const bool cycles = code == Qt::Key_Plus || code == Qt::Key_Equal || code == Qt::Key_Minus;
    return cycles && key.modifiers() & Qt::ControlModifier && HandlerOf(&row).HasAdvancedSearch();
}

bool TXTHeaderEditorItems::HandleKey(HeaderRow& row, const QKeyEvent& key) {
    const bool hasChosen = dropDown_->isVisible() && dropDown_->currentItem();
    if (IsEnter(key) && !(key.modifiers() & ~Qt::KeypadModifier) && !hasChosen &&
        HandlerOf(&row).AcceptCompletion(row.Editor())) {
        DismissSuggestions(row);
        return true;
    }
    if (dropDown_->isVisible() && HandleDropDownKey(key)) return true;
    if (key.key() == Qt::Key_Down && key.modifiers() & Qt::AltModifier) {
        OpenHistory();
        return true;
    }
    TXTHeaderEditorHandler& handler = HandlerOf(&row);
    if (handler.KeyDown(row.Editor(), key)) return true;
    if (IsCommand(key) || !(IsPrintable(key) || IsEnter(key))) return false;
    if (handler.KeyPress(row.Editor(), IsEnter(key) ? QChar(u'\r') : key.text().front())) return true;
    if (IsEnter(key)) GoOn();
    return IsEnter(key);
}

// Lets the value control process an input event, and then tells the handler if the user has typed. The
// handler may replace the text, which is not safe while the control is still editing it.
void TXTHeaderEditorItems::Deliver(HeaderRow& row, QEvent& event) {
    const QString before = row.Field().text;
    const TextSpan selection = row.Editor().Selection();
    const bool hadSelection = !selection.IsEmpty();
    const auto* key = event.type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(&event) : nullptr;
    const bool types = !key || (IsPrintable(*key) && !IsCommand(*key));
    const bool deletes = key && (key->key() == Qt::Key_Backspace || key->key() == Qt::Key_Delete);
    static_cast<QObject&>(row.Editor()).event(&event);
    // A click on an entry first ends what an input method is composing. The entry must stay where it is.
    if (event.type() == QEvent::InputMethod && dropDown_->isVisible() &&
        dropDown_->viewport()->underMouse() && QGuiApplication::mouseButtons() != Qt::NoButton)
        return;
    // Typing over a selected completion may leave the same text with a shorter selection.
    const bool retyped = hadSelection && key && types && row.Editor().Selection().IsEmpty();
    if (row.Field().text == before && !retyped) {
        // A suggestion replaces the address at the caret, which is another one now.
        if (key && openedByTyping_ && row.Editor().Selection() != selection) DismissSuggestions(row);
        return;
    }
    if (!openedByTyping_) CloseDropDown(false);
    // After a cut or a paste, the user may go on in another field, which a list would cover.
    if (types || (deletes && !hadSelection))
        HandlerOf(&row).TextChanged(row.Editor());
    else
        DismissSuggestions(row);
}

// Chinese and Japanese keyboards and input methods type these in place of a comma or a semicolon. Between
// recipients, they do the same. In a quoted name, they stay.
bool TXTHeaderEditorItems::TakeSeparator(HeaderRow& row, QEvent& event) {
    static constexpr QStringView kSeparators = u"，、；";
    auto* input = event.type() == QEvent::InputMethod ? static_cast<QInputMethodEvent*>(&event) : nullptr;
    const QString typed = input ? input->commitString() : static_cast<QKeyEvent&>(event).text();
    if (!row.Field().isAddrList || typed.isEmpty() || !kSeparators.contains(typed.back())) return false;
    const QString before = row.Editor().Text().left(row.Editor().Selection().start) + typed.chopped(1);
    if (FindAddresses(before + QStringLiteral(",x")).size() == FindAddresses(before).size()) return false;
    if (input) {
        input->setCommitString(typed.chopped(1), input->replacementStart(), input->replacementLength());
        Deliver(row, *input);
    }
    QKeyEvent comma(QEvent::KeyPress, Qt::Key_Comma, Qt::NoModifier, QStringLiteral(","));
    return HandleEvent(row, comma);
}

bool TXTHeaderEditorItems::HandleEvent(HeaderRow& row, QEvent& event) {
    const QEvent::Type type = event.type();
    if (type == QEvent::ShortcutOverride && WantsKey(row, static_cast<QKeyEvent&>(event))) {
        event.accept();
        return true;
    }
    if (type == QEvent::FocusOut) {
        const Qt::FocusReason reason = static_cast<QFocusEvent&>(event).reason();
        // The user may look up in another window whom to choose.
        reason == Qt::ActiveWindowFocusReason ? CloseDropDown(false) : LeaveDropDown();
        if (reason != Qt::PopupFocusReason && reason != Qt::ActiveWindowFocusReason &&
            reason != Qt::MenuBarFocusReason)
            Store(row);
    }
    if ((type == QEvent::InputMethod || type == QEvent::KeyPress) && TakeSeparator(row, event)) return true;
    const QPointer<HeaderRow> alive(&row); // A handler may open a dialog.
    if (type == QEvent::KeyPress && (HandleKey(row, static_cast<QKeyEvent&>(event)) || !alive)) return true;
    if (TXTHeaderViewerItems::HandleEvent(row, event)) return true;
    if (type != QEvent::KeyPress && type != QEvent::InputMethod) return false;
    Deliver(row, event);
    return true;
}

bool TXTHeaderEditorItems::eventFilter(QObject* watched, QEvent* event) {
    const QEvent::Type type = event->type();
    const bool displacesList =
        watched == window() && (type == QEvent::Move || type == QEvent::Resize || type == QEvent::Hide);
    // A suggestion replaces the address at the caret, so it must not outlive a click that moves the caret.
    const bool clicksValue = type == QEvent::MouseButtonPress && Editor() && watched == Editor()->viewport();
    if (displacesList || clicksValue) CloseDropDown(false);
    // Only the left button chooses a suggestion.
    const bool isPress = type == QEvent::MouseButtonPress || type == QEvent::MouseButtonDblClick;
    if (isPress && watched == dropDown_->viewport())
        return static_cast<QMouseEvent*>(event)->button() != Qt::LeftButton;
    return TXTHeaderViewerItems::eventFilter(watched, event);
}

}
