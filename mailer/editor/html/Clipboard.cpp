#include "editor/html/Clipboard.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>
#include <QRegularExpression>
#include <QTextDocumentFragment>
#include <QTextList>
#include <algorithm>

#include "core/Ascii.h"
#include "editor/html/Converter.h"
#include "editor/html/Tables.h"
#include "html/parser/Entities.h"
#include "html/text/HtmlToText.h"
#include "message/content/MsgContent.h"
#include "templates/HtmlLinks.h"

namespace mailer::editor {

namespace {

std::function<std::vector<const TMsgContent*>()>& ShownMessageSource() {
    static std::function<std::vector<const TMsgContent*>()> source;
    return source;
}

bool IsBreak(const QTextDocument& document, int position) {
    return document.characterAt(position) == QChar::ParagraphSeparator;
}

// Qt makes new lists of pasted items. This makes them continue the list above or below them.
void ContinueLists(const QTextBlock& first, const QTextBlock& last) {
    // Returns no list of another table cell.
    const auto listAbove = [](const QTextBlock& block) {
        const bool isInSameCell = IsBreak(*block.document(), block.position() - 1);
        return isInSameCell ? block.previous().textList() : nullptr;
    };
    const QTextBlock next = last.next();
    QTextList* const below = next.isValid() && listAbove(next) ? next.textList() : nullptr;
    for (QTextBlock item = first; item.isValid() && item.position() <= last.position(); item = item.next()) {
        if (!item.textList()) continue;
        const QTextListFormat format = item.textList()->format();
        QTextBlock top = item; // below the item that this one follows
        while (listAbove(top) && listAbove(top)->format().indent() > format.indent()) top = top.previous();
        QTextList* const above = listAbove(top);
        QTextList* const list = above && above->format() == format ? above : below;
        if (list && list != item.textList() && list->format() == format) list->add(item);
    }
}

// Within the program the fragment itself is pasted. Text and HTML are made on request, because X11
// takes a copy of every selection.
class RichMimeData final : public QMimeData {
public:
    RichMimeData(const QTextCursor& selection, bool isHtml)
        : fragment_(selection),
          source_(selection.document()),
          start_(selection.selectionStart()),
          firstFormat_(source_->findBlock(start_).blockFormat()),
          startsWithBreak_(IsBreak(*source_, start_)),
          isWithinParagraph_(source_->findBlock(start_).contains(selection.selectionEnd())),
          startsWithParagraph_(!isWithinParagraph_ && source_->findBlock(start_).position() == start_),
          endsWithParagraph_(source_->findBlock(selection.selectionEnd()).position() ==
                             selection.selectionEnd()),
          font_(source_->defaultFont()),
          isHtml_(isHtml),
          pictures_(static_cast<const RichDocument*>(source_)->Pictures()) {}

    void InsertAt(QTextCursor& cursor) const {
        for (const auto& [name, picture] : pictures_)
            static_cast<RichDocument*>(cursor.document())->AddPicture(picture);
        cursor.removeSelectedText();
        const int place = cursor.position();
        const bool startsParagraph = cursor.atBlockStart();
        const bool returns = cursor.document() == source_ && place == start_; // for example after Cut
        const QTextBlockFormat format = cursor.blockFormat();
        // At the start of a text, Qt would replace the format of the paragraph there.
        const bool needsSpace = isWithinParagraph_ && place == 0;
        if (needsSpace) cursor.insertText(" ");
        cursor.insertFragment(fragment_);
        QTextCursor start(cursor.document());
        if (needsSpace) start.deleteChar();

        // Qt begins a new item with any word from a list. Words belong into the line where they are pasted,
        // and whole items leave no empty one above them.
        const bool joinsLine = startsParagraph || !startsWithParagraph_;
        if (joinsLine && !startsWithBreak_ && IsBreak(*cursor.document(), place)) {
            start.setPosition(place + 1);
            if (isWithinParagraph_) start.setBlockFormat(format);
            start.setPosition(place, QTextCursor::KeepAnchor);
            start.removeSelectedText();
        }
        if (isWithinParagraph_) return;

        // Qt gives what follows the format of the paragraph that was below the copied ones, such as a
        // quotation. That is right only where words come back that were cut together with the end of their
        // paragraph.
        const bool keepsRest = endsWithParagraph_ && (startsParagraph || !returns);
        if (keepsRest) cursor.setBlockFormat(format);
        // The first paragraph takes the format of the one where it is pasted, except that a quotation never
        // takes in the user's own lines.
        start.setPosition(place);
        const bool keepsFirst = startsWithParagraph_ && startsParagraph && firstFormat_.objectIndex() < 0;
        if (keepsFirst && (returns || QuoteLevelOf(format) > 0)) start.setBlockFormat(firstFormat_);
        ContinueLists(startsParagraph ? start.block() : start.block().next(),
                      keepsRest ? cursor.block().previous() : cursor.block());
    }
    QStringList formats() const override {
        return isHtml_ ? QStringList{"text/html", "text/plain"} : QStringList{"text/plain"};
    }

protected:
    QVariant retrieveData(const QString& format, QMetaType) const override {
        if (!formats().contains(format)) return {};
        RichDocument copy;
        copy.setDefaultFont(font_);
        QTextCursor cursor(&copy);
        InsertAt(cursor);
        if (format == u"text/plain") return copy.GetText().remove(u'\r');
        return QString::fromStdString(copy.ToHtml({.addressOf = [](const Picture& picture, QSize) {
            if (picture.bytes.isEmpty()) return picture.IsRemote() ? picture.source : std::string();
            return "data:" + picture.contentType + ";base64," + picture.bytes.toBase64().toStdString();
        }}));
    }

private:
    const QTextDocumentFragment fragment_;
    const QTextDocument* const source_; // may no longer exist
    const int start_;
    const QTextBlockFormat firstFormat_;
    const bool startsWithBreak_, isWithinParagraph_;
    const bool startsWithParagraph_, endsWithParagraph_; // a whole one
    const QFont font_;
    const bool isHtml_;
    const std::map<QString, Picture> pictures_;
};

// Returns the links to the pictures of a text that was copied in LibreOffice, which writes them into a
// temporary folder of its own, such as "lu25127deag.tmp". No web page can offer its formats, but a document
// may name other files of the disk.
std::set<std::string> OfficePictures(const QMimeData& data, std::string_view markup) {
    const bool isFromOffice = std::ranges::any_of(data.formats(), [](const QString& format) {
        return format.startsWith(u"application/x-openoffice-");
    });
    if (!isFromOffice) return {};
    std::error_code unknown;
    const std::filesystem::path named = std::filesystem::temp_directory_path(unknown),
                                folder = std::filesystem::canonical(named, unknown);
    std::set<std::string> links = templates::CollectHtmlResourceLinks(markup);
    std::erase_if(links, [&](const std::string& link) {
        const std::filesystem::path path = templates::HtmlLinkToFileName(html::DecodeAttributeValue(link));
        if (!IsInside(path, named)) return true;
        // A symbolic link or a zero byte could still make the name lead to another file.
        const std::filesystem::path file = std::filesystem::canonical(path, unknown);
        return !IsInside(file, folder) || file.parent_path().extension() != ".tmp";
    });
    return links;
}

// Mail that is shown here may have been decrypted, and parts of it could leave in the address of a picture.
bool IsFromOtherProgram(const QMimeData& data) {
    const QClipboard& clipboard = *QGuiApplication::clipboard();
    return (&data == clipboard.mimeData() && !clipboard.ownsClipboard()) ||
           (&data == clipboard.mimeData(QClipboard::Selection) && !clipboard.ownsSelection());
}

}

QMimeData* CopySelection(const QTextCursor& selection, bool isHtml) {
    // Part of a merged cell would become a table with holes, which Qt cannot handle.
    return new RichMimeData(SelectWholeCells(selection), isHtml);
}

void PasteData(QTextCursor& cursor, const QMimeData& data, bool isHtml, const RichLook& look,
               bool isForeignDrop) {
    const bool isRich = isHtml && data.hasHtml();
    if (const auto* own = dynamic_cast<const RichMimeData*>(&data); own && isRich)
        return own->InsertAt(cursor);

    // Browsers offer a picture together with an IMG, and spreadsheets a table together with a picture of it.
    const std::string markup = isRich ? data.html().toStdString() : std::string();
    const bool hasWords = !Trim(html::HtmlToPlainText(markup)).empty();
    if (isHtml && !hasWords) {
        std::optional<Picture> picture = PictureOfBytes(data.data("image/png"));
        if (!picture) picture = PictureOfImage(data.imageData().value<QImage>());
        // Chromium offers a dragged picture only as a file of unknown type. On Wayland, its name follows.
        const QStringList files = data.formats().filter(QRegularExpression("^application/octet-stream(;|$)"));
        if (!picture && isRich && !files.isEmpty()) picture = PictureOfBytes(data.data(files.front()));
        if (picture) return InsertPicture(cursor, CompressPhoto(std::move(*picture)));
    }
    if (markup.empty()) {
        if (data.hasText()) InsertMarkedText(cursor, WithoutReservedCharacters(data.text()), look);
        return;
    }
    TMsgContent related;
    if (ShownMessageSource())
        for (const TMsgContent* message : ShownMessageSource()())
            for (const Ref<TAttach>& part : message->Parts()) related.Add(part);
    cursor.beginEditBlock();
    cursor.removeSelectedText();
    InsertHtml(cursor, markup,
               {.pictures = {.message = &related,
                             .onlyByContentId = true,
                             .ownLinks = OfficePictures(data, markup),
                             .keepsRemote = isForeignDrop || IsFromOtherProgram(data)},
                .isPasted = true});
    cursor.endEditBlock();
}

void SetShownMessageSource(std::function<std::vector<const TMsgContent*>()> source) {
    ShownMessageSource() = std::move(source);
}

}
