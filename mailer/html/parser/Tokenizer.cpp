/*
 * Turns slices of HTML into a token stream over nodes that live in one arena. Feed collects input
 * in pending_, and Scan cuts it into texts and tags. StartTag and EndTag keep the stack open_ in
 * step with the tokens: AddNode pushes an element and CloseDownTo pops it, each sending its token.
 * Finish must come last, since only then is an unfinished token accepted and the stack closed.
 * Past the node or work limit, the parser switches for good to collecting plain text. Nodes stay
 * valid as long as the parser, even after their tokens are taken.
 */
#include "html/parser/Tokenizer.h"

#include <algorithm>
#include <map>
#include <memory_resource>
#include <utility>

#include "core/Ascii.h"
#include "core/Product.h"
#include "core/Unicode.h"
#include "html/parser/Entities.h"
#include "html/parser/Markup.h"

namespace mailer::html {

namespace {

constexpr std::size_t kNone = std::string_view::npos;

// Tags that make no node still cost time, and attributes cost memory. Both count against this limit.
constexpr std::size_t kMaxTagsAndAttributes = 2'000'000;
// Each BODY tag restyles the document, so only the first few count.
constexpr int kMaxBodyTags = 4;
// An unfinished token above this size is scanned again only when the input has doubled.
constexpr std::size_t kCheapRescanBytes = 64 * 1024;

// Has static storage, so a node can refer to it without a copy in the arena. The style matters
// because plain text marks its lines with newline characters.
constexpr Attribute kPlainTextStyle[] = {{"style", "white-space:pre-wrap"}};

// NUL is valid UTF-8 and would pass the check below, so it is replaced first.
std::string CleanText(std::string text) {
    std::ranges::replace(text, '\0', ' ');
    return IsValidUtf8(text) ? std::move(text) : CleanUtf8(text);
}

// Returns where to cut a text that is longer than kMaxRunBytes, keeping words, line ends, characters and
// references whole.
std::size_t RunLength(std::string_view text) {
    constexpr std::size_t kLongestReference = 24;
    constexpr std::size_t kLimit = TDTDparsing::kMaxRunBytes;
    // Searches back over the upper half only, which keeps runs above 16 KiB where white space
    // allows. A cut never falls after a carriage return, as that could split a line end. The text
    // must be longer than kLimit, because the byte at kLimit is read.
    for (std::size_t at = kLimit; at > kLimit / 2; --at)
        if (IsSpace(text[at]) && text[at - 1] != '\r') return at;
    // Without white space, the cut goes before the first ampersand in the last 24 bytes: one at
    // 32,760 is found at offset 16, and 32,744 + 16 gives the cut.
    const std::size_t reference = text.substr(kLimit - kLongestReference, kLongestReference).find('&');
    if (reference != kNone) return kLimit - kLongestReference + reference;
    // A UTF-8 character has at most three continuation bytes, so three steps back are enough. A
    // character that starts at 32,766 and spans four bytes is cut off at 32,766. The bound also
    // holds for malformed input.
    std::size_t at = kLimit;
    while (at > kLimit - 3 && (text[at] & 0xC0) == 0x80) --at;
    return at;
}

// A DOCTYPE without a public identifier counts as standard; one with it must also mention "http:"
// or "xhtml".
bool IsStandardDoctype(std::string_view markup) {
    if (!StartsWithNoCase(markup, "<!doctype")) return false;
    const auto has = [markup](std::string_view word) { return FindNoCase(markup, word) != kNone; };
    return !has("public") || has("http:") || has("xhtml");
}

// Relies on H1 to H6 being adjacent in enum Tag.
bool IsHeading(const TagInfo& info) { return info.tag >= Tag::H1 && info.tag <= Tag::H6; }

bool BreaksLine(const TagInfo& info) {
    using enum DisplayKind;
    return info.display == Block || info.display == Table || info.display == TableRow ||
           info.display == List || info.display == ListItem || info.display == LineBreak ||
           info.display == Quote;
}

}

// Searching from the end makes the last duplicate win. BODY depends on this, because its list
// joins the attributes of several tags.
std::optional<std::string_view> TDTDtag::FindAttr(std::string_view name) const {
    for (std::size_t i = attributes.size(); i-- > 0;)
        if (EqualNoCase(attributes[i].name, name)) return attributes[i].value;
    return std::nullopt;
}

class TDTDparsing::Implementation {
public:
    // BODY is opened by hand and stays at the bottom of the stack, so open_.back() is valid at any
    // time. Its contexts are 0, which ends the loop in CloseImplied.
    Implementation() {
        body.info = &InfoOf(Tag::Body);
        body.parent = &html_;
        open_.push_back({&body});
        tokens.push_back({Token::Kind::Open, &body});
    }

    void Feed(std::string_view slice) {
        if (isFinished_) return;
        pending_ += slice;
        if (pending_.size() >= rescanSize_) Scan();
    }

    // The flag must be set before Scan, because it makes the readers accept a token that the input
    // leaves unfinished. A second call does nothing.
    void Finish() {
        if (std::exchange(isFinished_, true)) return;
        Scan();
        pending_.shrink_to_fit();
        if (!plainText_.empty()) AddLeaf(Tag::Text, plainText_);
        CloseDownTo(1);
    }

    std::vector<Token> tokens;
    TDTDtag body;
    std::string title{kProductName};
    std::string baseHref;
    bool isStandard = false;
    bool isSimplified = false;

private:
    struct OpenElement {
        const TDTDtag* node;
        std::uint8_t contexts = 0; // The contexts that a start tag inside this element can end.
        const TDTDtag* lastElement = nullptr;
    };

    // Tokens are read through a view into pending_, and the used part is erased once at the end;
    // erasing after each token would move the remaining input every time.
    void Scan() {
        std::string_view rest = pending_;
        while (!rest.empty()) {
            const std::size_t length = ReadToken(rest);
            if (length == 0) break;
            rest.remove_prefix(length);
            if (!isPlain_ && (nodeCount_ >= kMaxNodes || workDone_ >= kMaxTagsAndAttributes))
                StartPlainText();
        }
        // With 100,000 bytes left over, the next scan waits until 200,000 are pending. This keeps
        // the total cost linear when a huge token arrives in tiny slices.
        rescanSize_ = rest.size() > kCheapRescanBytes ? rest.size() * 2 : 0;
        pending_.erase(0, pending_.size() - rest.size());
    }

    // Returns the number of bytes used, or 0 if the token is not complete yet.
    std::size_t ReadToken(std::string_view text) {
        // Limiting the search keeps long text from being searched to its end for each run. The
        // window extends past the limit so that RunLength can read the byte at the cut.
        const std::string_view window = text.substr(0, kMaxRunBytes + 2);
        std::size_t length = FindMarkup(window);
        if (length == 0) return ReadTag(text);
        // Text is held back until markup follows, the window is full or the input ends. Delivering
        // it earlier would make the runs depend on how the input is sliced.
        if (length == kNone) {
            if (window.size() == kMaxRunBytes + 2)
                length = RunLength(window);
            else if (isFinished_)
                length = window.size();
            else
                return 0;
        }
        AddText(text.substr(0, length));
        return length;
    }

    std::size_t ReadTag(std::string_view text) {
        const std::optional<Markup> markup = ReadMarkup(text, isFinished_);
        if (!markup) return 0;
        if (!hasContent_ && IsStandardDoctype(text.substr(0, markup->length))) isStandard = true;
        const TagInfo* info = FindTag(markup->name);
        // An unknown tag is skipped, but the text around it stays. The name "$" belongs to text
        // runs and must not be reachable from the input.
        if (!info || info->tag == Tag::Text) return markup->length;
        const bool isStart = markup->kind == Markup::Kind::StartTag;

        std::string_view content;
        // A raw element needs its whole content before it can become a node. If the input ends
        // first, the content is all that remains. The end tag is not consumed here; it is read
        // next and finds nothing to close.
        if (isStart && info->content == TagContent::Raw && !markup->isSelfClosing) {
            content = text.substr(markup->length);
            const std::size_t end = FindRawEnd(content, info->name);
            if (end == kNone && !isFinished_) return 0;
            content = content.substr(0, end);
        }
        // Counted only once the token is complete, so that scanning it again does not use up the
        // limit and shift the switch to plain text.
        ++workDone_;
        if (isPlain_) {
            AddPlainSeparator(*info);
            if (info->display != DisplayKind::NotDisplayed) AddText(content);
        } else if (isStart) {
            StartTag(*info, markup->attributes, content);
        } else {
            EndTag(*info);
        }
        return markup->length + content.size();
    }

    void AddText(std::string_view source) {
        // A byte order mark and white space before the first content make no node.
        if (!hasContent_) {
            if (source.starts_with("\uFEFF")) source.remove_prefix(3);
            while (!source.empty() && IsSpace(source.front())) source.remove_prefix(1);
        }
        const std::string text = CleanText(DecodeEntities(source));
        if (text.empty()) return;
        if (isPlain_) return AddPlainText(text);
        AddLeaf(Tag::Text, text);
        hasContent_ = lineHasText_ = true;
    }

    // Tags that concern the whole document return early, so they neither close open elements nor
    // count as content.
    void StartTag(const TagInfo& info, std::string_view attributes, std::string_view content) {
        switch (info.tag) {
            case Tag::Html:
                if (html_.attributes.empty()) StartHtml(attributes);
                return;
            case Tag::Head:
            case Tag::Meta:
            case Tag::Link:
            case Tag::Script:
                return;
            case Tag::Title:
                title = CleanText(DecodeEntities(content));
                return;
            case Tag::Body:
                return UpdateBody(attributes);
            case Tag::Base:
                // The temporary node only lends its lookup. The value lies in the arena and
                // outlives it, and a BASE without HREF leaves the earlier address in place.
                if (const auto href = TDTDtag{.attributes = ReadAttributes(attributes)}.FindAttr("href"))
                    baseHref = Trim(*href);
                return;
            case Tag::Style:
                AddNode(info, ReadAttributes(attributes), Keep(CleanText(std::string(content))));
                return;
            default:
                break;
        }
        hasContent_ = true;
        // Must precede the depth check, since closing a sibling can make room. At the limit the
        // stack holds BODY and 200 elements; leaves are still added because they are never pushed.
        const TDTDtag* interruptedLink = CloseImplied(info);
        if (info.content == TagContent::Children && open_.size() > kMaxDepth) return DropTooDeep(info);
        AddNode(info, ReadAttributes(attributes), Keep(CleanText(DecodeEntities(content))));
        if (interruptedLink && open_.size() <= kMaxDepth)
            AddNode(*interruptedLink->info, interruptedLink->attributes);
    }

    // Closes what the start tag ends. Returns the link that was closed along with a paragraph, if any: it
    // continues inside the new element.
    const TDTDtag* CloseImplied(const TagInfo& info) {
        const TDTDtag* link = nullptr;
        // Contexts are inherited, so elements in between are closed too. With P and A open, a
        // second P start tag closes A, then P, and returns the link to be repeated in the new P.
        // An LI or TD start tag ends a link for good.
        while (open_.back().contexts & info.closes) {
            if (open_.back().node->info->tag == Tag::A) link = open_.back().node;
            CloseDownTo(open_.size() - 1);
        }
        return info.closes == kInParagraph && info.display != DisplayKind::NotDisplayed ? link : nullptr;
    }

    void EndTag(const TagInfo& info) {
        // An end tag first pays off a dropped start tag of the same name; otherwise it would close
        // an open element further out.
        if (const auto dropped = droppedTags_.find(&info); dropped != droppedTags_.end()) {
            if (--dropped->second == 0) droppedTags_.erase(dropped);
            return SeparateDropped(info);
        }
        if (info.tag == Tag::Html) return CloseDownTo(1);
        for (std::size_t depth = open_.size(); depth-- > 0;) {
            const TagInfo* open = open_[depth].node->info;
            // Any heading end tag closes any open heading, as in H1 ended by H2. The minimum depth
            // of 1 keeps BODY open even at its own end tag.
            if (open == &info || (IsHeading(*open) && IsHeading(info)))
                return CloseDownTo(std::max<std::size_t>(depth, 1));
            // Tested after the match, so TABLE can still be closed by its own end tag while a DIV
            // end tag in a cell cannot reach a DIV around the table.
            if (open->isScope) break;
        }
        // A block inside the paragraph has closed it already, but what follows still starts a new line.
        if (info.opens != kInParagraph || open_.size() > kMaxDepth) return;
        AddNode(InfoOf(Tag::Div), {});
        CloseDownTo(open_.size() - 1);
    }

    void CloseDownTo(std::size_t depth) {
        for (; open_.size() > depth; open_.pop_back()) {
            tokens.push_back({Token::Kind::Close, open_.back().node});
            // Dropped tags lay inside the element that closes now. A count left over would swallow
            // a later end tag.
            droppedTags_.clear();
        }
    }

    void DropTooDeep(const TagInfo& info) {
        isSimplified = true;
        ++droppedTags_[&info];
        SeparateDropped(info);
    }

    // Keeps the texts of dropped blocks and cells apart.
    void SeparateDropped(const TagInfo& info) {
        // Several dropped blocks in a row give a single line break, because the first one resets
        // the flag.
        if (!lineHasText_) return;
        if (info.display == DisplayKind::TableCell) AddLeaf(Tag::Text, " ");
        if (!BreaksLine(info)) return;
        AddLeaf(Tag::Br);
        lineHasText_ = false;
    }

    // HTML has no element of its own, so BODY takes over its direction unless it sets another.
    void StartHtml(std::string_view source) {
        html_.attributes = ReadAttributes(source);
        const auto direction = html_.FindAttr("dir");
        if (!direction) return;
        // Goes to the front so that a direction set by BODY itself comes later in the list and
        // wins, whichever tag is read first.
        bodyAttributes_.insert(bodyAttributes_.begin(), {"dir", *direction});
        body.attributes = bodyAttributes_;
        tokens.push_back({Token::Kind::Update, &body});
    }

    void UpdateBody(std::string_view source) {
        hasContent_ = true;
        if (++bodyTags_ > kMaxBodyTags) return;
        const std::span<const Attribute> added = ReadAttributes(source);
        bodyAttributes_.insert(bodyAttributes_.end(), added.begin(), added.end());
        // The insertion may have moved the vector's storage, so the span must be set again.
        body.attributes = bodyAttributes_;
        tokens.push_back({Token::Kind::Update, &body});
    }

    // The new DIV stays open as the parent of all later runs until Finish closes it.
    void StartPlainText() {
        CloseDownTo(1);
        AddNode(InfoOf(Tag::Div), kPlainTextStyle);
        isPlain_ = isSimplified = true;
    }

    // A line break replaces a waiting space, but a cell never replaces a line break.
    void AddPlainSeparator(const TagInfo& info) {
        if (BreaksLine(info))
            plainSeparator_ = '\n';
        else if (info.display == DisplayKind::TableCell && !plainSeparator_)
            plainSeparator_ = ' ';
    }

    // White space only leaves a separator pending, written before the next visible byte. The text
    // "a  b", a TR tag and "c" become "a b", a newline and "c"; separators at the very start
    // vanish.
    void AddPlainText(std::string_view text) {
        for (const char c : text) {
            if (IsSpace(c)) {
                if (!plainSeparator_) plainSeparator_ = ' ';
                continue;
            }
            if (plainSeparator_ && !plainText_.empty()) plainText_ += plainSeparator_;
            plainSeparator_ = 0;
            plainText_ += c;
            if (plainText_.size() <= kMaxRunBytes) continue;
            const std::size_t length = RunLength(plainText_);
            AddLeaf(Tag::Text, std::string_view(plainText_).substr(0, length));
            plainText_.erase(0, length);
        }
    }

    void AddLeaf(Tag tag, std::string_view text = {}) { AddNode(InfoOf(tag), {}, Keep(text)); }

    // The contexts add up on the way down: TBODY has 0x10, TR 0x12 and TD 0x16. A new TR, which
    // closes 0x06, therefore pops TD and TR and stops at TBODY. The parent reference points into
    // open_ and must not be used after the push, which may move the elements.
    void AddNode(const TagInfo& info, std::span<const Attribute> attributes, std::string_view text = {}) {
        OpenElement& parent = open_.back();
        const TDTDtag* node =
            allocator_.new_object<TDTDtag>(TDTDtag{&info, parent.node, parent.lastElement, attributes, text});
        ++nodeCount_;
        tokens.push_back({Token::Kind::Open, node});
        if (info.tag != Tag::Text && info.tag != Tag::Style) parent.lastElement = node;
        if (info.content == TagContent::Children)
            open_.push_back(
                {node, static_cast<std::uint8_t>((parent.contexts & ~info.shields) | info.opens)});
    }

    // Collecting in scratch_ first allows one arena block of the exact size. Attributes beyond
    // kMaxAttributes are ignored.
    std::span<const Attribute> ReadAttributes(std::string_view source) {
        scratch_.clear();
        while (scratch_.size() < kMaxAttributes) {
            const std::optional<RawAttribute> attribute = TakeAttribute(source);
            if (!attribute) break;
            scratch_.push_back(
                {Keep(attribute->name), Keep(CleanText(DecodeAttributeValue(attribute->value)))});
        }
        if (scratch_.empty()) return {};
        workDone_ += scratch_.size();
        Attribute* kept = allocator_.allocate_object<Attribute>(scratch_.size());
        std::uninitialized_copy(scratch_.begin(), scratch_.end(), kept);
        return {kept, scratch_.size()};
    }

    // Copies into the arena, because the source is usually a temporary string or part of pending_,
    // which Scan erases.
    std::string_view Keep(std::string_view text) {
        if (text.empty()) return {};
        char* kept = allocator_.allocate_object<char>(text.size());
        std::ranges::copy(text, kept);
        return {kept, text.size()};
    }

    // The arena holds all nodes, attributes and texts.
    std::pmr::monotonic_buffer_resource arena_;
    std::pmr::polymorphic_allocator<> allocator_{&arena_};
    std::vector<Attribute> scratch_, bodyAttributes_;

    std::string pending_; // The input that has not become a token yet.
    std::size_t rescanSize_ = 0;
    bool isFinished_ = false;

    TDTDtag html_{.info = &InfoOf(Tag::Html)};
    std::vector<OpenElement> open_; // BODY is always the first.
    // Set by text, BODY and ordinary elements; from then on a DOCTYPE is ignored and leading white
    // space is kept.
    bool hasContent_ = false;
    int bodyTags_ = 0;

    std::size_t nodeCount_ = 0, workDone_ = 0;
    std::map<const TagInfo*, std::size_t>
        droppedTags_; // Start tags below kMaxDepth that await their end tag.
    bool lineHasText_ = false;
    bool isPlain_ = false;
    std::string plainText_;
    // Zero means that no separator is waiting.
    char plainSeparator_ = 0;
};

TDTDparsing::TDTDparsing() : implementation_(std::make_unique<Implementation>()) {}
// Defined here because unique_ptr needs the complete Implementation to delete it.
TDTDparsing::~TDTDparsing() = default;

void TDTDparsing::Feed(std::string_view slice) { implementation_->Feed(slice); }
void TDTDparsing::Finish() { implementation_->Finish(); }
// Leaves an empty list behind; the nodes remain in the arena.
std::vector<Token> TDTDparsing::TakeTokens() { return std::exchange(implementation_->tokens, {}); }
const TDTDtag& TDTDparsing::Body() const { return implementation_->body; }
const std::string& TDTDparsing::Title() const { return implementation_->title; }
const std::string& TDTDparsing::BaseHref() const { return implementation_->baseHref; }
bool TDTDparsing::IsStandard() const { return implementation_->isStandard; }
bool TDTDparsing::IsSimplified() const { return implementation_->isSimplified; }

}
