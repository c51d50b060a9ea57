#pragma once

class QWidget;

namespace mailer {

// Supplies the content of the folder pane's "Address History" tab, which exists only while a feature provides
// this interface. List that feature before FolderFeature.
class AddressHistoryTab {
public:
    // Called when the tab is first selected. The pane takes ownership.
    virtual QWidget* CreateView() = 0;

protected:
    ~AddressHistoryTab() = default;
};

}
