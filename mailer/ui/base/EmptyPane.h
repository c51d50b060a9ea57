#pragma once

#include <QFrame>

class QAbstractItemView;
class QLabel;
class QStackedLayout;

namespace mailer {

// A part of a window that describes what belongs there, until it has content.
class EmptyPane final : public QFrame {
public:
    // Both are looked up by name: a glyph and a text for people.
    EmptyPane(const char* name, const char* glyph, const QString& text);

    // Takes the widget over, in the place of an earlier one; nullptr makes the pane empty again.
    void SetContent(QWidget* content);
    QWidget* Content() const { return content_; }
    void SetText(const QString& text);

private:
    QStackedLayout* layout_;
    QLabel* label_;
    QWidget* content_ = nullptr;
};

// Covers a list with a glyph and a text for as long as it has no rows.
void CoverWhenEmpty(QAbstractItemView& list, const char* glyph, const QString& text);

}
