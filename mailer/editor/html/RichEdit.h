#pragma once

#include <QMenu>
#include <QPointer>
#include <QTextEdit>
#include <functional>

#include "editctl/view/FocusClick.h"
#include "editor/controls/EditCtl.h"
#include "editor/html/PlainInsertion.h"
#include "editor/html/RichDocument.h"
#include "editor/html/RichSearch.h"
#include "editor/html/RichSpelling.h"

namespace mailer::editor {

// The control in which rich text is written. Never call setHtml, insertHtml, toHtml or setText on it: Qt's
// HTML reader opens local files. Main thread only.
class RichEdit final : public QTextEdit {
    Q_OBJECT
public:
    // Without `isHtml` it takes only plain text, and follows the colours of the theme.
    explicit RichEdit(bool isHtml);
    ~RichEdit() override;

    RichDocument& Document() const { return *document_; }
    RichSpelling& Spelling() const { return *spelling_; }
    RichSearch& Search() { return search_; }
    const RichLook& Look() const { return look_; }
    // Returns the colour behind the text, unless the document has its own.
    const QColor& PageColor() const { return pageColor_; }

    void SetProfile(std::uint32_t profile);
    // Sets the look of the line beside quotations.
    void SetQuoteLine(const QColor& color, int width);
    // The menu is not owned. A slot of BeforePopup may set it.
    void SetPopupMenu(QMenu* menu) { popup_ = menu; }

    // Empties the document and lets `fill` write the new one. Nothing can be undone afterwards, and the caret
    // is at the start.
    void Load(const std::function<void(QTextCursor&)>& fill);
    // Lets `change` work with the caret and its selection.
    void Edit(const std::function<void(QTextCursor&)>& change);
    void SetCaret(int position);
    // Use this instead of undo() and redo().
    void UndoOrRedo(bool redoes);
    void CutSelection();
    void SetBackground(PageBackground background);
    // Counts the changes of the content.
    std::uint64_t Revision() const { return revision_; }

    // These insert in place of the selection.
    void InsertText(const QString& text);
    // A picture that was dropped on a point of the viewport replaces nothing. It goes to that point, or to
    // the caret if there is no text. Returns false if there is no picture, it is too large, or the control
    // takes only text.
    bool InsertPicture(std::optional<Picture> picture, QPoint dropPoint = {});

    // Whether pasted and dropped data is reduced to its text, although the control shows HTML.
    bool takesOnlyText = false;
    // Whether a click below the text moves the caret although it only gives the control the focus.
    bool focusClickMovesCaret = true;
    // Takes pasted files, or returns false to have their paths inserted.
    std::function<bool(const QMimeData&)> takeFiles;

    // Returns lines that end with CR LF.
    QString GetSelText() const;
    // Returns the selection, or else selects the word at the caret in the result.
    QTextCursor WordAtCaret(bool upToSpaces) const;
    QString GetLinkAtCaret() const;
    TextFormatting GetFormatting() const;

signals:
    void Changed();
    // The caret, the selection or the formatting at the caret has changed.
    void StateChanged();
    void BeforePopup();
    void BackTabPressed();
    // The link is outside text.
    void LinkClicked(const QString& link);

protected:
    bool canInsertFromMimeData(const QMimeData* data) const override;
    void insertFromMimeData(const QMimeData* data) override;
    void dropEvent(QDropEvent* event) override;
    QMimeData* createMimeDataFromSelection() const override;
    void keyPressEvent(QKeyEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void inputMethodEvent(QInputMethodEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private slots:
    void ShowTextBesidePicture(const QRectF& caret);

private:
    void ChooseLayout();
    void SetTextDirection(Qt::LayoutDirection direction);
    void FollowTextDirection(int position, int added);
    void ApplyColors();
    void PaintBackground();
    void PaintQuotesAndMarks();
    void KeepFormat(const QTextCharFormat& format);
    void TypeOverSelection(const QString& text);
    bool HandleTab(const QKeyEvent& key);
    void StartParagraph(bool splitsTable);
    void JoinAddress();
    void EndLink();
    void LeaveLink();
    bool OpenLinkAt(QPoint point);
    int DropPosition(QPoint point) const;
    // Does nothing if there is a selection already.
    void SelectPictureAt(QPoint point);
    bool TakesHtml() const { return isHtml_ && !takesOnlyText; }

    const bool isHtml_;
    RichDocument* const document_;
    std::unique_ptr<RichSpelling> spelling_;
    RichSearch search_{*this};
    RichLook look_;
    QColor textColor_, pageColor_, quoteColor_ = Qt::darkGray;
    int quoteWidth_ = 2;
    bool isForeignDrop_ = false; // The data that is being inserted was dragged from another program.
    editctl::FocusClick focusClick_;
    std::optional<int> keptCaret_; // where the caret returns to after a click that only gives the focus
    QPointer<QMenu> popup_;
    std::uint64_t revision_ = 0;
    bool isIgnoringChanges_ = false;
};

}
