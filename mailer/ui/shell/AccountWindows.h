#pragma once

#include <string>

#include "core/base/Result.h"

class QWidget;

// The interfaces of the windows that belong to accounts and connections. Get them from Services::interfaces.
// Main thread only.
namespace mailer {

class TMailConnectionCentreTask;
class TUser;

// While a modal window is open, an unknown certificate is refused without a question. A window that itself
// waits for a connection sets this Qt property to true, so that the question is asked over it.
inline constexpr char kWaitsForServer[] = "waitsForServer";

class AccountEditor {
public:
    enum class Page { Last, General, Transport, MailManagement, Options, Templates, PostponedSending };
    // Runs the properties dialog of an account, or of the root user for the common folders. Asks for the
    // access password first if necessary. Returns true if the user confirmed it.
    virtual bool EditAccountProperties(TUser& account, Page page, QWidget* owner) = 0;

protected:
    ~AccountEditor() = default;
};

class AccountLogViewer {
public:
    virtual void ShowLogViewer(TUser& account, QWidget* owner) = 0;
    virtual bool IsLogViewerVisible() const = 0;
    virtual void HideLogViewer() = 0;

protected:
    ~AccountLogViewer() = default;
};

class ConnectionMonitor {
public:
    // Call this after adding jobs at the user's request. It brings the connection centre to the front, unless
    // the user has switched that off.
    virtual void ShowForUser() = 0;

protected:
    ~ConnectionMonitor() = default;
};

// Provided by IMAP, for the lower pane of the connection centre.
class JobDetails {
public:
    // Returns a new widget that follows the job by itself, or null if there is none for this kind of job. The
    // widget may outlive the job.
    virtual QWidget* CreateJobPane(TMailConnectionCentreTask& job, QWidget* parent) = 0;

protected:
    ~JobDetails() = default;
};

// Provided by IMAP.
class ServerMailboxes {
public:
    // Creates a mailbox on the account's server and waits under a progress window. The name is UTF-8. A
    // mailbox that already exists is a success. Returns the name as the server spells it, which may begin
    // with "INBOX.". The caller shows the error.
    virtual Result<std::string> EnsureMailbox(TUser& account, const std::string& mailbox, QWidget* owner) = 0;
    // Creates what is missing of a folder's path on the server, under the same window, and returns the path
    // under which MailStore::MakeFolder finds the folder. The path of a folder that belongs on this computer
    // is returned as it is.
    virtual Result<std::string> MakePath(TUser& account, const std::string& path, QWidget* owner) = 0;

protected:
    ~ServerMailboxes() = default;
};

}
