/*
 * Keeps the program's configuration objects, such as header fields, view modes, tabs and tag
 * labels, in one storage file. Open() loads them and then adds what is missing; each of its steps
 * first looks at what is there, so a further start does not add things twice. The lookups go
 * through the stored objects and return null if nothing fits, whereas the getters that return a
 * reference create the object when needed. Import() loads a second database and lays its objects
 * over their counterparts here.
 */
#include "store/config/ConfigDB.h"

#include <algorithm>
#include <tuple>

#include "core/Ascii.h"
#include "core/DataFiles.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "crypto/Hash.h"
#include "store/config/TextNames.h"

namespace mailer {

namespace {

// `kind` also serves as the initial order. `addressList` is enforced at each start, while
// `offered` only counts when the field is created.
struct StandardHeader {
    const char* name;
    std::int32_t kind;
    bool addressList, offered;
};

// The kinds are stored with the fields, so they must keep their numbers; the gaps are no reason to
// renumber them.
constexpr StandardHeader kStandardHeaders[] = {
    {"From", 0, true, true},
    {"Reply-to", 1, true, true},
    {"Sender", 2, true, true},
    {"Organization", 3, false, true},
    {"To", 4, true, true},
    {"CC", 5, true, true},
    {"BCC", 6, true, true},
    {"Subject", 7, false, true},
    {"X-Mailer", 8, false, false},
    {"Date", 9, false, false},
    {"Received", 10, false, false},
    {"Comments", 11, false, true},
    {"Message-ID", 12, false, false},
    {"References", 14, false, true},
    {"Return-path", 15, true, true},
    {"X-Message-Tags", 18, true, true},
};

// The view modes of a new installation besides the usual one. The filters ask for a time interval.
constexpr struct {
    // Used both as the mode's ident and as its caption text.
    const char* text;
    // Empty for a mode that gets no filter.
    const char* filter;
} kFirstViewModes[] = {
    {"vmDefThreadedView", ""},
    {"vmDefToday", "{0\r\n0`29`0`0\r\n}"},
    {"vmDefYesterday", "{0\r\n0`29`1`0\r\n}"},
    {"vmDefThisweek", "{0\r\n0`29`2`0\r\n}"},
};
constexpr std::int32_t kByThread = 1, kCreatedColumn = 5;

// Where the options keep the choice of a view mode for a kind of list; 0: there is no choice.
std::uint32_t OptionOf(ListKind kind) {
    switch (kind) {
        case ListKind::SearchResults:
            return 12010;
        case ListKind::Ticker:
            return 12001;
        case ListKind::SmallTicker:
            return 12050;
        case ListKind::AddressHistory:
            return 12020;
        case ListKind::MessageFile:
            return 12030;
        // For such kinds GetListKindViewMode() goes straight to the kind's own mode, and
        // SetListKindViewMode() refuses.
        default:
            return 0;
    }
}

// Compares exactly, including case, and returns the first match or null.
template <class Item>
Item* FindByText(const std::vector<Item*>& items, const Property<std::string>& property,
                 std::string_view text) {
    for (Item* item : items)
        if (item->Get(property) == text) return item;
    return nullptr;
}

// Compares the id with that of each listed class in turn and creates the one that matches. The
// result is null if none does.
template <class... Items>
std::unique_ptr<TStoredDC> MakeItem(std::uint32_t classId) {
    std::unique_ptr<TStoredDC> made;
    ((classId == Items::kClassId ? void(made = std::make_unique<Items>()) : void()), ...);
    return made;
}

}

TConfigDB::TConfigDB(StoredFiles& files, const std::filesystem::path& dataFolder)
    : TDCStorageAbstract(files, dataFolder / DataFiles::Config.Name(files.Enciphered())) {}

// The tag selects an arbitrary file instead of the one in the data folder; Import() uses it.
TConfigDB::TConfigDB(StoredFiles& files, std::filesystem::path file, ImportedFile)
    : TDCStorageAbstract(files, std::move(file)) {}

// A new stored class has to be added to this list. Import() uses the result without testing it for
// null.
std::unique_ptr<TStoredDC> TConfigDB::CreateByClassId(std::uint32_t classId) {
    return MakeItem<TRFCHeader, TViewMode, TMessageListTab, TOldMLTab, TOldMLTabsConverted, TMsgViewerProfile,
                    TCardFileLink, TConfirmationStorage, TSpellerConfigBlock, TConfigFolderSets, TTagLabel,
                    TConfigTagColors, TMiscOptions>(classId);
}

// The steps after loading run even if it failed, so that the standard fields and the usual view
// mode exist in any case. Only the result of loading is returned; PutAll() logs its own failures.
// The view modes come before the tabs, because the conversion looks modes up by ident.
Status TConfigDB::Open() {
    auto loaded = Load();
    AddHeaderFields();
    AddViewModes();
    ConvertOldTabs();
    return loaded;
}

// If storing fails, the objects are kept in unstored_. This relies on AddAll() leaving them in the
// vector when it returns an error.
void TConfigDB::PutAll(std::vector<std::unique_ptr<TStoredDC>> objects) {
    if (objects.empty()) return;
    if (auto added = AddAll(std::move(objects)); !added) {
        LogError("Config", added.error().text);
        std::move(objects.begin(), objects.end(), std::back_inserter(unstored_));
    }
}

// Fields are matched by name without regard to case. One that exists keeps its order and whether
// it is offered; only the address list flag is brought into line with the table.
void TConfigDB::AddHeaderFields() {
    std::vector<std::unique_ptr<TStoredDC>> missing;
    for (const StandardHeader& standard : kStandardHeaders) {
        if (TRFCHeader* present = FindHeaderItem(standard.name)) {
            if (present->Get(TRFCHeader::kAddressList) != standard.addressList)
                present->Set(TRFCHeader::kAddressList, standard.addressList);
            continue;
        }
        auto header = std::make_unique<TRFCHeader>();
        header->Set(TRFCHeader::kName, standard.name);
        header->Set(TRFCHeader::kAddressList, standard.addressList);
        header->Set(TRFCHeader::kOffered, standard.offered);
        header->Set(TRFCHeader::kOrder, standard.kind);
        header->Set(TRFCHeader::kKind, standard.kind);
        missing.push_back(std::move(header));
    }
    PutAll(std::move(missing));
}

void TConfigDB::AddViewModes() {
    if (FindViewModeByIdent(TViewMode::kDefaultIdent)) return;
    std::vector<std::unique_ptr<TStoredDC>> modes;
    // True only if there is no view mode at all. A database that merely lacks the usual mode gets
    // just that one back, so modes the user has deleted do not return.
    const bool first = ViewModes().empty();
    auto usual = std::make_unique<TViewMode>();
    usual->Set(TViewMode::kIdent, std::string(TViewMode::kDefaultIdent));
    modes.push_back(std::move(usual));
    for (const auto& [text, filter] : kFirstViewModes) {
        if (!first) break;
        auto mode = std::make_unique<TViewMode>();
        mode->Set(TViewMode::kIdent, text);
        mode->Set(TViewMode::kCaptionText, text);
        mode->Set(TViewMode::kThreading, kByThread);
        // The sort key belongs to a threading value, so it has to be set for the same one as in
        // the line before.
        mode->Set(TViewMode::SortKey(kByThread), kCreatedColumn);
        if (*filter) {
            mode->Set(TViewMode::kFilter, filter);
            mode->Set(TViewMode::kFilterOn, true);
        }
        modes.push_back(std::move(mode));
    }
    PutAll(std::move(modes));
}

// Turns tabs of the old class into new ones, once. The old objects stay; a TOldMLTabsConverted
// object records that the work is done.
void TConfigDB::ConvertOldTabs() {
    using Tab = TMessageListTab;
    // Each code stands for a pair of opposite filters. 245091 with a false kIsPositive gives a tab
    // with the caption of XtvReadFilter and the flag kRead.
    constexpr struct {
        std::int32_t code;
        TextId positive, negative;
        Property<bool> shows, hides;
    } kFilters[] = {
        {245091, NamedText::XtvUnreadFilter, NamedText::XtvReadFilter, Tab::kUnread, Tab::kRead},
        {245092, NamedText::XtvFlaggedFilter, NamedText::XtvUnflaggedFilter, Tab::kFlagged, Tab::kUnflagged},
        {245093, NamedText::XtvAttachFilter, NamedText::XtvNoAttachFilter, Tab::kWithAttachments,
         Tab::kWithoutAttachments},
        {245094, NamedText::XtvParkedFilter, NamedText::XtvUnparkedFilter, Tab::kParked, Tab::kUnparked}};
    // The folder choice that goes with a list in kFolders.
    constexpr std::int32_t kListedFolders = 3;

    const std::vector<TOldMLTab*> old = All<TOldMLTab>();
    // Without old tabs no marker is written, so tabs that come in later are still converted at the
    // next start.
    if (old.empty() || !All<TOldMLTabsConverted>().empty()) return;
    std::vector<std::unique_ptr<TStoredDC>> made;
    // The new tabs follow the present ones: with two of them, the first converted tab gets
    // position 2.
    std::int32_t position = static_cast<std::int32_t>(All<Tab>().size());
    // The returned reference stays valid while `made` grows, because the vector holds pointers and
    // the tabs themselves do not move.
    const auto add = [&](const std::string& caption) -> Tab& {
        auto tab = std::make_unique<Tab>();
        tab->Set(Tab::kCaption, caption);
        tab->Set(Tab::kPosition, position++);
        made.push_back(std::move(tab));
        return static_cast<Tab&>(*made.back());
    };
    for (const TOldMLTab* each : old) {
        const std::int32_t kind = each->Get(Tab::kKind);
        const std::int64_t folder = each->Get(TOldMLTab::kFolderId), unique = each->Get(TOldMLTab::kUniqueId);
        // A tab for a view mode that no longer exists matches none of the branches and is dropped.
        if (const TViewMode* mode = FindViewModeByIdent(each->Get(Tab::kViewMode));
            kind == TOldMLTab::ViewMode && mode) {
            Tab& tab = add(mode->GetCaption());
            tab.Set(Tab::kShowsViewMode, true);
            tab.Set(Tab::kViewMode, mode->Get(TViewMode::kIdent));
        } else if (kind == TOldMLTab::Folder && folder > 0 && unique > 0) {
            Tab& tab = add(each->Get(Tab::kCaption));
            tab.Set(Tab::kFolderChoice, kListedFolders);
            // Folder 5 with the unique number 7 is stored as "5:7".
            tab.Set(Tab::kFolders, std::to_string(folder) + ":" + std::to_string(unique));
        } else if (kind == TOldMLTab::QuickFilter) {
            const auto filter = std::ranges::find(kFilters, each->Get(TOldMLTab::kFilterCode),
                                                  [](const auto& entry) { return entry.code; });
            // Left before add() is called, so an unknown code leaves no gap in the positions.
            if (filter == std::end(kFilters)) continue;
            const bool isPositive = each->Get(TOldMLTab::kIsPositive);
            Tab& tab = add(GetLng(isPositive ? filter->positive : filter->negative));
            tab.Set(Tab::kQuickFlags, true);
            tab.Set(isPositive ? filter->shows : filter->hides, true);
        }
    }
    // Added even if no tab could be converted, and in one call with the new tabs, so that the next
    // start does not convert them again.
    made.push_back(std::make_unique<TOldMLTabsConverted>());
    PutAll(std::move(made));
}

// Sorts by scroll, then by order, then by kind. Fields that agree in all three keep their stored
// order.
std::vector<TRFCHeader*> TConfigDB::HeaderFields() const {
    std::vector<TRFCHeader*> fields = All<TRFCHeader>();
    const auto key = [](const TRFCHeader* field) {
        return std::tuple(field->Get(TRFCHeader::kScroll), field->Get(TRFCHeader::kOrder),
                          field->Get(TRFCHeader::kKind));
    };
    std::stable_sort(fields.begin(), fields.end(),
                     [&](const auto* a, const auto* b) { return key(a) < key(b); });
    return fields;
}

// Spaces around the wanted name are ignored, but not those in a stored name.
TRFCHeader* TConfigDB::FindHeaderItem(std::string_view name) const {
    for (TRFCHeader* field : All<TRFCHeader>())
        if (EqualNoCase(field->Get(TRFCHeader::kName), Trim(name))) return field;
    return nullptr;
}

// An unknown field counts as one without addresses.
bool TConfigDB::IsAddressHeaderField(std::string_view name) const {
    const TRFCHeader* field = FindHeaderItem(name);
    return field && field->Get(TRFCHeader::kAddressList);
}

// Leaves out the modes that belong to a kind of list. FindViewModeByIdent() searches this result,
// so it does not find them either.
std::vector<TViewMode*> TConfigDB::ViewModes() const {
    std::vector<TViewMode*> modes = All<TViewMode>();
    std::erase_if(modes, [](const TViewMode* mode) { return mode->Get(TViewMode::kOfListKind); });
    return modes;
}

TViewMode* TConfigDB::FindViewModeByIdent(std::string_view ident) const {
    return FindByText(ViewModes(), TViewMode::kIdent, ident);
}

// Creates and stores the mode if it is gone, so callers need no test for null.
TViewMode& TConfigDB::DefaultViewMode() {
    if (TViewMode* mode = FindViewModeByIdent(TViewMode::kDefaultIdent)) return *mode;
    auto mode = std::make_unique<TViewMode>();
    mode->Set(TViewMode::kIdent, std::string(TViewMode::kDefaultIdent));
    return Put(std::move(mode));
}

// The copy is not stored yet; the caller owns it and has to add it.
std::unique_ptr<TViewMode> TConfigDB::NewViewModeFrom(const TViewMode& mode, std::string_view name) const {
    auto copy = std::make_unique<TViewMode>();
    copy->AssignProperties(mode);
    // Otherwise the copy would carry the built-in caption text of its model besides its own name.
    copy->Remove(TViewMode::kCaptionText.number);
    copy->Set(TViewMode::kName, std::string(name));
    // The random part, 16 hexadecimal digits, keeps two modes of the same name apart.
    copy->Set(TViewMode::kIdent, std::string(name) + HexOfBytes(crypto::RandomBytes(8)));
    return copy;
}

// Prefers the shared mode chosen in the options. If the kind has no option, its own mode is
// wanted, or the chosen mode no longer exists, the kind's own mode is used, and made from the
// default mode the first time.
TViewMode& TConfigDB::GetListKindViewMode(ListKind kind) {
    if (const std::uint32_t option = OptionOf(kind)) {
        const TMiscOptions& options = Single<TMiscOptions>();
        if (!options.Get(TMiscOptions::OwnViewMode(option))) {
            const std::string ident = options.Get(TMiscOptions::SharedViewMode(option));
            if (TViewMode* shared = ident.empty() ? nullptr : FindViewModeByIdent(ident)) return *shared;
        }
    }
    const auto number = static_cast<std::int32_t>(kind);
    for (TViewMode* mode : All<TViewMode>())
        if (mode->Get(TViewMode::kOfListKind) && mode->Get(TViewMode::kListKind) == number) return *mode;
    auto own = NewViewModeFrom(DefaultViewMode(), "");
    // Replaces the random ident by one that is the same in every database, so that Import() can
    // match the modes of the same kind.
    own->Set(TViewMode::kIdent, "list-kind-" + std::to_string(number));
    own->Set(TViewMode::kListKind, number);
    // Hides the mode from ViewModes() and lets the loop above find it next time.
    own->Set(TViewMode::kOfListKind, true);
    return Put(std::move(own));
}

// Null for `shared` means that the kind uses its own mode. The ident of the last shared mode then
// stays in the options, unused.
Status TConfigDB::SetListKindViewMode(ListKind kind, const TViewMode* shared) {
    const std::uint32_t option = OptionOf(kind);
    if (!option) return Error(ErrorKind::Invalid, GetLng(NamedText::OnlyOwnViewMode));
    TMiscOptions& options = Single<TMiscOptions>();
    if (shared) options.Set(TMiscOptions::SharedViewMode(option), shared->Get(TViewMode::kIdent));
    options.Set(TMiscOptions::OwnViewMode(option), shared == nullptr);
    return Write(options);
}

// Tabs with equal positions keep their stored order.
std::vector<TMessageListTab*> TConfigDB::Tabs() const {
    std::vector<TMessageListTab*> tabs = All<TMessageListTab>();
    std::stable_sort(tabs.begin(), tabs.end(), [](const auto* a, const auto* b) {
        return a->Get(TMessageListTab::kPosition) < b->Get(TMessageListTab::kPosition);
    });
    return tabs;
}

// If several profiles have the keyword, the first stored one wins.
TMsgViewerProfile* TConfigDB::FindProfileByKeyword(std::string_view word) const {
    for (TMsgViewerProfile* profile : All<TMsgViewerProfile>())
        if (profile->HasKeyword(word)) return profile;
    return nullptr;
}

TTagLabel* TConfigDB::FindTagLabel(std::string_view name) const {
    const std::string folded = FoldCase(name);
    for (TTagLabel* label : All<TTagLabel>())
        if (FoldCase(label->Get(TTagLabel::kName)) == folded) return label;
    return nullptr;
}

// `name` is the name the label had so far, and `label` may bring a new one, which makes this a
// rename. With an empty or unknown name a new label is added.
Status TConfigDB::StoreTagLabel(std::string_view name, const TTagLabel& label) {
    if (TTagLabel* present = name.empty() ? nullptr : FindTagLabel(name)) {
        present->AssignProperties(label);
        return Write(*present);
    }
    auto copy = std::make_unique<TTagLabel>();
    copy->AssignProperties(label);
    auto added = Add(std::move(copy));
    return added ? Status() : added.error();
}

// What an imported object takes the place of: nothing for a new one.
TStoredDC* TConfigDB::CounterpartOf(const TStoredDC& imported) {
    switch (imported.ClassId()) {
        case TRFCHeader::kClassId:
            return FindHeaderItem(imported.Get(TRFCHeader::kName));
        case TViewMode::kClassId:
            // Searches all modes and not just ViewModes(), so that a kind's own mode, such as
            // "list-kind-" with its number, is replaced and not doubled.
            return FindByText(All<TViewMode>(), TViewMode::kIdent, imported.Get(TViewMode::kIdent));
        case TCardFileLink::kClassId:
            return FindByText(All<TCardFileLink>(), TCardFileLink::kName, imported.Get(TCardFileLink::kName));
        case TConfirmationStorage::kClassId:
            // There is one object of this class, as of the others fetched with Single(), so the
            // import overwrites it.
            return &Single<TConfirmationStorage>();
        case TSpellerConfigBlock::kClassId:
            return &Single<TSpellerConfigBlock>();
        case TConfigFolderSets::kClassId:
            return &Single<TConfigFolderSets>();
        case TConfigTagColors::kClassId:
            return &Single<TConfigTagColors>();
        case TMiscOptions::kClassId:
            return &Single<TMiscOptions>();
        case TTagLabel::kClassId:
            return FindTagLabel(imported.Get(TTagLabel::kName));
        case TMsgViewerProfile::kClassId:
            return FindByText(All<TMsgViewerProfile>(), TMsgViewerProfile::kName,
                              imported.Get(TMsgViewerProfile::kName));
        case TMessageListTab::kClassId:
            // Tabs have no ident, so SameTab() decides.
            for (TMessageListTab* tab : All<TMessageListTab>())
                if (tab->SameTab(static_cast<const TMessageListTab&>(imported))) return tab;
            return nullptr;
        // Objects of other classes, such as old tabs, are added as new ones.
        default:
            return nullptr;
    }
}

// Reads the file into a database of its own, so one that cannot be loaded changes nothing here.
Status TConfigDB::Import(StoredFiles& files, const std::filesystem::path& file) {
    TConfigDB other(files, file, ImportedFile());
    if (auto loaded = other.Load(); !loaded) return loaded;
    std::vector<std::unique_ptr<TStoredDC>> added;
    for (const TStoredDC* imported : other.Objects()) {
        TStoredDC* present = CounterpartOf(*imported);
        if (!present) {
            // Collected and added after the loop, so CounterpartOf() does not compare later
            // objects with these.
            added.push_back(CreateByClassId(imported->ClassId()));
            present = added.back().get();
        }
        present->AssignProperties(*imported);
        // Marks the object for WriteChanged() below.
        present->SetModified(true);
    }
    // The changed objects are written first; if that fails, the new ones are not added.
    if (auto written = WriteChanged(); !written) return written;
    if (added.empty()) return {};
    auto stored = AddAll(std::move(added));
    return stored ? Status() : stored.error();
}

}
