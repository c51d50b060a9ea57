#pragma once

#include <functional>
#include <memory>

#include "cardfile/ListData.h"
#include "core/base/Result.h"

class QWidget;

namespace mailer {
struct Services;
}

// The windows of value lists. The modal ones return true, and change the list, only after OK.
namespace mailer::cardfile {

// "List structure". Each field keeps its data when it is moved.
bool EditListStructure(QWidget* owner, TListData& list);

// "List data". If `store` is set, it is called on OK, and an error from it keeps the dialog open.
bool EditListData(QWidget* owner, TListData& list, const std::function<Status(const TListData&)>& store = {});

// "Test list". It changes the visual widths.
bool TestList(QWidget* owner, TListData& list);

// Opens the popup from which a row is chosen, and returns. The list takes over
// the column widths that the user sets.
void ShowListPicker(QWidget* owner, std::shared_ptr<TListData> list,
                    std::function<void(std::size_t row)> chosen);

// "Lists", the manager of all stored lists.
void ManageLists(Services& services, QWidget* owner);

}
