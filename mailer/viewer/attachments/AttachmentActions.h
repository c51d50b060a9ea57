#pragma once

#include <QObject>
#include <QPointer>
#include <QWidget>
#include <filesystem>
#include <functional>
#include <memory>
#include <vector>

#include "message/content/Integrity.h"
#include "message/content/MsgContent.h"
#include "message/content/OpenAttachment.h"
#include "ui/shell/MessageId.h"
#include "ui/shell/Notifier.h"

namespace mailer {
struct Services;
class TTmpMailFolder;
}

namespace mailer::viewer {

// The numbers are stored as the default action.
enum class AttachAction { Open = 0, Save = 1, Print = 2, Delete = 3, SaveTo = 4, SendTo = 7 };

struct AttachmentRequest {
    Ref<TMsgContent> message; // null for a message that is still being written
    std::vector<Ref<TAttach>> parts;
    std::uint32_t folder = 0; // of the message, or of the one that it is attached to
    MessageNumber number = 0; // of that message there; 0 if it is not stored
    bool isDecrypted = false;
    QPointer<QWidget> owner = {};
    std::vector<Ref<TAttach>> allParts = {};  // stands in for the parts of a null message
    Integrity integrity = Integrity::Checked; // the worst of the decryptions that produced the message
};

// Carries out the user's commands on attachments. The files are read and written on worker threads, and
// errors are shown to the user. Find it through Services::interfaces. Main thread only.
class AttachmentActions final : public QObject {
public:
    explicit AttachmentActions(Services& services);
    ~AttachmentActions() override;

    void Run(AttachAction action, AttachmentRequest request);
    // Drags the parts out of the control as files, which are written when they are dropped.
    void Drag(const AttachmentRequest& request, QWidget& control);

    // Stores attached messages in a temporary folder, so that they can be opened, answered and printed like
    // any other. `done` gets their ids in the order of the parts, unless that fails.
    void StoreAsMessages(const AttachmentRequest& request,
                         std::function<void(const std::vector<MessageId>&)> done);
    // Whether this is such a folder, with messages that were attached to an encrypted one.
    bool HoldsDecryptedMail(std::uint32_t folder) const;
    // Returns the integrity that the messages of such a folder inherit, and Checked for any other folder.
    Integrity IntegrityOfFolder(std::uint32_t folder) const;

    // Shows an attachment in a window of this program and returns true, or returns false if it is not of its
    // kind. It is asked after the quarantine check, the user's consent and the virus check.
    using Opener = std::function<bool(const AttachmentRequest& request, const Ref<TAttach>& part,
                                      const std::filesystem::path& copy)>;
    void AddOpener(Opener opener) { openers_.push_back(std::move(opener)); }

    // Checks a file that was saved or is about to be opened, on a worker thread. After an error, which
    // describes the finding, the file is removed. May be unset; the account may be null.
    std::function<Status(const std::filesystem::path& file, bool isOpening, const TUser* account)> virusCheck;

private:
    class Programs;
    struct TemporaryFolder {
        std::shared_ptr<TTmpMailFolder> folder;
        bool isDecrypted;
        Integrity integrity;
    };

    void Open(const AttachmentRequest& request, OpenVerb verb);
    Status OpenCopy(const AttachmentRequest& request, const Ref<TAttach>& part,
                    const std::filesystem::path& copy);
    void OpenMessages(AttachmentRequest request, const Ref<TAttach>& chosen);
    void OfferSaving(AttachmentRequest request, const Ref<TAttach>& part); // No program opens it.
    void OpenPictures(AttachmentRequest request, const Ref<TAttach>& chosen);
    void Save(const AttachmentRequest& request, bool toFolder);
    std::optional<std::filesystem::path> ChooseFile(const std::string& name, QWidget* owner);
    void SendTo(const AttachmentRequest& request);
    void Delete(const AttachmentRequest& request);

    Services& services_;
    std::vector<Opener> openers_;
    std::vector<TemporaryFolder> temporaryFolders_;
    EventWatcher accountWatcher_;
};

// Returns a copy of the part whose file name keeps the text before a slash: "1/2/2024.txt" becomes
// "1-2-2024.txt".
Ref<TAttach> WithReadableName(const TAttach& part);

}
