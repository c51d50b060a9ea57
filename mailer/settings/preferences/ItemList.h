#pragma once

#include <QKeySequence>
#include <QStringList>
#include <QWidget>
#include <functional>
#include <initializer_list>
#include <vector>

#include "core/Texts.h"

class QPushButton;
class QTreeWidget;
class QTreeWidgetItem;
class QVBoxLayout;

namespace mailer::preferences {

// A list with a column of buttons beside it. Each button is also an entry of the list's popup menu.
class ItemList final : public QWidget {
public:
    struct Action {
        const char* name; // of the button
        TextId caption;
        // Works while the list has the focus. The action with Return also runs on a double click.
        QKeySequence key = {};
        // `row` is the selected row, or -1.
        std::function<void(int row)> run;
        // Asked only while a row is selected. An action without it needs no selection.
        std::function<bool(int row)> appliesTo = {};
    };
    static bool AnyRow(int) { return true; }

    // The header is shown if there are several columns.
    ItemList(const char* name, std::initializer_list<TextId> columns);

    void AddAction(Action action);
    // Adds "move up" and "move down". `swap` exchanges the items of two rows and shows the second row. It is
    // offered for all neighbours, or for those for which `maySwap` returns true.
    void AddMoveActions(const char* upName, TextId up, const char* downName, TextId down,
                        const std::function<void(int from, int to)>& swap,
                        const std::function<bool(int from, int to)>& maySwap = {});

    // Replaces all rows and selects the one nearest to `selected`. Texts are shown literally.
    void SetRows(const std::vector<QStringList>& rows, int selected);
    int Current() const;
    QTreeWidgetItem& Row(int row) const;
    QTreeWidget& View() const { return *view_; }

protected:
    // While a row cannot be moved, the keys for that must not select another row, which they would move next.
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void UpdateEnabled();

    QTreeWidget* const view_;
    QVBoxLayout* const buttons_;
    QWidget* const empty_;
    std::vector<std::function<void()>> updates_;
};

}
