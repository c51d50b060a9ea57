/*
 * Protects a file by signing and then encrypting it, and opens such files by taking off one CMS
 * layer after another. The content of each layer is examined as the next one, until something else
 * appears or the limit is reached. Signatures and the mark for encryption are gathered on the way.
 */
#include "smime/SecureFiles.h"

#include "core/Ascii.h"
#include "core/Texts.h"
#include "smime/Cms.h"
#include "smime/TextNames.h"

namespace mailer::smime {

namespace {

constexpr int kMaxLayers = 5;

// Skips the BEGIN line and decodes up to the next hyphen, which opens the END line and cannot
// occur in Base64. Only the first block is used.
std::string WithoutPem(std::string bytes) {
    if (!bytes.starts_with("-----BEGIN ")) return bytes;
    std::string_view rest = bytes;
    CutToken(rest, '\n');
    return DecodeTransfer(TransferEncoding::Base64, CutToken(rest, '-'));
}

}

Result<std::string> ProtectFile(SmimeEngine& engine, const TUser& account, const std::filesystem::path& file,
                                const FileProtection& protection, std::stop_token stop) {
    const std::vector<std::string> senders{account.Get(AccountProperty::FromAddress),
                                           account.Get(AccountProperty::ReplyAddress)};
    Result<std::string> bytes = PlainFiles().Read(file);
    if (bytes && protection.sign) bytes = engine.Sign(*bytes, senders, account, false, stop);
    if (bytes && !protection.recipients.empty())
        bytes = engine.Encrypt(*bytes, protection.recipients, senders, account, true, stop);
    return bytes;
}

Result<OpenedFile> OpenSecureFile(SmimeEngine& engine, const TUser& account,
                                  const std::filesystem::path& file, std::stop_token stop) {
    Result<std::string> read = PlainFiles().Read(file);
    if (!read) return read.error();
    OpenedFile opened;
    opened.content = WithoutPem(std::move(*read));
    // Content that still has layers after five rounds is returned as it is.
    for (int layer = 0; layer < kMaxLayers && opened.content; ++layer) {
        CmsContent cms = ReadCmsKind(*opened.content);
        if (cms.kind == CmsKind::Enveloped || cms.kind == CmsKind::AuthEnveloped) {
            Result<std::string> plain = engine.Decrypt(*opened.content, &account, stop);
            if (!plain) return plain.error();
            cms.content = std::move(*plain);
            opened.wasEncrypted = true;
        } else if (cms.kind == CmsKind::Signed) {
            // With the content inside, no second file is read and the empty string goes unused.
            // Otherwise report.pdf.p7s is checked against report.pdf.
            Result<std::string> data =
                cms.content ? std::string()
                            : PlainFiles().Read(std::filesystem::path(file).replace_extension());
            if (!data) return data.error();
            auto signatures = engine.Verify(
                *opened.content, cms.content ? std::nullopt : std::optional<std::string_view>(*data));
            // An empty list means that the structure could not be judged. It is entered as Bad, so
            // that the file does not look unsigned.
            if (signatures.empty()) signatures.push_back({.check = secure::Verdict::Bad});
            opened.signatures.insert(opened.signatures.end(), signatures.begin(), signatures.end());
        } else if (cms.kind != CmsKind::Other || !cms.content) {
            // After at least one layer, this is simply the innermost content; for the file itself
            // it is an error.
            if (layer > 0) break;
            return Error(ErrorKind::Invalid, GetLng(NamedText::SmNotSecureFile));
        }
        opened.content = std::move(cms.content);
    }
    return opened;
}

}
