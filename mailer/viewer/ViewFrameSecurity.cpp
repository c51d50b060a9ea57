#include <algorithm>

#include "core/Texts.h"
#include "crypto/TemporaryFile.h"
#include "message/content/Secrecy.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/RunInBackground.h"
#include "viewer/ViewFrame.h"

namespace mailer::viewer {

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
    return content_ && SecrecyOf(*content_).isSecret;
}

void TMsgViewFrame::Decrypt(DecryptTo target, Ref<TMailSecurityObject> object) {
    if (content_ && !object) object = FindUndecrypted(*content_);
    if (!object || std::exchange(isDecrypting_, true)) return;
    const auto decrypt = [object]() -> Result<DecryptedData> {
        const auto file =
            crypto::WriteTemporaryFile([&](OutputStream& output) { return object->Decrypt(output); });
        if (!file) return file.error();
        return DecryptedData{*file, object->GetTitle(), object};
    };
    RunInBackground(services_.executor, this, decrypt,
                    [this, target, content = content_](Result<DecryptedData> data) {
                        if (content != content_) return;
                        isDecrypting_ = false;
                        data ? AcceptDecryptedData(std::move(*data), target) : ShowError(this, data.error());
                    });
}

void TMsgViewFrame::AcceptDecryptedData(DecryptedData data, DecryptTo target) {
    if (!content_) return;
    if (target == DecryptTo::File) {
        const AttachFields file{.body = BodyOfFile(data.bytes), .fileName = data.name};
        return RunAttachAction(AttachAction::Save, {MakeRef<TAttach>(file)});
    }
    const auto parse = [data, charset = ActivePart() ? FindCharset(ActivePart()->charsetName) : nullptr,
                        loader = TMsgContentLoader(options_.content, environment_.HelpFor(nullptr))] {
        return ContentOfDecrypted(data, charset, loader);
    };
    RunInBackground(services_.executor, this, parse, [this, data, content = content_](const auto& inner) {
        if (content != content_) return;
        if (!inner) return ShowError(this, inner.error());
        const std::vector<Ref<TAttach>>& parts = (*inner)->Parts();
        if (parts.empty()) return AcceptDecryptedData(data, DecryptTo::File);
        InsertDecrypted(*content_, data.security, **inner);
        CorrectMarks();
        const auto shown = std::ranges::find_if(
            parts, [this](const auto& part) { return FindPartViewerClass(*part, options_); });
        Rebuild(shown == parts.end() ? ActivePart() : *shown);
        setFocus();
    });
}

}
