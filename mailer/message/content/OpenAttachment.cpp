/*
 * Opens an attachment in a program or saves it where the user chooses. Opening goes through a
 * decision based on name, type and first bytes, then a temporary copy, a check of that copy and
 * the start of the program. A refusal or cancelled dialog is reported as an outcome, while
 * failures are returned as errors.
 */
#include "message/content/OpenAttachment.h"

#include "core/FileNames.h"
#include "core/Texts.h"
#include "message/content/TextNames.h"
#include "store/config/OpeningGuard.h"

namespace mailer {

Status AttachmentPrograms::Start(const std::filesystem::path&, OpenVerb) {
    return Error(ErrorKind::Refused, GetLng(NamedText::NoProgramToOpenFiles));
}
// With this default, SaveAs ends as NotWanted.
std::optional<std::filesystem::path> AttachmentPrograms::ChooseFile(const std::string&) {
    return std::nullopt;
}

Result<AttachmentOpener::Outcome> AttachmentOpener::Open(const TAttach& attachment, OpenVerb verb,
                                                         bool withoutWarning) {
    const std::string name = SavedNameOf(attachment);
    constexpr std::uint64_t kSniffedBytes = 1024;
    // Reads the beginning before any decision, so an unreadable body ends here with its error.
    const auto input = BodyWithin(attachment.body, 0, kSniffedBytes)->Open();
    if (!input) return input.error();
    const Result<std::string> start = ReadAll(**input);
    if (!start) return start.error();
    switch (CheckOpenAttachment(name, attachment.contentType, settings_, prompts_, withoutWarning, *start)) {
        case OpenDecision::No:
            return Outcome::NotWanted;
        case OpenDecision::Save:
            return SaveAs(attachment);
        case OpenDecision::Open:
            break;
    }
    // Made once and then reused through `copies_`. If making it fails, the pointer stays null and
    // the next call tries again.
    if (!copies_) {
        Result<std::unique_ptr<TemporaryCopies>> copies = TemporaryCopies::Make();
        if (!copies) return copies.error();
        ownCopies_ = std::move(*copies);
        copies_ = ownCopies_.get();
    }
    const Result<std::filesystem::path> copy = copies_->Add(attachment);
    if (!copy) return copy.error();
    // The check comes before the start, and its error skips the start. Either failure leads to the
    // removal below; after success the copy stays, as the program needs it.
    Status status = programs_.Check(*copy);
    if (status) status = programs_.Start(*copy, verb);
    if (status) return Outcome::Started;
    copies_->Remove(*copy);
    return status.error();
}

Result<AttachmentOpener::Outcome> AttachmentOpener::SaveAs(const TAttach& attachment) {
    const std::optional<std::filesystem::path> file = programs_.ChooseFile(SavedNameOf(attachment));
    if (!file) return Outcome::NotWanted;
    // Bound to the object, so an overridden Check is the one that runs.
    const FileCheck check = std::bind_front(&AttachmentPrograms::Check, &programs_);
    if (Status status = SaveAttachmentAs(attachment, *file, check); !status) return status.error();
    return Outcome::Saved;
}

}
