#include "templates/makers/JoinParts.h"

#include <condition_variable>
#include <map>
#include <mutex>
#include <set>

#include "core/Texts.h"
#include "crypto/TemporaryFile.h"
#include "message/content/SplitMessage.h"
#include "store/actions/MailActions.h"
#include "store/msgbase/StoppableReads.h"
#include "templates/HeaderValues.h"
#include "templates/makers/AutoMaker.h"
#include "templates/makers/TemplateMakers.h"
#include "templates/makers/TextNames.h"

namespace mailer::templates {
namespace {

using Action = JoinedMessageScanner::Action;
using Numbers = std::vector<MessageNumber>;

// Returns the complete sets of parts, each in its order. Of two parts with one number, the first counts.
Result<std::vector<Numbers>> FindCompleteGroups(FolderHandle& folder, const std::stop_token& stop) {
    const StoppableReads stoppable(stop);
    struct Group {
        std::map<int, MessageNumber> parts;
        int total = 0;
    };
    std::map<std::string, Group, LessNoCase> groups;
    const Status status =
        folder.OpenBase()->ForEach({.require = MessageFlag::Partial}, [&](const MessageRow& row) {
            const std::string_view numberText = Trim(row.Text(MessageField::PartialNumber));
            const int number = numberText.empty() ? 1 : ParseInteger<int>(numberText).value_or(0);
            if (number <= 0) return true;
            Group& group = groups[std::string(Trim(row.Text(MessageField::PartialId)))];
            group.parts.emplace(number, row.Record().number);
            if (group.total <= 0)
                group.total = ParseInteger<int>(Trim(row.Text(MessageField::PartialTotal))).value_or(0);
            return true;
        });
    if (!status) return status.error();

    std::vector<Numbers> complete;
    for (const auto& [id, group] : groups) {
        Numbers parts;
        for (const auto& [number, message] : group.parts)
            if (number <= group.total) parts.push_back(message);
        if (group.total > 0 && std::ssize(parts) == group.total) complete.push_back(std::move(parts));
    }
    return complete;
}

// Joins one set of parts.
class Joiner {
public:
    Joiner(Ref<FolderHandle> folder, Numbers parts, const TemplateHelp& help, std::stop_token stop)
        : folder_(std::move(folder)),
          account_(&folder_->Account()),
          parts_(std::move(parts)),
          help_(help),
          actions_(help.actions ? *help.actions : ActionRegistry::Local()),
          stop_(std::move(stop)) {}

    // Returns the number of the joined message, or 0 if it was infected and is not in this folder.
    Result<MessageNumber> Run() {
        const Result<std::shared_ptr<ByteFile>> file = Join();
        if (!file) return file.error();
        const Result<TRFCMessage> message = ParseRFCMessage(*file);
        if (!message) return message.error();
        const auto infection = help_.virusScanner ? help_.virusScanner->Check(*message) : std::nullopt;
        if (infection && !infection->isUnchecked) return HandleInfection(*file, *message, *infection);
        if (infection) Log(LogCategory::AntiVirus, LogLevel::Error, infection->report);
        Result<MessageNumber> number = Store(folder_, *file, infection ? infection->report : "");
        if (number) Retire(MessageFlag::Deleted);
        return number;
    }

    void Log(LogCategory category, LogLevel level, std::string text) const {
        PostLogEvent({.time = help_.maker.clock.NowSeconds(),
                      .account = account_->Number(),
                      .accountName = account_->GetName(),
                      .level = level,
                      .category = category,
                      .text = FoldLineBreaks(text)});
    }

private:
    Result<std::shared_ptr<ByteFile>> Join() const {
        FolderBase base = folder_->OpenBase();
        Numbers missing;
        for (const MessageNumber number : parts_)
            if (const Result<MessageRecord> record = base->GetRecord(number); record && !record->Complete())
                missing.push_back(number);
        // If the fetch fails, so does FindBody below.
        if (!missing.empty()) folder_->FetchBodies(missing);

        std::vector<TRFCMessage> pieces;
        for (const MessageNumber number : parts_) {
            const Result<StoredBody> body = base->FindBody(number);
            if (!body) return body.error();
            Result<TRFCMessage> piece = ParseRFCMessage(body->file, body->offset, body->size);
            if (!piece) return piece.error();
            pieces.push_back(std::move(*piece));
        }
        return crypto::WriteTemporaryFile([&](OutputStream& output) { return JoinMessages(pieces, output); });
    }

    Result<MessageNumber> Store(const Ref<FolderHandle>& target, std::shared_ptr<const ByteFile> file,
                                std::string memo = {}) const {
        const std::shared_ptr<StoreAction> action = target ? actions_.CreateStoreAction(target) : nullptr;
        if (!action) return Error(ErrorKind::NotFound, GetLng(NamedText::AutomaticMessageHasNoFolder));
        NewMessage& message = action->messages.emplace_back();
        message.raw = std::move(file);
        message.memo = std::move(memo);
        if (const auto part = folder_->OpenBase()->GetMessage(parts_.front()))
            message.extra = ExtraOfCopy(**part, *folder_, *target);
        message.received = help_.maker.clock.NowSeconds();
        const ActionResult& result = action->ExecuteAndWait(stop_);
        if (result.copies.empty()) return Error(result.FirstProblem());
        return result.copies.front();
    }

    // Clearing the flag keeps parts that stay, parked ones for example, from being joined again. This cannot
    // be stopped, because the joined message is already stored.
    void Retire(std::uint32_t flags) const {
        for (const MessageValues& values :
             {MessageValues{.clearFlags = MessageFlag::Partial}, MessageValues{.setFlags = flags}})
            if (values.clearFlags || values.setFlags)
                if (const auto action = actions_.SetValues(folder_, parts_, values)) action->ExecuteAndWait();
    }

    Result<MessageNumber> HandleInfection(const std::shared_ptr<ByteFile>& file, const TRFCMessage& message,
                                          const JoinedMessageScanner::Infection& infection) {
        const HeaderFields fields = message.Headers();
        const std::string report =
            FormatText(Text::MessageFromToWithSubject, fields.Text("From"), fields.Text("To"),
                       fields.Subject(), FoldLineBreaks(infection.report));
        const auto source = std::make_shared<TMessageMakerSource>(account_, message);
        Result<std::string> outcome = Error(std::string());
        MessageNumber cured = 0;
        if (infection.action == Action::Cure || infection.action == Action::DeleteParts)
            outcome = StoreCured(message, infection.action, cured);
        else if (infection.action == Action::ForwardToSelf)
            outcome = ForwardToSelf(source, report);
        else if (infection.action == Action::Delete)
            outcome = GetLng(Text::MessageDeleted);
        if (!outcome) outcome = Quarantine(file);
        if (!outcome) return outcome.error();

        Retire(infection.action == Action::Delete ? MessageFlag::Deleted : 0);
        if (infection.alertsSender) {
            TAutoReplyMaker alert(help_, source);
            alert.templateText = GetLng(NamedText::VirusAlertTemplate);
            if (const Result<StoredMessage> sent = alert.Run(stop_); !sent)
                Log(LogCategory::AntiVirus, LogLevel::Warning, sent.error().text);
        }
        Log(LogCategory::AntiVirus, LogLevel::Warning, report + ' ' + *outcome);
        return cured;
    }

    Result<std::string> StoreCured(const TRFCMessage& message, Action action, MessageNumber& number) const {
        const auto file = crypto::WriteTemporaryFile(
            [&](OutputStream& output) { return help_.virusScanner->Cure(message, action, output); });
        if (!file) return file.error();
        const Result<MessageNumber> stored = Store(folder_, *file);
        if (!stored) return stored.error();
        number = *stored;
        return GetLng(action == Action::Cure ? Text::AttachmentsCured : Text::InfectedPartsDeleted);
    }

    Result<std::string> ForwardToSelf(std::shared_ptr<TMessageMakerSource> source,
                                      const std::string& report) const {
        TFwdMsgMaker forward(help_, std::move(source));
        // The report holds the sender's text, so it is passed as a value.
        forward.templateText = "%EVENT";
        forward.event = FormatText(Text::ThisMessageHasBeenForwarded, report);
        forward.to = SenderOf(*account_);
        forward.originalParts.attachMessage = true;
        const Result<StoredMessage> stored = forward.Run(stop_);
        if (!stored) return stored.error();
        return GetLng(Text::ForwardedToSelf);
    }

    Result<std::string> Quarantine(const std::shared_ptr<ByteFile>& file) const {
        Ref<FolderHandle> target = FindStandardFolder(help_, account_, StandardFolder::Quarantine, stop_);
        if (!target) target = FindStandardFolder(help_, account_, StandardFolder::Trash, stop_);
        const Result<MessageNumber> stored = Store(target, file);
        if (!stored) return stored.error();
        return FormatText(Text::StoredIntoTheFolder, target->DisplayName());
    }

    const Ref<FolderHandle> folder_;
    const Ref<TUser> account_;
    const Numbers parts_;
    const TemplateHelp& help_;
    const ActionRegistry& actions_;
    const std::stop_token stop_;
};

// Keeps two threads from joining the same parts. The second one waits for its turn, because the first may
// have looked at the folder before the last part came.
class JoiningTurn {
public:
    JoiningTurn(std::uint32_t folder, std::stop_token stop) : folder_(folder) {
        std::unique_lock lock(mutex_);
        isTaken_ = released_.wait(lock, stop, [&] { return busy_.insert(folder_).second; });
    }
    JoiningTurn(const JoiningTurn&) = delete;
    ~JoiningTurn() {
        const std::lock_guard lock(mutex_);
        if (isTaken_) busy_.erase(folder_);
        released_.notify_all();
    }
    bool IsTaken() const { return isTaken_; }

private:
    static inline std::mutex mutex_; // guards busy_
    static inline std::condition_variable_any released_;
    static inline std::set<std::uint32_t> busy_;
    const std::uint32_t folder_;
    bool isTaken_ = false;
};

class JoiningHook final : public ArrivalHook {
public:
    JoiningHook(const TemplateHelp& help, std::stop_token stop) : help_(help), stop_(std::move(stop)) {}

    void AfterStore(std::span<ArrivedMessage> messages) override {
        std::set<Ref<FolderHandle>> folders;
        for (const ArrivedMessage& message : messages) {
            // A message that was moved still has its record, marked as deleted.
            const Result<MessageRecord> record = message.folder->OpenBase()->GetRecord(message.number);
            if (record && record->Is(MessageFlag::Partial))
                folders.insert(message.movedTo ? message.movedTo : message.folder);
        }
        for (const Ref<FolderHandle>& folder : folders) JoinPartialMessages(folder, help_, stop_);
    }

private:
    const TemplateHelp& help_;
    const std::stop_token stop_;
};

}

std::vector<MessageNumber> JoinPartialMessages(const Ref<FolderHandle>& folder, const TemplateHelp& help,
                                               std::stop_token stop) {
    const JoiningTurn turn(folder->FolderNumber(), stop);
    Numbers joined;
    if (!turn.IsTaken() || !folder->HasBase()) return joined;
    for (Numbers& parts : FindCompleteGroups(*folder, stop).ValueOr({})) {
        Joiner joiner(folder, std::move(parts), help, stop);
        const Result<MessageNumber> number = joiner.Run();
        if (number && *number != 0) joined.push_back(*number);
        if (stop.stop_requested()) break;
        if (!number)
            joiner.Log(LogCategory::Fetch, LogLevel::Error,
                       FormatText(NamedText::SplitMessageNotJoined, number.error().text));
    }
    return joined;
}

void RegisterJoining(ArrivalHooks& hooks, const TemplateHelp& help) {
    constexpr auto kAfterFilters = static_cast<ArrivalStage>(static_cast<int>(ArrivalStage::Filters) + 100);
    hooks.Register(kAfterFilters, [&help](TUser&, std::stop_token stop) {
        return std::make_unique<JoiningHook>(help, std::move(stop));
    });
}

}
