#pragma once

#include <QDateTime>
#include <QKeySequence>
#include <QString>
#include <functional>
#include <initializer_list>
#include <span>

#include "core/Texts.h"
#include "core/base/Result.h"
#include "organizer/TimeUtil.h"

class QAction;
class QDateEdit;
class QTreeWidget;
class QWidget;

namespace mailer {
class SettingsPage;
class TXTVCheckListBox;
}

// Small helpers for the scheduler's dialogs.
namespace mailer::organizer {

QDate ToQDate(EventDay day);
EventDay ToEventDay(QDate date);

// Shows the error, if there is one, and returns false then.
bool Succeeded(QWidget* owner, const Status& status);
bool AskYesNo(QWidget* owner, const std::string& question);

// Keeps a window that is about to open in front of the notepad and others that stay on top.
void KeepInFront(QWidget& window);

// Adds a widget to a Custom row.
void AddTo(SettingsPage& page, const char* row, QWidget* widget, const char* name);
void OnClick(SettingsPage& page, const char* button, std::function<void()> action);

// Makes a Time row show seconds, and puts a date field and "at" before it.
QDateEdit& AddDateField(SettingsPage& page, const char* timeRow, const char* name);
// These read and write a Time row that has no property, together with its date field if it has one.
void ShowTime(SettingsPage& page, const char* timeRow, EventTime time);
EventTime ReadTime(const SettingsPage& page, const char* timeRow);

// A list of the week days in the user's order. In the sets, bit 0 is Monday.
void FillWeekDays(TXTVCheckListBox& list, const WeekSettings& week);
void ShowWeekDays(TXTVCheckListBox& list, std::int32_t days);
std::int32_t ReadWeekDays(const TXTVCheckListBox& list);

// Returns a flat list with these column titles.
QTreeWidget* MakeList(const char* name, std::initializer_list<TextId> titles);
// Deletes the selected rows and selects the one that takes the place of the first.
void DeleteSelectedRows(QTreeWidget& list);
// Adds a command to the list's context menu. Its keys work while the list has the focus.
QAction& AddListCommand(QWidget& list, const char* name, TextId caption, const QList<QKeySequence>& keys,
                        std::function<void()> run);
void AddListSeparator(QWidget& list);

}
