/*
 * Lays out an HTML document for paper and paints its pages without widgets. Load builds the
 * driver, Paginate lays out and cuts the pages, and PaintPage draws one of them, so they must be
 * called in this order. The driver calls back for fonts, picture sizes and form controls. Controls
 * are kept as plain descriptions, and their index serves as the id that painting uses to find them
 * again.
 */
#include "html/view/PrintedDocument.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "html/css/CssTag.h"
#include "html/layout/CssDriver.h"
#include "html/view/DefaultStyle.h"
#include "html/view/FormInput.h"
#include "html/view/QtValues.h"
#include "html/view/TextNames.h"
#include "message/charsets/Charset.h"

namespace mailer::html {
namespace {

constexpr std::size_t kMaxControls = 1'000;
constexpr int kMaxWordLength = 64;
constexpr int kFieldPadding = 6, kMinFieldCharacters = 12, kMaxFieldWidth = 560, kCheckSize = 14;

// Returns the text of the first chosen OPTION, or else of the first one.
QString ChosenOption(const TCssTag& select) {
    const TCssTag* chosen = nullptr;
    for (const TCssTag* option : select.children)
        if (option->tag == Tag::Option && (!chosen || option->node->FindAttr("selected"))) chosen = option;
    return chosen ? ToQString(chosen->Text()).simplified() : QString();
}

// TEXTAREA, GRID and SELECT are settled by their tag before TypeOf is asked. Input types without a
// case of their own end up as an edit field.
PrintedControl Describe(const TCssTag& element) {
    using enum PrintedControl::Kind;
    if (element.tag == Tag::TextArea || element.tag == Tag::Grid)
        return {.kind = Memo, .text = ToQString(element.Text())};
    if (element.tag == Tag::Select) return {.kind = ComboBox, .text = ChosenOption(element)};
    const InputType type = TypeOf(element);
    if (type == InputType::CheckBox || type == InputType::Radio)
        return {.kind = type == InputType::Radio ? RadioButton : CheckBox,
                .isChecked = element.IsDeclared(Property::Checked)};
    if (type == InputType::Submit || type == InputType::Reset || type == InputType::Button)
        return {.kind = Button, .text = ButtonCaption(element)};
    QString value = ToQString(element.PropertyText(Property::Value));
    // Keeps the length but hides the characters: "abc" prints as "***".
    if (type == InputType::Password) value.fill(u'*');
    return {.kind = Edit, .text = value};
}

}

PrintedDocument::PrintedDocument(const ViewStyle& style, const PrintOptions& options,
                                 ImageRequestHandler pictures)
    : style_(style), options_(options), pictures_(std::move(pictures)) {
    fonts_.StartDocument(style.font.family());
}

// Defined here because deleting the driver needs the complete TCssDriver type.
PrintedDocument::~PrintedDocument() = default;

// Checks for a stop between steps, so a step that has begun is finished first. A stop requested
// during the last step still gives false.
bool PrintedDocument::Load(std::string_view utf8Html, std::stop_token stop) {
    // Long words and preformatted lines wrap, so that they do not shrink the whole printout.
    const std::string sheet = BuildDefaultStyleSheet(style_) + "pre {white-space: pre-wrap}";
    driver_ = std::make_unique<TCssDriver>(
        static_cast<LayoutHost&>(*this), std::string(utf8Html), Utf8Charset(),
        TCssDriver::Setup{sheet, {.maxWordLength = kMaxWordLength}, options_.borderWidth});
    while (!stop.stop_requested() && driver_->Step()) continue;
    return !stop.stop_requested();
}

int PrintedDocument::Paginate(const PageGeometry& geometry) {
    // This must precede the layout, because PictureSize reads it. A content area of 2400 by 3600
    // at a scale of 3 is 800 by 1200 document pixels, which allows pictures of 760 by 1140.
    maxPicture_ = geometry.Content().size() / geometry.scale * 0.95;
    driver_->InvalidateSizes();
    pages_ = CutIntoPages(
        driver_->Document(), [this](Size window) { driver_->Layout(window); }, geometry,
        [this] { return Notice(); });
    // An empty document has no pages, but callers are promised at least one.
    if (pages_.pages.empty()) pages_.pages.emplace_back();
    return static_cast<int>(pages_.pages.size());
}

void PrintedDocument::PaintPage(QPainter& painter, int number) const {
    PaintJob job{.document = driver_->Document(), .images = images_, .print = options_};
    job.printControl = [this](int id, QPainter& target, const QRect& bounds) {
        DrawPrintedControl(target, bounds, controls_[id]);
    };
    // The qualifier selects the free function; otherwise the member of the same name would hide
    // it.
    html::PaintPage(painter, job, pages_, number);
}

// CutIntoPages asks for this after the layout, so pictures refused during the layout are included.
std::string PrintedDocument::Notice() const {
    std::vector<std::string> sentences;
    if (driver_->Document().isSimplified) sentences.push_back(GetLng(NamedText::HtmlSimplified));
    if (images_.HasOversizedPicture()) sentences.push_back(GetLng(NamedText::HtmlPictureTooLarge));
    return Join(sentences, " ");
}

// A picture that has no size of its own in the document is reduced to fit one page.
std::optional<Size> PrintedDocument::PictureSize(std::string_view source) {
    const TImageAbstract* picture = images_.GetPicture(source, pictures_);
    if (!picture) return std::nullopt;
    QSize size = picture->Size();
    // Before the first Paginate the limit is empty and the size stays as it is. With a limit of
    // 760 by 1140, a picture of 1520 by 300 becomes 760 by 150. The lower bound of 1 keeps a very
    // thin picture from losing a side.
    if (!maxPicture_.isEmpty() && size != size.boundedTo(maxPicture_))
        size = size.scaled(maxPicture_, Qt::KeepAspectRatio).expandedTo({1, 1});
    return Size{size.width(), size.height()};
}

std::optional<LayoutHost::Control> PrintedDocument::CreateControl(const TCssTag& element, const TCssTag*) {
    using enum PrintedControl::Kind;
    if (controls_.size() >= kMaxControls) return std::nullopt;
    // This reference is valid only until the next control is added, since the vector may then move
    // its elements.
    PrintedControl& control = controls_.emplace_back(Describe(element));
    control.font = QFont(style_.font.family(), 9);
    const QFontMetrics metrics(control.font);
    const QSize text = metrics.boundingRect(0, 0, kMaxFieldWidth, 0, Qt::TextWordWrap, control.text).size();
    const QSize least(metrics.averageCharWidth() * kMinFieldCharacters, metrics.height());
    // A text of 100 by 15 with a line height of 15 gives a field of 100 + 12 + 15 = 127 by 15 + 6
    // = 21, if the minimum of 12 average characters is not wider.
    control.size = control.kind == CheckBox || control.kind == RadioButton
                       ? QSize(kCheckSize, kCheckSize)
                       : text.expandedTo(least) + QSize(2 * kFieldPadding + metrics.height(), kFieldPadding);
    return Control{static_cast<int>(controls_.size()) - 1, {control.size.width(), control.size.height()}};
}

}
