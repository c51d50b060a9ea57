#include "templates/TemplateProcessor.h"

#include <algorithm>

#include "core/Log.h"
#include "core/Texts.h"
#include "html/text/HtmlToText.h"
#include "message/content/ContentServices.h"
#include "message/content/Secrecy.h"
#include "message/content/TextPieces.h"
#include "message/rfc822/HeaderName.h"
#include "message/text/Signature.h"
#include "message/text/Wrapping.h"
#include "templates/HeaderValues.h"
#include "templates/HtmlLinks.h"
#include "templates/Macros.h"
#include "templates/TextNames.h"

namespace mailer::templates {
namespace {

using Kind = TemplateNode::Kind;

constexpr auto kHeaderSynonyms = MakeNameTable<std::string_view>({
    {"SUBJ", "Subject"},
    {"REPLYTO", "Reply-To"},
    {"COMMENT", "Comments"},
});

constexpr auto kAddressHeaders = MakeNameTable<std::optional<AddressField>>({
    {"From", AddressField::From},
    {"Reply-To", AddressField::ReplyTo},
    {"To", AddressField::To},
    {"Cc", AddressField::Cc},
    {"Bcc", AddressField::Bcc},
    {"Sender", AddressField::Sender},
    {"Return-Path", std::nullopt},
});

constexpr auto kTextHeaders = MakeNameTable<bool>({
    {"Subject", true},
    {"Organization", true},
    {"Comments", true},
    {"References", true},
    {"Message-ID", true},
});

std::string_view HeaderName(std::string_view name) { return kHeaderSynonyms.FindOr(Trim(name), Trim(name)); }

std::string HeaderOf(const TMsgContent& content, std::string_view name) {
    if (const auto field = kAddressHeaders.FindOr(name, std::nullopt))
        return CleanAddressList(content.GetAddressText(*field));
    return FoldLineBreaks(GetHeaderValues(content, name));
}

// Returns the HTML version of the text. An attached page is none.
const TAttach* FindHtmlPart(const TMsgContent& content) {
    const TAttach* text = nullptr;
    for (const Ref<TAttach>& part : content.Parts()) {
        if (!part->IsText()) continue;
        if (!text) text = part.get();
        const bool isSamePart = part->part && part->partPath == text->partPath;
        if (part->IsHtml() && (part->isBodyText || part->isAlternative || isSamePart)) return part.get();
    }
    return nullptr;
}

// Each line break, with the white space after it, becomes one space.
TemplateText MakeOneLine(const TemplateText& text) {
    TemplateText line;
    bool skipsSpace = true;
    for (const auto& [piece, origin] : text.Pieces()) {
        std::string joined;
        for (const char c : piece) {
            if (skipsSpace && IsSpace(c)) continue;
            skipsSpace = c == '\r' || c == '\n';
            joined += skipsSpace ? ' ' : c;
        }
        line.Append(joined, origin);
    }
    line.TrimEnd(" ");
    return line;
}

// Returns whether text from outside has a line break after the offset.
bool HasOutsideLines(const TemplateText& text, std::size_t offset) {
    for (const auto& [piece, origin] : text.Pieces()) {
        if (IsFromOutside(origin) && piece.find('\n', offset) != piece.npos) return true;
        offset -= std::min(offset, piece.size());
    }
    return false;
}

TemplateText ErrorText(Processor& processor, TextId text) {
    return {Problem(processor, GetLng(text)), TextOrigin::Own};
}

// Restores a variable at the end of a scope.
template <class T>
class Restore {
public:
    Restore(T& variable, T value) : variable_(variable), old_(std::exchange(variable, std::move(value))) {}
    Restore(const Restore&) = delete;
    ~Restore() { variable_ = std::move(old_); }

private:
    T& variable_;
    T old_;
};

}

// ---- Parameters

const TemplateText& TMacroParams::GetPieces(std::size_t index) {
    static const TemplateText kMissing;
    if (index >= Count()) return kMissing;
    if (!values_[index])
        values_[index] = processor_.Evaluate(parameters_[index].nodes, Processor::Output::Text);
    return *values_[index];
}

std::optional<std::int64_t> TMacroParams::GetNumber(std::size_t index) {
    const std::string_view text = Trim(Get(index));
    return ParseInteger<std::int64_t>(text.substr(text.starts_with('+')));
}

std::string_view TMacroParams::GetEncoded(std::size_t index) const {
    return index < Count() ? parameters_[index].raw : std::string_view();
}

std::optional<std::string_view> TMacroParams::GetConstant(std::size_t index) const {
    if (index >= Count()) return std::nullopt;
    const TemplateNodes& nodes = parameters_[index].nodes;
    if (nodes.size() != 1 || nodes[0].kind != Kind::Text) return std::nullopt;
    return nodes[0].text;
}

bool TMacroParams::HasOutsideText() const {
    return std::ranges::any_of(values_, [](const auto& value) { return value && value->HasOutsideText(); });
}

// ---- Expansion

TTemplateProcessor::TTemplateProcessor(const TemplateHelp& help, std::stop_token stop)
    : help_(help), stop_(std::move(stop)) {}

std::string TTemplateProcessor::Process(std::string_view text) {
    return Process(ParseTemplate(text, html::IsHtmlDocumentText(text)));
}

std::string TTemplateProcessor::Process(const TemplateTree& tree) {
    // A plug-in's macro may expand a text of its own.
    return isRunning_ ? Evaluate(tree.nodes, Output::Text).Take() : Run(tree, nullptr);
}

std::string TTemplateProcessor::Process(std::string_view text, const ResultFilter& filter) {
    return Run(ParseTemplate(text, false), &filter);
}

std::string TTemplateProcessor::Run(const TemplateTree& tree, const ResultFilter* filter) {
    const Restore running(isRunning_, true);
    isHtml_ = tree.isHtml;
    includes_ = includedBytes_ = producedBytes_ = 0;
    ownMarkup_.clear();
    signature_ = {};
    TemplateText body = Evaluate(tree.nodes, isHtml_ ? Output::Html : Output::Text, filter);
    return signature_.text.empty() || filter ? std::move(body).Take() : AddSignature(std::move(body));
}

TemplateText TTemplateProcessor::Evaluate(const TemplateNodes& nodes, Output output,
                                          const ResultFilter* filter) {
    const auto pattern = state.pattern, patternSubject = state.patternSubject;
    TemplateText result;
    bool makesOneLine = false;
    for (const TemplateNode& node : nodes) {
        if (node.kind == Kind::Text || node.kind == Kind::Literal) {
            const bool isMarkup = output == Output::Html || node.kind == Kind::Literal;
            result.Append(node.text, isMarkup ? TextOrigin::Markup : TextOrigin::Own);
            if (isMarkup) ownMarkup_ += node.text;
        } else if (node.parameters.empty() && ResolveSynonym(node.text) == "ONELINE") {
            makesOneLine = true;
        } else {
            const std::size_t place = ownMarkup_.size();
            ownMarkup_ += kCursorMark;
            TemplateText value = CallMacro(node);
            if (std::exchange(isUnknown_, false)) {
                const bool isMarkup = output == Output::Html;
                result.Append(node.source, isMarkup ? TextOrigin::Markup : TextOrigin::Own);
                if (isMarkup) ownMarkup_.replace(place, ownMarkup_.npos, node.source);
            } else if (filter)
                result.Append((*filter)(value.Text()), TextOrigin::Outside);
            else if (output == Output::Html)
                result.Append(value.ToHtml(), TextOrigin::Markup);
            else
                result.Append(std::move(value));
        }
    }
    if (pattern && !pattern->empty()) state.pattern = pattern;
    if (patternSubject && !patternSubject->empty()) state.patternSubject = patternSubject;
    return makesOneLine ? MakeOneLine(result) : std::move(result);
}

TemplateText TTemplateProcessor::CallMacro(const TemplateNode& node) {
    if (node.kind == Kind::TooDeep) return ErrorText(*this, NamedText::TemplateNestedTooDeeply);
    TMacroParams params(*this, node.parameters);
    const std::string_view name = ResolveSynonym(node.text);
    TemplateText value;
    try {
        const auto custom = state.overrides.find(node.text);
        if (name == "PLAINTEXT")
            value = {std::string(params.GetEncoded(0)), TextOrigin::Own};
        else if (name == "ONELINE")
            value = MakeOneLine(params.GetPieces(0));
        else if (custom != state.overrides.end() && !custom->second.empty())
            value = OutsideText(custom->second);
        else
            value = ExpandMacro(name, params);
        isUnknown_ &= custom == state.overrides.end();
    } catch (const std::exception& exception) {
        LogError("Templates", "2", &exception);
    }
    if (producedBytes_ + value.Text().size() > kMaxProducedBytes)
        return ErrorText(*this, NamedText::TemplateTooLarge);
    producedBytes_ += value.Text().size();
    return value;
}

TemplateText TTemplateProcessor::ExpandMacro(std::string_view name, TMacroParams& params) {
    for (const auto expand : {ExpandHeaderMacro, ExpandTextMacro, ExpandDateMacro, ExpandOptionMacro,
                              ExpandFileMacro, ExpandSystemMacro, ExpandPrefixedMacro})
        if (std::optional<TemplateText> value = expand(*this, name, params)) return std::move(*value);
    if (name == "BLANK") return {}; // the empty template
    if (MayHaveEffect(name) && help_.expandPluginMacro)
        if (std::optional<std::string> text = help_.expandPluginMacro(name, params, *this))
            return OutsideText(std::move(*text));
    isUnknown_ = !IsContextMacro(name);
    return {};
}

TemplateText TTemplateProcessor::Include(std::string_view text, bool isHtml,
                                         std::vector<TemplateText> arguments) {
    if (includeDepth_ >= kMaxIncludeDepth) return ErrorText(*this, NamedText::TemplateNestedTooDeeply);
    if (includes_ >= kMaxIncludes || includedBytes_ + text.size() > kMaxIncludedBytes)
        return ErrorText(*this, NamedText::TemplateTooLarge);
    ++includes_;
    includedBytes_ += text.size();
    const Restore depth(includeDepth_, includeDepth_ + 1);
    const Restore mode(isHtml_, isHtml);
    const Restore frame(arguments_,
                        arguments.empty() ? arguments_ : std::make_shared<Arguments>(std::move(arguments)));
    return Evaluate(ParseTemplate(text, isHtml).nodes, isHtml ? Output::Html : Output::Text);
}

const TemplateText* TTemplateProcessor::FindArgument(std::size_t number) const {
    return arguments_ && number >= 1 && number <= arguments_->size() ? &(*arguments_)[number - 1] : nullptr;
}

std::string TTemplateProcessor::AddSignature(TemplateText body) const {
    std::string text = body.Text();
    if (isHtml_) {
        const std::string block =
            "<p>--&#32;</p>\r\n" + (signature_.isHtml ? signature_.text : SignatureToHtml(signature_.text));
        const std::size_t bodyEnd = ToLowerAscii(text).rfind("</body");
        return text.insert(std::min(bodyEnd, text.size()), block);
    }
    const std::string signature =
        signature_.isHtml ? WithCrLf(html::HtmlToPlainText(signature_.text)) : signature_.text;
    AppendSignature(text, {});
    if (!HasOutsideLines(body, text.size())) {
        text = std::move(body).Take();
        AppendSignature(text, signature);
        return text;
    }
    // The last separator belongs to the original's text or comes before it, and that text must stay whole.
    std::string ending = "\r\n";
    AppendSignature(ending, signature);
    return body.Text() + ending.substr(body.Text().ends_with('\n') ? 2 : 0);
}

std::set<std::string> TTemplateProcessor::GetOwnLinks() const {
    std::set<std::string> links = CollectHtmlResourceLinks(ownMarkup_);
    std::erase_if(links, [](const std::string& link) { return link.find(kCursorMark) != link.npos; });
    return links;
}

bool TTemplateProcessor::MayHaveEffect(std::string_view macro) {
    if (isPreview_ && std::ranges::count(skippedEffects_, macro) == 0) skippedEffects_.emplace_back(macro);
    return !isPreview_;
}

void TTemplateProcessor::Fail(Error error) {
    if (error.kind == ErrorKind::Cancelled) error.text = GetLng(NamedText::TemplateStopped);
    if (status_) status_ = std::move(error);
}

// ---- Headers and variables

std::string TTemplateProcessor::GetHeader(std::string_view name) const {
    const auto header = state.headers.find(HeaderName(name));
    return header == state.headers.end() ? "" : header->second;
}

void TTemplateProcessor::SetHeader(std::string_view name, std::string_view value) {
    name = HeaderName(name);
    if (IsValidHeaderName(name)) state.headers.insert_or_assign(std::string(name), FoldLineBreaks(value));
}

bool TTemplateProcessor::IsAddressHeader(std::string_view name) {
    if (kAddressHeaders.Find(name) ||
        (StartsWithNoCase(name, "Resent-") && kAddressHeaders.Find(name.substr(7))))
        return true;
    return !kTextHeaders.Find(name) && help_.isAddressHeader &&
           OnMainThread([&help = help_, name = std::string(name)] { return help.isAddressHeader(name); });
}

void TTemplateProcessor::ChangeHeader(std::string_view name, const TemplateText& value, bool append) {
    const std::string key = ToUpperAscii(HeaderName(name));
    if (!IsValidHeaderName(key) || IsHeaderLocked(key)) return;
    const bool isList = IsAddressHeader(key);
    std::string text = isList ? value.ToAddressList() : value.Text();
    if (isList) state.enteredRecipients.push_back(text);
    if (const std::string old = GetHeader(name); append && !old.empty())
        text = isList ? AppendAddresses(old, text) : old + ' ' + text;
    SetHeader(name, Trim(text));
    HeaderChanged(key);
}

void TTemplateProcessor::SetVariable(std::string_view name, std::string value) {
    state.variables.insert_or_assign(std::string(name), OutsideText(std::move(value)));
}

// ---- The original

void TTemplateProcessor::SetOriginal(Ref<TMsgContent> content, bool isOriginal) {
    state.content = content;
    if (isOriginal) {
        if (state.original && state.original != content) state.originalText.reset();
        state.original = std::move(content);
        originalHeaders_.clear();
        return;
    }
    if (!content) return;
    for (const Ref<TAttach>& part : content->Parts())
        if (IsAttachedFile(*part)) state.attachments.push_back({part->fileName, part->GetSize().bytes});
    const HeaderFields fields = content->Headers();
    std::set<std::string_view, LessNoCase> names{"References"};
    for (std::size_t i = 0; i < fields.Count() && names.size() < kMaxHeaders; ++i)
        names.insert(fields.Name(i));
    for (const std::string_view name : names) SetHeader(name, HeaderOf(*content, name));
}

std::string TTemplateProcessor::GetOriginalHeader(std::string_view name) const {
    if (!state.original) return {};
    const auto [header, isNew] = originalHeaders_.try_emplace(std::string(HeaderName(name)));
    if (isNew) header->second = HeaderOf(*state.original, header->first);
    return header->second;
}

const std::string& TTemplateProcessor::GetOriginalText() {
    static const std::string kNone;
    if (state.originalText) return *state.originalText;
    if (!state.original) return kNone;
    const TAttach* htmlPart = state.preferHtmlPart ? FindHtmlPart(*state.original) : nullptr;
    Result<std::string> text = htmlPart ? htmlPart->ReadPlainText() : state.original->GetText();
    for (const TAttach* part : FindLaterTexts(*state.original, htmlPart)) {
        if (!text || text->size() > TAttach::kMaxText) continue;
        const Result<std::string> more = part->ReadPlainText();
        if (more)
            text->append(text->empty() || text->ends_with('\n') ? "" : "\n").append(*more);
        else
            text = more.error();
    }
    if (!text) Fail(text.error());
    return state.originalText.emplace(text ? WithCrLf(*text) : "");
}

std::string TTemplateProcessor::GetOriginalHtml() {
    const TAttach* part = state.original && state.keepRichText ? FindHtmlPart(*state.original) : nullptr;
    // The viewer shows its text only. Around it, HTML could hide a stolen text that was decrypted with it.
    if (part && IntegrityOf(*part) != Integrity::Checked) return {};
    Result<std::string> source = part ? ReadQuotableHtml(*state.original, *part) : std::string();
    if (!source) Fail(source.error());
    return std::move(source).ValueOr({});
}

QuoteOptions TTemplateProcessor::GetQuoteOptions() const {
    const std::string style = state.quoteStyle.empty() ? GetDefaultQuoteStyle() : state.quoteStyle;
    return {.initials = OutsideText(GetQuotePrefixText(style, GetOriginalHeader("From"))).Take(),
            .quoteEmptyLines = state.quoteEmptyLines,
            .keepSignature = state.quoteSignature};
}

std::string TTemplateProcessor::ReadCookie(std::string_view fileName, std::string_view charsetName) {
    return ReadCookieFile(*this, fileName, charsetName);
}

std::filesystem::path TTemplateProcessor::GetFileDir() const {
    return help_.store ? help_.store->Context().dataFolder : std::filesystem::path();
}

std::string ExpandDefaultText(std::string_view name, const TemplateHelp& help) {
    return TTemplateProcessor(help).Process(Trim(FindNamedText(name).value_or("")));
}

}
