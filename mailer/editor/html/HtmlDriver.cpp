#include "editor/html/HtmlDriver.h"

#include <QScopedValueRollback>
#include <algorithm>

#include "core/Log.h"
#include "core/Texts.h"
#include "editor/html/Converter.h"
#include "editor/html/TextNames.h"
#include "message/content/MsgContent.h"
#include "templates/HtmlLinks.h"
#include "ui/widgets/DragAndDrop.h"

namespace mailer::editor {

THtmlDriver::THtmlDriver(TPropertyCollection* commands, TemplatePictures pictures)
    : commands_(commands), pictures_(std::move(pictures)), editor_(std::make_unique<RichEdit>(true)) {
    editor_->Search().getHistory = [this] { return getHistory ? getHistory() : nullptr; };
    TDropTargetProcessor drops = FilesProcessor([this](const QStringList& files, const Drop& drop) {
        if (files.size() == 1) editor_->InsertPicture(PictureOfFile(files.front().toStdString()), drop.point);
    });
    drops.hasDataFormat = [this](const QMimeData& data) { return data.hasUrls() && !editor_->takesOnlyText; };
    (new TDropTarget(*editor_))->AddProcessor(std::move(drops));
    connect(editor_.get(), &RichEdit::Changed, this, &TEditDriver::Changed);
    connect(editor_.get(), &RichEdit::LinkClicked, this, &TEditDriver::LinkClicked);
    connect(editor_.get(), &RichEdit::StateChanged, this, [this] {
        UpdateFormatting();
        emit SelectionChanged();
    });
    connect(editor_.get(), &RichEdit::BeforePopup, this,
            [this] { emit BeforePopup(Spelling().GetMarkAtCaret() ? GetWordAtCaret() : QString()); });
}

THtmlDriver::~THtmlDriver() { editor_->disconnect(this); }

std::vector<NameId> THtmlDriver::Commands() {
    return {"TextStyle"_id,   "FontNameN"_id,      "FontSizeS"_id,    "Bold"_id,        "Italic"_id,
            "Underline"_id,   "TextColor"_id,      "BkColor"_id,      "DocBkg"_id,      "alignleft"_id,
            "aligncenter"_id, "alignright"_id,     "alignjustify"_id, "TextImage"_id,   "AddLink"_id,
            "AddHrLine"_id,   "ListBullets"_id,    "ListNumbers"_id,  "InsertTable"_id, "DelCol"_id,
            "DelRow"_id,      "InsertColL"_id,     "InsertColR"_id,   "InsertRowD"_id,  "InsertRowU"_id,
            "MergeCell"_id,   "meHtmlTableProp"_id};
}

void THtmlDriver::UpdateFormatting() {
    const QScopedValueRollback updating(isUpdatingFormatting_, true);
    if (commands_) ShowFormatting(editor_->GetFormatting(), *commands_);
}

void THtmlDriver::SetText(const QString& text) {
    namesTemporaryFiles_ = false;
    editor_->Load([&](QTextCursor& cursor) { cursor.insertText(WithoutReservedCharacters(text)); });
    UpdateFormatting();
}

void THtmlDriver::SetContent(const TEditContent& content) {
    const auto part = std::ranges::find(content.parts, "text/html", &TEditContentPart::contentType);
    if (part == content.parts.end())
        return SetText(content.parts.empty() ? QString()
                                             : QString::fromStdString(content.parts.front().text));
    TMsgContent related;
    for (const Ref<TAttach>& picture : content.related) related.Add(picture);
    editor_->Load([&](QTextCursor& cursor) {
        InsertHtml(cursor, part->text,
                   {.pictures = {.message = &related,
                                 .ownLinks = templates::CollectHtmlResourceLinks(part->text),
                                 .keepsRemote = true},
                    .takesBackground = true,
                    .isOwn = true});
    });
    namesTemporaryFiles_ = std::ranges::any_of(
        editor_->Document().UsedPictures(),
        [&](const Picture* picture) { return !picture->source.empty() && pictures_.NeedsCopy(*picture); });
    UpdateFormatting();
}

TEditContent THtmlDriver::GetContent() const {
    const auto addressOf = [&](const Picture& picture, QSize) -> std::string {
        if (!pictures_.NeedsCopy(picture)) return picture.source;
        const Result<std::filesystem::path> file = pictures_.Store(picture);
        if (file) return *file;
        TellUser(FormatText(NamedText::HePictureNotStored, file.error().text));
        return "data:" + picture.contentType + ";base64," + picture.bytes.toBase64().toStdString();
    };
    return {
        {{GetText().toStdString()},
         {editor_->Document().ToHtml({.omitsDefaultFont = true, .isTemplate = true, .addressOf = addressOf}),
          "text/html"}},
        {}};
}

bool THtmlDriver::InsertPictureFile(const std::filesystem::path& file) {
    return editor_->InsertPicture(PictureOfFile(file));
}

bool THtmlDriver::InsertPictureData(const std::string& bytes) {
    return editor_->InsertPicture(PictureOfBytes(QByteArray::fromStdString(bytes)));
}

QString THtmlDriver::GetWordAtCaret() const {
    return WithoutReservedCharacters(editor_->WordAtCaret(false).selectedText());
}

void THtmlDriver::ReplaceWord(const QString& text) {
    editor_->setTextCursor(editor_->WordAtCaret(false));
    InsertText(text);
}

qsizetype THtmlDriver::GetCaretOffset() const {
    return editor_->Document().GetText(editor_->textCursor().position()).size();
}

void THtmlDriver::SetCaretOffset(qsizetype offset) {
    editor_->SetCaret(editor_->Document().PositionOfOffset(offset));
}

void THtmlDriver::ExecCommand(EditCommand command, const TProperty* source) {
    if (isUpdatingFormatting_) return;
    RunRichCommand(*editor_, command, source);
    editor_->setFocus();
}

void THtmlDriver::SetState(EditState state, bool on) {
    if (state == EditState::AutoSpell) editor_->Spelling().SetAutoSpell(on);
}

void THtmlDriver::SetUnmodified() {
    editor_->Document().clearUndoRedoStacks();
    editor_->Document().setModified(false);
}

}
