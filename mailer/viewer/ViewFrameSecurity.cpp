#include <algorithm>

#include "core/Texts.h"
#include "crypto/TemporaryFile.h"
#include "store/actions/MailActions.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/RunInBackground.h"
#include "viewer/HeaderPane.h"
#include "viewer/ViewFrame.h"

namespace mailer::viewer {
namespace {

bool IsEncrypted(const Ref<TMailSecurityObject>& object) { return object->IsEncrypted(); }

}

std::vector<Ref<TMailSecurityObject>> TMsgViewFrame::SecurityObjects() const {
    if (!content_) return {};
    std::vector<Ref<TMailSecurityObject>> objects;
    if (ActivePart()) objects = ActivePart()->security;
    for (const Ref<TMailSecurityObject>& object : content_->security)
        if (!std::ranges::count(objects, object)) objects.push_back(object);
    return objects;
}

bool TMsgViewFrame::IsDecrypted() const {
    if ((outer_ && outer_->IsDecrypted()) || environment_.attachments.HoldsDecryptedMail(folder_))
        return true;
    return content_ && (std::ranges::any_of(content_->security, IsEncrypted) ||
                        std::ranges::any_of(content_->Parts(), [](const Ref<TAttach>& part) {
                            return std::ranges::any_of(part->security, IsEncrypted);
                        }));
}

void TMsgViewFrame::BuildSecurityPane() { header_->BuildSecurityPane(); }

void TMsgViewFrame::Decrypt(DecryptTo target) {
    const std::vector<Ref<TMailSecurityObject>> objects = SecurityObjects();
    const auto found = std::ranges::find_if(objects, IsEncrypted);
    if (found == objects.end()) return;
    const auto decrypt = [object = *found]() -> Result<DecryptedData> {
        const auto file =
            crypto::WriteTemporaryFile([&](OutputStream& output) { return object->Decrypt(output); });
        if (!file) return file.error();
        return DecryptedData{*file, object->GetTitle(), object};
    };
    RunInBackground(services_.executor, this, decrypt,
                    [this, target, content = content_](Result<DecryptedData> data) {
                        if (!data) return ShowError(this, data.error());
                        if (content == content_) AcceptDecryptedData(std::move(*data), target);
                    });
}

void TMsgViewFrame::AcceptDecryptedData(DecryptedData data, DecryptTo target) {
    if (!content_) return;
    if (target == DecryptTo::File) {
        const AttachFields file{.body = BodyOfFile(data.bytes), .fileName = data.name};
        return RunAttachAction(AttachAction::Save, {MakeRef<TAttach>(file)});
    }
    if (target == DecryptTo::Folder && content_->folder) {
        const std::shared_ptr<StoreAction> store = services_.actions.CreateStoreAction(content_->folder);
        if (store) store->messages.push_back({.raw = data.bytes, .flags = MessageFlag::Read});
        return services_.actions.Start(store);
    }
    const auto parse = [data, charset = ActivePart() ? FindCharset(ActivePart()->charsetName) : nullptr,
                        loader = TMsgContentLoader(options_.content, environment_.HelpFor(nullptr))] {
        return PartsOfDecrypted(data, charset, loader);
    };
    RunInBackground(services_.executor, this, parse, [this, data, content = content_](const auto& parts) {
        if (content != content_) return;
        if (!parts) return ShowError(this, parts.error());
        if (parts->empty()) return AcceptDecryptedData(data, DecryptTo::File);
        for (const Ref<TAttach>& part : *parts) content_->Add(part);
        const auto shown = std::ranges::find_if(
            *parts, [this](const auto& part) { return FindPartViewerClass(*part, options_); });
        Rebuild(shown == parts->end() ? ActivePart() : *shown);
        setFocus();
    });
}

}
