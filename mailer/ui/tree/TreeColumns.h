#pragma once

#include <QColor>
#include <QFont>
#include <QIcon>
#include <QString>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "core/DataContainer.h"
#include "ui/tree/TreeNodes.h"

class QPainter;
class QWidget;

namespace mailer {

class TXTInplaceEditor;
class TXTreeView;

enum TXTVDrawState : std::uint16_t {
    xdsSelected = 1 << 0,
    xdsFocused = 1 << 1,
    xdsDisabled = 1 << 2,
    xdsFocusOn = 1 << 4, // the view has the focus
    xdsRTL = 1 << 5,
    xdsHotTrack = 1 << 8,
    xdsExpanded = 1 << 10,
    xdsHasChildren = 1 << 11,
    xdsOddRow = 1 << 13,
};
Q_DECLARE_FLAGS(TXTVDrawStates, TXTVDrawState)

// The appearance of a row or cell. Whatever is not set follows the theme.
struct TreeLook {
    TXTVDrawStates states; // input: the row's present state
    QIcon glyph;           // before the text
    QColor color;
    QColor background;
    QColor selectedColor; // while the row is selected
    QColor selectedBackground;
    std::optional<QFont> font; // in place of the view's
    bool bold = false;
    bool italic = false;
    bool strikeOut = false;
    Qt::Alignment alignment = Qt::AlignLeading; // AlignTrailing for numbers, AlignHCenter
    Qt::TextElideMode elide = Qt::ElideRight;   // ElideMiddle for paths
};

// One cell at the moment it is painted.
struct TreeCell {
    TreeNode node;
    NodeData data;
    int columnId;
    QRect rect; // the cell without indent and check box
    TXTVDrawStates states;
    QColor color; // the text colour, adjusted for selected and disabled rows
    const TreeLook& look;
};

// The columns of a tree view and the source of everything it shows. A window derives a class from this, which
// is asked only about visible nodes.
class TXTVColumns {
public:
    virtual ~TXTVColumns() = default;

    static constexpr int kMaxColumns = 1024;
    static constexpr int kCellMargin = 6; // beside the text

    // `columnId` is the number that the column was added with. The text is also used for searching and by
    // screen readers, so a cell that is painted as a picture should have one.
    virtual QString GetText(TreeNode node, NodeData data, int columnId) const = 0;
    virtual void GetRowLook(TreeNode, NodeData, TreeLook&) const {}
    virtual void GetCellLook(TreeNode, NodeData, int /*columnId*/, TreeLook&) const {
    } // starts as the row's look
    // Paints a cell in its own way; the default paints glyph and text.
    virtual void DrawCell(QPainter& painter, const TreeCell& cell) const;
    virtual QString GetCaption(int columnId) const; // SetCaption's, unless overridden
    // Shown alone where the caption does not fit beside it.
    virtual QIcon GetCaptionGlyph(int /*columnId*/) const { return {}; }
    virtual Qt::Alignment GetCaptionAlignment(int /*columnId*/) const { return Qt::AlignLeading; }
    // Shown while the mouse rests on a cell; the default shows a text that is cut.
    virtual QString GetHint(TreeNode, NodeData, int /*columnId*/) const { return {}; }
    virtual int DefaultWidth(int /*columnId*/) const { return 70; }
    virtual int FixedWidth(int /*columnId*/) const { return -1; } // above 0: the result of AutoSizeColumn
    // Asked only for rows in view. The default is one line of text.
    virtual int GetRowHeight(TreeNode, NodeData) const { return FontRowHeight(); }
    // Returns true for a column that first sorts from the largest value down, such as dates and sizes.
    virtual bool IsDescending(int /*columnId*/) const { return false; }
    virtual bool AllowDblClickExpand() const { return true; }
    // Returns the editor for a cell, or null if it cannot be edited.
    virtual std::unique_ptr<TXTInplaceEditor> GetEditor(QWidget& parent, TreeNode node, NodeData data,
                                                        int columnId);

    // Positions count from 0, and that column shows the tree. A width of 0 hides a column.
    int Count() const { return static_cast<int>(columns_.size()); }
    int GetColumnKey(int position) const { return InRange(position) ? columns_[position].id : 0; }
    int FindColumn(int columnId) const; // -1 when there is none
    int GetWidth(int position) const { return InRange(position) ? columns_[position].width : 0; }
    void SetWidth(int position, int width);
    // A negative width stands for DefaultWidth(), or more if the caption needs it.
    void AddColumn(int columnId, int width = -1) { InsertColumn(Count(), columnId, width); }
    void AddColumn(int columnId, int width, const QString& caption);
    void InsertColumn(int position, int columnId, int width = -1);
    void MoveColumn(int from, int to);
    void RemoveColumns();
    void SetCaption(int columnId, const QString& caption);
    // The spare width goes to this column, and a third of it to the second one if that is given. 0 is none.
    void SetStretchedColumn(int columnId, int secondId = 0);
    // These return widths at which a column's caption, or a bold text, is not elided.
    int WidthForCaption(int columnId) const;
    int WidthForText(const QString& sample) const;
    // Returns the width of a column of counts, which has space for six digits.
    int WidthForCount() const;

    // Between these calls changes of the columns are not reported.
    void BeginLayoutUpdate() { ++updating_; }
    void EndLayoutUpdate();
    std::function<void()> onLayoutChange;

    // Sort keys are column numbers, the primary one first, negative for descending. This class only keeps and
    // shows them; the owner sorts.
    const std::vector<int>& GetSortOrder() const { return sortKeys_; }
    void SetSortOrder(std::vector<int> keys);
    void SetSortOrderQuiet(std::vector<int> keys); // without onSortChanged
    int PrimarySortKey() const { return sortKeys_.empty() ? 0 : sortKeys_.front(); }
    // Sorts by the column, or reverses its order. With Ctrl and `multiSort` it adds or reverses one key and
    // keeps the others.
    void HeaderClickSort(int columnId, Qt::KeyboardModifiers keys, bool multiSort);
    std::function<void(const std::vector<int>&)> onSortChanged;

    TXTreeView* View() const { return view_; }
    int FontRowHeight() const { return fontRowHeight_; }

private:
    friend class TXTreeView;
    struct Column {
        int id;
        int width;
    };
    bool InRange(int position) const { return position >= 0 && position < Count(); }
    void SetView(TXTreeView* view);
    void Changed();

    TXTreeView* view_ = nullptr;
    std::vector<Column> columns_;
    std::map<int, QString> captions_;
    std::vector<int> sortKeys_;
    std::pair<int, int> stretched_;
    int fontRowHeight_ = 16;
    int updating_ = 0;
};

Q_DECLARE_OPERATORS_FOR_FLAGS(TXTVDrawStates)

// For nodes whose data is a TDataContainer: a column shows the property of its number.
class TBagColumns : public TXTVColumns {
public:
    QString GetText(TreeNode node, NodeData data, int columnId) const override;
};

}
