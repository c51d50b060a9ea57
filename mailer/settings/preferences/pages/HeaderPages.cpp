/*
 * Builds two preferences pages: one lists, edits, adds, deletes and reorders header fields, the
 * other picks colours and font of the header pane beside a live sample. Both work on copies made
 * when the page is built, a ConfigList for the fields and a settings container for the rest, and
 * hand them over in Commit. The field editor gets references into the first page's copies and
 * writes to them only after it was accepted. Each change of the field list ends in Show, which
 * regroups the fields, refills the table and restores the selection.
 */
#include <QComboBox>
#include <QLineEdit>
#include <QTabWidget>
#include <algorithm>

#include "core/Ascii.h"
#include "message/rfc822/HeaderName.h"
#include "settings/preferences/ItemList.h"
#include "settings/preferences/pages/ConfigList.h"
#include "settings/preferences/pages/Pages.h"
#include "store/config/HeaderOptions.h"
#include "ui/base/Colors.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/headergrid/HeaderEditorItems.h"

// The pages Message Headers and Header Layout, and the editor of a header field.
namespace mailer::preferences {
namespace {

using namespace rows;

// Names that a field of the user may not take. IsOneOf ignores letter case, so Content-Type is
// refused just like content-type.
constexpr std::string_view kReservedNames[] = {"mime-version",
                                               "content-type",
                                               "x-priority",
                                               "priority",
                                               "content-description",
                                               "content-transfer-encoding",
                                               "content-md5",
                                               "content-id",
                                               "content-location",
                                               "content-disposition",
                                               "x-mailer"};

bool IsOneOf(std::string_view name, std::span<const std::string_view> names) {
    return std::ranges::any_of(names, [name](std::string_view each) { return EqualNoCase(each, name); });
}

// Trims first and then drops one colon, so both `Subject:` and `Subject: ` give `Subject`. A
// caller that wants the colon adds it again.
QString CaptionOf(const TRFCHeader& field) {
    const QString caption = ToQt(field.GetCaption()).trimmed();
    return caption.endsWith(u':') ? caption.chopped(1) : caption;
}

// The two text rows have no property, so THeaderEd fills and stores them itself. The check boxes
// name the property they stand for.
constexpr PageRow kFieldRows[] = {
    Plain(PageRow::Text, "eName", NamedText::PgDisplayThisHeader),
    Plain(PageRow::Text, "eHandle", NamedText::PgRfcNameAs),
    Check("cbAddrList", NamedText::PgThisFieldAddress, TRFCHeader::kAddressList),
    Check("cbEditor", NamedText::PgAllowEditThis, TRFCHeader::kOffered),
    Check("cbScroll", NamedText::PgDisplayThisField, TRFCHeader::kScroll),
};
constexpr PageRow kHistoryRows[] = {
    Check("cbHistory", NamedText::PgTrackHistoryThis, HeaderOption::History),
    Under("cbHistory",
          Check("cbAutocompleteHistory", NamedText::PgCompleteAutomatically, HeaderOption::InlineCompletion)),
    Under("cbHistory",
          Check("cbSuggestHistory", NamedText::PgDisplaySuggestionList, HeaderOption::Suggestions)),
};
constexpr TextId kSources[] = {NamedText::PgInputHistory, NamedText::PgDefaultAddressBook,
                               NamedText::PgAllAddressBooks, NamedText::PgHistoryDefaultAddress,
                               NamedText::PgHistoryAllAddress};
// HeadersPage::Commit walks this table too, to find the settings it has to pass on. A row added
// here with a property is therefore committed without further code.
constexpr PageRow kAddressRows[] = {
    Plain(PageRow::Note, "lCommon", NamedText::PgTheseAreCommon),
    Check("cbSeparateAddrHistory", NamedText::PgUseSeparateHistory, kSetting<"Separate Address History">),
    Check("cbAddrSuggest", NamedText::PgDisplayListSuggestions, kSetting<"Address Suggestions">),
    Beside("cbAddrSuggest", Combo("cbSuggestSource", {}, kSetting<"Address Suggestion Source">, kSources)),
    Check("cbAutocompleteAddress", NamedText::PgCompleteAddressesAutomatically,
          kSetting<"Autocomplete Enabled">),
    Beside("cbAutocompleteAddress", Combo("cbACSource", {}, kSetting<"AutoComplete Source">, kSources)),
};

// Edits a header field, and the settings that are common to all address fields. Only OK changes them.
class THeaderEd final : public PageSection {
public:
    // `all` may contain the field itself.
    THeaderEd(Services& services, QWidget* owner, TRFCHeader& field, const std::vector<TRFCHeader>& all,
              TDataContainer& settings)
        : PageSection(services, "tsGeneral", kFieldRows),
          dialog_(owner, "HeaderEd", Lng(NamedText::PgEditHeaderField)),
          field_(field),
          settings_(settings),
          filled_(WithHeaderOptions(field)) {
        book_->setObjectName("Book");
        // The order of the tabs must match kHistoryTab and kAddressTab, and the general page has
        // to be tab 0, which CheckHeaderField brings forward when it refuses a name.
        book_->addTab(page_, Lng(Text::General));
        book_->addTab(history_, Lng(NamedText::PgEditing));
        // The two editing tabs can share a title because they are not shown together: the history
        // tab needs cbAddrList unticked, this one needs it ticked.
        book_->addTab(addresses_, Lng(NamedText::PgEditing));
        dialog_.Add(book_);
        AddHelpButton(dialog_, services);
        // The lambda keeps a reference to `all`, so that vector must outlive the dialog. Fields
        // that are not user-defined skip the check, as their name and caption are read-only here.
        dialog_.canAccept = [this, &all] { return !IsOwn() || CheckHeaderField(all); };
        page_->Fill(filled_);
        history_->Fill(filled_);
        addresses_->Fill(settings);
        NameControls(*addresses_, kAddressRows);
        // The caption of a user's field is shown as stored, because Run saves it from this edit.
        // For other fields it is only displayed, so CaptionOf may shorten it.
        name_.setText(IsOwn() ? ToQt(field.Get(TRFCHeader::kCaption)) : CaptionOf(field));
        handle_.setText(ToQt(field.Get(TRFCHeader::kName)));
        handle_.setMinimumWidth(handle_.fontMetrics().averageCharWidth() * 30);
        for (QLineEdit* edit : {&name_, &handle_}) edit->setReadOnly(!IsOwn());
        for (const char* box : {"cbAddrList", "cbEditor"}) page_->SetEnabled(box, IsOwn());
        Follow([this] {
            constexpr std::string_view kSenders[] = {"From", "Reply-To"};
            // From and Reply-To get no address tab, even with both boxes ticked, unless the field
            // is user-defined.
            const bool isSender = !IsOwn() && IsOneOf(field_.Get(TRFCHeader::kName), kSenders);
            book_->setTabVisible(kHistoryTab, IsChecked("cbEditor") && !IsChecked("cbAddrList"));
            book_->setTabVisible(kAddressTab, IsChecked("cbEditor") && IsChecked("cbAddrList") && !isSender);
        });
        // Name, caption and two of the boxes are locked for a field that is not user-defined, so
        // the dialog opens on its editing tab when one is visible.
        for (const int tab : {kHistoryTab, kAddressTab})
            if (!IsOwn() && book_->isTabVisible(tab)) book_->setCurrentIndex(tab);
        book_->setMinimumSize(book_->sizeHint()); // The fields must not be squeezed.
        if (IsOwn()) name_.setFocus();
    }

    bool Run() {
        if (!dialog_.Run()) return false;
        // Starting from `filled_` keeps entries that no control shows, and makes the comparison
        // below find just the user's changes.
        TDataContainer edited = filled_;
        page_->Store(edited);
        // With cbAddrList ticked the history tab is hidden, and what its boxes say is not taken
        // over.
        if (!IsChecked("cbAddrList")) history_->Store(edited);
        // Compares with `filled_` rather than `field_`: a value that came from WithHeaderOptions
        // and was left alone is not written into the field.
        for (const auto& [id, value] : edited.Entries())
            if (!filled_.Find(id) || *filled_.Find(id) != value) field_.SetValue(id, value);
        if (IsOwn()) {
            // CheckHeaderField has already put the name back into the edit without outer spaces
            // and closing colons, so it can be stored as it stands.
            field_.Set(TRFCHeader::kName, handle_.text().toStdString());
            field_.Set(TRFCHeader::kCaption, name_.text().trimmed().toStdString());
        }
        // In HeadersPage this container is the page's own copy, so the common address settings
        // still wait there for Commit.
        addresses_->Store(settings_);
        return true;
    }

private:
    static constexpr int kHistoryTab = 1, kAddressTab = 2;

    bool IsOwn() const { return field_.Get(HeaderOption::UserDefined); }

    // Returns true when the name and caption may be stored. The tests run in order and stop at the
    // first refusal, so the user deals with one problem at a time.
    bool CheckHeaderField(const std::vector<TRFCHeader>& all) {
        // Removes colons and spaces from the end in turn: `X-Test : :` becomes `X-Test :` and then
        // `X-Test`.
        QString text = handle_.text().trimmed();
        while (text.endsWith(u':')) text = text.chopped(1).trimmed();
        handle_.setText(text);
        const std::string name = text.toStdString();
        const auto refuse = [this](QLineEdit& edit, const QString& why) {
            // Both edits are on tab 0. Without the switch, a refusal could concern an edit that is
            // hidden behind another tab.
            book_->setCurrentIndex(0);
            return Refuse(edit, why);
        };
        if (IsOneOf(name, kReservedNames)) return refuse(handle_, Lng(Text::ThisRFCHeaderIsUsed));
        // An empty display name is refused, but the field name is filled in as a proposal. With
        // `X-Test` as the name, a second OK passes this test.
        if (name_.text().trimmed().isEmpty()) {
            name_.setText(text);
            return refuse(name_, Lng(Text::TheDisplayNameMustBe));
        }
        if (name.empty()) return refuse(handle_, Lng(Text::AHeaderFieldMustBe));
        if (!IsValidHeaderName(name)) return refuse(handle_, Lng(NamedText::PgRfcNameMay));
        // The field is told from the others by its address, so it must be passed as the element of
        // `all` itself and not as a copy. A new field is not in `all` yet and is compared with
        // each entry.
        for (const TRFCHeader& other : all)
            if (&other != &field_ && EqualNoCase(other.Get(TRFCHeader::kName), name))
                return refuse(handle_, Lng(Text::AHeaderFieldWithThe, CaptionOf(other)));
        return true;
    }

    OkCancelDialog dialog_;
    TRFCHeader& field_;
    TDataContainer& settings_;
    // What the controls were filled from; Run measures the user's changes against it.
    const TDataContainer filled_;
    QTabWidget* const book_ = new QTabWidget;
    SettingsPage* const history_ = new SettingsPage("tsEdit", kHistoryRows, services_.secrets);
    SettingsPage* const addresses_ = new SettingsPage("tsAddrEdit", kAddressRows, services_.secrets);
    // The base class has made the general page by now, so its edits can be looked up here, before
    // the constructor body uses them.
    QLineEdit& name_ = Get<QLineEdit>("eName");
    QLineEdit& handle_ = Get<QLineEdit>("eHandle");
};

constexpr PageRow kListRows[] = {Plain(PageRow::Custom, "pnHeaders")};

class HeadersPage final : public DisplaySection {
public:
    explicit HeadersPage(Services& services) : DisplaySection(services, "tsHeaders", kListRows) {
        list_->AddAction({"bAddHeader", NamedText::PgAddLabel, Qt::Key_Insert, [this](int) { Add(); }});
        list_->AddAction(
            {"bEditHeader", NamedText::PgEditLabel, Qt::Key_Return,
             [this](int row) {
                 // The editor changes the list item in place. After a cancel the item is as
                 // before, and the table needs no refill.
                 if (THeaderEd(services_, page_, fields_.items[row], fields_.items, edited_).Run()) Show(row);
             },
             ItemList::AnyRow});
        list_->AddAction({"bDelHeader", NamedText::PgDelete, Qt::Key_Delete,
                          [this](int row) {
                              // After the erase, `row` is the index of the field that followed. If
                              // the last one was deleted, Show moves the selection to the new last
                              // field.
                              fields_.items.erase(fields_.items.begin() + row);
                              Show(row);
                          },
                          [this](int row) { return fields_.items[row].Get(HeaderOption::UserDefined); }});
        list_->AddMoveActions(
            "bMoveHeaderUp", NamedText::PgMoveUp, "bMoveHeaderDown", NamedText::PgMoveDown,
            [this](int from, int to) {
                std::swap(fields_.items[from], fields_.items[to]);
                Show(to);
            },
            [this](int from, int to) {
                // Only neighbours of the same group may trade places. Show puts the scrollable
                // fields last again, which would undo a swap across that border.
                return fields_.items[from].Get(TRFCHeader::kScroll) ==
                       fields_.items[to].Get(TRFCHeader::kScroll);
            });
        Show(0);
    }

    Status Commit(TDataContainer& settings) override {
        // Takes over the settings of the address rows alone. Passing on all of `edited_` would
        // write back old copies of settings that other pages may have changed. A row without a
        // property, such as lCommon, looks up 0.
        for (const PageRow& row : kAddressRows)
            if (const std::uint32_t id = row.property ? row.property->number : 0;
                const auto* value = edited_.Find(id))
                settings.SetValue(id, *value);
        // The fields are stored through the configuration database and not through `settings`, so
        // their change has to be noted separately.
        changedSettings_ = fields_.IsChanged();
        return fields_.Store(TRFCHeader::kOrder);
    }

private:
    void Add() {
        TRFCHeader field;
        // UserDefined unlocks name and caption in THeaderEd and later permits deletion. The other
        // two flags are just starting values that the user can untick.
        for (const auto& flag : {TRFCHeader::kOffered, TRFCHeader::kScroll, HeaderOption::UserDefined})
            field.Set(flag, true);
        field.Set(TRFCHeader::kKind, TRFCHeader::kKind.defaultValue);
        // The field is still a local object, so a cancel simply drops it and the list stays
        // untouched.
        if (!THeaderEd(services_, page_, field, fields_.items, edited_).Run()) return;
        fields_.items.push_back(field);
        // The size is one past the last index, and Show limits it: with five fields after the
        // insertion, 5 becomes 4, the new one.
        Show(int(fields_.items.size()));
    }

    // The scrollable fields come last, as they do in the header pane.
    void Show(int selected) {
        std::vector<TRFCHeader>& items = fields_.items;
        // The name is remembered because the regrouping below can move the row. If B is selected
        // in A, B, C and only B scrolls, the order becomes A, C, B and the selection has to go
        // from 1 to 2.
        const std::string name =
            items[std::min<std::size_t>(selected, items.size() - 1)].Get(TRFCHeader::kName);
        // A stable partition is needed to keep the user's own order within each of the two groups.
        std::ranges::stable_partition(
            items, [](const TRFCHeader& field) { return !field.Get(TRFCHeader::kScroll); });
        const auto found = std::ranges::find(
            items, name, [](const TRFCHeader& field) { return field.Get(TRFCHeader::kName); });
        std::vector<QStringList> rows;
        for (const TRFCHeader& field : fields_.items)
            rows.push_back({CaptionOf(field), ToQt(field.Get(TRFCHeader::kName)),
                            YesOrNo(field.Get(TRFCHeader::kAddressList)),
                            YesOrNo(field.Get(TRFCHeader::kOffered)),
                            YesOrNo(field.Get(TRFCHeader::kScroll))});
        list_->SetRows(rows, int(found - items.begin()));
    }

    ConfigList<TRFCHeader> fields_{services_.config, services_.config.HeaderFields()};
    // Collects the common address settings from each accepted editor, so a second edit starts from
    // the result of the first.
    TDataContainer edited_ = services_.settings.Copy();
    ItemList* const list_ =
        Put("pnHeaders",
            new ItemList("lvHeaders", {NamedText::PgDisplayAs, NamedText::PgRfcName, NamedText::PgAddressList,
                                       NamedText::PgEditor, NamedText::PgScroll}));
};

// The index is the pane number used throughout HeaderLayoutPage: 0 for the viewer, 1 for the
// editor, in SettingOf as well as in `grids_`.
constexpr TextId kPanes[] = {NamedText::PgViewer, NamedText::PgEditor};
// In the order of HeaderColor.
constexpr TextId kColorItems[] = {NamedText::PgFieldNameText,     NamedText::PgFieldNameBackground,
                                  NamedText::PgFieldValueText,    NamedText::PgFieldValueBackground,
                                  NamedText::PgSelectedFieldText, NamedText::PgSelectedFieldBackground,
                                  NamedText::PgHotLinkText,       NamedText::PgFieldSeparator,
                                  NamedText::PgFieldNameGradient, NamedText::PgFieldValueGradient};
constexpr auto kHeaderFont = PropertyTable(kSetting<"Font Header Size">);
constexpr PageRow kLayoutRows[] = {
    {.kind = PageRow::Combo,
     .name = "cbHdrViewer",
     .caption = NamedText::PgSampleHeaderIn,
     .choices = kPanes},
    {.kind = PageRow::Combo, .name = "cbHdrColourItem", .caption = NamedText::PgItem, .choices = kColorItems},
    Plain(PageRow::Color, "cbHdrColour", NamedText::PgColour),
    {.kind = PageRow::Font,
     .name = "bHeaderFont",
     .caption = NamedText::PgFont,
     .property = PropertyInfo(kSetting<"Font Header">),
     .more = kHeaderFont},
    Heading("lPreview", NamedText::PgPreview),
    Plain(PageRow::Custom, "pnSample"),
};

// A row has either addresses or a text. Null `addresses` makes the constructor use `text`, with
// the caption put into it, and show the row as a plain field.
struct SampleRow {
    const char* name;
    const char* addresses = nullptr;
    TextId text = {};
};
constexpr SampleRow kSampleRows[] = {
    {.name = "From", .addresses = "Ann Archer <ann@example.com>"},
    {.name = "To", .addresses = "Ben Baker <ben@example.net>, Cleo Carter <cleo@example.org>"},
    {.name = "Reply-to", .addresses = "Dan Draper <dan@example.com>"},
    {.name = "CC", .addresses = "Eve Ellis <eve@example.net>"},
    {.name = "BCC", .addresses = "Finn Fisher <finn@example.org>"},
    {.name = "Subject", .text = Text::SampleTextInTheHeader},
    {.name = "Comments", .text = Text::TheHeaderFieldIsBeing},
};

class HeaderLayoutPage final : public DisplaySection {
public:
    explicit HeaderLayoutPage(Services& services) : DisplaySection(services, "tsHeaderLook", kLayoutRows) {
        for (TXTHeaderViewerItems* grid : grids_) {
            grid->setObjectName("xtHeader");
            grid->setAccessibleName(Lng(NamedText::PgPreview));
            grid->BeginItemsUpdate();
            for (const SampleRow& row : kSampleRows) {
                // The sample shows the user's own caption where the field is configured, and the
                // plain name otherwise.
                const TRFCHeader* field = services.config.FindHeaderItem(row.name);
                const QString caption = field ? CaptionOf(*field) : row.name;
                grid->AddField({.name = row.name,
                                .caption = caption + u':',
                                .text = row.addresses ? row.addresses : Lng(row.text, caption),
                                .isAddrList = row.addresses != nullptr});
            }
            grid->EndItemsUpdate();
        }
        connect(&color_, &ColorButton::Chosen, this, [this](const QColor& color) {
            colors_.Set(SettingOf(Pane(), Item()), StoredColorOf(color));
            ShowSample();
        });
        for (const char* box : {"cbHdrViewer", "cbHdrColourItem"})
            connect(&Get<QComboBox>(box), &QComboBox::currentIndexChanged, this, [this] { ShowSample(); });
        connect(&Get<FontButton>("bHeaderFont"), &FontButton::Chosen, this, [this] { ShowSample(); });
        ShowSample();
    }

    Status Commit(TDataContainer& settings) override {
        // The base class stores the rows that have a property, here the font. The colour controls
        // are unbound, so the loop below adds their values.
        std::ignore = PageSection::Commit(settings);
        // Covers both panes, as the user may have changed colours in one before switching to the
        // other. `|=` keeps a change that was noted earlier.
        for (int pane = 0; pane < std::ssize(kPanes); ++pane)
            for (int item = 0; item < kHeaderColors; ++item)
                changedSettings_ |=
                    SetIfChanged(settings, SettingOf(pane, item), colors_.Get(SettingOf(pane, item)));
        return {};
    }

private:
    // The settings count from 1 while the items count from 0: item 0 of the editor pane is `Header
    // Pane/EditorColor#1`.
    static Property<std::int32_t> SettingOf(int pane, int item) {
        return Numbered(
            pane == 0 ? kSetting<"Header Pane/ViewerColor#%d"> : kSetting<"Header Pane/EditorColor#%d">,
            item + 1);
    }
    int Pane() const { return Get<QComboBox>("cbHdrViewer").currentIndex(); }
    int Item() const { return Get<QComboBox>("cbHdrColourItem").currentIndex(); }

    void ShowSample() {
        TXTHeaderViewerItems& grid = *grids_[Pane()];
        // The two sample grids share one place, so the other one has to go: pane 0 hides grid 1
        // and the reverse.
        grids_[1 - Pane()]->hide();
        grid.show();
        for (int item = 0; item < kHeaderColors; ++item)
            grid.Columns().SetColor(HeaderColor(item), ColorOfStored(colors_.Get(SettingOf(Pane(), item))));
        auto& font = Get<FontButton>("bHeaderFont");
        // The font row has settings for name and size only. Passing just these two drops a chosen
        // style, so the sample does not promise what would not be stored.
        font.SetChoice({font.Choice().name, font.Choice().size});
        grid.setFont(font.Choice().AppliedTo(page_->font()));
        // The built-in colour depends on the pane and the item, so the button gets a new default
        // along with the colour on each call.
        color_.SetDefaultColor(grid.Columns().GetBuiltInColor(HeaderColor(Item())));
        color_.SetColor(ColorOfStored(colors_.Get(SettingOf(Pane(), Item()))));
    }

    // Chosen colours of both panes stay here until Commit.
    TDataContainer colors_ = services_.settings.Copy();
    ColorButton& color_ = Get<ColorButton>("cbHdrColour");
    TXTHeaderViewerItems* const grids_[2] = {Put("pnSample", new TXTHeaderViewerItems),
                                             Put("pnSample", new TXTHeaderEditorItems)};
};

}

Section MakeHeadersPage(Session& session) { return std::make_unique<HeadersPage>(session.services); }
Section MakeHeaderLayoutPage(Session& session) {
    return std::make_unique<HeaderLayoutPage>(session.services);
}

}
