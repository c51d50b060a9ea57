#include "pgp/ui/InlineCommands.h"

#include <QPointer>
#include <algorithm>

#include "addrbook/AddressBooks.h"
#include "addrbook/ui/forms/Forms.h"
#include "core/Ascii.h"
#include "editor/EditorStoring.h"
#include "editor/MsgEditor.h"
#include "pgp/Armour.h"
#include "pgp/TextNames.h"
#include "pgp/ui/KeyManager.h"
#include "pgp/ui/PgpSettings.h"
#include "pgp/ui/TextNames.h"
#include "ui/headergrid/HeaderEditorItems.h"

namespace mailer::pgp {

namespace {

// Returns the senders and recipients as they will be when the draft is sent.
Result<secure::PlainMessage> AddressingOf(const editor::Draft& draft, const templates::TemplateHelp& help) {
    TMessageMaker maker(draft.account, {.clock = help.maker.clock});
    for (const char* name : {"From", "Reply-to", "Return-path", "To", "CC", "BCC"}) {
        maker.SetAddressHeader(name, draft.Get(name));
        maker.AllowLocalRecipients(draft.Get(name));
    }
    maker.Add(std::make_unique<TMsgMakerTextPart>(""));
    const Result<std::shared_ptr<ByteFile>> file = maker.MakeFile();
    return file ? secure::PlainMessage::Read(*file, *draft.account, *help.books) : file.error();
}

// Such a file is encrypted already, or a key or signature.
bool IsOpenPgpFile(const editor::DraftAttachment& attachment) {
    const std::string& name = attachment.part->fileName;
    return EndsWithNoCase(name, ".asc") || EndsWithNoCase(name, ".gpg") || EndsWithNoCase(name, ".pgp");
}

}

const Command<InlineCommands> InlineCommands::kCommands[] = {
    {"gpSignBlock"_id, &InlineCommands::ApplyInlinePgp, &InlineCommands::HasSelection},
    {"GPSignText"_id, &InlineCommands::ApplyInlinePgp},
    {"GPEncryptText"_id, &InlineCommands::ApplyInlinePgp},
    {"gpSignCrypt"_id, &InlineCommands::ApplyInlinePgp},
    {"PGPkeys"_id, &InlineCommands::ShowKeys},
    {"PGPprefs"_id, &InlineCommands::ShowSettings},
};

InlineCommands::InlineCommands(editor::TMsgEditor& editor, Gpg& gpg, PgpProtector& protector)
    : QObject(&editor),
      editor_(editor),
      gpg_(gpg),
      protector_(protector),
      runner_(*this, editor.Commands(), kCommands) {
    connect(&editor, &editor::TMsgEditor::StateChanged, this, [this] { runner_.UpdateEnabled(); });
    runner_.UpdateEnabled();
    editor.Storing().checksBeforeSending.push_back([this] {
        return !HasReadableFiles() ||
               addrbook::Confirm(&editor_, GetLng(NamedText::PgpAskReadableFiles), Buttons::YesNo);
    });
    editor.Storing().hasReadableFiles = [self = QPointer(this)] { return self && self->HasReadableFiles(); };
}

// The files may have been attached after the text was encrypted.
bool InlineCommands::HasReadableFiles() const {
    const editor::Draft draft = editor_.GetDraft();
    if (draft.options.encrypt || std::ranges::all_of(draft.attachments, IsOpenPgpFile)) return false;
    const std::string text = editor_.Body().GetText().toStdString();
    return std::ranges::count(FindArmourBlocks(text), ArmourBlock::Kind::Encrypted, &ArmourBlock::kind) > 0;
}

bool InlineCommands::HasSelection(NameId) const { return editor_.Body().HasSelection(); }

void InlineCommands::ShowKeys(TProperty&) { LaunchPgpKeyManager(editor_.GetServices(), gpg_, &editor_); }
void InlineCommands::ShowSettings(TProperty&) { ConfigurePgpHost(editor_.GetServices(), gpg_, &editor_); }

void InlineCommands::ApplyInlinePgp(TProperty& command) {
    const bool isSelection = command.Id() == "gpSignBlock"_id, signs = command.Id() != "GPEncryptText"_id;
    const bool encrypts = !signs || command.Id() == "gpSignCrypt"_id;
    editor_.Header().EndEdit();
    const editor::Draft draft = editor_.GetDraft();
    if (encrypts && draft.Recipients().empty())
        return ShowMessage(&editor_, Lng(Text::NoRecipientsStated), PromptIcon::Warning);
    if (encrypts && !draft.attachments.empty())
        return ShowMessage(&editor_, Lng(NamedText::PgpAttachmentsStayReadable), PromptIcon::Warning);
    if (editor_.Body().IsHtml() &&
        (isSelection ? !addrbook::Succeeded(&editor_, Error(GetLng(NamedText::PgpSelectionNeedsPlain)))
                     : !addrbook::Confirm(&editor_, GetLng(NamedText::PgpAskPlainText), Buttons::YesNo)))
        return;

    const std::string text =
        (isSelection ? editor_.Body().GetSelText() : editor_.Body().GetText()).toStdString();
    Result<std::string> armoured = std::string();
    const Status done = addrbook::RunWithProgress(
        &editor_, NamedText::PgpWorking, [&](const addrbook::WorkControl& control) -> Status {
            control.showStatus(GetLng(NamedText::PgpWaiting));
            const Result<secure::PlainMessage> addressing = AddressingOf(draft, editor_.Context().templates);
            if (!addressing) return addressing.error();
            return StatusOf(armoured =
                                protector_.PgpProcessText(text, *addressing, signs, encrypts, control.stop));
        });
    if (!addrbook::Succeeded(&editor_, done)) return;

    QString whole = QString::fromStdString(*armoured);
    if (isSelection) {
        editor_.Body().InsertText("\r\n" + whole + "\r\n");
        whole = editor_.Body().GetText();
    }
    if (editor_.Body().IsHtml()) editor_.ChangeEditorType(editor::EditorKind::PlainText);
    editor_.Body().SetText(whole); // This also clears the undo history.
}

}
