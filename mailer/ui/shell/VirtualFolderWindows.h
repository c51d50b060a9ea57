#pragma once

#include <string>

class QWidget;

namespace mailer {

class TMailFolder;

// The dialogs of virtual folders. Get it from Services::interfaces. Main thread only.
class VirtualFolderWindows {
public:
    struct Proposal {
        std::string name;
        std::string condition; // the text of a TMsgComplexFilter
        std::string folders;   // the text of a TFolderIDList; empty for all folders
        bool withSubfolders = false;
    };
    // Shows the properties of a new common virtual folder, and creates it. Returns null if the user cancels.
    virtual TMailFolder* CreateCommonVirtualFolder(QWidget* owner, const Proposal& proposal) = 0;
    // Returns false if the user cancels.
    virtual bool EditVirtualFolder(QWidget* owner, TMailFolder& folder) = 0;

protected:
    ~VirtualFolderWindows() = default;
};

}
