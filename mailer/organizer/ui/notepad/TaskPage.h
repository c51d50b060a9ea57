#pragma once

#include <QTimer>
#include <QWidget>

#include "organizer/ui/notepad/TaskModel.h"
#include "ui/controls/CommandTable.h"

class QLabel;
class QPlainTextEdit;
class QTabWidget;
class QTreeView;
class QTreeWidget;

namespace mailer::organizer {

class TDimCalenar;

// The notepad's page "Scheduler": the task lists, a calendar, and the details of the selected event.
class TaskPage final : public QWidget, private IDynamicItemProvider {
public:
    // `commands` is the window's instance of "SmartPad" and must outlive the page.
    TaskPage(OrganizerContext& context, TPropertyCollection& commands);
    ~TaskPage() override;

protected:
    void showEvent(QShowEvent*) override { Refresh(); }
    void hideEvent(QHideEvent*) override { runner_.UpdateEnabled(); }
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    static const Command<TaskPage> kCommands[];

    void BuildTree();
    void BuildDetails();
    void ChooseList();
    void ChooseDays();
    void Refresh();
    void RefreshInPlace();
    void ShowEventDetails();
    EventPtr Selected() const;
    void OpenSelectedLink();
    void ChangeActions(TEventList::Id id, ActionTime list,
                       const std::function<void(std::vector<StoredAction>&)>& change);
    void AskAndDelete(TEventList::Id id);
    std::vector<DynamicItem> Items(NameId query) override;

    bool IsShown(NameId) const { return isVisible(); }
    bool MayEdit(NameId) const;
    bool MayRun(NameId) const;
    bool HasAction(NameId command) const;
    void NewTask(TProperty&);
    void EditTask(TProperty&);
    void DeleteEvent(TProperty&);
    void RunTask(TProperty&);
    void SetActive(TProperty& on);
    void AddAction(TProperty& choice);
    void ChangeAction(TProperty& command);

    OrganizerContext& context_;
    TPropertyCollection& commands_;
    TaskModel* const model_;
    QTreeWidget* const tree_;
    TDimCalenar* const calendar_;
    QLabel* const title_;
    QTreeView* const tasks_;
    QLabel* const empty_;
    QTabWidget* const details_;
    QPlainTextEdit* const text_;
    QTreeWidget *const actions_, *const links_, *const values_;
    TPlantTaskList list_;
    EventPtr detailed_;
    bool isFilling_ = false;
    QTimer midnight_;
    CommandRunner<TaskPage> runner_;
    EventWatcher watcher_;
};

}
