#pragma once

#include <QPointer>
#include <QStringList>
#include <functional>
#include <map>

#include "ui/headergrid/HeaderHandler.h"
#include "ui/headergrid/HeaderViewerItems.h"

class QListWidget;

namespace mailer {

// The header grid of the editor, the quick reply and the redirect window. Tab and Enter move to the next
// field, Alt+Down opens a field's history. Completion comes from handlers.
class TXTHeaderEditorItems final : public TXTHeaderViewerItems {
    Q_OBJECT
public:
    explicit TXTHeaderEditorItems(QWidget* parent = nullptr);
    ~TXTHeaderEditorItems() override;

    // Returns the handler of a field, or null. It is asked once, when the field is added, so set it first.
    // The caller owns the handler, and may destroy it before the grid.
    std::function<TXTHeaderEditorHandler*(const TXHeaderField&)> onGetHandler;

    // Stores the focused field's change, as leaving the field does, or discards it. Call this before sending.
    void EndEdit(bool cancel = false);
    // Returns whether the focused field has such a change.
    bool IsEdited() const;
    // Returns the focused field's text without such a change.
    QString StoredText() const;
    // Sets a field to a text that the user chose elsewhere, and emits FieldStored if that changes it.
    void StoreField(const QString& name, const QString& text);

    // Shows a list below the focused field, unless the user has opened the history. An empty list closes it.
    void ShowSuggestions(const QStringList& suggestions);
    void AppendSuggestions(const QStringList& suggestions);

    // Focuses the field and marks the address that contains the given text, or else the whole value.
    void ShowRefused(const QString& name, const QString& address);

    bool HasAdvancedSearch() const;
    void AdvancedSearch(bool backwards);

signals:
    // The text of a field changed, by any means.
    void FieldChanged(const QString& name);
    // The user finished changing a field.
    void FieldStored(const QString& name);

protected:
    void RowAdded(HeaderRow& row) override;
    void RowsCleared() override;
    bool HandleEvent(HeaderRow& row, QEvent& event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;

private:
    TXTHeaderEditorHandler& HandlerOf(const HeaderRow* row) const;
    void RunButton(HeaderRow& row, HeaderButton button);
    void Store(HeaderRow& row);
    bool HandleKey(HeaderRow& row, const QKeyEvent& key);
    bool WantsKey(const HeaderRow& row, const QKeyEvent& key) const;
    void Deliver(HeaderRow& row, QEvent& event);
    bool TakeSeparator(HeaderRow& row, QEvent& event);

    void OpenHistory();
    void AddEntries(const std::vector<DropDownEntry>& entries);
    void PlaceDropDown();
    bool HandleDropDownKey(const QKeyEvent& key);
    void CloseDropDown(bool accept);
    void LeaveDropDown();
    // Hides the suggestions, also those that are still being searched for.
    void DismissSuggestions(const HeaderRow& row);

    std::map<const HeaderRow*, QPointer<TXTHeaderEditorHandler>> handlers_;
    QListWidget* dropDown_;
    bool openedByTyping_ = false;
};

}
