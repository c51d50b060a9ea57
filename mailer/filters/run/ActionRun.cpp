#include "filters/run/ActionRun.h"

#include <algorithm>
#include <utility>

#include "addrbook/AddressBooks.h"
#include "core/LocalTime.h"
#include "core/Texts.h"
#include "filters/run/OutputFiles.h"
#include "filters/run/RuleMail.h"
#include "filters/run/TextNames.h"
#include "message/content/AttachmentFiles.h"
#include "message/content/ContentLoader.h"
#include "message/rfc822/SendableMessage.h"
#include "store/actions/StandardActions.h"
#include "store/config/Tags.h"
#include "store/sounds/Sounds.h"
#include "templates/MessagePages.h"
#include "templates/TemplateText.h"
#include "templates/makers/AutoMaker.h"

namespace mailer::filters {

namespace {

// Returns nothing for a plain beep.
std::optional<SystemSound> SystemSoundOf(unsigned options) {
    using enum SoundSettings::Option;
    if (options & (Exclamation | Warning)) return mailer::SystemSound::Warning;
    if (options & Asterisk) return mailer::SystemSound::Information;
    if (options & Question) return mailer::SystemSound::Question;
    return options & Default ? std::optional(mailer::SystemSound::Bell) : std::nullopt;
}

namespace fs = std::filesystem;
using Type = ActionType;

Error Unavailable() { return Error(GetLng(NamedText::RuleActionUnavailable)); }
Error Unreadable() { return Error(GetLng(NamedText::RuleUnreadableMessage)); }

// Keeps what a macro yields within one folder name.
std::string SafeFolderName(std::string_view text) {
    std::string name(text);
    std::ranges::replace_if(name, [](unsigned char c) { return c == '\\' || c < ' '; }, '_');
    return name;
}

std::uint32_t MarksOf(unsigned options) {
    return (options & StoreSettings::MarkRead ? MessageFlag::Read : 0) |
           (options & StoreSettings::MarkParked ? MessageFlag::Parked : 0) |
           (options & StoreSettings::MarkFlagged ? MessageFlag::Flagged : 0);
}

void PlaySound(const RuleServices& services, const SoundSettings& sound) {
    const auto time = ToLocal(services.conditions.clock->NowSeconds()).sinceMidnight;
    if ((sound.options & SoundSettings::OnlyInRange) &&
        !IsInTimeRange(FormatTimeRange(sound.range), std::chrono::floor<std::chrono::minutes>(time)))
        return;
    if (sound.options & SoundSettings::SystemSound) {
        if (const auto kind = SystemSoundOf(sound.options); !kind && services.beep)
            services.beep();
        else if (kind && services.playSystemSound)
            services.playSystemSound(*kind);
    } else if (services.playSound && !sound.file.empty()) {
        services.playSound(PathMacros(services.conditions.dataFolder).Expand(sound.file));
    }
}

}

ActionRun::ActionRun(RunContext& context, TBaseMsgSource& message, const TMessageFilter& rule, RunCause cause)
    : context_(context), services_(context.services), message_(message), rule_(rule), cause_(cause) {}

Status ActionRun::Execute(const TFilterActionList& list) {
    for (const TFilterAction& action : list.actions) {
        if (skipsRest_) break;
        const Status done = Perform(action, list.sendMode);
        if (done) continue;
        if (done.error().kind == ErrorKind::Cancelled) return done;
        const std::string text = GetLng(KindOf(action.type).caption) + " - " + done.error().text;
        if (endsRun_) return Error(text);
        // The rule may send what cannot be decrypted to the Trash.
        message_.Fail(text, true, skipsRest_);
    }
    return {};
}

Status ActionRun::Perform(const TFilterAction& action, SendMode sendMode) {
    switch (action.type) {
        case Type::ActionList:
            return Execute(*action.As<NestedActions>());
        case Type::PlaySound:
            message_.DoWithCommit(
                [&services = services_, sound = action.As<SoundSettings>()] { PlaySound(services, sound); });
            return {};
        case Type::SetUserParam:
            return SetText(action);
        case Type::DeleteFromServer:
            message_.DeleteFromServer();
            return {};
        case Type::AddToBook:
        case Type::DeleteFromBook:
            return ChangeAddressBook(action.As<BookSettings>(), action.type == Type::AddToBook);
        // These two can still use the content of a message that has just been deleted.
        case Type::ExtractFiles:
        case Type::ExportSignature:
            return PerformOutside(action, sendMode);
        default:
            break;
    }
    if (message_.IsDeleted()) return {};

    if (std::holds_alternative<TagSettings>(action.settings)) {
        ChangeTags(action.type, action.As<TagSettings>().tags);
    } else if (const auto* store = std::get_if<StoreSettings>(&action.settings)) {
        return Store(action.type, *store);
    } else if (action.type == Type::Delete) {
        message_.DeleteMessage();
    } else if (std::holds_alternative<std::monostate>(action.settings)) {
        ChangeFlags(action.type);
    } else if (action.type == Type::SetColour) {
        message_.SetValues({.colour = action.As<ColourSettings>().key});
    } else if (action.type == Type::SetPriority) {
        const Priority priority = action.As<PrioritySettings>().priority;
        message_.SetValues({.priority = priority == Priority::High ? 1 : priority == Priority::Low ? -1 : 0});
    } else {
        return action.type == Type::SetMemo ? SetText(action) : PerformOutside(action, sendMode);
    }
    return {};
}

Status ActionRun::PerformOutside(const TFilterAction& action, SendMode sendMode) {
    if (context_.stop.stop_requested()) return Error(ErrorKind::Cancelled, {});
    const Ref<TMsgContent> content = message_.Content();
    if (!content) return Unreadable();
    // What rules send is noted, so a run that has only sent mail can start again after an interruption,
    // unless the mail itself may be what ends the program each time. Other actions must not be repeated. A
    // noted deletion stays open, so that a failure of this action can still cancel it.
    const bool sends = std::holds_alternative<MailSettings>(action.settings) && !message_.IsDecrypted();
    isNoted_ = false;
    if (!message_.IsDeleted() && !(sends && message_.MaySendAgain())) {
        std::optional<bool> wasBegun;
        if (context_.repeatsCancelledRuns && !sends && action.type != Type::Decrypt)
            wasBegun =
                message_.BeginAction(action.type == Type::RemindLater || action.type == Type::CreateEvent);
        // Its outcome is not known, so this counts as a failure, and the message is not deleted.
        if (wasBegun == true) return Error(GetLng(NamedText::RuleActionNotRepeated));
        isNoted_ = wasBegun.has_value();
        if (!wasBegun) message_.Commit();
        if (message_.WasInterrupted()) return Error(ErrorKind::Cancelled, {});
    }
    switch (action.type) {
        case Type::Print: {
            if (!services_.printer) return Unavailable();
            Status printed = services_.printer->Print(*content, action.As<PrintSettings>().templateText);
            // The message has not reached the printer's queue.
            if (!printed && printed.error().kind == ErrorKind::Cancelled) TakeBackIfStopped();
            return printed;
        }
        case Type::Plugin:
            if (!services_.plugins) return Unavailable();
            return services_.plugins->RunPlugin(action.As<PluginSettings>(), *content);
        case Type::Export:
            return Export(action.As<ExportSettings>());
        case Type::ExtractFiles:
            return Extract(action.As<ExtractSettings>());
        case Type::ExportSignature:
            return ExportSignature(action.As<SignatureSettings>());
        case Type::RunExternal:
            return RunProgram(action.As<ProgramSettings>());
        case Type::RemindLater:
        case Type::CreateEvent:
            return Schedule(action);
        case Type::Decrypt:
            return Decrypt(action.As<DecryptSettings>());
        default:
            return RuleMail(context_, message_, rule_, cause_)
                .Send(action.type, action.As<MailSettings>(), sendMode);
    }
}

std::string ActionRun::GetUserParameter(std::string_view name) const {
    return std::string(message_.GetParam(name));
}

void ActionRun::SetUserParameter(std::string_view name, std::string_view value) {
    message_.SetParam(name, value);
}

std::string ActionRun::GetMatchResult(std::size_t index) const {
    return GetUserParameter("Result" + std::to_string(index));
}

std::string ActionRun::Expand(std::string_view text, const Expander& filter) {
    if (text.find('%') == text.npos) return std::string(text);
    isUnreadable_ = !message_.Content();
    if (isUnreadable_) return {};
    if (!processor_)
        processor_ = std::make_unique<templates::TFilterTemplate>(
            services_.templates, message_.Content(), static_cast<RuleValues&>(*this), context_.stop);
    return filter ? processor_->Process(text, filter) : processor_->Process(text);
}

Status ActionRun::Expanded() const {
    if (isUnreadable_) return Unreadable();
    return processor_ ? processor_->GetStatus() : Status();
}

Result<Ref<FolderHandle>> ActionRun::FindFolder(const std::string& stored, bool create) {
    // A folder may have a per cent sign in its name.
    const bool hasMacros = stored.find('%') != stored.npos;
    Result<RunContext::FoundFolder> found = context_.FindFolder(stored, create && !hasMacros);
    if (!found && hasMacros && found.error().kind == ErrorKind::NotFound) {
        const std::string path = Expand(stored, SafeFolderName);
        if (Status expanded = Expanded(); !expanded) return expanded.error();
        found = context_.FindFolder(path, create);
        if (found && found->isOutbox) return Error(ErrorKind::Refused, GetLng(NamedText::RuleFolderIsOutbox));
    }
    if (!found) return found.error();
    return found->handle;
}

bool ActionRun::TakeBackIfStopped() {
    if (!context_.stop.stop_requested() || !std::exchange(isNoted_, false)) return false;
    message_.TakeBackAction();
    return true;
}

Result<fs::path> ActionRun::FindPath(const std::string& stored) {
    if (Trim(stored).empty()) return Error(ErrorKind::Invalid, GetLng(NamedText::RuleExportNameBlank));
    Result<fs::path> path = ExpandOutputPath(
        stored, PathMacros(services_.conditions.dataFolder), message_.Account().GetAttachmentDir(),
        [&](std::string_view text) { return Expand(text, templates::SafePathElement); });
    if (TakeBackIfStopped()) return Error(ErrorKind::Cancelled, {});
    if (Status expanded = Expanded(); !expanded) return expanded.error();
    return path;
}

Result<ActionResult> ActionRun::StoreMessage(const Ref<FolderHandle>& folder, NewMessage message) const {
    const std::shared_ptr<StoreAction> store = services_.actions.CreateStoreAction(folder);
    if (!store) return Unavailable();
    store->messages.push_back(std::move(message));
    const ActionResult& result = store->ExecuteAndWait();
    if (!result.AllDone()) return Error(result.FirstProblem());
    return result;
}

void ActionRun::ChangeFlags(ActionType type) {
    constexpr struct {
        std::uint32_t flag;
        Type set, clear, toggle;
    } kFlags[] = {{MessageFlag::Read, Type::MarkRead, Type::MarkUnread, Type::ToggleRead},
                  {MessageFlag::Parked, Type::Park, Type::Unpark, Type::ToggleParked},
                  {MessageFlag::Flagged, Type::Flag, Type::Unflag, Type::ToggleFlagged}};
    for (const auto& [flag, set, clear, toggle] : kFlags) {
        if (type == set || (type == toggle && !message_.Message().record.Is(flag)))
            message_.SetValues({.setFlags = flag});
        else if (type == clear || type == toggle)
            message_.SetValues({.clearFlags = flag});
    }
}

void ActionRun::ChangeTags(ActionType type, const std::string& tags) {
    const bool keepsOld = type == Type::AddTags || type == Type::ClearTags;
    TTagList list(services_.tags, keepsOld ? message_.Message().Get(MessageField::Tags) : "");
    const TTagList given(services_.tags, tags);
    if (type == Type::ClearTags) list.RemoveTags(given);
    if (type == Type::SetTags || type == Type::AddTags) list.Merge(given);
    message_.SetValues({.tags = list.GetText()});
}

Status ActionRun::SetText(const TFilterAction& action) {
    const auto* param = std::get_if<ParamSettings>(&action.settings);
    if (param && param->name.empty()) return {};
    const std::string text = Expand(param ? param->value : action.As<MemoSettings>().templateText);
    if (Status expanded = Expanded(); !expanded) return expanded;
    if (param)
        message_.SetParam(param->name, text);
    else
        message_.SetValues({.memo = text});
    return {};
}

Status ActionRun::ChangeAddressBook(const BookSettings& book, bool isAdding) {
    using Removal = addrbook::AddressBooks::Removal;
    constexpr AddressField kFields[] = {AddressField::From, AddressField::ReplyTo, AddressField::To,
                                        AddressField::Cc, AddressField::Bcc};
    constexpr std::size_t kMaxAddresses = 1000; // of one field
    addrbook::AddressBooks* books = services_.templates.books;
    if (!books) return Unavailable();
    if (!message_.Content()) return Unreadable();
    const TMsgContent& content = *message_.Content();
    const Removal removal = book.complete        ? Removal::Completely
                            : book.groupComplete ? Removal::FromGroupsThenBook
                                                 : Removal::FromGroupsOnly;
    bool offersCertificates = services_.secureMail != nullptr;
    for (std::size_t bit = 0; bit < std::size(kFields); ++bit) {
        if (!(book.fields >> bit & 1)) continue;
        const TRFCAddressList list(content.GetAddressText(kFields[bit]));
        for (std::size_t i = 0; i < std::min(list.size(), kMaxAddresses); ++i) {
            if (list[i].domain.empty()) continue;
            const std::string text = list[i].GetFullText();
            if (!isAdding) {
                const auto removed = books->RemoveAddressFromBook(&message_.Account(), text, removal,
                                                                  book.complete ? "" : book.groups);
                if (!removed) return removed.error();
                continue;
            }
            const auto contact = books->AddAddressToBook(&message_.Account(), text, book.groups);
            if (!contact) return contact.error();
            if (1u << bit <= BookSettings::ReplyTo && std::exchange(offersCertificates, false))
                services_.secureMail->OfferCertificates(content, *contact, list[i].GetAddress());
        }
    }
    return {};
}

Status ActionRun::Store(ActionType type, const StoreSettings& store) {
    const Result<Ref<FolderHandle>> target =
        FindFolder(store.folder, store.options & StoreSettings::AutoFolder);
    if (!target) return target.error();
    const bool moves = type == Type::Move ||
                       (type == Type::CreateFormatted && (store.options & StoreSettings::DeleteSource));
    if (type == Type::CreateFormatted && !Trim(store.templateText).empty()) {
        if (Status stored = StoreFormatted(store, *target); !stored) return stored;
        if (moves && !message_.TestState(MessageState::Parked)) message_.DeleteMessage(true);
    } else if (moves) {
        message_.MoveTo(*target, MarksOf(store.options));
    } else {
        message_.CopyTo(*target, MarksOf(store.options));
    }
    return {};
}

Status ActionRun::StoreFormatted(const StoreSettings& store, const Ref<FolderHandle>& target) {
    message_.Commit();
    if (message_.WasInterrupted()) return Error(ErrorKind::Cancelled, {});
    templates::TFormattedMaker maker(services_.templates, message_.CreateMakerSource());
    maker.templateText = store.templateText;
    maker.targetFolder = target;
    maker.markRead = store.options & StoreSettings::MarkRead;
    maker.park = store.options & StoreSettings::MarkParked;
    maker.markFlagged = store.options & StoreSettings::MarkFlagged;
    maker.carryAttachments = !(store.options & StoreSettings::NoAttach);
    maker.keepHeader = store.options & StoreSettings::OriginalHeader;
    return StatusOf(maker.Run(context_.stop));
}

Status ActionRun::Export(const ExportSettings& settings) {
    const Result<fs::path> file = FindPath(settings.file);
    if (!file) return file.error();
    const TMsgContent& content = *message_.Content();
    return SaveMessageToFile(content, *file, settings.options, [&]() -> Result<std::string> {
        std::string text, heading;
        if (settings.options & ExportSettings::WithHeaders)
            heading = message_.GetText(TextKind::Header) + "\r\n";
        StringOutput output(text);
        const Status rendered = templates::RenderWithSaveTemplate(message_.Content(), output,
                                                                  {.templateText = settings.templateText,
                                                                   .charset = "utf-8",
                                                                   .heading = std::move(heading),
                                                                   .stop = context_.stop},
                                                                  services_.templates);
        if (TakeBackIfStopped()) return Error(ErrorKind::Cancelled, {});
        if (!rendered) return rendered.error();
        return text;
    });
}

Status ActionRun::Extract(const ExtractSettings& settings) {
    using IfMissing = ExtractSettings::IfMissing;
    std::error_code ignored;
    Result<fs::path> folder = FindPath(settings.directory);
    if (folder && settings.ifMissing == IfMissing::UseAlternative && !fs::is_directory(*folder, ignored))
        folder = FindPath(settings.alternative);
    if (!folder) return folder.error();
    if (settings.ifMissing == IfMissing::UseParent)
        while (!fs::is_directory(*folder, ignored) && folder->has_relative_path())
            *folder = folder->parent_path();
    if (const Status saved = SaveAttachments(*message_.Content(), *folder, settings.ifExists); !saved)
        return Error(GetLng(NamedText::RuleExportFailed) + ": " + saved.error().text);
    return {};
}

Status ActionRun::ExportSignature(const SignatureSettings& settings) {
    if (!services_.secureMail) return Unavailable();
    const Result<fs::path> file = FindPath(settings.file);
    if (!file) return file.error();
    const Result<std::string> data =
        services_.secureMail->GetSignatureData(*message_.Content(), settings.format);
    return data ? PlainFiles().Replace(*file, *data, platform::Previous::Drop) : data.error();
}

Status ActionRun::Schedule(const TFilterAction& action) {
    if (!services_.scheduler) return Unavailable();
    const RuleScheduler::Message about{.link = context_.LinkOf(message_),
                                       .sender = message_.GetText(TextKind::Senders),
                                       .recipients = message_.GetText(TextKind::Recipients),
                                       .subject = message_.GetText(TextKind::Subject),
                                       .expand = [this](std::string_view text) { return Expand(text); }};
    if (action.type == Type::RemindLater)
        return services_.scheduler->RemindLater(action.As<ReminderSettings>(), about);
    return services_.scheduler->CreateEvent(action.As<EventSettings>(), about);
}

Result<ExternalPrograms::Command> ActionRun::MakeCommand(const ProgramSettings& settings) {
    const std::vector<std::string> words = SplitCommandLine(settings.commandLine);
    if (words.empty()) return Error(ErrorKind::Invalid, GetLng(NamedText::FltActInvalidCommandLine));
    ExternalPrograms::Command command;
    // Template macros are not expanded here, so that a message can never choose the program.
    const bool hasPathMacro = words.front().starts_with('%');
    command.program = hasPathMacro ? PathMacros(services_.conditions.dataFolder).Expand(words.front())
                                   : fs::path(words.front());
    fs::path file;
    if ((settings.options & ProgramSettings::StdIn) || settings.commandLine.find("%1") != std::string::npos) {
        const auto made = context_.programs.MakeMessageFile();
        if (!made) return made.error();
        command.messageFile = *made;
        file = **made;
        if (Status written = WriteRawMessage(message_.Content()->message, file); !written)
            return written.error();
        if (settings.options & ProgramSettings::StdIn) command.inputFile = file;
    }
    for (std::size_t i = 1; i < words.size(); ++i) {
        bool hasMacroText = false;
        const Expander noteMacro = [&](std::string_view result) {
            hasMacroText |= !result.empty();
            return std::string(result);
        };
        command.arguments.push_back(ExpandArgument(
            words[i], file.string(), [&](std::string_view text) { return Expand(text, noteMacro); }));
        // The program would run what the sender has written.
        if (hasMacroText && IsScript(words, i))
            return Error(ErrorKind::Refused, GetLng(NamedText::RuleMacroInScript));
    }
    if (Status expanded = Expanded(); !expanded) return expanded.error();
    return command;
}

Status ActionRun::RunProgram(const ProgramSettings& settings) {
    const auto notStarted = [name = rule_.name](const Error& error) {
        return FormatText(NamedText::RuleProgramNotStarted, name) + ": " + error.text;
    };
    Result<ExternalPrograms::Command> command = MakeCommand(settings);
    if (TakeBackIfStopped()) return Error(ErrorKind::Cancelled, {});
    if (!command) return Error(command.error().kind, notStarted(command.error()));
    Log(LogLevel::Information, FormatText(NamedText::RuleProgramStarted, rule_.name));
    if (!(settings.options & ProgramSettings::Wait)) {
        const Status started = context_.programs.Start(
            std::move(*command),
            [account = Ref<TUser>(&message_.Account()), notStarted](const Error& error) {
                LogForRules(*account, LogLevel::Error, notStarted(error));
            },
            context_.onLongWait);
        return started ? Status() : Error(notStarted(started.error()));
    }

    std::stop_source stop;
    const std::stop_callback onStop(context_.stop, [&] { stop.request_stop(); });
    std::shared_ptr<void> shown;
    const bool imports = settings.options & ProgramSettings::ImportResult;
    auto result = ExternalPrograms::Run(*command, imports, stop.get_token(), [&] {
        context_.onLongWait();
        if (services_.showWaiting)
            shown = services_.showWaiting(message_.Account(),
                                          FormatText(NamedText::RuleProgramWaiting, rule_.name), stop);
    });
    shown = nullptr;
    if (!result) {
        const bool wasEnded =
            result.error().kind == ErrorKind::Cancelled || result.error().kind == ErrorKind::TimedOut;
        if (result.error().kind == ErrorKind::Cancelled) Log(LogLevel::Warning, result.error().text);
        // The user has ended the wait, and with it the rules for this message.
        if (result.error().kind == ErrorKind::Cancelled && !context_.stop.stop_requested()) message_.Commit();
        return wasEnded ? result.error() : Error(notStarted(result.error()));
    }
    if (!imports) return {};
    if (result->exitCode != 0)
        return Error(FormatText(NamedText::RuleProgramFailed, rule_.name, result->exitCode));
    if (Trim(result->output).empty()) return Error(FormatText(NamedText::RuleProgramOutputEmpty, rule_.name));
    if (result->output.size() >= ExternalPrograms::kMaxOutput)
        return Error(FormatText(NamedText::RuleProgramOutputTooLong, rule_.name));
    return ImportOutput(settings, std::move(result->output));
}

Status ActionRun::ImportOutput(const ProgramSettings& settings, std::string output) {
    const Result<Ref<FolderHandle>> folder =
        FindFolder(settings.folder, settings.options & ProgramSettings::AutoFolder);
    if (!folder) return folder.error();
    NewMessage imported = NewMessage::FromBytes(std::move(output));
    imported.flags = MessageFlag::Read;
    const Result<ActionResult> added = StoreMessage(*folder, std::move(imported));
    if (!added) return added.error();
    if (context_.Chain().size() >= RunContext::kMaxChain) {
        Log(LogLevel::Warning, FormatText(NamedText::RuleChainTooLong, rule_.name));
        return {};
    }
    RunContext context(context_, *folder, rule_);
    Result<Ref<TMailMessage>> stored = (*folder)->OpenBase()->GetMessage(added->copies.front());
    if (!context.Rules() || !stored) return {};
    TBaseMsgSource message(services_, *folder, *stored, context.Rules()->folderPath,
                           {.trash = context.Rules()->trash});
    RuleRun(context, message, 0).RunSets({{RuleSetKind::Incoming}});
    message.EndRules();
    message.Commit();
    return {};
}

Status ActionRun::Decrypt(const DecryptSettings& settings) {
    if (!services_.secureMail) return Unavailable();
    const bool verifies = settings.options & DecryptSettings::RequireSignature;
    auto decrypted = services_.secureMail->Decrypt(*message_.Content(), verifies, context_.stop);
    if (decrypted && verifies && !decrypted->signature.isValid)
        decrypted =
            Error(GetLng(decrypted->signature.exists ? Text::InvalidSignature : Text::MessageMustBeSigned));
    const Result<TRFCMessage> parsed = decrypted ? ParseRFCMessage(decrypted->message) : decrypted.error();
    if (!parsed) {
        const ErrorKind kind = parsed.error().kind;
        if (kind == ErrorKind::Cancelled) return parsed.error();
        const bool isPlain = kind == ErrorKind::NotFound;
        if (isPlain && !(settings.options & DecryptSettings::PlainIsUndecrypted)) return {};
        if (settings.options & DecryptSettings::MoveUndecrypted) {
            const auto folder = FindFolder(settings.undecryptedFolder,
                                           settings.options & DecryptSettings::AutoUndecryptedFolder);
            if (!folder) return folder.error();
            message_.MoveTo(*folder, 0);
            skipsRest_ = true;
        }
        return isPlain ? Error(GetLng(Text::MessageIsNotEncrypted)) : parsed.error();
    }

    const Ref<TMsgContent> content = TMsgContentLoader(ContentOptions::PlainText()).LoadFromMessage(*parsed);
    content->account = message_.Content()->account;
    content->folder = message_.Folder();
    content->record = message_.Message().record;
    content->receiver = message_.Content()->receiver;
    message_.UseDecrypted(content, decrypted->signature);
    processor_ = nullptr;
    if (!(settings.options & DecryptSettings::StoreDecrypted)) return {};
    const Status stored = StoreDecrypted(settings, decrypted->message);
    endsRun_ = !stored;
    return stored;
}

Status ActionRun::StoreDecrypted(const DecryptSettings& settings, std::shared_ptr<const ByteFile> decrypted) {
    using Mode = DecryptSettings::StoreMode;
    const Result<Ref<FolderHandle>> target =
        settings.storeMode == Mode::OtherFolder
            ? FindFolder(settings.folder, settings.options & DecryptSettings::AutoFolder)
            : message_.Folder();
    if (!target) return target.error();
    const TMailMessage& old = message_.Message();
    constexpr std::uint32_t kUserFlags = MessageFlag::Read | MessageFlag::Replied | MessageFlag::Parked |
                                         MessageFlag::Flagged | MessageFlag::Forwarded;
    const Result<ActionResult> stored =
        StoreMessage(*target, {.raw = std::move(decrypted),
                               .serverId = std::string(old.Get(MessageField::ServerId)),
                               .flags = old.record.flags & kUserFlags,
                               .colour = old.record.colour,
                               .memo = old.Memo(),
                               .tags = std::string(old.Get(MessageField::Tags)),
                               .extra = NoteReceiver(message_.Content()->receiver),
                               .received = TimeOf(old.record.received)});
    if (!stored)
        return Error(FormatText(Text::CouldNotStoreDecryptedMessage, (*target)->DisplayName()) + ": " +
                     stored.error().text);
    const bool replaces =
        settings.storeMode == Mode::Replace ||
        (settings.storeMode == Mode::OtherFolder && (settings.options & DecryptSettings::DeleteOriginal));
    if (!replaces) return {};
    if (stored->MustKeepOldVersion(old.record.number, *target == message_.Folder()))
        return Error(FormatText(Text::CouldNotStoreDecryptedMessage, (*target)->DisplayName()));
    message_.DeleteMessage(true);
    message_.Commit();
    if (auto copy = (*target)->OpenBase()->GetMessage(stored->copies.front()); copy && message_.IsDeleted())
        message_.ContinueWith(*target, std::move(*copy));
    return {};
}

}
