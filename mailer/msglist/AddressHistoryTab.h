#pragma once

#include <QIcon>
#include <QPoint>
#include <QString>
#include <optional>
#include <vector>

#include "message/rfc822/AddressList.h"
#include "ui/shell/Notifier.h"

class QObject;
class QWidget;

namespace mailer {

class TFldTabHandler;

// Supplies the folder pane's "Addresses" tab and the correspondents in favourite sets. The tab exists only
// while a feature provides this interface. List that feature before FolderFeature.
class AddressHistoryTab {
public:
    virtual bool IsTabShown() = 0;
    // Called when the tab is first selected. The pane takes ownership. `set` stores the view's columns.
    virtual QWidget* CreateView(TFldTabHandler& set) = 0;
    // Returns the correspondent that is being dragged, if `source` is that view.
    virtual std::optional<NameAndAddress> Dragged(const QObject* source) const = 0;

    // Returns all correspondents, sorted by name.
    virtual std::vector<NameAndAddress> Correspondents() = 0;
    // These describe a correspondent's row in a list of folders; see FolderColumn.
    virtual QString GetText(const NameAndAddress& person, int columnId) = 0;
    virtual QIcon GetGlyph(const NameAndAddress& person) = 0;
    // The user has selected such a row, or has left it.
    virtual void Select(const std::optional<NameAndAddress>& person) = 0;
    virtual void ShowMenu(QPoint place) = 0;
    // Opens a new message to the correspondent.
    virtual void WriteTo(const NameAndAddress& person) = 0;

    // The rows have changed, or whether the tab is shown.
    Notifier<> changed;
    // The pane is to switch to the tab.
    Notifier<> tabWanted;

protected:
    ~AddressHistoryTab() = default;
};

}
