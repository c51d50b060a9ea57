/*
 * Edits a vCard file as text instead of writing it anew from contacts. Open loads the text, Parse
 * derives the contacts from it, and Set changes one card in the text and parses again, so the
 * contacts only mirror the text. SaveAs writes the text as it stands.
 */
#include "addrbook/VCardFile.h"

#include "addrbook/TextNames.h"
#include "addrbook/formats/VCardWriter.h"
#include "core/Ascii.h"
#include "core/Texts.h"

namespace mailer::addrbook {

Result<VCardFile> VCardFile::Open(StoredFiles& files, std::filesystem::path path,
                                  const platform::Clock& clock) {
    auto bytes = files.Read(path);
    if (!bytes && bytes.error().kind != ErrorKind::NotFound)
        return Error(bytes.error().kind, GetLng(Text::CouldNotReadVcardFile), bytes.error().text);
    return VCardFile(files, std::move(path), clock, WithoutUtf16(std::move(bytes).ValueOr({})));
}

VCardFile::VCardFile(StoredFiles& files, std::filesystem::path path, const platform::Clock& clock,
                     std::string text)
    : files_(files), path_(std::move(path)), clock_(clock), text_(std::move(text)) {
    Parse();
    // The flag is only ever narrowed, so it stays false even if Set later adds a valid card.
    isComplete_ &= !contacts_.empty() || Trim(text_).empty();
}

void VCardFile::Parse() {
    contacts_.clear();
    ParseVCards(text_, [&](TvCard&& card) {
        isComplete_ &= card.valid;
        if (card.valid) contacts_.push_back(card.ToItem(clock_.NowSeconds()));
        return true;
    });
}

void VCardFile::Set(std::size_t index, TAddressItem edited) {
    edited.modified = clock_.NowSeconds();
    if (index >= contacts_.size()) {
        VCardWriter writer;
        writer.Write(edited);
        if (!text_.empty() && !text_.ends_with('\n')) text_ += "\r\n";
        text_ += writer.Take();
    } else {
        std::string text;
        ParseVCards(text_, [&](TvCard&& card) {
            // Counts valid cards only, as Parse does, so that the index means the same card in
            // both. The edit is made on a copy because the card's source points into text_.
            if (!card.valid || index-- > 0) return true;
            text = text_;
            text.replace(card.source.data() - text_.data(), card.source.size(), EditVCard(card, edited));
            return false;
        });
        text_ = std::move(text);
    }
    Parse();
}

Status VCardFile::SaveAs(const std::filesystem::path& path) {
    // Compares the files themselves, so another spelling of the same path is refused too. A target
    // that does not exist yet gives an error and false, and may be written.
    if (std::error_code error; !isComplete_ && std::filesystem::equivalent(path, path_, error))
        return Error(ErrorKind::Refused, GetLng(NamedText::AddrbookVCardIncomplete));
    if (auto written = files_.Replace(path, text_, platform::Previous::Drop); !written)
        return Error(written.error().kind, GetLng(Text::CouldNotSaveVcard), written.error().text);
    return {};
}

}
