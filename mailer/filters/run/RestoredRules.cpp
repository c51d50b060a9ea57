#include "filters/run/RestoredRules.h"

#include <algorithm>
#include <set>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "filters/rules/LegacyRule.h"
#include "filters/run/RuleServices.h"
#include "filters/run/TextNames.h"
#include "message/rfc822/AddressList.h"
#include "store/config/BackupSources.h"
#include "templates/parser/AutomaticLeaks.h"
#include "templates/parser/TemplateTree.h"

namespace mailer::filters {

namespace {

using Lines = std::set<std::string>;

// Returns whether mail that is stored in this folder may get to another account's server.
bool LeadsToOtherServer(const std::string& folder, const RestoredAccount& account) {
    if (account.IsOnOtherServer(folder)) return true;
    // Macros could choose the account. What they return holds no separator.
    std::string literal;
    for (const templates::TemplateNode& node : templates::ParseTemplate(folder, false).nodes)
        if (node.kind != templates::TemplateNode::Kind::Macro) literal += node.text;
    const std::size_t accountEnd = folder.starts_with("\\\\") ? folder.find('\\', 2) : folder.npos;
    return literal != folder && Trim(literal).starts_with("\\\\") && folder.find('%') < accountEnd;
}

// Returns whether mail to these addresses reaches nobody but the user.
bool GoesToUser(const std::string& addresses, const RestoredAccount& account) {
    const TRFCAddressList list(addresses);
    for (std::size_t i = 0; i < list.size(); ++i)
        if (list[i].domain.empty() || !std::ranges::any_of(account.ownAddresses, [&](const auto& own) {
                return EqualNoCase(own, list[i].GetAddress()); // "ß" and "ss" are different domains.
            }))
            return false;
    return list.size() > 0;
}

// Collects the command lines of the actions, the files and folders that they write, the addresses and servers
// that they send to, and what their templates give away.
void Collect(const TFilterActionList& list, RuleScheduler* scheduler, const RestoredAccount& account,
             Lines& found) {
    const auto addFolder = [&](const std::string& folder) {
        if (LeadsToOtherServer(folder, account)) found.insert(folder);
    };
    for (const TFilterAction& action : list.actions) {
        std::visit(
            [&]<class Settings>(const Settings& settings) {
                if constexpr (requires { settings.templateText; }) {
                    const auto find = std::is_same_v<Settings, MailSettings> ? templates::FindAutomaticLeaks
                                                                             : templates::FindLeakingMacros;
                    for (std::string& leak : find(settings.templateText)) found.insert(std::move(leak));
                }
            },
            action.settings);
        if (const auto* nested = std::get_if<NestedActions>(&action.settings); nested && *nested)
            Collect(**nested, scheduler, account, found);
        else if (const auto* program = std::get_if<ProgramSettings>(&action.settings))
            found.insert(program->commandLine), addFolder(program->folder);
        else if (const auto* stored = std::get_if<StoreSettings>(&action.settings))
            addFolder(stored->folder);
        else if (const auto* decrypted = std::get_if<DecryptSettings>(&action.settings))
            addFolder(decrypted->folder), addFolder(decrypted->undecryptedFolder);
        else if (const auto* mail = std::get_if<MailSettings>(&action.settings);
                 mail && !GoesToUser(mail->address, account))
            found.insert(mail->address);
        else if (const auto* exported = std::get_if<ExportSettings>(&action.settings))
            found.insert(exported->file);
        else if (const auto* signature = std::get_if<SignatureSettings>(&action.settings))
            found.insert(signature->file);
        else if (const auto* extracted = std::get_if<ExtractSettings>(&action.settings))
            found.insert({extracted->directory, extracted->alternative});
        else if (const auto* event = std::get_if<EventSettings>(&action.settings); event && scheduler)
            for (std::string& program : scheduler->GetPrograms(*event)) found.insert(std::move(program));
    }
    found.erase("");
}

// Returns a function that lists what a rule does and no rule here does. What is switched off here, perhaps
// because the user refused it at an earlier restore, only counts for rules that are switched off, too.
auto FindUnknown(SortingOffices& offices, RuleScheduler* scheduler, const RestoredAccount& account) {
    Lines active, all;
    std::vector<Ref<TUser>> users = offices.Store().Accounts().All();
    users.emplace_back(&offices.Store().Root());
    for (const Ref<TUser>& user : users)
        for (const RuleSetKind kind : kRuleSetKinds) {
            const TMsgFilterList list = offices.GetFilterList(*user, kind);
            for (const auto& entry : list.GetEntries()) {
                if (!entry.rule) continue;
                Collect(*entry.rule, scheduler, account, all);
                if (entry.rule->isActive) Collect(*entry.rule, scheduler, account, active);
            }
        }
    return
        [active = std::move(active), all = std::move(all), scheduler, account](const TMessageFilter& rule) {
            const Lines& known = rule.isActive ? active : all;
            Lines found;
            Collect(rule, scheduler, account, found);
            std::vector<std::string> lines;
            for (const std::string& each : found)
                if (!known.contains(each))
                    lines.push_back(FormatText(NamedText::RestoredRule, rule.name, each));
            return lines;
        };
}

}

std::vector<std::string> SwitchOffUnknownPrograms(SortingOffices& offices, RuleScheduler* scheduler,
                                                  const std::filesystem::path& file,
                                                  const RestoredAccount& account) {
    const auto findUnknown = FindUnknown(offices, scheduler, account);
    std::vector<std::string> all;
    TFilterStorage storage(offices.Store().Context().files, file, offices.TextContext());
    Status done = storage.Open();
    if (done)
        done = storage.ChangeRules([&](TMessageFilter& rule) {
            const std::vector<std::string> lines = findUnknown(rule);
            all.insert(all.end(), lines.begin(), lines.end());
            rule.isActive &= lines.empty();
            return !lines.empty();
        });
    if (std::error_code ignored; !done) std::filesystem::remove(file, ignored);
    return all;
}

std::vector<std::string> RemoveUnknownOldRules(SortingOffices& offices, RuleScheduler* scheduler,
                                               const std::filesystem::path& file,
                                               const RestoredAccount& account) {
    const auto findUnknown = FindUnknown(offices, scheduler, account);
    std::vector<std::string> all;
    const LegacyRuleFile old = ReadLegacyRules(offices.Store().Context().files.Read(file).ValueOr({}));
    for (std::size_t list = 0; list < old.lists.size(); ++list)
        for (const TMsgFilter& rule : old.lists[list]) {
            const std::vector<std::string> lines = findUnknown(ConvertLegacyRule(rule, list, {}));
            all.insert(all.end(), lines.begin(), lines.end());
        }
    if (std::error_code ignored; !all.empty()) std::filesystem::remove(file, ignored);
    return all;
}

}
