#pragma once

#include "filters/run/RunContext.h"
#include "store/actions/ActionResult.h"
#include "templates/FilterTemplate.h"

namespace mailer::filters {

// Performs the actions of one matched rule on one message.
//
// An action that fails is written to the account's log, and the run goes on. Before an action that must not
// happen twice, the message's noted changes are committed, which also marks it as filtered.
class ActionRun final : private templates::RuleValues {
public:
    ActionRun(RunContext& context, TBaseMsgSource& message, const TMessageFilter& rule, RunCause cause);

    // An error ends the whole run. It is of kind Cancelled after a stop.
    Status Execute(const TFilterActionList& list);

private:
    using Expander = std::function<std::string(std::string_view)>;

    Status Perform(const TFilterAction& action, SendMode sendMode);
    // The actions that need the message's content and have an effect outside it.
    Status PerformOutside(const TFilterAction& action, SendMode sendMode);

    void ChangeFlags(ActionType type);
    void ChangeTags(ActionType type, const std::string& tags);
    Status SetText(const TFilterAction& action);
    Status ChangeAddressBook(const BookSettings& book, bool isAdding);
    Status Store(ActionType type, const StoreSettings& store);
    Status StoreFormatted(const StoreSettings& store, const Ref<FolderHandle>& target);
    Status Export(const ExportSettings& settings);
    Status Extract(const ExtractSettings& settings);
    Status ExportSignature(const SignatureSettings& settings);
    Status Schedule(const TFilterAction& action);
    Status RunProgram(const ProgramSettings& settings);
    Result<ExternalPrograms::Command> MakeCommand(const ProgramSettings& settings);
    Status ImportOutput(const ProgramSettings& settings, std::string output);
    Status Decrypt(const DecryptSettings& settings);
    Status StoreDecrypted(const DecryptSettings& settings, std::shared_ptr<const ByteFile> decrypted);

    // A failure to expand leaves the text incomplete; check Expanded() before the result is used.
    std::string Expand(std::string_view text, const Expander& filter = {});
    Status Expanded() const;
    Result<Ref<FolderHandle>> FindFolder(const std::string& path, bool create);
    Result<std::filesystem::path> FindPath(const std::string& stored);
    // Returns true if a stop has kept the present action from beginning. The next run then does it.
    bool TakeBackIfStopped();
    Result<ActionResult> StoreMessage(const Ref<FolderHandle>& folder, NewMessage message) const;
    void Log(LogLevel level, std::string text) const {
        LogForRules(message_.Account(), level, std::move(text));
    }

    // RuleValues
    std::string GetRuleName() const override { return rule_.name; }
    std::string GetRuleTag() const override { return rule_.tag; }
    std::string GetUserParameter(std::string_view name) const override;
    void SetUserParameter(std::string_view name, std::string_view value) override;
    std::string GetMatchResult(std::size_t index) const override;

    RunContext& context_;
    const RuleServices& services_;
    TBaseMsgSource& message_;
    const TMessageFilter& rule_;
    const RunCause cause_;
    std::unique_ptr<templates::TFilterTemplate> processor_;
    bool isUnreadable_ = false;
    bool isNoted_ = false;   // the present action, by TBaseMsgSource::BeginAction
    bool skipsRest_ = false; // of this rule's actions
    bool endsRun_ = false;   // the present action's error does
};

}
