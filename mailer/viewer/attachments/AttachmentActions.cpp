/*
 * Opens, prints, saves, forwards and deletes attachments through Run, and drags them through Drag.
 * Run completes what the request says about the message's protection and hands it to one method
 * for each action. These ask their questions on the main thread and leave slow work to
 * RunInBackground, with copies of the request's data. Where the worker needs a window in between,
 * Programs calls back through the main queue. Attached messages are stored in temporary folders,
 * and temporaryFolders_ remembers which of them hold decrypted mail and how well its integrity was
 * checked.
 */
#include "viewer/attachments/AttachmentActions.h"

#include <QApplication>
#include <QFile>
#include <QFileInfo>
#include <QMimeDatabase>
#include <QTimer>
#include <QUrl>
#include <algorithm>
#include <atomic>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Log.h"
#include "core/OneLine.h"
#include "core/platform/Process.h"
#include "crypto/TemporaryFile.h"
#include "message/content/ContentLoader.h"
#include "message/content/Secrecy.h"
#include "store/actions/MailActions.h"
#include "store/folders/TemporaryFolder.h"
#include "store/msgbase/StoppableReads.h"
#include "ui/base/HeldKeys.h"
#include "ui/base/Lng.h"
#include "ui/controls/WindowInput.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/ProgressForm.h"
#include "ui/shell/DesktopPrograms.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/RunInBackground.h"
#include "ui/shell/Services.h"
#include "ui/widgets/DragAndDrop.h"
#include "viewer/attachments/DeleteAttachments.h"
#include "viewer/attachments/TextNames.h"
#include "viewer/parts/PartViewers.h"
#include "viewer/pictures/PictureWindow.h"

namespace mailer::viewer {
namespace {

// A message from inside a decrypted one must stay secret wherever it is copied or redirected to.
std::string DecryptedFieldFor(const AttachmentRequest& request) {
    // Without a message, or with any method other than S/MIME, the field names OpenPGP. The suffix
    // is added unless the integrity is exactly Checked.
    const bool isSmime = request.message && SecrecyOf(*request.message).method == Secrecy::Method::Smime;
    return std::string(kDecryptedField)
        .append(": ")
        .append(isSmime ? kSmimeName : kOpenPgpName)
        .append(request.integrity == Integrity::Checked ? "" : kUncheckedSuffix)
        .append("\r\n");
}

// Returns a new file with the field in front of the raw message. The original is only read, so
// other holders of it are not affected.
Result<std::shared_ptr<const ByteFile>> WithField(const std::string& field,
                                                  std::shared_ptr<const ByteFile> raw) {
    const Result<TRFCMessage> message = ParseRFCMessage(std::move(raw));
    if (!message) return message.error();
    const auto file = crypto::WriteTemporaryFile([&](OutputStream& output) -> Status {
        const TRFCMessagePart root = message->Root();
        // A text without a header must not become one.
        const Status written = output.Write(root.Headers().Count() > 0 ? field : field + "\r\n");
        // The copy starts only if the field was written; otherwise the write error is passed on as
        // the result.
        const auto copied =
            written ? CopyStream(*message->Raw(root.Offset(), root.Size()), output) : written.error();
        return copied ? Status() : copied.error();
    });
    if (!file) return file.error();
    return std::shared_ptr<const ByteFile>(*file);
}

namespace fs = std::filesystem;

// A drop target may go on reading the files after the drag has ended.
constexpr std::chrono::seconds kDraggedFilesKept(60);
constexpr std::chrono::milliseconds kProgressDelay(500);

// A matching name is enough here, whatever the content type says. OpenCopy therefore also looks
// into the file before it treats such a part as a message.
bool IsMessageFile(const TAttach& part) {
    return part.IsMessage() || MatchFileMasks(part.fileName, "*.eml,*.msg");
}

bool IsPictureFile(const TAttach& part) {
    return MatchFileMasks(part.fileName, "*.jpg,*.jpeg,*.png,*.gif,*.wmf,*.emf");
}

// Whether the file begins with a header that names a sender or subject.
bool LooksLikeMessage(const fs::path& path) {
    // A file that cannot be read gives an empty start and so counts as no message. Only the first
    // 1000 bytes are searched, so a field that begins later is not found.
    QFile file(path);
    const std::string start = file.open(QIODevice::ReadOnly) ? file.read(1000).toStdString() : "";
    HeaderBlock header;
    header.Read(start);
    return header.Fields().Has("From") || header.Fields().Has("Subject") || header.Fields().Has("Received");
}

// Replaces the request's parts by all parts of the message that fit, and returns the place of `chosen`.
int Gather(AttachmentRequest& request, const Ref<TAttach>& chosen, bool (*fits)(const TAttach&)) {
    // With the parts a.txt, b.eml and c.eml and c.eml chosen, the message filter leaves b.eml and
    // c.eml, and the result is 1.
    request.parts.clear();
    for (const Ref<TAttach>& part : request.message ? request.message->Parts() : request.allParts)
        if (fits(*part)) request.parts.push_back(part);
    // The chosen part may not fit the filter, as when only its content showed that it is a
    // message. It then stands alone, and the result is 0, so the index is valid in every case.
    if (!std::ranges::count(request.parts, chosen)) request.parts = {chosen};
    return static_cast<int>(std::ranges::find(request.parts, chosen) - request.parts.begin());
}

// Replaces a message of which only some parts are stored here by the whole one. Waits for the server.
Status Complete(AttachmentRequest& request) {
    FolderHandle& folder = *request.message->folder;
    const MessageNumber number = request.message->record.number;
    // Messages in local folders and complete ones need no download, and the request stays as it
    // is.
    if (request.message->record.Complete() || !folder.IsServerFolder()) return {};
    if (!folder.FetchBodies({&number, 1})) {
        const Result<MessageRecord> present = folder.OpenBase()->GetRecord(number);
        const bool isGone = present && !present->Live(); // The caller reports that.
        return isGone ? Status() : Error(GetLng(NamedText::AttachNotDownloaded));
    }
    const Result<Ref<TMsgContent>> whole = TMsgContentLoader().LoadFromFolder(folder, number);
    if (!whole) return whole.error();
    // The whole message has part objects of its own, so each requested part is exchanged for the
    // one with the same index and file name. If one has no counterpart, nothing may be deleted,
    // because the wrong attachment could be hit.
    for (Ref<TAttach>& part : request.parts) {
        const auto found = std::ranges::find_if((*whole)->Parts(), [&](const Ref<TAttach>& each) {
            return each->part && part->part && each->part.Index() == part->part.Index() &&
                   each->fileName == part->fileName;
        });
        if (found == (*whole)->Parts().end()) return Error(GetLng(NamedText::AttachNotDownloaded));
        part = *found;
    }
    request.message = *whole;
    return {};
}

// Keeps the order of the message, on which FollowNewVersion relies when it matches equal names by
// position.
std::vector<Ref<TAttach>> PartsNamed(const TMsgContent& message, const std::string& name) {
    std::vector<Ref<TAttach>> parts;
    std::ranges::copy_if(message.Parts(), std::back_inserter(parts),
                         [&](const Ref<TAttach>& part) { return part->fileName == name; });
    return parts;
}

// Deleting another attachment replaces the message by a new version. Changes the request to that one; returns
// false if there is none, or if it is not certain which parts are meant.
bool FollowNewVersion(AttachmentRequest& request, const MessageTracker& tracker) {
    const TMsgContent& old = *request.message;
    // There, the editor makes new versions too, and other files may have the same names.
    if (old.folder->IsOutbox()) return false;
    // The tracker is asked for the successor of the message as the request knows it. No successor,
    // the same message again or one in another folder ends the attempts, which also keeps the loop
    // in Delete from repeating without progress.
    const MessageRef before{old.folder->FolderNumber(), old.record.number};
    const std::optional<MessageRef> now = tracker.Follow(before);
    if (!now || *now == before || now->folder != before.folder) return false;
    const Result<MessageRecord> record = old.folder->OpenBase()->GetRecord(now->number);
    if (!record || (!record->Complete() && !old.folder->FetchBodies({&now->number, 1}))) return false;
    const Result<Ref<TMsgContent>> present = TMsgContentLoader().LoadFromFolder(*old.folder, now->number);
    if (!present) return false;
    std::vector<Ref<TAttach>> parts;
    for (const Ref<TAttach>& part : request.parts) {
        const auto earlier = PartsNamed(old, part->fileName), left = PartsNamed(**present, part->fileName);
        const auto place = std::ranges::find(earlier, part);
        // Equal names are told apart by position, which works only while their number is
        // unchanged. With two files a.pdf before and after, the second stays the second; if only
        // one is left, it could be either, so the method gives up.
        if (place == earlier.end() || earlier.size() != left.size()) return false;
        parts.push_back(left[static_cast<std::size_t>(place - earlier.begin())]);
    }
    // The request changes only after every part was found, so a failed attempt leaves it
    // untouched.
    request.message = *present;
    request.parts = std::move(parts);
    return true;
}

// Runs on the worker thread and waits for the action. If several things go wrong, only the first
// problem is returned.
Status DeleteParts(const MailActions& actions, const AttachmentRequest& request) {
    const auto store = CreateDeleteAttachmentsAction(actions, *request.message, request.parts);
    if (!store) return store.error();
    const ActionResult& result = (*store)->ExecuteAndWait();
    return result.AllDone() ? Status() : Error(result.FirstProblem());
}

// Makes the final step for RunInBackground. The window may have been destroyed while the task ran,
// so it is held by a QPointer and finished only if it still exists.
auto FinishProgress(TProgressForm& progress, const AttachmentRequest& request) {
    return [form = QPointer(&progress), owner = request.owner](const Status& status) {
        if (form) form->Finish();
        if (!status) ShowError(owner, status.error());
    };
}

// Returns the filter of a file dialog: the type of this name if the system knows it, and then all files.
QString FileFilterOf(const QString& name) {
    // For report.pdf the suffix is pdf, and the filter becomes the system's description followed
    // by (*.pdf)|*.pdf| and the entry for all files. The type is found by name alone, because no
    // file needs to exist yet.
    const QMimeDatabase types;
    const QString suffix = types.suffixForFileName(name);
    if (suffix.isEmpty()) return Lng(Text::AllFiles);
    const QString description = types.mimeTypeForFile(name, QMimeDatabase::MatchExtension).comment();
    return QStringLiteral("%1 (*.%2)|*.%2|%3").arg(description, suffix, Lng(Text::AllFiles));
}

// A body whose reading fails once the user has cancelled, so that no file is completed from it.
class CancellableBody final : public BodySource {
public:
    CancellableBody(std::shared_ptr<const BodySource> body, Ref<TTaskUpdater> updater)
        : body_(std::move(body)), updater_(std::move(updater)) {}

    Result<std::unique_ptr<InputStream>> Open() const override {
        // Opening a body may itself take long reads, so the stop check is in force during this
        // call too. Later reads are covered by Input.
        const StoppableReads stoppable([this] { return updater_->CheckStop(); });
        Result<std::unique_ptr<InputStream>> input = body_->Open();
        if (!input) return input;
        return std::make_unique<Input>(std::move(*input), updater_);
    }
    Size GetSize() const override { return body_->GetSize(); }
    TransferEncoding RemainingEncoding() const override { return body_->RemainingEncoding(); }

private:
    struct Input final : InputStream {
        Input(std::unique_ptr<InputStream> itsSource, Ref<TTaskUpdater> itsUpdater)
            : source(std::move(itsSource)), updater(std::move(itsUpdater)) {}
        Result<std::size_t> Read(char* data, std::size_t size) override {
            // Checked before each read. An error, unlike an early end of the data, tells the
            // writer that what it has so far is incomplete.
            if (updater->CheckStop()) return Error(ErrorKind::Cancelled, {});
            return source->Read(data, size);
        }

        const std::unique_ptr<InputStream> source;
        const Ref<TTaskUpdater> updater;
    };

    const std::shared_ptr<const BodySource> body_;
    const Ref<TTaskUpdater> updater_;
};

// Gives a picture window the parts to page through. It keeps a reference to the actions, so the
// window must be closed before they are destroyed; ViewerFeature's destructor sees to that.
class TVFPictureContent final : public TContentAccess {
public:
    TVFPictureContent(AttachmentActions& actions, AttachmentRequest request)
        : actions_(actions), request_(std::move(request)) {}

    int GetCount() const override { return static_cast<int>(request_.parts.size()); }
    std::string GetName(int index) const override { return request_.parts[index]->fileName; }
    Opener GetOpener(int index) const override {
        // The opener holds a clone of its own, so it can still be used after this object is gone.
        return [part = request_.parts[index]->Clone()] { return part->Open(); };
    }
    void Save(int index, QWidget* owner) override {
        // Only the message, the part and the new owner are passed on; Run derives the protection
        // from the message again.
        actions_.Run(AttachAction::Save,
                     {.message = request_.message, .parts = {request_.parts[index]}, .owner = owner});
    }

private:
    AttachmentActions& actions_;
    const AttachmentRequest request_;
};

}

// Serves the AttachmentOpener of one part, on the worker thread.
class AttachmentActions::Programs final : public AttachmentPrograms {
public:
    // Keeps a reference to the request, which must outlive this object. In Open it is the copy
    // held by the running task.
    Programs(AttachmentActions& actions, const AttachmentRequest& request, Ref<TAttach> part)
        : actions_(actions), request_(request), part_(std::move(part)) {}

    // Printing stays on the worker thread. Opening needs windows, so it runs on the main thread
    // while the worker waits for the result; if the queue gives no answer, that counts as
    // cancelled.
    Status Start(const fs::path& file, OpenVerb verb) override {
        if (verb == OpenVerb::Print) return Print(file);
        const auto open = [&actions = actions_, request = request_, part = part_, file] {
            return actions.OpenCopy(request, part, file);
        };
        return actions_.services_.mainQueue.Call(open).value_or(Error(ErrorKind::Cancelled, {}));
    }

    std::optional<fs::path> ChooseFile(const std::string& name) override {
        // Remembered for Check, which tells the virus check whether the file is being opened or
        // saved. Open makes a new object for each part, so one part's choice does not carry over
        // to the next.
        isSaving_ = true;
        const auto ask = [&actions = actions_, name, owner = request_.owner] {
            return actions.ChooseFile(name, owner);
        };
        return actions_.services_.mainQueue.Call(ask).value_or(std::nullopt);
    }

    Status Check(const fs::path& file) override {
        return actions_.virusCheck
                   ? actions_.virusCheck(file, !isSaving_,
                                         request_.message ? request_.message->account.get() : nullptr)
                   : Status();
    }

private:
    Status Print(const fs::path& file) const {
        // The two dashes end the options of lp, so a file name beginning with a dash is still
        // taken as a file.
        const auto printed = platform::RunProcess("lp", {"--", file.string()});
        if (printed && printed->exitCode == 0) return {};
        // Separates a missing lp program from one that ran and failed. In the second case, what it
        // wrote to its error output becomes the detail of the message.
        const bool isMissing = !printed && printed.error().kind == ErrorKind::NotFound;
        return Error(ErrorKind::Other,
                     FormatText(isMissing ? NamedText::AttachNoPrinting : NamedText::AttachCannotPrint,
                                part_->fileName.empty() ? file.filename().string() : part_->fileName),
                     printed ? std::string(Trim(printed->errors)) : printed.error().text);
    }

    AttachmentActions& actions_;
    const AttachmentRequest& request_;
    const Ref<TAttach> part_;
    bool isSaving_ = false;
};

// Entries for an account's temporary folders are dropped as soon as its removal is announced,
// because the later lookups go through each entry's folder.
AttachmentActions::AttachmentActions(Services& services)
    : services_(services), accountWatcher_(services.accountRemoving.Watch([this](TUser& account) {
          std::erase_if(temporaryFolders_,
                        [&](const auto& each) { return &each.folder->Account() == &account; });
      })) {}

AttachmentActions::~AttachmentActions() = default;

void AttachmentActions::Run(AttachAction action, AttachmentRequest request) {
    // The methods below rely on this: there is at least one part, and Delete always has a message.
    if (request.parts.empty() || (action == AttachAction::Delete && !request.message)) return;
    // Not every caller knows how the message was protected.
    if (request.message) {
        // What the caller claims can only be tightened: isDecrypted is never cleared, and the
        // integrity becomes the highest value found among the caller's and those of all parts, not
        // just the requested ones.
        request.isDecrypted |= SecrecyOf(*request.message).isSecret;
        for (const Ref<TAttach>& part : request.message->Parts())
            request.integrity = std::max(request.integrity, IntegrityOf(*part));
    }
    switch (action) {
        case AttachAction::Open:
            return Open(request, OpenVerb::Open);
        case AttachAction::Print:
            return Open(request, OpenVerb::Print);
        case AttachAction::Save:
        case AttachAction::SaveTo:
            return Save(request, action == AttachAction::SaveTo);
        case AttachAction::SendTo:
            return SendTo(request);
        case AttachAction::Delete:
            return Delete(request);
    }
}

void AttachmentActions::Open(const AttachmentRequest& request, OpenVerb verb) {
    // Climbs from the message's folder to the top, so that folders nested at any depth below the
    // quarantine are covered as well. This applies to printing too.
    for (const TMailFolder* folder = services_.store.FindFolderByNumber(request.folder); folder;
         folder = folder->Parent())
        if (folder->GetStandardFolder() == StandardFolder::Quarantine)
            return ShowMessage(request.owner, Lng(Text::YouCannotOpenAttachmentsFrom), PromptIcon::Warning);
    if (!services_.copies)
        return ShowMessage(request.owner, Lng(NamedText::AttachNoPrivateFolder), PromptIcon::Error);

    // Read now, on the main thread, because the user may have released the key by the time the
    // worker gets to a part.
    const bool withoutWarning = GetHeldModifiers() & Qt::ShiftModifier;
    TProgressForm* form = CreateProgressForm(request.owner, {}, Lng(NamedText::AttachOpening), 0,
                                             TProgressForm::Cancel::Allowed);
    // Opening may ask questions, which the progress window must not cover.
    auto* timer = new QTimer(form);
    // The timer must end with the dialog; otherwise its next tick would show the finished window
    // again.
    connect(form, &QDialog::finished, timer, &QTimer::stop);
    timer->callOnTimeout(form, [form] { form->setVisible(!QApplication::activeModalWidget()); });
    // The first tick comes after 500 milliseconds, so a quick opening shows no window at all.
    // After that, each tick hides or shows it again depending on whether a question is open.
    timer->start(kProgressDelay);
    const auto open = [this, request, verb, withoutWarning, updater = form->Updater()]() -> Status {
        for (const Ref<TAttach>& part : request.parts) {
            // Programs gets the original part and the opener the renamed clone. OpenCopy later
            // looks for the part among those of the message, where the clone would not be found.
            Programs programs(*this, request, part);
            AttachmentOpener opener(services_.settings, services_.prompts, programs, services_.copies);
            const Ref<TAttach> copy = WithReadableName(*part);
            // Only the clone's body is wrapped, so cancelling this opening does not affect other
            // uses of the attachment.
            if (copy->body) copy->body = std::make_shared<CancellableBody>(copy->body, updater);
            // The first failure ends the loop, and the remaining parts are not opened.
            if (const auto opened = opener.Open(*copy, verb, withoutWarning); !opened) return opened.error();
        }
        return {};
    };
    RunInBackground(services_.executor, this, open, FinishProgress(*form, request));
}

// Runs on the main thread while the worker waits. Messages go to the program's own windows, then
// come the registered openers, the picture window and the desktop. What nobody takes is examined
// once more for a message header, and failing that, saving is offered.
Status AttachmentActions::OpenCopy(const AttachmentRequest& request, const Ref<TAttach>& part,
                                   const fs::path& copy) {
    const bool isMessage = part->IsMessage() || (IsMessageFile(*part) && LooksLikeMessage(copy));
    // Once an opener has accepted the file, the copy is left in place, as it is for a desktop
    // program that may still be reading it.
    if (!isMessage &&
        std::ranges::any_of(openers_, [&](const Opener& opener) { return opener(request, part, copy); }))
        return {};
    if (isMessage)
        OpenMessages(request, part);
    else if (IsPictureFile(*part) && !services_.settings.Get<"External Image Viewer">())
        OpenPictures(request, part);
    else if (const QUrl file = QUrl::fromLocalFile(QString::fromStdString(copy.string()));
             HasProgramFor(file) && OpenWithDesktop(file))
        return {};
    else if (LooksLikeMessage(copy))
        OpenMessages(request, part);
    else
        services_.mainQueue.Post([this, request, part] { OfferSaving(request, part); });
    services_.copies->Remove(copy); // The program's own windows read the part itself.
    return {};
}

// The request is taken by value because its parts are narrowed to the one in question before it
// goes on to Run.
void AttachmentActions::OfferSaving(AttachmentRequest request, const Ref<TAttach>& part) {
    const Prompt question{
        .text = FormatText(NamedText::AttachNoProgram, OnOneLine(CleanFileName(part->fileName))),
        .buttons = Buttons::YesNo,
        .icon = PromptIcon::Question,
        .preset = Answer::Yes};
    request.parts = {part};
    if (ShowConfirmation(request.owner, question) == Answer::Yes) Run(AttachAction::Save, std::move(request));
}

void AttachmentActions::OpenMessages(AttachmentRequest request, const Ref<TAttach>& chosen) {
    const int index = Gather(request, chosen, IsMessageFile);
    // The index was counted in request.parts, so it relies on the stored messages being returned
    // in that order.
    StoreAsMessages(request, [this, index](const std::vector<MessageId>& stored) {
        if (auto* navigator = services_.interfaces.Find<MessageNavigator>())
            navigator->OpenMessage(stored[index]);
    });
}

void AttachmentActions::OpenPictures(AttachmentRequest request, const Ref<TAttach>& chosen) {
    const int index = Gather(request, chosen, IsPictureFile);
    // Taken out first, because the request is moved into the window's content below.
    const QPointer<QWidget> owner = request.owner;
    ShowFrom(owner, *new TfrmPicView4(services_,
                                      std::make_unique<TVFPictureContent>(*this, std::move(request)), index));
}

void AttachmentActions::StoreAsMessages(const AttachmentRequest& request,
                                        std::function<void(const std::vector<MessageId>&)> done) {
    const TMailFolder* source = services_.store.FindFolderByNumber(request.folder);
    // The temporary folder belongs to the account of the message's folder. If that folder cannot
    // be found, the store's root stands in for it.
    const auto folder =
        TTmpMailFolder::Create(services_.store, source ? source->Account() : services_.store.Root(),
                               GetLng(Text::Attachments), source);
    if (!folder) return ShowError(request.owner, folder.error());
    // Recorded before anything is stored, so that HoldsDecryptedMail and IntegrityOfFolder already
    // know the folder when its messages appear.
    temporaryFolders_.push_back({*folder, request.isDecrypted, request.integrity});

    const std::string field = request.isDecrypted ? DecryptedFieldFor(request) : "";
    const auto store = [parts = request.parts, field,
                        action = services_.actions.CreateStoreAction(
                            (*folder)->Handle())]() -> Result<std::vector<MessageId>> {
        // All parts are read before the action runs, so if one is unreadable, none is stored.
        for (const Ref<TAttach>& part : parts) {
            const auto input = part->Open();
            auto raw = input ? BufferStream(**input) : input.error();
            // The marker is added only for decrypted mail; for the rest the field is empty and the
            // bytes are stored as they are.
            if (raw && !field.empty()) raw = WithField(field, *raw);
            if (!raw) return raw.error();
            action->messages.push_back({.raw = *raw, .flags = MessageFlag::Read});
        }
        const ActionResult& result = action->ExecuteAndWait();
        if (!result.AllDone()) return Error(result.FirstProblem());
        std::vector<MessageId> stored;
        for (const MessageNumber number : result.copies)
            stored.push_back({action->Folder()->FolderNumber(), number});
        return stored;
    };
    RunInBackground(services_.executor, this, store, [owner = request.owner, done](const auto& stored) {
        stored ? done(*stored) : ShowError(owner, stored.error());
    });
}

bool AttachmentActions::HoldsDecryptedMail(std::uint32_t folder) const {
    return std::ranges::any_of(temporaryFolders_, [&](const auto& each) {
        return each.isDecrypted && each.folder->Number() == folder;
    });
}

// A folder that is not in the list counts as Checked, so the answer says something only about
// folders made by StoreAsMessages.
Integrity AttachmentActions::IntegrityOfFolder(std::uint32_t folder) const {
    for (const TemporaryFolder& each : temporaryFolders_)
        if (each.folder->Number() == folder) return each.integrity;
    return Integrity::Checked;
}

std::optional<fs::path> AttachmentActions::ChooseFile(const std::string& name, QWidget* owner) {
    TSaveDialog dialog;
    dialog.title = Lng(Text::SaveAttachmentAs);
    dialog.initialDir = QString::fromStdString(services_.settings.Get<"Last save path">());
    dialog.fileName = QString::fromStdString(name);
    dialog.filter = FileFilterOf(dialog.fileName);
    if (!dialog.Execute(owner)) return std::nullopt;
    // Only the directory is remembered: after /home/a/x.pdf it is /home/a. Saving to a folder
    // shares this setting, so either way of saving sets the starting point for the other.
    services_.settings.Set<"Last save path">(QFileInfo(dialog.fileName).absolutePath().toStdString());
    return dialog.fileName.toStdString();
}

void AttachmentActions::Save(const AttachmentRequest& request, bool toFolder) {
    fs::path folder;
    if (toFolder) {
        const QString last = QString::fromStdString(services_.settings.Get<"Last save path">());
        folder = BrowseForFolder(Lng(Text::SelectTheDestinationDirectory), last, request.owner).toStdString();
        if (folder.empty()) return;
        services_.settings.Set<"Last save path">(folder.string());
    }
    std::vector<std::pair<Ref<TAttach>, fs::path>> targets;
    // All names are asked for before the first file is written, so the user is not called back
    // while the saving runs.
    for (const Ref<TAttach>& original : request.parts) {
        const Ref<TAttach> part = WithReadableName(*original);
        const std::optional<fs::path> target =
            toFolder ? folder : ChooseFile(SavedNameOf(*part), request.owner);
        // Cancelling one dialog ends the asking but keeps the earlier choices: if the second of
        // three is cancelled, the first is still saved.
        if (!target) break;
        targets.emplace_back(part, *target);
    }
    if (targets.empty()) return;

    TProgressForm* form = CreateProgressForm(request.owner, {}, Lng(NamedText::AttachSaving), 0,
                                             TProgressForm::Cancel::Allowed);
    form->ShowLater();
    // One attachment that cannot be saved does not hold up the others.
    const auto save = [targets, toFolder, check = virusCheck,
                       account = request.message ? request.message->account : nullptr,
                       updater = form->Updater()] {
        // The check and the account were copied into the task, so the worker does not read the
        // member or depend on the message for them.
        const FileCheck checkSaved = [&](const fs::path& file) {
            return check ? check(file, false, account.get()) : Status();
        };
        Status problem;
        for (const auto& [part, target] : targets) {
            if (updater->CheckStop()) break;
            if (part->body) part->body = std::make_shared<CancellableBody>(part->body, updater);
            Status status;
            if (!toFolder)
                status = SaveAttachmentAs(*part, target, checkSaved);
            else if (const auto file = SaveAttachment(*part, target, IfExists::Number, checkSaved); !file)
                status = file.error();
            // Keeps the first failure: once problem holds an error, later results no longer
            // replace it.
            if (problem) problem = status;
        }
        return problem;
    };
    RunInBackground(services_.executor, this, save, FinishProgress(*form, request));
}

void AttachmentActions::SendTo(const AttachmentRequest& request) {
    if (!services_.copies)
        return ShowMessage(request.owner, Lng(NamedText::AttachNoPrivateFolder), PromptIcon::Error);
    // The copies are written on the worker thread, and the editor opens only when all of them are
    // there. If one fails, the user sees that error and no message is begun.
    const auto write = [copies = services_.copies, request]() -> Result<ComposeRequest> {
        ComposeRequest message{
            .folder = request.folder, .message = request.number, .isSecret = request.isDecrypted};
        for (const Ref<TAttach>& part : request.parts) {
            const Result<fs::path> copy = copies->Add(*WithReadableName(*part));
            if (!copy) return copy.error();
            message.files.push_back(*copy);
        }
        return message;
    };
    RunInBackground(services_.executor, this, write,
                    [this, owner = request.owner](const Result<ComposeRequest>& message) {
                        if (!message) return ShowError(owner, message.error());
                        if (auto* editors = services_.interfaces.Find<MessageEditors>())
                            editors->Compose(*message);
                    });
}

void AttachmentActions::Delete(const AttachmentRequest& request) {
    const TMsgContent& message = *request.message;
    if (!message.folder) return;
    // Read from the store again, because the flags may have changed since the message was loaded.
    // A record that cannot be read counts as not parked.
    const Result<MessageRecord> record = message.folder->OpenBase()->GetRecord(message.record.number);
    const bool isParked = record && record->Is(MessageFlag::Parked);
    const Prompt question{
        .text = request.parts.size() == 1
                    ? FormatText(isParked ? NamedText::AttachDeleteOneParked : NamedText::AttachDeleteOne,
                                 OnOneLine(request.parts[0]->fileName))
                    : FormatText(isParked ? NamedText::AttachDeleteManyParked : NamedText::AttachDeleteMany,
                                 request.parts.size()),
        .buttons = Buttons::YesNo,
        .icon = isParked ? PromptIcon::Warning : PromptIcon::Question,
        .preset = Answer::No};
    if (ShowConfirmation(request.owner, question) != Answer::Yes) return;

    // The whole message may have to be downloaded first.
    // Several may be deleted at once, and each window must show what its Cancel stops.
    QStringList names;
    for (const Ref<TAttach>& part : request.parts) names += QString::fromStdString(part->fileName);
    TProgressForm* form =
        CreateProgressForm(request.owner, {}, Lng(NamedText::AttachDeleting) + "\n" + names.join(", "), 0,
                           TProgressForm::Cancel::Allowed);
    struct Progress {
        std::atomic<bool> isCancelled = false; // Not by closing the message.
        std::atomic<bool> isWriting = false;   // Then it is too late, and the window stays until the end.
    };
    const auto progress = std::make_shared<Progress>();
    connect(form, &TProgressForm::Cancelled, form, [form, progress] {
        progress->isCancelled = true;
        // Before the rewriting starts, the window can close at once, although the worker may still
        // be waiting for the server. Once it has started, the window stays until FinishProgress
        // closes it.
        if (!progress->isWriting) form->Finish();
    });
    form->ShowLater();
    // The task changes its own copy of the request, since Complete and FollowNewVersion both
    // replace the message and its parts.
    const auto rewrite = [&actions = services_.actions, request = request, progress]() mutable -> Status {
        Status done;
        do {
            if (done = Complete(request); !done) return done;
            // The order matters: the flag is set first and the cancellation read afterwards, while
            // the Cancelled handler does the reverse. Whichever comes first, either the worker
            // sees the cancellation and stops, or the handler sees the writing and leaves the
            // window open.
            progress->isWriting = true;
            if (progress->isCancelled) return Error(ErrorKind::Cancelled, {});
            done = DeleteParts(actions, request);
            progress->isWriting = false;
        } while (!done && FollowNewVersion(request, *actions.Tracker()));
        return done;
    };
    RunInBackground(services_.executor, this, rewrite, FinishProgress(*form, request));
}

void AttachmentActions::Drag(const AttachmentRequest& request, QWidget& control) {
    const Ref<TMsgContent> message = request.message;
    if (std::ranges::any_of(request.parts, [&](const auto& part) { return IsOnServer(*message, *part); })) {
        const Prompt question{.text = GetLng(NamedText::AttachStoredRemotely),
                              .buttons = Buttons::YesNo,
                              .icon = PromptIcon::Question,
                              .preset = Answer::Yes};
        if (ShowConfirmation(request.owner, question) != Answer::Yes) return;
        const auto fetch = [message] { return message->folder->FetchBodies({&message->record.number, 1}); };
        // This call only downloads and starts no drag. Once the parts are here, the user can drag
        // them again.
        return RunInBackground(services_.executor, this, fetch,
                               [owner = request.owner](const Result<bool>& isFetched) {
                                   if (!isFetched || !*isFetched)
                                       ShowError(owner, Error(GetLng(NamedText::AttachNotDownloaded)));
                               });
    }
    const FileCheck checkSaved = [this, message](const fs::path& file) {
        return virusCheck ? virusCheck(file, false, message ? message->account.get() : nullptr) : Status();
    };
    const auto write = [this, checkSaved, parts = request.parts] {
        Result<std::unique_ptr<TemporaryCopies>> made = TemporaryCopies::Make();
        if (!made) return QStringList();
        const std::shared_ptr<TemporaryCopies> folder = std::move(*made);
        // The empty function exists only to hold the folder. When the timer fires after 60 seconds
        // and releases it, the last holder is gone and the copies can be cleared away.
        QTimer::singleShot(kDraggedFilesKept, this, [folder] {});
        QStringList files;
        for (const Ref<TAttach>& part : parts) {
            const Result<fs::path> file =
                SaveAttachment(*WithReadableName(*part), folder->Folder(), IfExists::Number, checkSaved);
            // One part that cannot be saved makes the whole drag deliver nothing, so the target
            // does not receive an incomplete set.
            if (!file) {
                TellUser(file.error().text);
                return QStringList();
            }
            files += QString::fromStdString(file->string());
        }
        return files;
    };
    // A single attachment is dragged with its own icon; several get an empty picture.
    const QPixmap picture =
        request.parts.size() == 1 ? GetAttachmentIcon(*request.parts[0]).pixmap(32) : QPixmap();
    ExecuteDrag(control, std::make_unique<TDropFileSource>(write), Qt::CopyAction, picture);
}

// Works on a clone and leaves the message's own part unchanged. A slash after a digit becomes a
// dash and any other an underscore: 3/4.pdf turns into 3-4.pdf, and a/b.pdf into a_b.pdf.
Ref<TAttach> WithReadableName(const TAttach& part) {
    const Ref<TAttach> copy = part.Clone();
    std::string& name = copy->fileName;
    // A name with a colon keeps its slashes.
    if (name.find(':') != std::string::npos) return copy;
    for (std::size_t at = 0; at < name.size(); ++at)
        if (name[at] == '/') name[at] = at > 0 && IsDigit(name[at - 1]) ? '-' : '_';
    return copy;
}

}
