#pragma once

#include <QElapsedTimer>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/Result.h"
#include "html/view/DtdScreen.h"

namespace mailer::html {

// Something in a document that can be clicked.
struct HotSpot {
    enum class Kind {
        Link,
        LocalAnchor, // A link to "#name". The view has already scrolled there.
        Button,      // A form button. `href` is its caption and no address.
    };
    Kind kind = Kind::Link;
    // As the document has it: it comes from outside, and is neither checked nor resolved against the base.
    std::string href;
    std::string text;  // What the link shows.
    std::string title; // The TITLE of the link, or else the ALT text of its picture.
    bool isImage = false;
    QRect bounds; // The part under the pointer, in the viewport.
};

// The middle layer of TViewerCss: text, selection, search, links and form values, with the mouse and the
// keyboard that work on them.
//
// A position counts UTF-16 units from the start of the document; a break, picture or control counts as one.
// Positions do not change with the width or the zoom. Points are relative to viewport().
//
// Keys: the arrows, Home, End, Page Up and Page Down move the caret or scroll; Tab and Shift+Tab visit links
// and fields, and Enter follows a link; Ctrl+K and Ctrl+M zoom; Esc removes search marks. An owner that wants
// a key first installs an event filter on the view. Context menus use Qt's context menu policy.
class TCssViewer : public TDtdScreen {
    Q_OBJECT

public:
    // Text

    // Paragraphs are separated by CR LF. List markers, quote prefixes and ALT texts are included.
    std::string GetText() const;
    std::string GetRangeText(TextRange range) const;
    // Returns a BODY element in ASCII, with everything escaped and without script addresses.
    std::string GetHtml(bool selectionOnly) const;
    int GetTextLength() const;

    // Selection

    // The range is empty without a selection.
    TextRange GetSelRange() const { return selection_; }
    int GetCaretPosition() const { return caret_; }
    std::string GetSelText() const { return GetRangeText(selection_); }
    // Selects from `anchor` to `active`, where the caret goes. Equal positions remove the selection.
    void SetSelection(int anchor, int active);
    void SelectAll() { SetSelection(0, GetTextLength()); }
    void SelectAndShow(TextRange range);
    // Copies the selection as text and as HTML. Does nothing without a selection.
    void CopyToClipboard() const;

    // With true, nothing can be selected and there is no caret.
    void SetNoSelect(bool noSelect);
    // With false, the navigation keys scroll, and select only with Shift.
    void SetCaretEnabled(bool isEnabled);
    // With true, the view handles the copy keys itself, and a right click on a selection offers to copy it.
    // Leave it off if the window has a Copy command.
    void SetCopyShortcut(bool isEnabled) { hasCopyShortcut_ = isEnabled; }

    // Positions

    int PointToCharPos(QPoint point) const;
    QRect CharPosToRect(int position) const;

    // Search. A new search replaces the results of the last one. `marks` highlights all results.

    // Returns true if the text was found or is empty.
    bool FindText(std::string_view text, bool ignoresCase, bool wholeWords, bool marks);
    // Fails if the pattern is invalid.
    Result<bool> FindRegex(std::string_view pattern, bool isCaseSensitive, bool marks);
    enum class FoundStep { First, Last, Next, Previous };
    // Selects and shows a result. Next and Previous wrap around. Returns false if there are no results.
    bool GotoFound(FoundStep step);
    void ClearFound();

    // Links

    std::optional<HotSpot> HotSpotAt(QPoint point) const;
    // Returns the target of the link that has the keyboard focus, or "".
    std::string GetSelectionLink() const;
    // Moves the keyboard focus to the next or previous link or field. Returns false if there is none.
    bool FocusHotSpot(bool forward);
    // Scrolls to the element with that ID or NAME, which may start with "#". Returns false if there is none.
    bool ScrollToAnchor(std::string_view name);

    // Forms. See FormEvents.h for the values. Names are compared without letter case.

    // Returns all named fields in document order. A grid has one entry "&column&row" for each cell.
    std::vector<FormValue> GetInputValues() const;
    // Returns the submit button of the document, unless the user has a choice between several.
    std::optional<FormValue> GetOnlySubmitButton() const;
    // Returns false if there is no such field.
    bool SetInputValue(std::string_view name, std::string_view value);
    // Colours one field, shows it and gives it the focus. An invalid colour only removes the last highlight.
    void HighlightInput(std::string_view name, const QColor& color);

    // Handlers. They may load another document or delete the view with deleteLater.

    // The view itself never opens a link. For a button, true suppresses FormEvents::onGetValue.
    std::function<bool(const HotSpot& hotSpot)> onHotSpotClick;
    // Reports the link under the pointer, and an empty `href` when the pointer leaves it.
    std::function<void(const HotSpot& hotSpot)> onHotSpotCovered;
    // Reports a left click outside all links, and every right click.
    std::function<void(Qt::MouseButton button)> onEmptyClick;

signals:
    void SelectionChanged();

protected:
    TCssViewer(bool isForPrint, QWidget* parent);

    void DocumentCleared() override;
    void LayoutChanged() override;
    void Decorate(PaintJob& job) const override;

    bool viewportEvent(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    bool focusNextPrevChild(bool next) override;

private:
    enum class SelectionUnit { Character, Word, Line };
    // A link, or else a control.
    struct TabStop {
        TextRange range;
        int link = -1, control = -1;
    };

    void Select(TextRange range, int caret);
    TextRange UnitAt(QPoint point) const;
    void StartSelecting(QPoint point, SelectionUnit unit, bool extends);
    void ExtendSelection(QPoint point);
    void AutoScroll();
    bool HasCaret() const { return isCaretEnabled_ && !noSelect_; }
    bool MoveCaret(const QKeyEvent& event);
    bool ScrollByKey(int key);
    void SetFound(std::vector<TextRange> found, bool marks);

    void Hover(std::optional<QPoint> point);
    void ClickAt(QPoint point);
    void Activate(HotSpot hotSpot);
    void PressControl(int id);
    std::vector<TabStop> TabStops() const;
    void SetFocusedStop(std::optional<TabStop> stop);

    bool noSelect_ = false, isCaretEnabled_ = true, hasCopyShortcut_ = false;

    TextRange selection_;
    TextRange anchor_; // What the selection grows from: a position, a word or a line.
    int caret_ = 0;
    std::optional<int> caretColumn_; // The x that Up and Down keep.
    SelectionUnit unit_ = SelectionUnit::Character;

    std::optional<QPoint> pressPoint_;
    QPoint dragPoint_;
    bool isClick_ = false; // The pointer has hardly moved since the button went down.
    QElapsedTimer sinceDoubleClick_;
    QTimer autoScrollTimer_;

    std::vector<TextRange> found_;
    bool marksFound_ = false;

    std::optional<TabStop> focusedStop_;
    std::vector<Rect> focusFrame_;
    std::optional<std::pair<int, std::string>> hovered_; // The start and target of the reported link.
    QElapsedTimer sinceHover_;
    std::string highlightedInput_;
};

}
