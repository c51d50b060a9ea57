/*
 * Lets the user choose the preferred character sets, edit custom tables and pick the code page for
 * old text. The constructor merges the built-in sets and the custom tables into one vector, and
 * Show() sorts it and rebuilds the list from it. Row n of the list therefore stands for element n
 * of the vector, on which the button actions and the check box handler rely. Edits stay in this
 * object until Commit(), which writes the parts that were changed.
 */
#include <QComboBox>
#include <QHeaderView>
#include <QTreeWidget>
#include <algorithm>
#include <set>

#include "core/Ascii.h"
#include "message/charsets/CharsetNames.h"
#include "settings/preferences/ItemList.h"
#include "settings/preferences/pages/Pages.h"
#include "settings/preferences/pages/TableEditor.h"
#include "store/config/Workplace.h"
#include "ui/dialogs/Confirm.h"

namespace mailer::preferences {
namespace {

using namespace rows;

constexpr std::int32_t kDefaultScript = 1;

constexpr PageRow kRows[] = {
    Plain(PageRow::Note, "lChecked", NamedText::PgCheckedCharacterSets),
    Plain(PageRow::Custom, "pnTables"),
    Plain(PageRow::Combo, "cbLegacyCodePage", NamedText::PgReadOldText),
};

// Charsets are compared by address here and below, as FindCharset() returns pointers to shared
// objects.
bool IsLegacyCandidate(const Charset& charset) {
    return !charset.IsUserTable() && charset.IsAvailable() && charset.IsAsciiCompatible() &&
           NamesEncoding(&charset) && charset.CodePage() != 0 && &charset != &Utf8Charset();
}

class CharsetsPage final : public DisplaySection {
public:
    explicit CharsetsPage(Services& services) : DisplaySection(services, "tsXLAT", kRows) {
        std::set<const Charset*> preferred;
        for (const CharsetMenuItem& item : BuildCharsetMenuList(services.settings.Get<"XLT/Displayed">()))
            preferred.insert(item.charset);
        // Custom tables are left out here, because the next loop adds them with their contents and
        // marks them as custom.
        for (const Charset* charset : AllCharsets())
            if (!charset->IsUserTable() && charset->IsAvailable())
                entries_.push_back({{.name = charset->Name(),
                                     .description = charset->DisplayText(),
                                     .decode = {},
                                     .encode = {}},
                                    false,
                                    preferred.contains(charset)});
        for (const UserCharset& table : services.workplace.LoadUserCharsets())
            entries_.push_back({table, true, preferred.contains(FindCharset(table.name))});

        const auto isCustom = [this](int row) { return entries_[row].isCustom; };
        list_->AddAction({"bAddXLAT", NamedText::PgAdd, Qt::Key_Insert, [this](int) { Add(); }});
        list_->AddAction({"bEditXLAT", NamedText::PgEdit, Qt::Key_Return,
                          [this](int row) {
                              if (Edit(entries_[row].table)) Show(entries_[row].table.name);
                          },
                          isCustom});
        list_->AddAction(
            {"bDeleteXLAT", NamedText::PgDelete, Qt::Key_Delete, [this](int row) { Delete(row); }, isCustom});
        // Copies a tick into the entry at once, so that it survives the next rebuild of the list.
        connect(&list_->View(), &QTreeWidget::itemChanged, this, [this](QTreeWidgetItem* item) {
            entries_[list_->View().indexOfTopLevelItem(item)].isPreferred =
                item->checkState(0) == Qt::Checked;
        });
        list_->View().header()->setSectionResizeMode(1, QHeaderView::Fixed);
        list_->View().setColumnWidth(1, page_->fontMetrics().averageCharWidth() * 22);
        Show({});
        // The names are joined in the order of the entries, so they are recorded after Show() has
        // sorted them. Taken earlier, they could differ from an untouched page.
        shownNames_ = PreferredNames();
        ListCodePages();
    }

    Status Commit(TDataContainer& settings) override {
        // Compared with what was shown, not with the stored text, which may list the same names in
        // another order.
        if (PreferredNames() != shownNames_)
            changedSettings_ |= SetIfChanged(settings, kSetting<"XLT/Displayed">, PreferredNames());
        // A stored code page that is not offered shows as the first item. Comparing the index
        // keeps that stored value until the user picks another item.
        if (legacy_.currentIndex() != shownLegacy_)
            changedSettings_ |= SetIfChanged(settings, kSetting<"XLT/Legacy code page">,
                                             legacy_.currentData().toString().toStdString());
        if (!areTablesChanged_) return {};
        changedSettings_ = true;
        std::vector<UserCharset> tables;
        for (const Entry& entry : entries_)
            if (entry.isCustom) tables.push_back(entry.table);
        // The running program gets the tables first; the result of storing them is what the caller
        // sees.
        SetUserCharsets(tables);
        return services_.workplace.StoreUserCharsets(tables);
    }

private:
    struct Entry {
        UserCharset table; // A built-in one has only its two names.
        bool isCustom, isPreferred;
    };

    // Runs after Show(), so the items come in sorted order. The first item has no name behind it
    // and stays selected if the stored code page is not among the candidates.
    void ListCodePages() {
        // Keeps a long description from widening the page.
        legacy_.setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
        legacy_.setMinimumContentsLength(28);
        legacy_.addItem(Lng(NamedText::PgUsualForMy), QString());
        const Charset* chosen = FindCharset(services_.settings.Get<"XLT/Legacy code page">());
        for (const Entry& entry : entries_) {
            const Charset* charset = FindCharset(entry.table.name);
            if (!charset || !IsLegacyCandidate(*charset)) continue;
            // The count before adding is the index of the item about to be added: 1 for the first
            // candidate, after the general item.
            if (charset == chosen) shownLegacy_ = legacy_.count();
            legacy_.addItem(ToQt(entry.table.description), ToQt(entry.table.name));
        }
        legacy_.setCurrentIndex(shownLegacy_);
    }

    std::string PreferredNames() const {
        std::vector<std::string> names;
        for (const Entry& entry : entries_)
            if (entry.isPreferred) names.push_back(entry.table.name);
        return Join(names, "\\");
    }

    // `selected` is a copy, because sorting moves the entries.
    void Show(const std::string selected) {
        std::ranges::stable_sort(
            entries_, {}, [](const Entry& entry) { return ToQt(entry.table.description).toCaseFolded(); });
        std::vector<QStringList> rows;
        // Without a match the row number is kept. After deleting the last of 8 rows, 7 is asked
        // for, and SetRows() takes the nearest, 6.
        int current = list_->Current();
        for (const Entry& entry : entries_) {
            if (entry.table.name == selected) current = int(rows.size());
            rows.push_back({ToQt(entry.table.description), ToQt(entry.table.name),
                            entry.isCustom ? Lng(Text::Yes) : QString()});
        }
        list_->SetRows(rows, current);
        // Setting a check state emits itemChanged, which would run the handler that writes to the
        // entries. The model is not blocked, so the view still updates.
        const QSignalBlocker quiet(list_->View());
        for (int row = 0; const Entry& entry : entries_)
            list_->Row(row++).setCheckState(0, entry.isPreferred ? Qt::Checked : Qt::Unchecked);
    }

    // Edits the table in place and returns whether the dialog was accepted. The callback tells it
    // which names are taken. Built-in sets are asked for separately, since unavailable ones are
    // not in the entries. Custom tables are judged by the entries alone, so the name of one just
    // deleted is free before Commit().
    bool Edit(UserCharset& table) {
        const bool isEdited = EditCharsetTable(services_, page_, table, [this](const std::string& name) {
            const Charset* known = FindCharset(name);
            return (known && !known->IsUserTable()) || std::ranges::any_of(entries_, [&](const Entry& entry) {
                       return EqualNoCase(entry.table.name, name);
                   });
        });
        areTablesChanged_ |= isEdited;
        list_->View().setFocus();
        return isEdited;
    }

    void Add() {
        UserCharset table;
        table.fontCharset = kDefaultScript;
        if (!Edit(table)) return;
        // A new table starts out as custom and preferred.
        entries_.push_back({table, true, true});
        Show(table.name);
    }

    void Delete(int row) {
        if (!AskToConfirm(page_, FormatText(Text::OKToDeleteXlatTable, entries_[row].table.description),
                          Buttons::OkCancel, Answer::Cancel))
            return;
        entries_.erase(entries_.begin() + row);
        areTablesChanged_ = true;
        Show({});
    }

    std::vector<Entry> entries_;
    // This initialiser runs after the base class has made the page and before the constructor
    // body, which fills the list.
    ItemList* const list_ =
        Put("pnTables",
            new ItemList("lXTables", {Text::NameCaption, NamedText::PgIetfName, NamedText::PgCustom}));
    QComboBox& legacy_ = Get<QComboBox>("cbLegacyCodePage");
    std::string shownNames_;
    int shownLegacy_ = 0;
    bool areTablesChanged_ = false;
};

}

Section MakeCharsetsPage(Session& session) { return std::make_unique<CharsetsPage>(session.services); }

}
