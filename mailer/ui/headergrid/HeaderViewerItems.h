#pragma once

#include <QWidget>
#include <vector>

#include "ui/headergrid/HeaderColumns.h"
#include "ui/headergrid/HeaderField.h"

class QScrollArea;
class QVBoxLayout;

namespace mailer {

class HeaderRow;
class TXTRichTextEditor;

// The header grid of the viewer: a column of captions and a column of read-only values.
//
//     grid->BeginItemsUpdate();
//     grid->Clear();
//     grid->AddField({.name = "To", .caption = caption, .text = decoded, .isAddrList = true});
//     grid->EndItemsUpdate();
//
// Put it into a layout: it takes the height that its rows need. A long value shows its first line or two and
// a button (or Space) for the rest. Up and Down move between the rows. A context menu that is set on the grid
// serves all rows. Texts are always shown literally, and may come from outside.
class TXTHeaderViewerItems : public QWidget {
    Q_OBJECT
public:
    explicit TXTHeaderViewerItems(QWidget* parent = nullptr) : TXTHeaderViewerItems(false, parent) {}
    ~TXTHeaderViewerItems() override;

    TXTHeaderEditorColumns& Columns() { return columns_; }

    // Between these two calls the grid is neither laid out nor painted.
    void BeginItemsUpdate();
    void EndItemsUpdate();
    void Clear();
    // Several fields may have the same name; functions that take a name use the first.
    void AddField(TXHeaderField field);

    // The fields' texts include what the user has typed so far.
    std::vector<TXHeaderField> Fields() const;
    const TXHeaderField* FindField(const QString& name) const;
    QString GetHeaderFieldText(const QString& name) const;
    // Replaces what the user may be typing in that field.
    void SetHeaderFieldText(const QString& name, const QString& text);
    void SetCaption(const QString& name, const QString& caption);
    void ShowField(const QString& name, bool visible);
    // Shows the field if it is hidden. Returns false if there is none of that name.
    bool FocusField(const QString& name);

    // Return the field that has the focus or had it last, and its value control; null if there is none.
    const TXHeaderField* FocusedField() const;
    TXTRichTextEditor* Editor() const;
    // Returns the selection if it is only a part of the value, otherwise all addresses of an address field or
    // the URL at the caret.
    QString LinkUnderCursor() const;

signals:
    // The user clicked an address, or double-clicked a URL or an address in an ordinary value.
    void LinkActivated(const mailer::TXHeaderField& field, const QString& link);
    void FieldFocused();
    void SelectionChanged();
    // Tab leaves the grid, or the user clicked just below the last field of an editable one. If nothing is
    // connected, Tab goes to the grid's neighbour.
    void FocusPassed(bool forwards);

protected:
    TXTHeaderViewerItems(bool editable, QWidget* parent);

    HeaderRow* FindRow(const QString& name) const;
    HeaderRow* CurrentRow() const { return current_; }
    std::vector<HeaderRow*> VisibleRows() const;
    // Focuses the next or previous visible row. Returns false if there is none.
    bool MoveFocus(bool forwards);
    // Goes on after a field has been filled in: to the next row that Tab doesn't pass, or out of the grid.
    void GoOn();
    void PassFocus(bool forwards);

    virtual void RowAdded(HeaderRow&) {}
    virtual void RowsCleared() {}
    // Sees the events of a row's value control first. Returns true to swallow one.
    virtual bool HandleEvent(HeaderRow& row, QEvent& event);

    bool eventFilter(QObject* watched, QEvent* event) override;
    void changeEvent(QEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    bool HandleKey(HeaderRow& row, const QKeyEvent& key);
    void FitColumns();
    void FitScrollArea();

    const bool editable_;
    TXTHeaderEditorColumns columns_;
    QVBoxLayout *fixedRows_, *scrollingRows_;
    QScrollArea* scrollArea_;
    std::vector<HeaderRow*> rows_; // in the order in which they were added
    HeaderRow* current_ = nullptr;
    int updating_ = 0;
};

}
