#include "editor/html/HtmlEditCtl.h"

#include <QGuiApplication>
#include <QRandomGenerator>
#include <QTextDocumentFragment>
#include <algorithm>
#include <chrono>
#include <map>

#include "core/Product.h"
#include "editor/controls/TextFiles.h"
#include "editor/html/Converter.h"
#include "editor/html/RichCommands.h"
#include "editor/html/TemplateInsertion.h"
#include "message/content/MsgContent.h"
#include "message/text/Quoting.h"
#include "store/config/Settings.h"
#include "ui/base/Clipboard.h"
#include "ui/base/Colors.h"
#include "ui/widgets/DragAndDrop.h"

namespace mailer::editor {

namespace {

constexpr std::size_t kAlternativeWidth = 80;

// The id starts with the time in units of 100 ns since 1601.
std::string MakePictureId() {
    using Ticks = std::chrono::duration<std::uint64_t, std::ratio<1, 10'000'000>>;
    constexpr std::uint64_t kTicksBefore1970 = 116'444'736'000'000'000;
    const std::uint64_t now =
        std::chrono::duration_cast<Ticks>(std::chrono::system_clock::now().time_since_epoch()).count() +
        kTicksBefore1970;
    const auto random = [] { return QRandomGenerator::global()->generate() >> 1; };
    return QString::asprintf("%08X.%08X.%08X.%08X_csseditor", static_cast<quint32>(now),
                             static_cast<quint32>(now >> 32), random(), random())
        .toStdString();
}

QColor QuoteColorOf(const Settings& settings) {
    return ColorOfStored(settings.Get<"Editor/HTMLReplayBoxColor">());
}

int QuoteWidthOf(const Settings& settings) {
    return std::clamp(settings.Get<"Editor/HTMLReplayBoxWidth">(), 0, 20);
}

// Makes one part of the message for each distinct picture.
class RelatedParts {
public:
    std::string AddressOf(const Picture& original, QSize shown) {
        if (original.bytes.isEmpty()) return original.IsRemote() ? original.source : std::string();
        // The recipient may want to print a photo.
        const bool isWhole = shown.isEmpty() || original.keepsFile || shown == FittingSize(original);
        const QSize size = isWhole ? original.size : shown;
        std::string& address = addresses_[{&original, size.width(), size.height()}];
        if (!address.empty()) return address;
        const Picture picture = Resized(original, size);
        const Ref<TAttach> part =
            MakeRef<TAttach>(BodyOfBytes(picture.bytes.toStdString()), Origin::ChosenFile);
        part->fileName = picture.fileName.empty() ? "int_" + std::to_string(++unnamed_) + ExtensionOf(picture)
                                                  : picture.fileName;
        part->contentType = picture.contentType;
        part->contentId = MakePictureId();
        part->isInline = true;
        parts.push_back(part);
        return address = "cid:" + part->contentId;
    }

    std::vector<Ref<TAttach>> parts;

private:
    std::map<std::tuple<const Picture*, int, int>, std::string> addresses_; // by picture and size
    int unnamed_ = 0;
};

}

THTMLEditCtl::THTMLEditCtl(EditorKind kind, EditHost& host, const Settings& settings)
    : kind_(kind),
      host_(host),
      settings_(settings),
      control_(std::make_unique<RichEdit>(kind != EditorKind::PlainRichText)),
      dropTarget_(new TDropTarget(*control_)) {
    if (IsHtml()) control_->SetQuoteLine(QuoteColorOf(settings), QuoteWidthOf(settings));
    control_->focusClickMovesCaret = false;
    control_->Search().getHistory = [&host] { return host.GetHistory(); };
    control_->takeFiles = [this](const QMimeData& data) {
        return dropTarget_->Paste(&data) != Qt::IgnoreAction;
    };
    connect(control_.get(), &RichEdit::Changed, this, &TEditCtl::Changed);
    connect(control_.get(), &RichEdit::StateChanged, this, &TEditCtl::StateChanged);
    connect(control_.get(), &RichEdit::BeforePopup, this, &TEditCtl::BeforePopup);
    connect(control_.get(), &RichEdit::BackTabPressed, this, &TEditCtl::BackTabPressed);
    connect(control_.get(), &RichEdit::LinkClicked, this, &TEditCtl::LinkClicked);
}

THTMLEditCtl::~THTMLEditCtl() { control_->disconnect(this); }

bool THTMLEditCtl::HasFeature(EditFeature feature) const {
    return feature == EditFeature::Redo ||
           (IsHtml() && (feature < EditFeature::Redo || feature == EditFeature::Pictures));
}

// ---- Loading

void THTMLEditCtl::SetText(const QString& text) {
    control_->Load([&](QTextCursor& cursor) {
        InsertMarkedText(cursor, WithoutReservedCharacters(text), control_->Look());
    });
}

void THTMLEditCtl::LoadFromTemplate(const templates::TEditorTemplate::Applied& applied) {
    std::optional<int> caret;
    title_ = QString::fromStdString(applied.title);
    control_->Load([&](QTextCursor& cursor) {
        caret = InsertTemplate(cursor, applied, control_->Look(), {.isHtml = IsHtml()});
    });
    control_->SetCaret(caret.value_or(0));
}

void THTMLEditCtl::LoadHtml(std::string_view html, const TMsgContent& message) {
    control_->Load([&](QTextCursor& cursor) {
        InsertHtml(
            cursor, html,
            {.pictures = {.message = &message, .keepsRemote = message.isOurs, .keepsFiles = message.isOurs},
             .takesBackground = true,
             .isOwn = message.isOurs});
    });
}

void THTMLEditCtl::TakeContentFrom(const TEditCtl& other) {
    if (!IsHtml() || !other.IsHtml()) {
        // Lines that only another rich kind has wrapped stay whole.
        const auto* rich = dynamic_cast<const THTMLEditCtl*>(&other);
        constexpr std::size_t kWhole = std::numeric_limits<std::size_t>::max();
        SetText(rich ? rich->TextUpTo(kWhole) : other.GetText());
        return control_->SetCaret(control_->Document().PositionOfOffset(
            rich ? rich->TextUpTo(kWhole, rich->control_->textCursor().position()).size()
                 : other.GetCaretOffset()));
    }
    const auto& rich = static_cast<const THTMLEditCtl&>(other);
    const RichDocument& source = rich.control_->Document();
    title_ = rich.title_;
    control_->Load([&](QTextCursor& cursor) {
        for (const auto& [name, picture] : source.Pictures()) control_->Document().AddPicture(picture);
        control_->Document().background = source.background;
        control_->Document().namesQuotedLinks = source.namesQuotedLinks;
        cursor.insertFragment(QTextDocumentFragment(&source));
    });
    control_->SetCaret(rich.control_->textCursor().position());
}

// ---- Reading

// Without HTML, only this text tells where its links lead.
QString THTMLEditCtl::TextUpTo(std::size_t width, int end) const {
    const RichDocument& document = control_->Document();
    return IsHtml() ? document.GetAlternativeText(width, end) : document.GetWrappedText(width, end);
}

QString THTMLEditCtl::GetText() const { return TextUpTo(GetTextSettings().wrapColumn); }

qsizetype THTMLEditCtl::GetCaretOffset() const {
    return TextUpTo(GetTextSettings().wrapColumn, control_->textCursor().position()).size();
}

TEditContent THTMLEditCtl::GetContent() const {
    if (!IsHtml()) return {{{GetText().toStdString()}}, {}};
    TEditContent content;
    if (kind_ == EditorKind::HtmlAndPlain)
        content.parts.push_back({control_->Document().GetAlternativeText(kAlternativeWidth).toStdString()});
    QString title = title_.isEmpty() ? host_.GetSubject() : title_;
    if (title.isEmpty()) title = QString::fromStdString(std::string(kProductName));
    RelatedParts related;
    content.parts.push_back(
        {control_->Document().ToHtml({.title = title,
                                      .omitsDefaultFont = settings_.Get<"Editor/SaveHtmlWithDefFont">(),
                                      .pageColor = control_->PageColor(),
                                      .quoteColor = QuoteColorOf(settings_),
                                      .quoteWidth = QuoteWidthOf(settings_),
                                      .addressOf = std::bind_front(&RelatedParts::AddressOf, &related)}),
         "text/html"});
    content.related = std::move(related.parts);
    return content;
}

bool THTMLEditCtl::IsInlinePicture(const TAttach& part) const {
    return part.body &&
           std::ranges::count(control_->Document().UsedPictures(), part.body, &Picture::part) > 0;
}

std::uint64_t THTMLEditCtl::GetPictureBytes() const {
    std::uint64_t bytes = 0;
    for (const Picture* picture : control_->Document().UsedPictures())
        bytes += static_cast<std::uint64_t>(picture->bytes.size());
    return bytes;
}

QStringList THTMLEditCtl::GetMissingPictures() const {
    QStringList sources;
    for (const Picture* picture : control_->Document().UsedPictures())
        if (picture->IsMissing()) sources.append(QString::fromStdString(picture->source));
    return sources;
}

QString THTMLEditCtl::GetWordAtCaret(bool upToSpaces) const {
    return WithoutReservedCharacters(control_->WordAtCaret(upToSpaces).selectedText())
        .remove(QChar::ParagraphSeparator);
}

// ---- Inserting

void THTMLEditCtl::InsertQuotedText(const QString& text) {
    const std::string quoted = QuoteLines(
        text.toStdString(), {.initials = host_.GetQuotePrefix().toStdString(), .keepSignature = true});
    control_->Edit([&](QTextCursor& cursor) {
        const bool startsLine =
            cursor.document()->findBlock(cursor.selectionStart()).position() == cursor.selectionStart();
        InsertMarkedText(cursor,
                         (startsLine ? "" : "\n") + WithoutReservedCharacters(QString::fromStdString(quoted)),
                         control_->Look());
    });
}

// Returns the signature that was inserted last, or else the last one in the text, as a selection.
std::optional<QTextCursor> THTMLEditCtl::FindOwnSignature() const {
    if (signatureStart_.isNull() || signatureStart_.position() >= signatureEnd_.position())
        return FindSignature(control_->Document());
    QTextCursor inserted = signatureStart_;
    inserted.setPosition(signatureEnd_.position(), QTextCursor::KeepAnchor);
    return inserted;
}

// Selects the old signature, or else goes to an empty line at the end.
void THTMLEditCtl::SelectSignature(QTextCursor& cursor) const {
    if (const std::optional<QTextCursor> old = FindOwnSignature()) {
        cursor.setPosition(old->anchor());
        return cursor.setPosition(old->position(), QTextCursor::KeepAnchor);
    }
    cursor.movePosition(QTextCursor::End);
    if (!cursor.atBlockStart() || QuoteLevelOf(cursor.blockFormat()) > 0 || cursor.atStart())
        cursor.insertBlock({}, {});
}

void THTMLEditCtl::InsertTemplateText(const templates::TEditorTemplate::Applied& applied,
                                      Placement placement) {
    const bool isSignature = placement == Placement::AsSignature;
    QTextCursor cursor = control_->textCursor(), before = cursor;
    before.setKeepPositionOnInsert(true);
    cursor.beginEditBlock();
    if (placement == Placement::ReplaceAll) cursor.select(QTextCursor::Document);
    if (isSignature) SelectSignature(cursor);
    cursor.removeSelectedText();
    if (placement == Placement::ReplaceAll) {
        cursor.setBlockFormat({});
        control_->Document().background = {};
    }
    if (placement != Placement::AtCaret) cursor.setCharFormat({});
    const int start = cursor.position();
    const std::optional<int> caret =
        InsertTemplate(cursor, applied, control_->Look(),
                       {.isHtml = IsHtml(), .takesBackground = !isSignature, .isSignature = isSignature});
    cursor.endEditBlock();
    if (isSignature) SetSignature(start, cursor.position());
    control_->SetBackground(control_->Document().background);
    control_->SetCaret(caret.value_or((isSignature ? before : cursor).position()));
}

void THTMLEditCtl::SetSignature(int start, int end) {
    signatureStart_ = signatureEnd_ = QTextCursor(&control_->Document());
    signatureStart_.setPosition(start);
    signatureEnd_.setPosition(end);
    signatureEnd_.setKeepPositionOnInsert(true);
}

QString THTMLEditCtl::GetSignature() const {
    const std::optional<QTextCursor> signature = FindOwnSignature();
    return signature ? signature->selectedText() : QString();
}

void THTMLEditCtl::LimitSignature(int length) {
    if (const std::optional<QTextCursor> signature = FindOwnSignature())
        SetSignature(signature->selectionStart(), signature->selectionStart() + length);
}

void THTMLEditCtl::TakeSignatureFrom(const TEditCtl& other) {
    const auto& source = static_cast<const THTMLEditCtl&>(other);
    const std::optional<QTextCursor> signature = source.FindOwnSignature();
    if (!signature && !FindOwnSignature()) return;
    QTextCursor cursor = control_->textCursor(), before = cursor;
    before.setKeepPositionOnInsert(true);
    cursor.beginEditBlock();
    SelectSignature(cursor);
    cursor.removeSelectedText();
    const int start = cursor.position();
    if (signature) {
        for (const auto& [name, picture] : source.control_->Document().Pictures())
            control_->Document().AddPicture(picture);
        cursor.insertFragment(signature->selection());
    }
    cursor.endEditBlock();
    SetSignature(start, cursor.position());
    control_->SetCaret(before.position());
}

bool THTMLEditCtl::InsertPictureFile(const std::filesystem::path& file, QPoint dropPoint) {
    return IsHtml() && control_->InsertPicture(PictureOfFile(file), dropPoint);
}

bool THTMLEditCtl::InsertPictureData(const std::string& bytes) {
    return control_->InsertPicture(PictureOfBytes(QByteArray::fromStdString(bytes)));
}

// ---- Commands

void THTMLEditCtl::ExecCommand(EditCommand command, const TProperty* source) {
    if (command == EditCommand::PasteQuoted) {
        if (const QString text = ReadClipboardText(); !text.isEmpty()) InsertQuotedText(text);
    } else if (command == EditCommand::InsertFileQuoted) {
        if (const std::optional<QString> text = AskForTextFile(control_.get(), true)) InsertQuotedText(*text);
    } else if (IsHtml() || command < EditCommand::Bold) {
        RunRichCommand(*control_, command, source);
    }
    emit StateChanged();
}

bool THTMLEditCtl::GetState(EditState state) const { return GetRichState(*control_, state); }

void THTMLEditCtl::SetState(EditState state, bool on) {
    if (state == EditState::AutoSpell) control_->Spelling().SetAutoSpell(on);
}

}
