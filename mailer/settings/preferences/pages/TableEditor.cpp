/*
 * Runs the dialog that edits a user-defined character set: its names and code page on the first
 * tab, and one byte table for each direction on the other two. Each TableGrid holds a working copy
 * of its table and shows it in the character set that ShowCodePage picks from the first tab. Files
 * can be loaded into and saved from a grid at any time. The caller's UserCharset is written only
 * after the dialog is accepted, when Run gathers the fields and both grids.
 */
#include "settings/preferences/pages/TableEditor.h"

#include <QComboBox>
#include <QFile>
#include <QFileInfo>
#include <QFontDatabase>
#include <QHBoxLayout>
#include <QHeaderView>
#include <QLineEdit>
#include <QPushButton>
#include <QRegularExpressionValidator>
#include <QStyledItemDelegate>
#include <QTabWidget>
#include <QTableWidget>

#include "core/Ascii.h"
#include "core/StoredFiles.h"
#include "message/charsets/Charset.h"
#include "message/charsets/CharsetNames.h"
#include "settings/preferences/pages/Pages.h"
#include "settings/preferences/pages/TranslationTable.h"
#include "ui/dialogs/Confirm.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/widgets/SpinEdit.h"

namespace mailer::preferences {
namespace {

using namespace rows;
using Map = UserCharset::Map;

// Each character column is directly followed by its code column, and ShowRow relies on this when
// it writes to column + 1. Columns before kTarget are read-only.
enum Column { kSource, kSourceCode, kTarget, kTargetCode, kColumns };
// The most that Load reads from a file; anything beyond it is ignored.
constexpr qint64 kMaxTableFile = 64 * 1024;

// Limits typing to one character or two hexadecimal digits. The source columns are not editable,
// so only the two target columns get here. An empty text is allowed, and TakeCell gives it a
// meaning.
class CellEditors final : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;
    QWidget* createEditor(QWidget* parent, const QStyleOptionViewItem&,
                          const QModelIndex& index) const override {
        auto* edit = new QLineEdit(parent);
        edit->setValidator(new QRegularExpressionValidator(
            QRegularExpression(index.column() == kTarget ? ".?" : "[0-9A-Fa-f]{0,2}"), edit));
        return edit;
    }
};

// Shows each byte and its target as a character of the code page and in hexadecimal.
class TableGrid final : public QTableWidget {
public:
    // Bytes below kFirstMappedByte have no row, so row 0 stands for kFirstMappedByte and a byte is
    // always row + kFirstMappedByte. The cells stay blank until SetCharset or ShowTable is called.
    TableGrid(const char* name, const Map& table)
        : QTableWidget(int(table.size()) - kFirstMappedByte, kColumns), table_(table) {
        setObjectName(name);
        setFont(QFontDatabase::systemFont(QFontDatabase::FixedFont));
        setHorizontalHeaderLabels(Lng(NamedText::PgFromHexHex).split(u'|'));
        horizontalHeader()->setSectionResizeMode(QHeaderView::Stretch);
        verticalHeader()->hide();
        setSelectionMode(SingleSelection);
        setTabKeyNavigation(false);
        setItemDelegate(new CellEditors(this));
        for (int row = 0; row < rowCount(); ++row)
            for (int column = 0; column < kColumns; ++column) {
                auto* cell = new QTableWidgetItem;
                cell->setTextAlignment(Qt::AlignCenter);
                if (column < kTarget) cell->setFlags(Qt::ItemIsEnabled);
                setItem(row, column, cell);
            }
        // Connected once all cells exist, because TakeCell ends in ShowRow, which writes to all
        // four cells of the row.
        connect(this, &QTableWidget::cellChanged, this, &TableGrid::TakeCell);
    }

    const Map& ReadTable() const { return table_; }
    void ShowTable(const Map& table) {
        table_ = table;
        for (int row = 0; row < rowCount(); ++row) ShowRow(row);
    }
    // Changes only how the bytes are drawn, not the table. The pointer is kept, so the character
    // set must outlive the grid.
    void SetCharset(const Charset& charset) {
        charset_ = &charset;
        ShowTable(table_);
    }

private:
    void ShowRow(int row) {
        // Without the blocker each setText would raise cellChanged and lead back into TakeCell.
        const QSignalBlocker quiet(this);
        const int source = row + kFirstMappedByte;
        // Handles the byte and its target alike: the character goes into the first column of the
        // pair, the code into the next. A byte below kFirstMappedByte shows no character, only its
        // code, such as "0a" for 10.
        for (const auto& [column, byte] : {std::pair(kSource, source), {kTarget, int(table_[source])}}) {
            item(row, column)
                ->setText(byte < kFirstMappedByte ? QString()
                                                  : ToQt(charset_->Decode(std::string(1, char(byte)))));
            item(row, column + 1)->setText(QStringLiteral("%1").arg(byte, 2, 16, QChar(u'0')));
        }
    }

    // A character that the code page lacks leaves the byte as it was.
    void TakeCell(int row, int column) {
        const QString text = item(row, column)->text();
        const int source = row + kFirstMappedByte;
        // An empty cell or "00" reads as 0 and maps the byte to itself; "e4" gives 228.
        if (column == kTargetCode) {
            const int code = text.toInt(nullptr, 16);
            table_[source] = code != 0 ? code : source;
        } else if (const auto raw = charset_->Encode(text.isEmpty() ? " " : text.toStdString());
                   raw && raw->size() == 1) {
            table_[source] = raw->front();
        }
        // Redrawn in every case: it brings the other target column into line and replaces a
        // refused character with the old one.
        ShowRow(row);
    }

    Map table_;
    const Charset* charset_ = &DefaultCharset();
};

constexpr TextId kScripts[] = {
    NamedText::PgDefault,     NamedText::PgArabic,        NamedText::PgBaltic,   NamedText::PgCentralEuropean,
    NamedText::PgChineseBig5, NamedText::PgChineseGb2312, NamedText::PgCyrillic, NamedText::PgGreek,
    NamedText::PgHangul,      NamedText::PgHangulJohab,   NamedText::PgHebrew,   NamedText::PgJapanese,
    NamedText::PgMac,         NamedText::PgOemDos,        NamedText::PgSymbol,   NamedText::PgThai,
    NamedText::PgTurkish,     NamedText::PgWestern};
// Font charset numbers, paired with kScripts by position, so Greek stores 161. Both lists need the
// same length and order.
constexpr std::int32_t kScriptValues[] = {1,   178, 186, 238, 136, 134, 204, 161, 129,
                                          130, 177, 128, 77,  255, 2,   222, 162, 0};
constexpr PageRow kRows[] = {
    Edit("eName", NamedText::PgDisplayName, UserCharsetProperty::Description),
    Edit("eCharSet", NamedText::PgCharacterSetName, UserCharsetProperty::Name),
    Combo("cbScript", NamedText::PgFontScript, UserCharsetProperty::FontCharset, kScripts, kScriptValues),
    Number("eWinCP", NamedText::PgWindowsCodePage, UserCharsetProperty::CodePage, {0, 99'999}),
};

// The name is written into headers and into the list of the settings file.
bool IsCharsetName(const QString& name) {
    // The anchors cover the whole text, so a trailing line break is refused as well, and so is an
    // empty name.
    return QRegularExpression(R"(\A[A-Za-z0-9_.+-]+\z)").match(name).hasMatch();
}

// Acts as a page and as the owner of the dialog at once: its own form becomes the first tab. It
// works on stored_ and the grids, and holds table_ by reference for Run to fill in.
class TXTableEditor final : public PageSection {
public:
    TXTableEditor(Services& services, QWidget* owner, UserCharset& table,
                  std::function<bool(const std::string&)> isTaken)
        : PageSection(services, "tsGeneral", kRows),
          dialog_(owner, "XTableEditor", Lng(NamedText::PgEditTranslationTable)),
          table_(table),
          isTaken_(std::move(isTaken)),
          into_(new TableGrid("gXLT", table.decode.value_or(IdentityTable()))),
          from_(new TableGrid("gBXT", table.encode.value_or(InvertTable(into_->ReadTable())))) {
        StoreUserCharset(table, stored_);
        page_->Fill(stored_);
        SetFallback("cbScript", 0);
        book_->setObjectName("Book");
        book_->setUsesScrollButtons(false);
        book_->addTab(page_, Lng(Text::General));
        AddGridPage(*into_, NamedText::PgTranslationIntoWindows,
                    {{"bLoadXLT", NamedText::PgLoad, [this] { Load(*into_); }},
                     {"dSaveXLT", NamedText::PgSave, [this] { Save(*into_); }},
                     {"bResetXLT", NamedText::PgResetLabel, [this] {
                          // Asks first, with Cancel as the given answer, since the reset replaces
                          // every entry of the grid.
                          if (AskToConfirm(&dialog_, GetLng(NamedText::PgOkResetTable), Buttons::OkCancel,
                                           Answer::Cancel))
                              into_->ShowTable(IdentityTable());
                      }}});
        AddGridPage(*from_, NamedText::PgTranslationFromWindows,
                    {{"bLoadBXT", NamedText::PgLoad, [this] { Load(*from_); }},
                     {"bSaveBXT", NamedText::PgSave, [this] { Save(*from_); }},
                     {"bConvert", NamedText::PgConvertXlat,
                      [this] { from_->ShowTable(InvertTable(into_->ReadTable())); }}});
        dialog_.Add(book_, 1);
        AddHelpButton(dialog_, services);
        dialog_.canAccept = [this] { return CheckName(); };
        dialog_.resize(dialog_.sizeHint().width(), dialog_.fontMetrics().height() * 30);
        Follow([this] { ShowCodePage(); });
        Get<QLineEdit>("eName").setFocus();
    }

    // Leaves the caller's table untouched on cancel. Otherwise an empty description takes the
    // name, and an id of 0 is replaced by a key made from the name, while any other id is kept.
    bool Run() {
        if (!dialog_.Run()) return false;
        table_ = Edited();
        if (table_.description.empty()) table_.description = table_.name;
        if (table_.id == 0) table_.id = CharsetKey(table_.name);
        table_.decode = into_->ReadTable();
        table_.encode = from_->ReadTable();
        return true;
    }

private:
    struct GridButton {
        const char* name;
        TextId caption;
        std::function<void()> run;
    };

    void AddGridPage(TableGrid& grid, TextId title, std::initializer_list<GridButton> buttons) {
        auto* page = new QWidget;
        auto* line = new QHBoxLayout(page);
        auto* column = new QVBoxLayout;
        line->addWidget(&grid, 1);
        line->addLayout(column);
        for (const GridButton& each : buttons) {
            auto* button = new QPushButton(Lng(each.caption));
            button->setObjectName(each.name);
            // Keeps the Enter key from pressing this button in place of the dialog's own default
            // button.
            button->setAutoDefault(false);
            connect(button, &QPushButton::clicked, this, each.run);
            column->addWidget(button);
        }
        column->addStretch();
        grid.setAccessibleName(Lng(title));
        book_->addTab(page, Lng(title));
    }

    // Starts from a copy of stored_, so whatever the bag holds without a row on the page is
    // carried over, and stored_ itself stays as loaded.
    UserCharset Edited() const {
        TDataContainer bag = stored_;
        page_->Store(bag);
        return UserCharsetFrom(bag);
    }

    // A code page typed by the user wins, then the one that belongs to the font script, then the
    // legacy one. If no usable character set is found for it, the default serves. The grids are
    // redrawn only when the result differs; shownCharset_ starts as null, so the first call always
    // fills them.
    void ShowCodePage() {
        const UserCharset edited = Edited();
        const std::uint32_t codePage =
            edited.codePage ? edited.codePage : FontCharsetToCodePage(edited.fontCharset);
        const Charset* charset = FindCharsetByCodePage(codePage ? codePage : LegacyCodePage());
        if (!charset || !charset->IsAvailable()) charset = &DefaultCharset();
        if (std::exchange(shownCharset_, charset) == charset) return;
        for (TableGrid* grid : {into_, from_}) grid->SetCharset(*charset);
    }

    // Serves loading and saving, and both share one remembered folder, which starts as the data
    // folder. It is updated only after a file was chosen: "/data/a.xlt" stores "/data".
    bool Browse(TOpenDialog& dialog, TextId title) {
        const std::string last = services_.settings.Get<"Last XLAT path">();
        dialog.title = Lng(title);
        dialog.filter = Lng(NamedText::PgXltFilesXlt);
        dialog.defaultExtension = "xlt";
        dialog.initialDir = ToQt(last.empty() ? services_.dataFolder.string() : last);
        if (!dialog.Execute(&dialog_)) return false;
        services_.settings.Set<"Last XLAT path">(QFileInfo(dialog.fileName).absolutePath().toStdString());
        return true;
    }

    void Load(TableGrid& grid) {
        TOpenDialog dialog;
        if (!Browse(dialog, NamedText::PgImportTranslationTable)) return;
        QFile file(dialog.fileName);
        if (!file.open(QIODevice::ReadOnly))
            return ShowError(&dialog_, {ErrorKind::Other, GetLng(NamedText::PgTranslationTableCould),
                                        file.errorString().toStdString()});
        grid.ShowTable(TableOfFile(file.read(kMaxTableFile).toStdString()));
    }

    // Writes what the grid shows now, including edits that the dialog has not accepted yet.
    void Save(const TableGrid& grid) {
        TSaveDialog dialog;
        if (!Browse(dialog, NamedText::PgExportTranslationTable)) return;
        const Status saved = PlainFiles().Replace(dialog.fileName.toStdString(),
                                                  FileOfTable(grid.ReadTable()), platform::Previous::Drop);
        if (!saved) ShowError(&dialog_, saved.error());
    }

    // A name equal to the original, apart from case, passes before the other tests, so isTaken_
    // cannot refuse a character set because of its own entry.
    bool CheckName() {
        const std::string name = Edited().name;
        TextId refusal = {};
        if (name.empty())
            refusal = NamedText::PgPleaseEnterName;
        else if (EqualNoCase(name, table_.name))
            return true;
        else if (!IsCharsetName(ToQt(name)))
            refusal = NamedText::PgNameCharacterSet;
        else if (isTaken_(name))
            refusal = NamedText::PgCharacterSetWith;
        if (!refusal) return true;
        // The field is on the first tab, which has to be in front before the refusal points to it.
        book_->setCurrentIndex(0);
        return Refuse(Get<QLineEdit>("eCharSet"), Lng(refusal));
    }

    OkCancelDialog dialog_;
    UserCharset& table_;
    const std::function<bool(const std::string&)> isTaken_;
    TDataContainer stored_;
    QTabWidget* const book_ = new QTabWidget;
    // The order matters: without a stored encode table, from_ is built by inverting the table that
    // into_ already holds.
    TableGrid *const into_, *const from_;
    const Charset* shownCharset_ = nullptr;
};

}

// Returns true if the dialog was accepted; table has changed only in that case.
bool EditCharsetTable(Services& services, QWidget* owner, UserCharset& table,
                      std::function<bool(const std::string&)> isTaken) {
    return TXTableEditor(services, owner, table, std::move(isTaken)).Run();
}

}
