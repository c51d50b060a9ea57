/*
 * Builds the tree of styled elements while a document arrives in slices. The parser turns each
 * slice into tokens, and ReadTokens opens and closes elements, adds style sheets or styles the
 * tree again. A new element gets the declarations of matching rules, then its attributes, then its
 * STYLE text, and the cascade computes its style from them. Elements that are not displayed are
 * dropped along with their content. Totals for the whole document limit how much the declarations
 * can grow.
 */
#include "html/css/StyledDocument.h"

#include <algorithm>
#include <deque>
#include <string>

#include "core/Ascii.h"
#include "html/css/Cascade.h"
#include "html/css/StyleSheet.h"

namespace mailer::html {

namespace {

// A rule can give long values to any number of elements, and each element keeps and parses them. Once the
// values from rules add up to this many bytes, elements only get their own attributes.
constexpr std::size_t kMaxRuleValueBytes = 128'000'000;
// Beyond this number of declarations, elements keep only those that decide what is shown and how lines end.
constexpr std::size_t kMaxDeclarations = 2'000'000;

// This relies on the order of the enum: the properties before Link describe looks, and those from
// Link on, such as Href, carry content or behavior. A new style property belongs before Link.
bool IsOnlyLook(const Declaration& declaration) {
    return declaration.property < Property::Link && declaration.property != Property::Display &&
           declaration.property != Property::Visibility && declaration.property != Property::WhiteSpace;
}

// A MEDIA attribute is a condition like "@media", and conditions are not evaluated.
bool IsForScreen(const TDTDtag& style) {
    std::string_view media = Trim(style.FindAttr("media").value_or(""));
    if (media.empty()) return true;
    // One suitable entry is enough, so "print, screen" is accepted. An entry must be the bare
    // word: "screen and (color)" is not.
    while (!media.empty()) {
        const std::string_view medium = Trim(CutToken(media, ','));
        if (EqualNoCase(medium, "all") || EqualNoCase(medium, "screen")) return true;
    }
    return false;
}

// Elements inside an invisible one can be visible again, so only its own content is left out.
bool IsHidden(const TCssTag& element) {
    // FORM is excepted because it can contain other elements, which may be visible.
    const bool isContent = element.kind == DisplayKind::Text || element.kind == DisplayKind::Image ||
                           element.kind == DisplayKind::Select ||
                           (element.kind == DisplayKind::FormControl && element.tag != Tag::Form);
    return (isContent && element.textStyle->isInvisible) ||
           EqualNoCase(element.PropertyText(Property::Display), "none");
}

}

class StyledDocument::Implementation {
public:
    explicit Implementation(std::string_view defaultStyleSheet) {
        sheet.AddRules(defaultStyleSheet, true);
        TCssTag& body =
            elements.emplace_back(TCssTag{.tag = Tag::Body, .isClosed = false, .node = &parser.Body()});
        open_.push_back(&body);
        Style(body);
    }

    void ReadTokens() {
        cascade_.isStandard = parser.IsStandard();
        for (const Token& token : parser.TakeTokens()) {
            const TDTDtag& node = *token.node;
            if (token.kind == Token::Kind::Update)
                Restyle();
            else if (token.kind == Token::Kind::Close)
                Close();
            else if (node.info->tag == Tag::Style)
                AddSheet(node);
            else if (node.info->tag != Tag::Body)
                Open(node);
        }
    }

    void Finish() {
        parser.Finish();
        ReadTokens();
        // Restyles BODY if a sheet arrived but no element followed, since otherwise Open does
        // this.
        if (isBodyOutdated_) Restyle();
        elements.front().isClosed = true;
    }

    // Makes an element that has no tag of its own in the document. It borrows the node of its
    // parent, so rules are matched against a temporary node with the right tag and parent instead.
    // It is not added to the children of the parent.
    const TCssTag& MakeImplicit(Tag tag, const TCssTag& parent) {
        TCssTag& element = NewElement(tag, *parent.node, parent);
        sheet.CollectRules({.info = &InfoOf(tag), .parent = parent.node}, declarations_);
        element.declarations = declarations_.Take();
        cascade_.ApplyStyles(element);
        return element;
    }

    bool IsOverLimit() const {
        return sheet.IsOverLimit() || ruleValueBytes_ > kMaxRuleValueBytes ||
               declarationCount_ > kMaxDeclarations;
    }

    TDTDparsing parser;
    StyleSheet sheet;
    // Elements point to one another, and `index` is the position in this deque. Both stay valid
    // because elements are only added or removed at the end.
    std::deque<TCssTag> elements;

private:
    void AddSheet(const TDTDtag& style) {
        if (!IsForScreen(style)) return;
        sheet.AddRules(style.text);
        // A sheet applies to the elements opened after it. Only BODY, which is styled in the
        // constructor, has to catch up.
        if (elements.size() == 1) isBodyOutdated_ = true;
    }

    void Open(const TDTDtag& node) {
        const bool hasChildren = node.info->content == TagContent::Children;
        // Within a dropped element only the nesting is counted. For a hidden DIV with a P inside,
        // the depth goes 1, 2 and, with the two closing tokens, 1, 0.
        if (hiddenDepth_ > 0) {
            hiddenDepth_ += hasChildren;
            return;
        }
        if (isBodyOutdated_) Restyle();
        TCssTag& parent = *open_.back();
        TCssTag& element = NewElement(node.info->tag, node, parent);
        Style(element);
        if (IsHidden(element)) {
            // The new element is still the last one and nothing points to it yet, so it can be
            // removed.
            elements.pop_back();
            hiddenDepth_ = hasChildren;
            return;
        }
        parent.children.push_back(&element);
        element.isClosed = !hasChildren;
        if (hasChildren) open_.push_back(&element);
    }

    void Close() {
        if (hiddenDepth_ > 0) {
            --hiddenDepth_;
            return;
        }
        open_.back()->isClosed = true;
        open_.pop_back();
    }

    TCssTag& NewElement(Tag tag, const TDTDtag& node, const TCssTag& parent) {
        const auto index = static_cast<std::uint32_t>(elements.size());
        TCssTag& element =
            elements.emplace_back(TCssTag{.tag = tag, .index = index, .node = &node, .parent = &parent});
        // Every element inside an A gets that A as its link, and a nested A replaces the outer
        // one.
        element.link = tag == Tag::A ? &element : parent.link;
        return element;
    }

    void Restyle() {
        isBodyOutdated_ = false;
        // Every element in the tree is about to be counted again. `ruleValueBytes_` is kept, so
        // repeated restyling uses up that limit.
        declarationCount_ = 0;
        RestyleTree(elements.front());
    }

    void RestyleTree(TCssTag& element) {
        // The parent comes first, because its children inherit from the new style.
        Style(element);
        for (const TCssTag* child : element.children) RestyleTree(elements[child->index]);
        // The removed children stay in `elements`, so entries of `open_` that point to them remain
        // valid.
        std::erase_if(element.children, [](const TCssTag* child) { return IsHidden(*child); });
    }

    void Style(TCssTag& element) {
        // Text has no declarations of its own and takes its style from the cascade alone.
        if (element.tag != Tag::Text) {
            if (ruleValueBytes_ <= kMaxRuleValueBytes) sheet.CollectRules(*element.node, declarations_);
            declarations_.ApplyAttributes(*element.node);
            for (const Attribute& attribute : element.node->attributes)
                if (EqualNoCase(attribute.name, "style")) ApplyStyleAttribute(attribute.value);
            element.declarations = declarations_.Take();
            declarationCount_ += element.declarations.size();
            // The count includes the declarations that are dropped here, so once over the limit it
            // stays over until the next Restyle.
            if (declarationCount_ > kMaxDeclarations) {
                std::erase_if(element.declarations, IsOnlyLook);
                element.declarations.shrink_to_fit();
            }
            // The remainder removes the extra weight of "!important". What is left is below
            // kAttributeWeight only for declarations that came from rules.
            for (const Declaration& declaration : element.declarations)
                if (declaration.weight % kImportantWeight < kAttributeWeight)
                    ruleValueBytes_ += sizeof declaration + declaration.value.size();
        }
        cascade_.ApplyStyles(element);
    }

    void ApplyStyleAttribute(std::string_view text) {
        // Declarations refer to their text, so the stripped copy has to be stored. A deque keeps
        // its address when more are added.
        if (text.find("/*") != std::string_view::npos)
            text = strippedStyles_.emplace_back(StripComments(text));
        text = Trim(text);
        // Some attributes wrap their declarations in braces: "{color:red}" becomes "color:red". If
        // the closing brace is missing, only the opening one is removed.
        if (text.starts_with('{')) text = text.substr(0, text.rfind('}')).substr(1);
        declarations_.ParseDeclarations(text, kStyleAttributeWeight);
    }

    Cascade cascade_;
    DeclarationSet declarations_;
    std::deque<std::string> strippedStyles_;
    std::vector<TCssTag*> open_;
    std::size_t hiddenDepth_ = 0; // The number of open elements that are left out.
    bool isBodyOutdated_ = false; // Rules arrived after BODY was styled and before its content.
    std::size_t ruleValueBytes_ = 0, declarationCount_ = 0;
};

StyledDocument::StyledDocument(std::string_view defaultStyleSheet)
    : implementation_(std::make_unique<Implementation>(defaultStyleSheet)) {}
// Defined here because destroying the implementation requires its complete type.
StyledDocument::~StyledDocument() = default;

// Tokens are read after each slice, so Body() already shows the elements received so far.
void StyledDocument::Feed(std::string_view slice) {
    implementation_->parser.Feed(slice);
    implementation_->ReadTokens();
}

void StyledDocument::Finish() { implementation_->Finish(); }
const TCssTag& StyledDocument::Body() const { return implementation_->elements.front(); }
const TCssTag& StyledDocument::MakeImplicit(Tag tag, const TCssTag& parent) {
    return implementation_->MakeImplicit(tag, parent);
}
const TDTDparsing& StyledDocument::Parser() const { return implementation_->parser; }
bool StyledDocument::IsSimplified() const {
    return implementation_->parser.IsSimplified() || implementation_->IsOverLimit();
}

}
