#pragma once

#include <QWidget>

#include "ui/headergrid/HeaderColumns.h"
#include "ui/headergrid/HeaderField.h"
#include "ui/headergrid/RichTextEditor.h"

class QHBoxLayout;
class QLabel;
class QToolButton;

namespace mailer {

// One row of a header grid: the caption, the value and the buttons beside it. Internal to the grids.
class HeaderRow final : public QWidget {
    Q_OBJECT
public:
    HeaderRow(TXHeaderField field, const TXTHeaderEditorColumns& columns, bool editable, QWidget* parent);

    // The field's text is always the one on the screen.
    const TXHeaderField& Field() const { return field_; }
    TXTRichTextEditor& Editor() const { return *editor_; }
    void SetCaption(const QString& caption);
    void SetFieldVisible(bool visible);
    // Sets the text and makes it the stored one.
    void SetText(const QString& text);
    // The text before the user began to edit it.
    const QString& StoredText() const { return stored_; }

    int CaptionWidth() const;
    void SetCaptionWidth(int width);
    void SetCaptionIsLink(bool isLink);
    QToolButton* AddButton(const QIcon& glyph, const QString& hint);
    // In the viewer, switches between the first line or two of a long value and all of it.
    void ToggleExpanded();
    void ApplyLook();

signals:
    void CaptionClicked();

protected:
    void paintEvent(QPaintEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    int CollapsedLines() const;
    void FitHeight();
    void UpdateMoreButton();

    TXHeaderField field_;
    QString stored_;
    const TXTHeaderEditorColumns& columns_;
    const bool editable_;
    bool expanded_;
    QHBoxLayout* line_;
    QLabel* caption_;
    TXTRichTextEditor* editor_;
    QToolButton* more_ = nullptr;
    std::vector<TextSpan> addresses_; // of a read-only address list
    int firstAddressEnd_ = 0;
};

}
