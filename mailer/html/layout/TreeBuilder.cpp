/*
 * Walks the styled element tree and fills a FormatDocument with nested boxes, inline items, text,
 * links and controls. Step handles one node at a time using an explicit stack of frames: OpenNode
 * runs when a child is reached, CloseNode when its children are done. The current box, the
 * paragraph flags and the list of open tables are shared by all handlers, so a box must be opened
 * and closed through them in order. Characters go into one document-wide text, items refer to
 * ranges of it, and MeasureItems splits them into words when a paragraph ends. Where a limit is
 * exceeded, the content goes on as flat paragraphs without boxes.
 */
#include "html/layout/TreeBuilder.h"

#include <exception>
#include <utility>

#include "core/Unicode.h"
#include "html/layout/BoxStyles.h"
#include "html/layout/WordSplitter.h"

namespace mailer::html {
namespace {

constexpr int kMaxUnmeasuredLength = 16 * 1024;
constexpr std::size_t kMaxLabelBytes = 1'000;
constexpr int kBulletSize = 5;
// Leaves room below the int limit, so that adding 1 for each following item does not overflow.
constexpr int kMaxListNumber = 1'000'000'000;

// Bytes up to the space count as spaces, while UTF-8 bytes above 0x7F are kept thanks to the
// unsigned cast. Leading spaces vanish but one at the end can remain, so callers trim the result.
std::string CollapseSpaces(std::string_view text) {
    std::string result;
    for (const char c : text) {
        if (static_cast<unsigned char>(c) > ' ') {
            result += c;
        } else if (!result.empty() && result.back() != ' ') {
            result += ' ';
        }
    }
    return result;
}

std::u16string LabelOf(std::string_view text) { return Utf16Of(CutUtf8(text, kMaxLabelBytes)); }

// The line above a signature is recognised by its space.
bool EndsWithSignatureSeparator(std::u16string_view text) {
    constexpr std::u16string_view kSeparator = u"-- ";
    // The separator must be a whole line: "-- " at the start of the text or after a line end
    // counts, "a-- " does not.
    return text.ends_with(kSeparator) &&
           (text.size() == kSeparator.size() || EndsParagraph(text[text.size() - kSeparator.size() - 1]));
}

// Returns the distance from the end of the text to the next tab stop.
std::size_t SpacesForTab(std::u16string_view text) {
    constexpr std::size_t kTabWidth = 8, kLongestLine = 500;
    if (text.size() > TreeBuilder::kMaxFormattedLength) return 1;
    // Looks back over a limited tail only, so that a long line does not make each tab slower. At
    // column 10 the result is 6, at column 8 it is a full 8.
    const std::u16string_view tail = text.substr(text.size() - std::min(text.size(), kLongestLine));
    const auto column =
        static_cast<std::size_t>(std::find_if(tail.rbegin(), tail.rend(), EndsParagraph) - tail.rbegin());
    return kTabWidth - column % kTabWidth;
}

// PreLine is included: it collapses spaces, though AppendCharacters keeps its line ends.
bool IsCollapsing(WhiteSpace whiteSpace) {
    return whiteSpace != WhiteSpace::Pre && whiteSpace != WhiteSpace::PreWrap;
}

}

TreeBuilder::TreeBuilder(StyledDocument& source, FormatDocument& document, LayoutHost& host,
                         LayoutOptions options, int printedBorderWidth, Recoder recoder)
    : source_(source),
      document_(document),
      host_(host),
      options_(options),
      printedBorderWidth_(printedBorderWidth),
      recoder_(std::move(recoder)) {
    const TCssTag& body = source_.Body();
    // The body box is set up by hand because OpenBox needs a current box as parent. CloseNode sets
    // the end of its range for the same reason.
    document_.body = std::make_unique<TFormatBox>(FormatKind::Body, body);
    TBoxStyleInfo style = *body.boxStyle;
    style.margin = {};
    style.floatSide = Float::None;
    box_ = document_.body.get();
    box_->style = &document_.adjustedStyles.Intern(style);
    document_.isSimplified = source_.IsSimplified();
    frames_.push_back({.element = &body, .isFlat = options_.isSimpleMode});
}

// Opens the next child of the innermost frame or, if it has none left, closes that frame. Returns
// false once the body is closed, and then does nothing more.
bool TreeBuilder::Step() {
    if (frames_.empty()) return false;
    ++document_.version;
    Frame& top = frames_.back();
    if (top.nextChild >= top.element->children.size()) {
        // Copied and popped first, so that CloseNode finds the parent on top of the stack, and an
        // empty stack when the body closes.
        const Frame finished = top;
        frames_.pop_back();
        CloseNode(finished);
        return !frames_.empty();
    }

    if (!isTooLong_ && document_.Length() > kMaxFormattedLength) {
        // Happens once. All boxes below the body are closed, so the frames must forget their outer
        // boxes, or CloseNode would look for a box that is no longer open. Frames that had one end
        // a paragraph instead, and every later child inherits the flat state.
        isTooLong_ = document_.isSimplified = true;
        while (box_->parent) CloseBox();
        for (Frame& frame : frames_) {
            frame.breaksAfter = frame.breaksAfter || frame.outerBox;
            frame.outerBox = nullptr;
            frame.isRow = false;
            frame.isFlat = true;
        }
    }

    // The frame is pushed only after OpenNode, so while a node is being opened frames_.back() is
    // still its parent. OpenBlock, OpenContainer and AddItem rely on that.
    Frame frame{.element = top.element->children[top.nextChild++], .isFlat = top.isFlat, .form = top.form};
    try {
        OpenNode(frame);
    } catch (const std::bad_alloc&) {
        throw;
    } catch (const std::exception&) {
        // The node is pushed all the same, so its children are still visited. Only running out of
        // memory ends the walk.
        document_.isSimplified = true;
    }
    frames_.push_back(frame);
    return true;
}

void TreeBuilder::Stop() {
    // With no children left in any frame, the remaining steps only close nodes. That way
    // paragraphs, boxes and ranges are finished as in a complete run.
    for (Frame& frame : frames_) frame.nextChild = frame.element->children.size();
    while (Step()) {
    }
}

void TreeBuilder::OpenNode(Frame& frame) {
    const TCssTag& element = *frame.element;
    if (element.kind == DisplayKind::Text) return OpenText(element);

    const std::string_view id = element.PropertyText(Property::Id);
    if (!id.empty() && element.tag != Tag::Map) {
        document_.anchors.emplace(id, document_.Length());
        // Waits for the next item that is not a break. If several elements open before it, the
        // innermost id wins.
        pendingAnchor_ = id;
    }

    // Outside a form, mail uses a BUTTON as a box of text, often in a link.
    if (element.tag == Tag::Button && frame.form && options_.hasFormControls && !element.link &&
        !element.textStyle->isInvisible) {
        // Marks the children as done, because the control stands for them and their text must not
        // appear a second time.
        frame.nextChild = element.children.size();
        return OpenFormControl(element, frame.form);
    }

    const bool isBlock = element.boxStyle->isDisplayBlock;
    switch (element.kind) {
        case DisplayKind::Text:
        case DisplayKind::Inline:
        case DisplayKind::TableBody:
        case DisplayKind::Option:
            break;
        case DisplayKind::NotDisplayed:
            if (element.tag == Tag::Map) BuildImageMap(element);
            break;
        case DisplayKind::LineBreak:
            // A break directly between rows or cells is ignored rather than given a cell of its
            // own.
            if (box_->kind != FormatKind::Table) AddBreak(FormatKind::Break, element);
            break;
        case DisplayKind::Image:
            EnsureCell();
            // A block picture that does not float gets a paragraph to itself: the one before ends
            // here, its own ends in CloseNode.
            frame.breaksAfter = isBlock && element.boxStyle->floatSide == Float::None;
            if (frame.breaksAfter) EndParagraph();
            OpenImage(element);
            break;
        case DisplayKind::FormControl:
        case DisplayKind::Select:
            if (element.tag == Tag::Form) {
                // A form has no box, but it starts and ends a line.
                frame.form = &element;
                frame.breaksAfter = true;
                EndParagraph();
            } else {
                frame.nextChild = element.children.size();
                OpenFormControl(element, frame.form);
            }
            break;
        default:
            OpenContainer(frame);
    }
}

void TreeBuilder::OpenContainer(Frame& frame) {
    const TCssTag& element = *frame.element;
    if (!frame.isFlat && (element.kind == DisplayKind::TableRow || element.kind == DisplayKind::TableCell)) {
        // A new row or cell ends the cell that collected stray content before it, which makes the
        // table the current box again.
        CloseImplicitCell();
        if (box_->kind == FormatKind::Table) {
            TFormatBox* table = box_;
            if (element.kind == DisplayKind::TableRow) {
                frame.isRow = true;
                return OpenRow(element);
            }
            // If the cell exceeds a limit, OpenCell has closed the table, and the element
            // continues below as flat content.
            if (OpenCell(element, false)) {
                frame.outerBox = table;
                return;
            }
        }
    }

    EnsureCell();
    // Read again from the parent, since OpenCell or EnsureCell may have flattened the table after
    // this frame was created.
    frame.isFlat = frames_.back().isFlat;
    if (frame.isFlat) {
        frame.breaksAfter = true;
        return EndParagraph();
    }
    // Remembered before anything opens, because one element can open two boxes, such as an item
    // outside a list with its implicit list. CloseNode closes boxes until this one is current
    // again.
    frame.outerBox = box_;
    switch (element.kind) {
        case DisplayKind::Table:
            return OpenTableBox(element);
        case DisplayKind::List:
            return OpenList(element, false);
        case DisplayKind::ListItem:
            return OpenListItem(element);
        case DisplayKind::Quote:
            return OpenQuote(element);
        case DisplayKind::InlineBlock:
            return OpenInlineBlock(element);
        default:
            return OpenBlock(element);
    }
}

void TreeBuilder::CloseNode(const Frame& frame) {
    // A row has no box, only an entry in the open table. Clearing it makes the next stray cell
    // start an implicit row.
    if (frame.isRow) {
        CloseImplicitCell();
        tables_.back().row = nullptr;
    }
    while (frame.outerBox && box_ != frame.outerBox) CloseBox();
    if (frame.breaksAfter || frames_.empty()) EndParagraph();
    if (frames_.empty()) box_->range.end = document_.Length();
}

// Boxes

TFormatBox& TreeBuilder::OpenBox(std::unique_ptr<TFormatBox> box, TBoxStyleInfo style) {
    // Must come before the new box becomes current, so that the closing break belongs to the outer
    // box.
    EndParagraph();
    // A negative printed width means that borders keep their own widths.
    if (printedBorderWidth_ >= 0) ReplaceBorderWidths(style, printedBorderWidth_);
    if (!(style == *box->style)) box->style = &document_.adjustedStyles.Intern(style);
    box->parent = box_;
    box->range = {document_.Length(), document_.Length()};
    // The children own the box, while the list of boxes only points to it. The pointer is
    // therefore taken before the move.
    box_->boxes.push_back(box.get());
    box_->children.push_back(std::move(box));
    box_ = box_->boxes.back();
    return *box_;
}

void TreeBuilder::CloseBox() {
    // Ends the paragraph while its box is still current, and before the end of the range is taken.
    EndParagraph();
    TFormatBox& box = *box_;
    box.range.end = document_.Length();
    box_ = box.parent;
    if (box.kind == FormatKind::Table) tables_.pop_back();
    // The content of an inline box is not among its parent's children, so the last child is then
    // the inline item itself. The paragraph around it goes on, and a space after it is kept. Any
    // other closed box is the last child itself.
    if (box_->children.back()->kind == FormatKind::InlineBox) {
        isParagraphOpen_ = true;
        isAfterSpace_ = false;
    }
}

void TreeBuilder::OpenBlock(const TCssTag& element) {
    const Frame& parent = frames_.back();
    const auto isBlank = [](const TCssTag* sibling) {
        return sibling->tag == Tag::Text && Trim(sibling->Text()).empty();
    };
    // The parent's next child is already the one after this element, so the rest are its following
    // siblings. Blank text among them does not count.
    const bool isLastChild =
        std::ranges::all_of(std::span(parent.element->children).subspan(parent.nextChild), isBlank);
    OpenBox(std::make_unique<TFormatBox>(FormatKind::Box, element),
            BlockStyle(element, box_->children.empty(), isLastChild));
}

void TreeBuilder::OpenInlineBlock(const TCssTag& element) {
    TBoxStyleInfo style = *element.boxStyle;
    // Without a width or height in pixels, such an element is laid out as an ordinary block.
    if (element.tag == Tag::BoxInline && style.width.unit != Unit::Px && style.height.unit != Unit::Px)
        return OpenBlock(element);

    auto& item = AddObject(std::make_unique<TFormatInlineBox>(element)).As<TFormatInlineBox>();
    // The items of the content follow in the same document-wide list, so the paragraph up to and
    // including this object is measured first.
    MeasureItems();
    style.floatSide = Float::None;
    style.margin = {};
    item.content = std::make_unique<TFormatBox>(FormatKind::Box, element);
    item.content->style = &document_.adjustedStyles.Intern(style);
    item.content->parent = box_;
    item.content->range = {document_.Length(), document_.Length()};
    // The inline item owns its content box, so the parent lists it among its boxes but not among
    // its children. The paragraph flags then start afresh for the content and are set again in
    // CloseBox.
    box_->boxes.push_back(item.content.get());
    box_ = item.content.get();
    isParagraphOpen_ = false;
    isAfterSpace_ = true;
}

void TreeBuilder::OpenList(const TCssTag& element, bool isImplicit) {
    auto list = std::make_unique<TFormatList>(element);
    list->isImplicit = isImplicit;
    list->start = std::clamp(element.PropertyNumber(Property::Start), -kMaxListNumber, kMaxListNumber);
    OpenBox(std::move(list), ListStyle(element, isImplicit || box_->kind == FormatKind::ListItem));
}

void TreeBuilder::OpenListItem(const TCssTag& element) {
    if (box_->kind != FormatKind::List) OpenList(source_.MakeImplicit(Tag::Ul, *element.parent), true);

    auto item = std::make_unique<TFormatListLine>(element);
    // Other boxes may stand between the items, hence the search backwards for the last real item.
    // In a list starting at 3 the items get 3 and 4; a value of 10 on the third makes the fourth
    // 11.
    const auto previous = std::find_if(box_->boxes.rbegin(), box_->boxes.rend(),
                                       [](auto* box) { return box->kind == FormatKind::ListItem; });
    const int next = previous == box_->boxes.rend() ? box_->As<TFormatList>().start
                                                    : (*previous)->As<TFormatListLine>().number + 1;
    // A value that is not a number is ignored, and counting goes on.
    const auto wanted = ParseInteger<int>(Trim(element.PropertyText(Property::Value)));
    item->number = wanted ? std::clamp(*wanted, -kMaxListNumber, kMaxListNumber) : next;
    item->font = &FontOf(element);
    // The marker type is that of the list, which is still the current box here, not that of the
    // item.
    const ListStyleType type = box_->style->listStyle;
    item->prefix = LabelOf(ListMarkerText(type, item->number));
    item->prefixWidth = IsBullet(type) ? kBulletSize : CeilWidth(item->font->Width(item->prefix));
    OpenBox(std::move(item), *element.boxStyle);
}

void TreeBuilder::OpenQuote(const TCssTag& element) {
    constexpr std::size_t kMaxPrefixBytes = 100;
    auto quote = std::make_unique<TFormatQuote>(element);
    quote->font = &FontOf(element);
    quote->prefix = Utf16Of(CutUtf8(element.PropertyText(Property::Prefix), kMaxPrefixBytes));
    quote->prefixWidth = CeilWidth(quote->font->Width(quote->prefix));
    TBoxStyleInfo style = *element.boxStyle;
    // The prefix takes the place of the left padding, so the quoted text starts to the right of
    // it.
    style.padding.left = std::min(quote->prefixWidth, kMaxPixels);
    OpenBox(std::move(quote), style);
}

// Tables

void TreeBuilder::OpenTableBox(const TCssTag& element) {
    auto& table = OpenBox(std::make_unique<TFormatTable>(element), *element.boxStyle).As<TFormatTable>();
    // Taken from the box after OpenBox, which may have replaced the style.
    table.spacing = table.style->collapsesBorders ? 0 : table.style->borderSpacing;
    tables_.push_back({.table = &table});
}

// Columns reserved by row spans are kept in the table's entry, so they carry over into the new
// row.
void TreeBuilder::OpenRow(const TCssTag& element) {
    OpenTable& open = tables_.back();
    open.row = &element;
    ++open.rowIndex;
    open.nextColumn = 0;
}

// Returns false if the cell exceeds a limit. The rest of the table is flat then.
bool TreeBuilder::OpenCell(const TCssTag& element, bool isImplicit) {
    OpenTable& open = tables_.back();
    if (!open.row) OpenRow(source_.MakeImplicit(Tag::Tr, *open.table->element));

    // For each column the table stores the first row that is free again. A cell in row 0 and
    // column 0 with a row span of 2 stores 2, so the first cell of row 1 moves on to column 1.
    const auto isCovered = [&](int column) {
        return column < std::ssize(open.firstFreeRow) && open.firstFreeRow[column] > open.rowIndex;
    };
    GridArea area{.row = open.rowIndex, .column = open.nextColumn};
    while (isCovered(area.column)) ++area.column;
    area.rowSpan = std::clamp(element.PropertyNumber(Property::RowSpan), 1, kMaxSpan);
    // The span ends before a column that is still covered from above, so cells never overlap.
    const int wantedSpan = std::clamp(element.PropertyNumber(Property::ColSpan), 1, kMaxSpan);
    while (area.columnSpan < wantedSpan && !isCovered(area.column + area.columnSpan)) ++area.columnSpan;

    const int end = area.column + area.columnSpan;
    const int places = area.rowSpan * area.columnSpan;
    // Checked before the table's entry changes. The number of places is counted over all tables of
    // the document, so many small tables reach the limit as well.
    if (end > kMaxColumns || gridPlaces_ + places > kMaxGridPlaces) {
        FlattenTable();
        return false;
    }
    gridPlaces_ += places;
    if (std::ssize(open.firstFreeRow) < end) open.firstFreeRow.resize(end);
    std::fill_n(open.firstFreeRow.begin() + area.column, area.columnSpan, area.row + area.rowSpan);
    open.nextColumn = end;

    auto cell = std::make_unique<TFormatCell>(element);
    // The position as written in the source. BuildTableGrid later derives the final area from it.
    cell->written = area;
    cell->isImplicit = isImplicit;
    OpenBox(std::move(cell), CellStyle(element, *open.row, *open.table->element));
    return true;
}

void TreeBuilder::CloseImplicitCell() {
    // Until then an implicit cell stays open, so that consecutive stray text and pictures share
    // it.
    if (box_->kind == FormatKind::Cell && box_->isImplicit) CloseBox();
}

// Content that is directly in a table or a row gets a cell of its own.
void TreeBuilder::EnsureCell() {
    if (box_->kind != FormatKind::Table) return;
    OpenTable& open = tables_.back();
    if (!open.row) OpenRow(source_.MakeImplicit(Tag::Tr, *open.table->element));
    // The result can be ignored: if the cell was refused, the table is closed and the content goes
    // into the box around it.
    OpenCell(source_.MakeImplicit(Tag::Td, *open.row), true);
}

void TreeBuilder::FlattenTable() {
    document_.isSimplified = true;
    // Closing the box moves on to the outer one, so the element is noted first. It marks the frame
    // at which the loop stops, and all frames inside the table become flat.
    const TCssTag* table = box_->element;
    CloseBox();
    for (auto frame = frames_.rbegin();; ++frame) {
        frame->isFlat = frame->breaksAfter = true;
        frame->isRow = false;
        if (frame->element == table) break;
    }
}

void TreeBuilder::BuildImageMap(const TCssTag& element) {
    const std::string_view name = element.PropertyText(Property::Id);
    if (name.empty()) return;
    const auto [map, isNew] = document_.imageMaps.try_emplace(name);
    // If a name occurs twice, the first map is kept.
    if (!isNew) return;
    for (const TCssTag* area : element.children) {
        if (area->tag != Tag::Area) continue;
        map->second.emplace_back(Trim(area->PropertyText(Property::Href)),
                                 area->PropertyText(Property::Coords), area->PropertyText(Property::Alt));
    }
}

// Inline content

void TreeBuilder::OpenText(const TCssTag& element) {
    std::string_view text = element.Text();
    const TTextStyleInfo& style = *element.textStyle;
    if (box_->kind == FormatKind::Table) {
        // Between cells, blank text or a single character is dropped instead of opening a cell.
        std::string_view visible = Trim(text);
        TakeCharacter(visible);
        if (visible.empty()) return;
        EnsureCell();
    }
    // Must outlive the appending below, because the text then points into it. Without a result
    // from the recoder the source bytes are used as they are.
    std::optional<std::string> recoded;
    if (recoder_ && !style.language.empty() && (recoded = recoder_(text, style.language))) text = *recoded;
    if (box_->element->tag == Tag::Pre && box_->children.empty()) {
        // A line end directly after the opening PRE tag is not content, whether written as CR, LF
        // or both.
        if (text.starts_with('\r')) text.remove_prefix(1);
        if (text.starts_with('\n')) text.remove_prefix(1);
    }

    // The font comes first, so that its failure leaves no characters without an item.
    FontOf(element);
    const int start = document_.Length();
    AppendCharacters(text, style.whiteSpace);
    // Text of collapsed spaces alone can add nothing, and then there must be no empty item.
    if (document_.Length() == start) return;
    // Measures a very long paragraph in pieces. Items measured here can no longer lose a trailing
    // space in DropTrailingSpace.
    if (measuredItems_ < document_.items.size() &&
        start - document_.items[measuredItems_]->range.start > kMaxUnmeasuredLength) {
        MeasureItems();
    }
    AddItem(std::make_unique<TFormatInline>(FormatKind::Text, element), start);
    // After a kept line end the line is already finished, so EndParagraph must not add another
    // break.
    isParagraphOpen_ = document_.text.back() != kLineEndChar;
}

// Appends UTF-8 text as UTF-16 under the given white space rules. Control characters are dropped,
// and so is kObjectChar, because in the document's text it stands for an object.
void TreeBuilder::AppendCharacters(std::string_view text, WhiteSpace whiteSpace) {
    std::u16string& out = document_.text;
    const bool collapses = IsCollapsing(whiteSpace);
    const bool keepsLines = !collapses || whiteSpace == WhiteSpace::PreLine;
    while (!text.empty()) {
        char32_t c = static_cast<unsigned char>(text.front());
        if (c < 0x80) {
            text.remove_prefix(1);
        } else {
            c = TakeCharacter(text);
        }
        // In a CR LF pair only the LF counts, so the pair gives one line end.
        if (c == '\r' && text.starts_with('\n')) continue;

        const bool isLineEnd = c == '\n' || c == '\r';
        // Past the limit, line ends are treated like spaces.
        if (isLineEnd && keepsLines && keptLineEnds_ < kMaxKeptLineEnds) {
            if (++keptLineEnds_ == kMaxKeptLineEnds) document_.isSimplified = true;
            out += kLineEndChar;
            isAfterSpace_ = true;
        } else if (c == '\t' && !collapses) {
            const int start = document_.Length();
            out.append(SpacesForTab(out), u' ');
            document_.tabs.push_back({start, document_.Length()});
            isAfterSpace_ = true;
        } else if (c == ' ' || c == '\t' || c == '\f' || isLineEnd || c == 0x2028 || c == 0x2029) {
            // The flag outlives the item, so "a " followed by " b" in another element gives a
            // single space, and a new paragraph starts without one.
            if (!collapses || !isAfterSpace_) out += u' ';
            isAfterSpace_ = true;
        } else if (c >= ' ' && (c < 0x7F || c >= 0xA0) && c != kObjectChar) {
            if (c > 0xFFFF) {
                // Splits the character into a surrogate pair. U+1F600 gives 0xD7C0 + 0x7D = 0xD83D
                // and 0xDC00 | 0x200 = 0xDE00.
                out += static_cast<char16_t>(0xD7C0 + (c >> 10));
                c = 0xDC00 | (c & 0x3FF);
            }
            out += static_cast<char16_t>(c);
            isAfterSpace_ = false;
        }
    }
}

void TreeBuilder::OpenImage(const TCssTag& element, int control) {
    auto image = std::make_unique<TFormatIMG>(element);
    const std::string source = ReplaceAll(std::string(element.PropertyText(Property::Src)), "\u00A0", " ");
    image->source = Trim(CollapseSpaces(source));
    image->alt = LabelOf(Trim(CollapseSpaces(element.PropertyText(Property::Alt))));
    image->altWidth = FontOf(element).Width(image->alt);
    image->control = control;
    // A floated picture does not separate the words around it.
    const bool wasAfterSpace = isAfterSpace_;
    if (AddObject(std::move(image)).IsFloated()) isAfterSpace_ = wasAfterSpace;
}

void TreeBuilder::OpenFormControl(const TCssTag& element, const TCssTag* form) {
    const InputType type = element.tag == Tag::Input
                               ? ParseInputType(element.PropertyText(Property::InputType))
                               : InputType::Unknown;
    if (!options_.hasFormControls || type == InputType::Hidden) return;
    // The control is created before EnsureCell, so a hidden or refused one opens no cell.
    const auto control = host_.CreateControl(element, form);
    if (!control) {
        document_.isSimplified = true;
        return;
    }
    EnsureCell();
    if (type == InputType::Image) {
        // An image button is laid out as a picture that carries the control's id.
        OpenImage(element, control->id);
    } else {
        TFormatInline& input = AddObject(std::make_unique<TFormatInline>(FormatKind::Input, element));
        input.control = control->id;
        input.size = {LimitWidth(control->size.width), std::clamp(control->size.height, 0, kMaxPixels)};
        input.descent = control->descent;
    }
    document_.controls.push_back(document_.items.back());
}

// The item's characters are already in the document's text, from `start` on.
TFormatInline& TreeBuilder::AddItem(std::unique_ptr<TFormatInline> item, int start) {
    item->parent = box_;
    // No frame is left when the body itself closes and its last paragraph gets a break.
    item->isFlat = !frames_.empty() && frames_.back().isFlat;
    item->range = {start, document_.Length()};
    item->font = &FontOf(*item->element);
    if (!item->IsBreak()) {
        // Breaks leave the anchor pending, so that it ends up on real content.
        item->anchor = std::exchange(pendingAnchor_, {});
        item->link = LinkOf(*item->element);
        if (item->link >= 0) {
            TextRange& range = document_.links[item->link].range;
            // Extends the link from its first item to this one: items at 5 to 8 and 10 to 12 give
            // 5 to 12.
            range = {range.IsEmpty() ? start : range.start, item->range.end};
        }
    }
    document_.items.push_back(item.get());
    box_->children.push_back(std::move(item));
    return *document_.items.back();
}

TFormatInline& TreeBuilder::AddObject(std::unique_ptr<TFormatInline> item) {
    // Looked up before the character is added, so that a failure leaves no character without an
    // item.
    FontOf(*item->element);
    document_.text += kObjectChar;
    isParagraphOpen_ = true;
    isAfterSpace_ = false;
    return AddItem(std::move(item), document_.Length() - 1);
}

void TreeBuilder::AddBreak(FormatKind kind, const TCssTag& element) {
    FontOf(element);
    // The order matters: the space is dropped while its item is still unmeasured, then everything
    // before the break is measured, so that the break's word follows theirs.
    DropTrailingSpace();
    MeasureItems();
    document_.text += kBreakChar;
    TFormatInline& item = AddItem(std::make_unique<TFormatInline>(kind, element), document_.Length() - 1);
    item.firstWord = static_cast<int>(document_.words.size());
    item.wordCount = 1;
    document_.words.push_back({.end = item.range.end, .isHardBreak = true});
    // The break has just received its word by hand, so it counts as measured and MeasureItems
    // skips it.
    ++measuredItems_;
    isParagraphOpen_ = false;
    isAfterSpace_ = true;
}

void TreeBuilder::EndParagraph() {
    // After a line break no paragraph is open, so no second break is added and repeated calls do
    // no harm.
    if (isParagraphOpen_) AddBreak(FormatKind::VirtualBreak, *box_->element);
    MeasureItems();
    isAfterSpace_ = true;
}

void TreeBuilder::DropTrailingSpace() {
    // Measured items already have words that depend on their range, so only an unmeasured one may
    // be shortened.
    if (measuredItems_ == document_.items.size()) return;
    TFormatInline& last = *document_.items.back();
    if (document_.text.back() != u' ' || !IsCollapsing(last.TextStyle().whiteSpace)) return;
    if (EndsWithSignatureSeparator(document_.text)) return;
    document_.text.pop_back();
    // The text, the item and its link must shrink together, or the ranges would point past the
    // end.
    --last.range.end;
    if (last.link >= 0) document_.links[last.link].range.end = last.range.end;
    if (last.range.IsEmpty()) {
        // The item held nothing but the space. Its anchor passes to the next item unless a newer
        // one is already waiting.
        if (pendingAnchor_.empty()) pendingAnchor_ = last.anchor;
        // The children own the item, so the plain pointer goes first. Both lists end with it,
        // because opening or closing a box measures what came before.
        document_.items.pop_back();
        box_->children.pop_back();
    }
}

void TreeBuilder::MeasureItems() {
    // Each item is measured once. Once the document is too long, rough widths do.
    SplitIntoWords(document_, std::span(document_.items).subspan(measuredItems_),
                   isTooLong_ ? Precision::Rough : Precision::Exact);
    measuredItems_ = document_.items.size();
}

const TDtdFont& TreeBuilder::FontOf(const TCssTag& element) {
    const auto id = static_cast<std::size_t>(element.textStyle->id);
    if (id >= fonts_.size()) fonts_.resize(id + 1);
    // The host is asked once per text style. Items keep the address, so the font must stay valid
    // for as long as they are used.
    if (!fonts_[id]) fonts_[id] = &host_.GetFont(*element.textStyle);
    return *fonts_[id];
}

int TreeBuilder::LinkOf(const TCssTag& element) {
    if (!element.link) return -1;
    // All elements in the same link share one entry. A link without an address keeps -1, and its
    // items count as unlinked.
    const auto [entry, isNew] = links_.try_emplace(element.link, -1);
    if (const auto href = Trim(element.link->PropertyText(Property::Href)); isNew && !href.empty()) {
        entry->second = static_cast<int>(document_.links.size());
        document_.links.push_back({.href = href, .title = element.link->PropertyText(Property::Title)});
    }
    return entry->second;
}

}
