#pragma once

#include <map>

#include "core/Texts.h"
#include "organizer/actions/ActionServices.h"

// The actions that work on accounts, folders and stored messages.
namespace mailer::organizer {

class TCheckMailAction final : public ServedAction {
public:
    static constexpr Property<std::string> kUsers{3, "Users"};
    static constexpr Property<bool> kCheck{4, "Check"}, kSend{5, "Send"};
    static constexpr Property<bool> kAutoConnect{6, "AutoConnect"}, kAutoDisconnect{7, "AutoDisconnect"};

    explicit TCheckMailAction(ActionServices& services);
    ActionKind GetKind() const override { return ActionKind::CheckMail; }
    TextId GetCaption() const override { return Text::SendCheckMail; }
    std::span<const PropertyInfo> GetPropertyTable() const override;
    std::string GetDisplayText() const override;
    bool FollowPath(std::string_view oldPath, std::string_view newPath) override;
    Status Execute(ActionRun& run) override;

    std::vector<std::string> GetAccountNames() const;
    void SetAccountNames(const std::vector<std::string>& names);
};

class TTimeMntAction final : public ServedAction {
public:
    static constexpr Property<std::string> kFolders{2, "Folders"}; // the text of a TFolderIDList
    static constexpr Property<bool> kPurge{3, "Purge"}, kCompress{4, "Compress"}, kCheck{5, "Check"};
    static constexpr Property<bool> kDelDupes{6, "DelDupes"}, kNoModal{8, "NoModal"};

    using ServedAction::ServedAction;
    ActionKind GetKind() const override { return ActionKind::Maintenance; }
    TextId GetCaption() const override { return Text::PerformFolderMaintenance; }
    std::span<const PropertyInfo> GetPropertyTable() const override;
    std::string GetDisplayText() const override;
    Status Execute(ActionRun& run) override;
};

class TRefilterAction final : public ServedAction {
public:
    enum FilterSet : std::int32_t { Incoming = 1, Outgoing, Read, Replied, Custom };
    enum LogType : std::int32_t { Hide, ProgressBar, Details };

    static constexpr Property<std::string> kUser{10, "User"};
    static constexpr Property<std::int32_t> kFilterSet{11, "FilterSet"}, kLogType{14, "LogType"};
    // Paths within the account, and the ids of the custom set's rules. Each has a ";" before and after it.
    static constexpr Property<std::string> kFolders{12, "Folders"}, kFilters{13, "Filters"};

    explicit TRefilterAction(ActionServices& services);
    ActionKind GetKind() const override { return ActionKind::Refilter; }
    TextId GetCaption() const override { return Text::RefilterMessages; }
    std::span<const PropertyInfo> GetPropertyTable() const override;
    std::string GetDisplayText() const override { return Get(kUser); }
    bool FollowPath(std::string_view oldPath, std::string_view newPath) override;
    Status Execute(ActionRun& run) override;

    // Returns the chosen folders, parents first. Main thread only.
    static std::vector<TMailFolder*> FindFolders(const MailStore& store, const TDataContainer& settings);
};

// Opens the event's linked documents and messages.
class TOpenLinkAction final : public ServedAction {
public:
    enum Condition : std::int32_t { Any, Required, Excluded };

    static constexpr Property<bool> kSearchFolders{11, "SearchFolders"}, kFilter{13, "Filter"};
    static constexpr Property<std::string> kOtherFolders{12, "OtherFolders"}; // one path per line
    static constexpr Property<std::int32_t> kReplied{14, "Replied"}, kForwarded{15, "Forwarded"};
    static constexpr Property<std::int32_t> kFlagged{16, "Flagged"}, kRead{17, "Read"}, kColour{18, "Colour"};
    static constexpr Property<std::string> kColourGroups{19, "ColourGroups"}; // one id per line

    using ServedAction::ServedAction;
    ActionKind GetKind() const override { return ActionKind::OpenLink; }
    TextId GetCaption() const override { return Text::OpenLinkedDocuments; }
    std::span<const PropertyInfo> GetPropertyTable() const override;
    std::string GetDisplayText() const override;
    bool FollowPath(std::string_view oldPath, std::string_view newPath) override;
    Status Execute(ActionRun& run) override;

    bool ListsColour(std::uint32_t key) const;

private:
    // Adds the message to `found` if it meets the conditions.
    Status Find(const TURLMsgID& link, const ActionRun& run, std::vector<MessageRef>& found) const;
    bool Accepts(const MessageRecord& record) const;
};

// Sends the linked postponed messages, and those that could not be sent earlier. A link is kept until its
// message has left the Outbox.
class TSendMsgsAction final : public ServedAction {
public:
    using ServedAction::ServedAction;
    ActionKind GetKind() const override { return ActionKind::SendMsgs; }
    TextId GetCaption() const override { return Text::SendMessagesCaption; }
    Status Execute(ActionRun& run) override;

private:
    bool Send(const TURLMsgID& link, const ActionRun& run);
    void SendWhenClosed(const Ref<FolderHandle>& folder, MessageNumber number) const;

    std::map<Ref<FolderHandle>, std::vector<MessageNumber>> due_; // by Outbox
};

// The program has no message analyser, so menus do not offer this action. Events that have it keep it.
class TAnalyzeMsgsAction final : public TZeroAction {
public:
    ActionKind GetKind() const override { return ActionKind::AnalyzeMsgs; }
    TextId GetCaption() const override { return Text::AnalyzeMessages; }
};

}
