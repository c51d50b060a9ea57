#include "tools/AttachmentExtraction.h"

#include "message/content/AttachmentFiles.h"
#include "message/content/TextPieces.h"

namespace mailer::tools {

namespace {

// Returns false if the user aborts.
bool Save(const TAttach& part, const TUser& account, std::filesystem::path& directory, NameClash clash,
          TEAInformer& informer) {
    std::filesystem::path file = directory / SavedNameOf(part);
    informer.BeginFile(file);
    std::optional<Error> failure;
    const FileCheck check = [&](const std::filesystem::path& written) {
        return informer.CheckFile(written, account);
    };
    if (clash != NameClash::AlwaysAsk) {
        const auto saved = SaveAttachment(part, directory,
                                          clash == NameClash::Number      ? IfExists::Number
                                          : clash == NameClash::Overwrite ? IfExists::Replace
                                                                          : IfExists::Refuse,
                                          check);
        if (saved) return true;
        if (saved.error().kind != ErrorKind::Exists)
            failure = saved.error();
        else if (clash == NameClash::Skip)
            return true;
    }
    for (;;) {
        const TEAInformer::Decision decision = informer.AskForName(file, failure ? &*failure : nullptr);
        if (decision.kind != TEAInformer::Decision::Save) return decision.kind == TEAInformer::Decision::Skip;
        file = decision.file;
        directory = file.parent_path();
        const Status saved = SaveAttachmentAs(part, file, check);
        if (saved) return true;
        failure = saved.error();
    }
}

}

ExtractionResult ExtractAttachments(std::span<const ExtractionSource> messages,
                                    std::filesystem::path directory, NameClash clash, TEAInformer& informer,
                                    std::stop_token stop) {
    ExtractionResult result;
    for (std::size_t i = 0; i < messages.size() && !result.isAborted; ++i) {
        const ExtractionSource& source = messages[i];
        const auto message = source.folder->OpenBase()->GetMessage(source.number);
        if (message) informer.BeginMessage(i, **message);
        const auto content = TMsgContentLoader({}, source.help).LoadFromFolder(*source.folder, source.number);
        result.isAborted = stop.stop_requested();
        // Without a connection, only the header may be here.
        if (!content || (*content)->record.Is(MessageFlag::HeaderOnly)) {
            ++result.unreadable;
            continue;
        }
        for (const Ref<TAttach>& part : (*content)->Parts()) {
            if (result.isAborted || !IsAttachedFile(*part)) continue;
            ++result.attachments;
            result.isAborted =
                !Save(*part, source.folder->Account(), directory, clash, informer) || stop.stop_requested();
        }
    }
    return result;
}

}
