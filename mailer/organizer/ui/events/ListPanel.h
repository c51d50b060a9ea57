/*
 * Declares the base for panels that pair a list with buttons and menu entries, whose state follows
 * the selection. Derived classes add their controls and fill the list through List().
 */
#pragma once

#include <QList>
#include <QWidget>
#include <functional>
#include <initializer_list>

#include "core/base/TextId.h"

class QAction;
class QPushButton;
class QTreeWidget;
class QVBoxLayout;

namespace mailer::organizer {

// A heading and a list, with buttons beside it.
class ListPanel : public QWidget {
public:
    ListPanel(const char* listName, TextId heading, std::initializer_list<TextId> columns);

    QTreeWidget& List() const { return *list_; }

protected:
    // OneRow asks for exactly one selected row, Rows for one or more. With Nothing the control
    // ignores the selection.
    enum class Needs { Nothing, OneRow, Rows };
    QPushButton& AddButton(const char* name, TextId caption, Needs needs, std::function<void()> run);
    // Adds an entry to the context menu.
    QAction& AddCommand(const char* name, TextId caption, const QList<QKeySequence>& keys, Needs needs,
                        std::function<void()> run);
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    template <class Control>
    void Follow(Control& control, Needs needs);

    QTreeWidget* const list_;
    QVBoxLayout* const buttons_;
};

}
