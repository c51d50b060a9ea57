#pragma once

#include <optional>
#include <vector>

#include "msglist/FolderSetCollection.h"

class QWidget;

// The modal dialogs of the folder pane. Cancel changes nothing.
namespace mailer {

class AddressHistoryTab;
class TXTVColumns;

// Edits the name and the members of a favourite set, which need not be in the collection yet.
bool EditFavouriteSet(QWidget* owner, MailStore& store, const TFolderSetCollection& sets,
                      TFavouriteFolderHandler& set, AddressHistoryTab* addresses);

struct FolderSetConfiguration {
    TFolderSetCollection::Sets order, hidden, deleted;
};
// Lets the user order, hide and delete the given sets. Favourite sets are edited in place.
std::optional<FolderSetConfiguration> ConfigureFolderSets(QWidget* owner, MailStore& store,
                                                          const TFolderSetCollection& sets,
                                                          const TFolderSetCollection::Sets& listed,
                                                          AddressHistoryTab* addresses);

// Lets the user choose, order and size the set's columns, starting from those of `shown`.
bool ConfigureFolderColumns(QWidget* owner, TFldTabHandler& set, const TXTVColumns& shown);

}
