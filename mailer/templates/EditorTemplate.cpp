/*
 * Applies a template to a message in the editor, and can apply another later without piling up the
 * effects of the first. Apply loads a snapshot of the editor into the state, takes back header
 * changes of the earlier run, expands the text and then sends the differences to the editor.
 * Options, priority and the account are passed on during expansion, by UpdateEditor. The cursor
 * and formatted parts travel through the text as single mark characters, which TakeMarks turns
 * into offsets. Records of cards, cookies and changed headers persist between runs; a preview
 * skips the editor updates.
 */
#include "templates/EditorTemplate.h"

#include <algorithm>

#include "core/Unicode.h"
#include "html/parser/Markup.h"
#include "html/text/HtmlFragments.h"
#include "html/text/HtmlToText.h"
#include "templates/HtmlLinks.h"
#include "templates/Macros.h"

namespace mailer::templates {
namespace {

using Option = TemplateEditor::Option;
using PgpMime = TemplateEditor::PgpMime;

// Each of these has an opposite whose name starts with "NO".
constexpr auto kOptions = MakeNameTable<Option>({
    {"SPLIT", Option::Split},
    {"USEPGP", Option::ApplyPgp},
    {"USESMIME", Option::ApplySmime},
    {"READCONFIRM", Option::ReadConfirm},
    {"RCPTCONFIRM", Option::RcptConfirm},
    {"SIGNCOMPLETE", Option::Sign},
    {"ENCRYPTCOMPLETE", Option::Crypt},
});

constexpr auto kPgpMimeModes = MakeNameTable<PgpMime>({
    {"PGPMIME", PgpMime::On},
    {"AUTOPGPMIME", PgpMime::Auto},
    {"NOPGPMIME", PgpMime::Off},
});

// Apply does not record changes of these headers, as they follow the account and are not to be
// taken back as the work of a template.
bool IsOfAccount(std::string_view header) {
    return EqualNoCase(header, "From") || EqualNoCase(header, "Reply-To") ||
           EqualNoCase(header, "Organization");
}

// Returns the STYLE elements of the head, and the BODY tag with its font and colours.
std::string StylesOfPage(std::string_view source) {
    std::string styles;
    html::MarkupReader reader(source);
    std::string_view text;
    for (html::Markup markup; reader.Next(text, markup);) {
        if (markup.kind != html::Markup::Kind::StartTag) continue;
        // Reading ends at the BODY tag, so STYLE elements inside the body are not collected.
        if (EqualNoCase(markup.name, "body")) return styles.append("<body ").append(markup.attributes) + '>';
        if (EqualNoCase(markup.name, "style"))
            styles.append("<style>").append(reader.TakeRawContent(markup)).append("</style>");
    }
    return styles;
}

}

// A raw field may be folded over several lines, and each gets its own CRLF. The conversion from
// bytes to text comes last, over all lines together.
std::string HeaderToQuote(const TMsgContent& content) {
    const HeaderFields fields = content.Headers();
    std::string lines;
    for (std::size_t i = 0; i < fields.Count(); ++i)
        if (!EqualNoCase(fields.Name(i), "Bcc") && !EqualNoCase(fields.Name(i), "X-IMAP-Size") &&
            !StartsWithNoCase(fields.Name(i), "X-Jox-"))
            for (const std::string_view line : SplitLines(fields.RawField(i)))
                lines.append(line).append("\r\n");
    return TextOfBytes(lines);
}

// ExpandMacro answers these without the base class. The names in kOptions are absent because the
// base class expands them before UpdateEditor acts.
bool IsEditorMacro(std::string_view name) {
    constexpr std::string_view kOthers[] = {"CURSOR", "MODIFYONCE", "LANGUAGE"};
    return kPgpMimeModes.Find(name) || std::ranges::count(kOthers, name) > 0;
}

std::optional<PgpMime> FindPgpMimeMacro(std::string_view name) { return kPgpMimeModes.Find(name); }

std::optional<std::string> TTemplateRichTextExtenderHtmlRtf::TextHook(std::string_view originalHtml) {
    return RemoveLocalLinks(html::ExtractBody(originalHtml));
}

std::optional<std::string> TTemplateRichTextExtenderHtmlRtf::QuoteHook(std::string_view originalHtml) {
    // Without an HTML target the part gets no quote markup. The caller still records that it is a
    // quotation.
    if (!isHtmlTarget_) return TextHook(originalHtml);
    return RemoveLocalLinks(html::BodyToQuotedHtml(originalHtml, "utf-8", {}));
}

void TEditorTemplate::SetRichExtender(std::unique_ptr<TTemplateRichTextExtender> extender) {
    extender_ = std::move(extender);
    // Null is allowed and turns formatted originals off.
    state.keepRichText = extender_ != nullptr;
}

void TEditorTemplate::Load(const TemplateEditor::Snapshot& snapshot) {
    state.headers.clear();
    // The order matters: SetContext writes the sender headers of the account, and the headers of
    // the snapshot then replace them with what the editor holds.
    SetContext(snapshot.account, snapshot.folder);
    for (const auto& [name, value] : snapshot.headers) SetHeader(name, value);
    state.attachments = snapshot.attachments;
    state.clearEditor = state.isSignature = state.usesAttachmentList = false;
    charset_ = snapshot.charset;

    SetOriginal(snapshot.original, true);
    state.originalText.reset();
    state.fullText.reset();
    if (!snapshot.original) return;
    if (snapshot.omitsOriginalText) {
        state.keepRichText = false;
        // An empty string, not the unset value from above, so that the original counts as having
        // no text.
        state.originalText = "";
    } else if (const auto& selection = snapshot.original->selection; selection && !selection->text.empty()) {
        // The full text is fetched while originalText is still unset. Only then does the selection
        // take its place.
        state.fullText = GetOriginalText();
        state.originalText =
            WithCrLf(selection->isHtml ? html::HtmlToPlainText(selection->text) : selection->text);
    } else if (snapshot.quotesHeaders) {
        state.originalText = HeaderToQuote(*snapshot.original) + "\r\n" + GetOriginalText();
    }
}

TEditorTemplate::Applied TEditorTemplate::Apply(std::string_view text, bool isFirst) {
    if (isFirst) cookies_.clear();
    // Counting starts again with each run, so ReadCookie can hand out the lines of the earlier run
    // in the same order.
    nextCookie_ = 0;
    const TemplateEditor::Snapshot snapshot = editor_.GetSnapshot();
    isInserted_ = snapshot.isInserted;
    // Later runs start from this state, not from what the last template left. An inserted template
    // does not replace it.
    if (isFirst && !isInserted_) startState_ = state;
    if (!isFirst && startState_) state = *startState_;
    state.keepRichText = extender_ != nullptr; // The user may have chosen another text format since.
    // Once an account has been chosen, ACCOUNT and FOLDER in a later template have no effect.
    keepsAccount_ = !isFirst && snapshot.isAccountChosen;
    keptHeaders_.clear();
    // The template of a new recipient may still add others to those that the user has entered.
    for (const std::string& name : snapshot.editedHeaders)
        if (!isFirst && (changedBefore_.contains(name) || !IsAddressHeader(name))) keptHeaders_.insert(name);
    Load(snapshot);
    if (!isFirst) ForgetEarlierAttachments();
    // This copy is what the editor shows; headersAtStart is the same after the undo. Say a
    // template turned "Plan" into "Re: Plan" and the next one leaves the subject alone: it goes
    // back to "Plan", which equals the start but differs from the editor, so the editor is
    // updated. A header is taken back only if it still has the value the template gave it.
    const auto headersBefore = state.headers;
    if (!isFirst)
        for (const auto& [name, change] : headerChanges_)
            if (!snapshot.editedHeaders.contains(name) && !modifyOnce_.contains(name) &&
                state.headers[name] == change.after)
                state.headers[name] = change.before;
    const auto headersAtStart = state.headers;

    Applied applied = TakeMarks(Process(text));
    applied.ownLinks = GetOwnLinks();
    applied.original = snapshot.original;
    if (const auto title = state.variables.find("_tile"); title != state.variables.end())
        applied.title = title->second.Text();

    // Emptied for a preview too, but only a real run adds the names to changedBefore_.
    const std::set<std::string, LessNoCase> changed = std::exchange(changedNow_, {});
    if (IsPreview()) return applied;
    editor_.SetQuotePrefix(GetQuoteOptions().initials);
    for (const TemplateAttachment& each : state.attachments)
        if (!each.file.empty()) editor_.AttachFile(each.file);
    // Has to follow the expansion, because ATTACHVCARD marks during it which cards are still
    // wanted.
    if (!isFirst) DropUnwantedCards();
    const auto find = [](const auto& headers, const std::string& name) {
        const auto header = headers.find(name);
        return header == headers.end() ? std::string() : header->second;
    };
    for (const auto& [name, value] : state.headers) {
        if (std::string start = find(headersAtStart, name); value != start && !IsOfAccount(name))
            headerChanges_[name] = {std::move(start), value};
        else if (!isFirst)
            headerChanges_.erase(name);
        if (value != find(headersBefore, name)) editor_.SetHeader(name, value);
    }
    changedBefore_.insert(changed.begin(), changed.end());
    return applied;
}

// Offsets count bytes of the cleaned text: "Hi ", a cursor mark and "Ann" give "Hi Ann" with the
// cursor at 3. The first cursor mark wins. Rich text marks are matched to the parts in order;
// surplus marks are removed and parts without a mark dropped.
TEditorTemplate::Applied TEditorTemplate::TakeMarks(std::string_view text) {
    Applied applied{.text = {},
                    .cursor = {},
                    .focus = std::exchange(focus_, {}),
                    .richParts = std::exchange(richParts_, {})};
    applied.text.reserve(text.size());
    std::size_t placed = 0;
    for (const char c : text) {
        if (c == kCursorMark && !applied.cursor) applied.cursor = applied.text.size();
        if (c == kRichTextMark && placed < applied.richParts.size())
            applied.richParts[placed++].offset = applied.text.size();
        if (c != kCursorMark && c != kRichTextMark) applied.text += c;
    }
    applied.richParts.resize(placed);
    return applied;
}

TemplateText TEditorTemplate::PlaceCursor(TMacroParams& params) {
    const std::string_view target = Trim(params.Get(0));
    if (target.empty()) return {std::string(1, kCursorMark), TextOrigin::Markup};
    // A named header receives the focus and leaves no mark in the text. BODY and TEXT both give an
    // empty name.
    focus_ = EqualNoCase(target, "BODY") || EqualNoCase(target, "TEXT") ? "" : target;
    return {};
}

// No value makes ExpandMacro go on with the plain expansion of the macro.
std::optional<TemplateText> TEditorTemplate::PlaceRichText(bool isQuote) {
    if (!extender_ || !state.original) return std::nullopt;
    std::string source;
    // A plain text selection leaves the source empty, so the selected text is used and not the
    // HTML of the whole message.
    if (const auto& selection = state.original->selection; !selection || selection->text.empty())
        source = GetOriginalHtml();
    else if (selection->isHtml)
        source = selection->text;
    if (source.empty()) return std::nullopt;
    std::optional<std::string> part = isQuote ? extender_->QuoteHook(source) : extender_->TextHook(source);
    if (!part) return std::nullopt;
    // One part is stored for each mark returned, which is how TakeMarks can pair them. The styles
    // come from the full source, since the hook may have cut off its head.
    richParts_.push_back({.html = std::move(*part), .isQuote = isQuote, .styles = StylesOfPage(source)});
    return TemplateText(std::string(1, kRichTextMark), TextOrigin::Markup);
}

TemplateText TEditorTemplate::ExpandMacro(std::string_view name, TMacroParams& params) {
    if (name == "CURSOR") return PlaceCursor(params);
    if (keepsAccount_ && (name == "ACCOUNT" || name == "FOLDER")) return {};
    // QUOTES with parameters skips the formatted path and is expanded as text.
    if (name == "TEXT" || (name == "QUOTES" && params.Count() == 0))
        if (std::optional<TemplateText> mark = PlaceRichText(name == "QUOTES")) return std::move(*mark);
    if (name == "MODIFYONCE") {
        for (std::size_t i = 0; i < params.Count(); ++i) modifyOnce_.emplace(Trim(params.Get(i)));
        return {};
    }
    const bool isOwn = name == "LANGUAGE" || kPgpMimeModes.Find(name);
    // The base class must run before UpdateEditor, which reads the priority, delay, charset and
    // account that the expansion has put in place.
    TemplateText value = isOwn ? TemplateText() : TAccountTemplate::ExpandMacro(name, params);
    // These macros return only errors, and nobody but the sender should read them.
    if ((name == "ACCOUNT" || name == "FOLDER") && !value.Text().empty() && !IsPreview()) {
        editor_.AskForAccount(value.Text());
        return {};
    }
    if (!IsPreview()) UpdateEditor(name, params);
    return value;
}

void TEditorTemplate::UpdateEditor(std::string_view name, TMacroParams& params) {
    const bool isOff = name.starts_with("NO");
    // NOSPLIT becomes SPLIT switched off. NOPGPMIME is no option after the cut, so it is found in
    // the next table by its full name.
    if (const auto option = kOptions.Find(name.substr(isOff ? 2 : 0))) {
        editor_.SetOption(*option, !isOff);
    } else if (const auto mode = kPgpMimeModes.Find(name)) {
        editor_.SetPgpMime(*mode);
    } else if (name == "ATTACHVCARD" || name == "DETACHVCARD") {
        // Without parameters the loop still runs once, for the card with the empty contact name.
        for (std::size_t i = 0; i < std::max<std::size_t>(1, params.Count()); ++i)
            name == "ATTACHVCARD" ? AttachCard(Trim(params.Get(i))) : DetachCard(Trim(params.Get(i)));
    } else if (name == "PRIORITY") {
        editor_.SetPriority(state.options.priority);
    } else if (name == "CHARSET" && params.Count() > 0) {
        editor_.SetCharset(state.charset);
    } else if (name == "DELAY") {
        editor_.SetDelay(state.options.delay);
    } else if ((name == "ACCOUNT" || name == "FOLDER") && Account()) {
        editor_.SetAccount(*Account());
    } else if (name == "LANGUAGE") {
        editor_.SetLanguage(params.Get(0));
    }
}

// The template lists and attaches them again if it wants them.
void TEditorTemplate::ForgetEarlierAttachments() {
    std::erase_if(state.attachments, [](const TemplateAttachment& each) { return !each.file.empty(); });
    for (auto& [contact, card] : cards_) {
        // Cards from an inserted template stay. The others must be asked for again during the run,
        // or DropUnwantedCards removes them.
        card.isWanted = card.isInserted;
        const auto isCard = [&, name = card.attached ? card.attached->fileName : ""](const auto& each) {
            return each.name == name;
        };
        // The user may have removed it.
        if (!card.isWanted) card.isPresent = std::erase_if(state.attachments, isCard) > 0;
    }
}

void TEditorTemplate::DropUnwantedCards() {
    std::erase_if(cards_, [this](const auto& each) {
        const auto& [contact, card] = each;
        if (!card.isWanted && card.attached) editor_.DetachCard(*card.attached, contact.empty());
        return !card.isWanted;
    });
}

void TEditorTemplate::AttachCard(std::string_view contact) {
    const auto [place, isNew] = cards_.try_emplace(std::string(contact));
    Card& card = place->second;
    // A card that is already wanted is in the attachment list and must not be added twice.
    const bool isListed = !isNew && card.isWanted;
    card.isWanted = true;
    card.isInserted |= isInserted_;
    if (isNew && contact.empty())
        card.attached = editor_.AttachCard({});
    else if (const auto found = state.options.cards.find(contact);
             isNew && found != state.options.cards.end())
        card.attached = editor_.AttachCard(found->second);
    // The name returns to the list only if the card was still there before this run, so one that
    // was removed by hand stays away.
    if (card.attached && card.isPresent && !isListed) state.attachments.push_back({card.attached->fileName});
}

void TEditorTemplate::DetachCard(std::string_view contact) {
    const auto card = cards_.find(contact);
    if (card == cards_.end()) return;
    // The local reference keeps the attachment alive while its name is compared. A contact without
    // a card is ignored.
    if (const Ref<TAttach> attached = card->second.attached) {
        editor_.DetachCard(*attached, contact.empty());
        std::erase_if(state.attachments,
                      [&](const TemplateAttachment& each) { return each.name == attached->fileName; });
    }
    cards_.erase(card);
}

bool TEditorTemplate::IsHeaderLocked(std::string_view name) const {
    // A MODIFYONCE header locks only after a completed run has changed it, since changedBefore_ is
    // filled at the end of Apply. Within one run it can change repeatedly.
    return keptHeaders_.contains(name) || (modifyOnce_.contains(name) && changedBefore_.contains(name));
}

std::string TEditorTemplate::QuoteText(std::string_view text) {
    const QuoteOptions options = GetQuoteOptions();
    const TextSettings settings = GetTextSettings();
    const auto& last = lastQuotation_;
    // The last result is reused while text, options and settings are all the same, which saves
    // quoting a long original again.
    if (!last || last->options != options || last->settings != settings || last->text != text)
        lastQuotation_ = {std::string(text), options, settings, QuoteLines(text, options)};
    return lastQuotation_->quoted;
}

// Cookies are random, so lines are remembered by their position in the run to keep them stable
// when a template is applied again. If the second call names another file than before, only that
// entry is read anew. Each call adds at most one entry, so the index does not pass the end.
std::string TEditorTemplate::ReadCookie(std::string_view fileName, std::string_view charsetName) {
    const std::size_t index = nextCookie_++;
    if (index == cookies_.size())
        cookies_.push_back({std::string(fileName), TAccountTemplate::ReadCookie(fileName, charsetName)});
    else if (cookies_[index].fileName != fileName)
        cookies_[index] = {std::string(fileName), TAccountTemplate::ReadCookie(fileName, charsetName)};
    return cookies_[index].line;
}

}
