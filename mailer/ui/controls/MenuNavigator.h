#pragma once

#include <QDialog>
#include <QPointer>
#include <QTimer>
#include <set>
#include <vector>

#include "ui/definitions/Identifiers.h"

class QCheckBox;
class QLineEdit;
class QMenu;
class QPlainTextEdit;
class QTreeWidget;
class QTreeWidgetItem;

namespace mailer {

class TGUIController;

// A window only declares this command; TGUIController carries it out.
inline constexpr NameId kMenuNavigatorCommand = "ActionMenuNavigator"_id;

// The menu navigator: finds a window's menu commands by caption or hint, and runs one or opens the menus that
// lead to it.
class TSearchForm final : public QDialog {
    Q_OBJECT
public:
    TSearchForm(TGUIController& controller, QWidget& window);

    void done(int result) override;

protected:
    bool event(QEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    // A menu bar, a popup menu, or an entry at any depth in one.
    struct Node {
        QString caption, hint = {};
        int parent = -1;
        QPointer<QAction> action = {};
        // Of a root. A popup menu opens at the control, which is the window if it belongs to none.
        QPointer<QWidget> menu = {}, control = {};
    };

    void BuildControls();
    void CollectMenus();
    // Leaves out the entries with known names.
    void CollectEntries(const QWidget& menu, int parent, const std::set<QString>& known = {});
    static bool IsEnabled(const Node& node) { return !node.action || node.action->isEnabled(); }
    void Search();
    QString PathOf(int node) const;
    QTreeWidgetItem* TreeItemOf(int node, std::vector<QTreeWidgetItem*>& items);
    void HighlightLine();
    // Returns the chosen node and its ancestors, the root first; nothing if none is chosen.
    std::vector<Node> ChosenPath() const;
    void Execute();
    void Navigate();

    TGUIController& controller_;
    QWidget& window_;
    std::vector<Node> nodes_;
    std::vector<int> matches_; // one for each line of the memo
    QLineEdit* search_;
    QCheckBox *fastNavigate_, *fastSearch_, *autoHide_;
    QPlainTextEdit* memo_;
    QTreeWidget* tree_;
    QPushButton *navigate_, *execute_;
    QTimer searchTimer_, hideTimer_;
    bool hasRun_ = false;        // a command since this window last got the focus
    bool hasOpenedMenu_ = false; // since the text was edited
};

// Shows the window's navigator, which is created on first use.
void ShowMenuNavigator(TGUIController& controller, QWidget& window);

}
