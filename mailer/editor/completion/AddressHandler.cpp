#include <QAbstractButton>
#include <QKeyEvent>
#include <QRegularExpression>
#include <chrono>
#include <utility>

#include "addrbook/AddressBooks.h"
#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "core/SearchFolding.h"
#include "editor/completion/Handlers.h"
#include "message/rfc822/AddressList.h"
#include "store/config/Settings.h"
#include "ui/controls/TypingGuard.h"
#include "ui/headergrid/HeaderEditorItems.h"
#include "ui/headergrid/RichTextEditor.h"
#include "ui/shell/AddressWindows.h"
#include "ui/shell/Services.h"

namespace mailer::editor {

namespace {

using addrbook::AddressBooks;

// A property of the field: a proposal has put a quote before the typed text.
constexpr const char* kAddedQuote = "addedQuote";
constexpr qsizetype kShortestToken = 2, kMaxSuggestions = 100;
constexpr std::chrono::seconds kNoticeTime(1); // until the user notices a proposal

// The meaning of the settings "AutoComplete Source" and "Address Suggestion Source".
struct Sources {
    explicit Sources(int setting)
        : history(setting == 0 || setting == 3 || setting == 4),
          books(setting >= 1 && setting <= 4),
          onlyOwnBook(setting == 1 || setting == 3) {}
    bool history, books, onlyOwnBook;
};

AddressBooks::Scope ScopeOf(bool onlyOwnBook) {
    return onlyOwnBook ? AddressBooks::Scope::AccountBook : AddressBooks::Scope::AllBooks;
}

// Puts `fixed` and `selected` between the other addresses.
void Put(TXTRichTextEditor& edit, const AddressToken& typed, const QString& fixed, const QString& selected) {
    edit.ReplaceText(typed.before + fixed + selected + typed.after);
    const int start = static_cast<int>(typed.before.size() + fixed.size());
    edit.SetSelection(start, start + static_cast<int>(selected.size()));
}

AddressToken TokenOf(const TXTRichTextEditor& edit) {
    return SplitAtCaret(edit.Text(), edit.Selection().start);
}

// What is typed after "Ann <ann@x.org>" is the next recipient. A name in quotes may contain such an address.
// After "ann@x.org", the next recipient begins with a space, because other characters may continue the
// address.
void SeparateAddresses(TXTRichTextEditor& edit) {
    static const QRegularExpression kNextAddress(
        R"("(?:[^"\\]|\\.)*(?:"|$)(*SKIP)(*FAIL)|)"
        R"((<[^\s<>"]+@[^\s<>"]+>(?= *["<\p{L}\p{N}])|)"
        R"(^[^\s<>"()@]+@[^\s<>"()@]+\.\p{L}+(?= +["\p{L}\p{N}])) *)");
    const AddressToken typed = TokenOf(edit);
    const QString separated = QString(typed.token).replace(kNextAddress, "\\1, ");
    if (separated != typed.token && typed.rest.trimmed().isEmpty()) Put(edit, typed, separated, {});
}

// The next key replaces the selected end of a proposal. If the quote that the proposal has added stayed open,
// the recipients after it would belong to the name.
void RemoveAddedQuote(TXTRichTextEditor& edit) {
    const AddressToken typed = TokenOf(edit);
    if (typed.after.isEmpty() || edit.Selection().IsEmpty() || !typed.token.startsWith(u'"') ||
        !edit.property(kAddedQuote).toBool())
        return;
    edit.setProperty(kAddedQuote, false);
    Put(edit, typed, typed.token.mid(1), typed.rest);
}

bool EndsWithSeparator(QStringView text) {
    const QStringView end = text.trimmed();
    return end.endsWith(u',') || end.endsWith(u';');
}

// Returns whether the text contains the other one at the beginning of a word.
bool HasWordFrom(std::string_view text, std::string_view searched) {
    constexpr std::string_view kSeparators = " -.,'\"(";
    for (std::size_t at = text.find(searched); at != text.npos; at = text.find(searched, at + 1))
        if (at == 0 || kSeparators.find(text[at - 1]) != kSeparators.npos) return true;
    return false;
}

// Returns whether the address or a word of the name begins with this folded text.
bool BeginsWith(const QString& person, std::string_view typed) {
    const NameAndAddress parts = ExtractAddrInfo(person.toStdString());
    return FoldForSearch(parts.address).starts_with(typed) || HasWordFrom(FoldForSearch(parts.name), typed);
}

// Moves everybody whose full name has been typed to the front: "Ann Lee" does not mean Ann Leeds.
void PutNamedFirst(QStringList& people, const QString& typed) {
    if (!addrbook::IsFullName(typed.trimmed().toStdString())) return;
    const std::string name = FoldForSearch(typed.trimmed().toStdString());
    std::ranges::stable_partition(people, [&](const QString& person) {
        return FoldForSearch(ExtractAddrInfo(person.toStdString()).name) == name;
    });
}

// Adds the new addresses. An address with and without a name is one person: the entry with the name stays.
// Returns true if that replaced an entry.
bool AddSuggestions(QStringList& suggestions, const QStringList& found) {
    const auto partsOf = [](const QString& text) { return ExtractAddrInfo(text.toStdString()); };
    bool isReplaced = false;
    for (const QString& text : found) {
        const NameAndAddress added = partsOf(text);
        const auto known = std::ranges::find_if(suggestions, [&](const QString& each) {
            const NameAndAddress parts = partsOf(each);
            return IsSameAddress(parts.address, added.address) &&
                   (parts.name == parts.address || added.name == added.address || parts.name == added.name);
        });
        if (known == suggestions.end()) {
            suggestions.append(text);
        } else if (const NameAndAddress parts = partsOf(*known);
                   parts.name == parts.address && added.name != added.address) {
            *known = text;
            isReplaced = true;
        }
    }
    return isReplaced;
}

}

AddressToken SplitAtCaret(const QString& text, int caret) {
    qsizetype start = 0, end = 0;
    bool isQuoted = false;
    for (int depth = 0; end < text.size(); ++end) {
        const QChar c = text[end];
        if (c == u'\\') {
            ++end;
        } else if (c == u'"') {
            isQuoted = !isQuoted && depth == 0;
        } else if (!isQuoted && (c == u'(' || c == u')')) {
            depth = std::max(depth + (c == u'(' ? 1 : -1), 0);
        } else if (!isQuoted && depth == 0 && (c == u',' || c == u';')) {
            if (end >= caret) break;
            start = end + 1;
        }
    }
    while (start < caret && text[start] == u' ') ++start;
    return {text.left(start), text.mid(start, caret - start), text.mid(caret, end - caret), text.mid(end)};
}

std::string TWAGAddrListHandler::GetHistoryName(const TXHeaderField& field) const {
    const bool isSeparate = owner_.GetServices().settings.Get<"Separate Address History">();
    return isSeparate && field.name.toLower() != u"to" ? TWAGBaseHandler::GetHistoryName(field)
                                                       : "TO History";
}

void TWAGAddrListHandler::TextChanged(TXTRichTextEditor& edit) {
    const Settings& settings = owner_.GetServices().settings;
    if (!isDeleting_) SeparateAddresses(edit);
    const AddressToken typed = TokenOf(edit);
    typedText_ = edit.Text();
    const QString shown = std::exchange(shownText_, typedText_);
    ++search_;
    bookPosition_ = -1;
    if (typed.token.size() < kShortestToken) {
        edit.setProperty(kAddedQuote, false);
        return owner_.Grid().ShowSuggestions({});
    }

    // Completing in the middle of an address would overwrite the rest of it.
    // An address that is complete may also be a part of somebody else's.
    const bool isComplete = IsKnownAddress(typed.token);
    if (settings.Get<"Autocomplete Enabled">() && !isDeleting_ && typed.rest.trimmed().isEmpty() &&
        !isComplete) {
        const Sources sources(settings.Get<"AutoComplete Source">());
        if (!(sources.history && CompleteFromHistory(edit, typed)) && sources.books)
            CompleteFromBooks(edit, typed, 1, sources.onlyOwnBook, GetRecentRecipients());
        shownText_ = edit.Text();
        const bool isNew = TypingGuard::IsCommitting() && shownText_ != shown;
        unseen_ = isNew ? QDeadlineTimer(kNoticeTime) : QDeadlineTimer();
    }
    if (isComplete)
        owner_.Grid().ShowSuggestions({});
    else if (settings.Get<"Address Suggestions">())
        Suggest(typed.token.mid(typed.token.startsWith(u'"')),
                edit.SelectedText().isEmpty() ? QString() : TokenOf(edit).token + edit.SelectedText());
}

QStringList TWAGAddrListHandler::GetKnownAddresses() {
    QStringList addresses;
    for (const DropDownEntry& entry : GetHistory())
        for (const std::string& address : SplitAddressList(entry.text.toStdString()))
            addresses.append(QString::fromStdString(address));
    return addresses;
}

bool TWAGAddrListHandler::IsKnownAddress(const QString& token) {
    const std::string address = token.toStdString();
    if (!token.contains(u'@')) return false;
    auto* books = owner_.GetServices().interfaces.Find<AddressBooks>();
    return (books && books->FindItemByAddress(address, &owner_.Account())) ||
           std::ranges::any_of(GetKnownAddresses(), [&](const QString& known) {
               return IsSameAddress(ExtractAddress(known.toStdString()), address);
           });
}

std::vector<std::string> TWAGAddrListHandler::GetRecentRecipients() {
    const Settings& settings = owner_.GetServices().settings;
    std::vector<std::string> recipients;
    if (settings.Get<"Address Suggestions">() && Sources(settings.Get<"Address Suggestion Source">()).history)
        for (const QString& address : GetKnownAddresses()) recipients.push_back(address.toStdString());
    return recipients;
}

bool TWAGAddrListHandler::CompleteFromHistory(TXTRichTextEditor& edit, const AddressToken& typed) {
    if (!typed.after.isEmpty()) return false;
    QStringList known = GetKnownAddresses();
    PutNamedFirst(known, typed.token);
    for (const QString& address : known)
        if (address.startsWith(typed.token, Qt::CaseInsensitive)) {
            Put(edit, typed, address.left(typed.token.size()), address.mid(typed.token.size()));
            typed_ = typed.token;
            return true;
        }
    return false;
}

void TWAGAddrListHandler::CompleteFromBooks(TXTRichTextEditor& edit, const AddressToken& typed, int step,
                                            bool onlyOwnBook, const std::vector<std::string>& preferred) {
    auto* books = owner_.GetServices().interfaces.Find<AddressBooks>();
    if (!books) return;
    if (const auto found = books->CompleteFromBooks(&owner_.Account(), typed.token.toStdString(),
                                                    ScopeOf(onlyOwnBook), step, bookPosition_, preferred)) {
        if (!typed.token.startsWith(u'"')) edit.setProperty(kAddedQuote, found->matched.starts_with('"'));
        Put(edit, typed, QString::fromStdString(found->matched), QString::fromStdString(found->remainder));
        typed_ = typed.token;
    } else if (edit.property(kAddedQuote).toBool() && typed.token.startsWith(u'"')) {
        // The user has typed on, and the proposal no longer fits.
        edit.setProperty(kAddedQuote, false);
        Put(edit, typed, typed.token.mid(1), {});
    }
}

void TWAGAddrListHandler::Suggest(const QString& token, const QString& proposed) {
    const Sources sources(owner_.GetServices().settings.Get<"Address Suggestion Source">());
    // An address that is complete needs no list, which would cover the next field.
    const auto isTyped = [token](const QString& text) {
        return !text.compare(token, Qt::CaseInsensitive) ||
               IsSameAddress(ExtractAddress(text.toStdString()), token.toStdString());
    };
    suggestions_.clear();
    isSearching_ = false;
    // Enter takes the first suggestion, and "anna" means Anna, not Hanna.
    QStringList known, others;
    const std::string searched = FoldForSearch(token.toStdString());
    if (sources.history)
        for (const QString& text : GetKnownAddresses())
            if (FoldForSearch(text.toStdString()).find(searched) != std::string::npos && !isTyped(text))
                (BeginsWith(text, searched) ? known : others).append(text);
    auto* books = owner_.GetServices().interfaces.Find<AddressBooks>();
    const bool searchesBooks = books && sources.books;
    // The search in the address books takes a moment, and would add a contact of that name to the end.
    if (searchesBooks && proposed.isEmpty() && addrbook::IsFullName(token.toStdString())) {
        int position = -1;
        if (const auto found = books->CompleteFromBooks(&owner_.Account(), token.toStdString(),
                                                        ScopeOf(sources.onlyOwnBook), 1, position))
            known.append(QString::fromStdString(found->matched + found->remainder));
    }
    PutNamedFirst(known, token);
    // Enter accepts the recipient that the field proposes, so the list begins with that one.
    if (!proposed.isEmpty() && (searchesBooks || known.contains(proposed))) suggestions_.append(proposed);
    AddSuggestions(suggestions_, searchesBooks ? known : known + others);
    owner_.Grid().ShowSuggestions(suggestions_);
    if (!searchesBooks) return;

    const auto show = [this, isTyped, others, search = search_,
                       field = owner_.Grid().Editor()](QStringList found) {
        found.removeIf(isTyped);
        found += others;
        const TXTRichTextEditor* edit = owner_.Grid().Editor();
        if (search != search_ || !edit || edit != field || edit->window()->focusWidget() != edit) return;
        isSearching_ = false;
        const qsizetype known = suggestions_.size();
        if (AddSuggestions(suggestions_, found))
            owner_.Grid().ShowSuggestions(suggestions_);
        else if (suggestions_.size() > known)
            owner_.Grid().AppendSuggestions(suggestions_.mid(known));
    };
    isSearching_ = true;
    searchThread_ =
        platform::Thread("address search", [this, books, show, sources, text = token.toStdString(),
                                            account = Ref(&owner_.Account())](std::stop_token stop) {
            QStringList found;
            books->SearchContacts(account.get(), text, ScopeOf(sources.onlyOwnBook),
                                  [&](const std::string& each) {
                                      found.append(QString::fromStdString(each));
                                      return !stop.stop_requested() && found.size() < kMaxSuggestions;
                                  });
            QMetaObject::invokeMethod(this, [show, found] { show(found); }, Qt::QueuedConnection);
        });
}

bool TWAGAddrListHandler::KeyDown(TXTRichTextEditor& edit, const QKeyEvent& key) {
    // A separator accepts the proposed address instead of replacing its selected end.
    if (const TextSpan proposed = edit.Selection();
        bookPosition_ >= 0 && (key.key() == Qt::Key_Comma || key.key() == Qt::Key_Semicolon) &&
        edit.SelectedText().endsWith(u'>') && !TokenOf(edit).token.startsWith(u'"'))
        edit.SetSelection(proposed.end, proposed.end);
    TWAGBaseHandler::KeyDown(edit, key);
    if (ReplacesSelection(key)) RemoveAddedQuote(edit);
    if (const AddressToken next = SplitAtCaret(edit.Text(), edit.Selection().end); next.token.isEmpty())
        follower_ = next.rest.trimmed();
    if (AsksForPicker(edit, key) && owner_.GetServices().interfaces.Find<AddressPicker>()) {
        TypingGuard::TreatKeyAsCommand();
        RunCommand(HeaderButton::AddressBook);
        return true;
    }
    // A chosen address brings its separator along.
    if (key.text() == u"," || key.text() == u";" || key.text() == u" ")
        if (const AddressToken typed = TokenOf(edit); edit.SelectedText().isEmpty() &&
                                                      typed.token.isEmpty() && typed.before.endsWith(u' ') &&
                                                      EndsWithSeparator(typed.before))
            return true;
    const bool isMinus = key.key() == Qt::Key_Minus;
    if (!(key.modifiers() & Qt::ControlModifier) ||
        !(isMinus || key.key() == Qt::Key_Plus || key.key() == Qt::Key_Equal))
        return false;
    AdvancedSearch(isMinus);
    return true;
}

void TWAGAddrListHandler::AdvancedSearch(bool backwards) {
    ++search_;
    owner_.Grid().ShowSuggestions({}); // An earlier choice there must not replace the new proposal.
    if (TXTRichTextEditor* edit = owner_.Grid().Editor())
        CompleteFromBooks(*edit, TokenOf(*edit), backwards ? -1 : 1, false);
}

std::vector<HeaderButton> TWAGAddrListHandler::GetButtons(const TXHeaderField&) {
    std::vector buttons{HeaderButton::History};
    if (owner_.GetServices().interfaces.Find<ContactWindows>())
        buttons.push_back(HeaderButton::AddToAddressBook);
    if (owner_.GetServices().interfaces.Find<AddressPicker>()) buttons.push_back(HeaderButton::AddressBook);
    return buttons;
}

void TWAGAddrListHandler::RunCommand(HeaderButton button) {
    if (button == HeaderButton::AddToAddressBook)
        AddToAddressBook();
    else if (const TXHeaderField* field = owner_.Grid().FocusedField())
        OpenPicker(QString(field->name));
}

// A click on Send, or its key, ends what an input method is composing, and the field completes the name.
// A user who goes on to another field sees the recipient there, but Send would use it at once.
bool TWAGAddrListHandler::IsUnseen(const QString& text) const {
    const TXTRichTextEditor* edit = owner_.Grid().Editor();
    if (unseen_.hasExpired() || text != shownText_ || !edit) return false;
    const QWidget* focused = edit->window()->focusWidget();
    return focused == edit || qobject_cast<const QAbstractButton*>(focused);
}

void TWAGAddrListHandler::BeforeStore(QString& text) {
    ++search_;
    if (IsUnseen(text)) text = typedText_;
    shownText_.clear(); // The next field may propose the same one.
    while (EndsWithSeparator(text)) text = text.trimmed().chopped(1);
    text = ExpandNicknames(text);
}

void TWAGAddrListHandler::EntryChosen(const QString& text, bool accept) {
    ++search_;
    TXTRichTextEditor* edit = owner_.Grid().Editor();
    if (!edit || text.isEmpty()) return;
    // The message must go neither to the proposed recipient nor to the selected one, whom the user did not
    // take.
    if (!accept) return WithdrawProposal(*edit, text);
    AddressToken typed = openedByTyping_ ? TokenOf(*edit) : AddressToken();
    // Only the rest of the same recipient gives way, not somebody who was in the field before.
    const QString rest = typed.rest.trimmed();
    const std::vector<std::string> earlier = SplitAddressList(owner_.Grid().StoredText().toStdString());
    const bool isCorrected = text.contains(typed.token + rest, Qt::CaseInsensitive);
    if (!rest.isEmpty() && !isCorrected &&
        (rest == follower_ || std::ranges::count(earlier, rest.toStdString()) > 0))
        typed.after.prepend(QStringLiteral(", ") + rest);
    // The next address can be typed at once.
    Put(*edit, typed, typed.after.isEmpty() && !EndsWithSeparator(text) ? text + QStringLiteral(", ") : text,
        {});
}

void TWAGAddrListHandler::WithdrawProposal(TXTRichTextEditor& edit, const QString& selected) {
    const AddressToken shown = TokenOf(edit);
    const QString proposed = edit.SelectedText();
    if (!openedByTyping_ || proposed.isEmpty() || edit.Text() != shownText_ ||
        shown.token + proposed == selected)
        return;
    const bool hasAddedQuote = edit.property(kAddedQuote).toBool() && typed_.startsWith(u'"');
    edit.setProperty(kAddedQuote, false);
    Put(edit, shown, typed_.mid(hasAddedQuote), {});
}

bool TWAGAddrListHandler::AcceptCompletion(TXTRichTextEditor& edit) {
    const TextSpan proposed = edit.Selection();
    const qsizetype start = proposed.start - typed_.size();
    if (typed_.isEmpty() || proposed.IsEmpty() || start < 0 ||
        edit.Text().mid(start, typed_.size()).compare(typed_, Qt::CaseInsensitive) != 0)
        return false;
    typed_.clear();
    edit.SetSelection(proposed.end, proposed.end);
    // The next address can be typed at once.
    if (const AddressToken accepted = TokenOf(edit); accepted.after.isEmpty())
        edit.ReplaceText(edit.Text() + QStringLiteral(", "));
    return true;
}

// "Lee, Ann" must not become a message to Bob Lee.
bool TWAGAddrListHandler::SeparatorTakesSuggestion(bool isChosen) const {
    if (isChosen) return true;
    if (!TabTakesOnlySuggestion()) return false;
    const NameAndAddress person = ExtractAddrInfo(suggestions_.front().toStdString());
    const std::string typed = FoldForSearch(TokenOf(*owner_.Grid().Editor()).token.toStdString());
    return FoldForSearch(person.name).starts_with(typed) || FoldForSearch(person.address).starts_with(typed);
}

bool TWAGAddrListHandler::LeavingTakesSuggestion() const {
    const TXTRichTextEditor* edit = owner_.Grid().Editor();
    return edit && (!edit->SelectedText().isEmpty() || !TokenOf(*edit).token.contains(u'@'));
}

// A part of a name is no address that mail could be sent to, but a nickname is complete.
bool TWAGAddrListHandler::EnterTakesFirstSuggestion() const {
    const TXTRichTextEditor* edit = owner_.Grid().Editor();
    if (!edit || !edit->SelectedText().isEmpty()) return false;
    const AddressToken typed = TokenOf(*edit);
    return !typed.token.contains(u'@') && typed.rest.trimmed().isEmpty() &&
           ExpandNicknames(typed.token) == typed.token;
}

bool TWAGAddrListHandler::TabTakesOnlySuggestion() const {
    if (isSearching_ || suggestions_.size() != 1 || !EnterTakesFirstSuggestion()) return false;
    return BeginsWith(suggestions_.front(),
                      FoldForSearch(TokenOf(*owner_.Grid().Editor()).token.toStdString()));
}

QString TWAGAddrListHandler::ExpandNicknames(const QString& text) const {
    auto* books = owner_.GetServices().interfaces.Find<AddressBooks>();
    if (!books) return text;
    std::vector<std::string> parts = SplitAddressList(text.toStdString());
    bool isExpanded = false;
    for (std::string& part : parts) {
        if (part.find('<') != part.npos) continue;
        const addrbook::Contact contact = books->FindNickname(&owner_.Account(), part);
        if (!contact || contact->GetDefaultAddress().empty()) continue;
        part = contact->GetQuotedNameAndAddress();
        isExpanded = true;
    }
    return isExpanded ? QString::fromStdString(Join(parts, ", ")) : text;
}

void TWAGAddrListHandler::OpenPicker(const QString& fieldName) {
    auto* picker = owner_.GetServices().interfaces.Find<AddressPicker>();
    if (!picker) return;
    TXTHeaderEditorItems& grid = owner_.Grid();
    QStringList names{QStringLiteral("TO"), QStringLiteral("CC"), QStringLiteral("BCC")};
    if (!names.contains(fieldName.toUpper())) names = QStringList{fieldName.toUpper()};
    std::vector<std::string> lists;
    for (const QString& name : names)
        lists.push_back(ExpandNicknames(grid.GetHeaderFieldText(name)).toStdString());
    if (!picker->SelectAddresses(&grid, &owner_.Account(), lists, names.indexOf(fieldName.toUpper()))) return;
    // To is stored last, because its recipients may add to the other fields.
    for (qsizetype i = names.size() - 1; i >= 0; --i) {
        grid.StoreField(names[i], QString::fromStdString(lists[i]));
        if (!lists[i].empty()) grid.ShowField(names[i], true);
    }
}

void TWAGAddrListHandler::AddToAddressBook() {
    auto* contacts = owner_.GetServices().interfaces.Find<ContactWindows>();
    if (TXTRichTextEditor* edit = owner_.Grid().Editor(); contacts && edit)
        contacts->AddAddresses(edit, &owner_.Account(), ExpandNicknames(edit->Text()).toStdString());
}

}
