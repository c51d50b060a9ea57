#include "organizer/ui/notepad/PadCommands.h"

#include <QApplication>
#include <QDateEdit>
#include <QLineEdit>
#include <algorithm>

#include "core/LocalTime.h"
#include "core/platform/Clock.h"
#include "editctl/profiles/ViewProfiles.h"
#include "editctl/search/SearchFrame.h"
#include "editctl/view/PlainEd.h"
#include "organizer/ui/notepad/TextNames.h"
#include "store/config/ConfigDB.h"
#include "store/config/Settings.h"
#include "ui/base/Clipboard.h"
#include "ui/base/DateFields.h"
#include "ui/base/Lng.h"
#include "ui/controls/GuiController.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/Printing.h"
#include "ui/shell/QrCodes.h"

namespace mailer::organizer {

using namespace editctl;

namespace {

constexpr NameId kProfilesQuery = "PadProfiles"_id;

enum Needs : unsigned { kWritable = 1, kSelection = 2 };
constexpr struct EditRow {
    NameId id;
    std::string_view command;
    unsigned needs;
    void (*inField)(QLineEdit&) = nullptr; // what it does while a search field has the focus
} kEdits[] = {
    {"Undo"_id, "Undo", kWritable, [](QLineEdit& field) { field.undo(); }},
    {"Redo"_id, "Redo", kWritable, [](QLineEdit& field) { field.redo(); }},
    {"Copy"_id, "Copy", kSelection, [](QLineEdit& field) { field.copy(); }},
    {"Cut"_id, "Cut", kWritable | kSelection, [](QLineEdit& field) { field.cut(); }},
    {"Paste1"_id, "Paste", kWritable,
     [](QLineEdit& field) {
         if (ReadClipboard()) field.paste();
     }},
    {"Delete1"_id, "Delete", kWritable | kSelection, [](QLineEdit& field) { field.del(); }},
    {"SelectAll"_id, "SelectAll", 0, [](QLineEdit& field) { field.selectAll(); }},
    {"CopyTo"_id, "BlockWrite", kSelection},
    {"PasteFrom"_id, "BlockRead", kWritable},
    {"PasteFormatted"_id, "PasteFormatted", kWritable},
    {"Evaluate"_id, "Calculate", kWritable},
    {"FormatLeft"_id, "FormatLeft", kWritable},
    {"Centre"_id, "FormatCenter", kWritable},
    {"Right"_id, "FormatRight", kWritable},
    {"Justify"_id, "FormatJustify", kWritable},
    {"Uppercase"_id, "Uppercase", kWritable},
    {"Lowercase"_id, "Lowercase", kWritable},
    {"Changecase"_id, "InvertCase", kWritable},
    {"Capitalise"_id, "Capitalize", kWritable},
    {"Replace"_id, "StartReplace", kWritable},
};

constexpr std::pair<NameId, EditOption> kOptions[] = {{"AutoWrap"_id, EditOption::AutoWrap},
                                                      {"AutoFormat"_id, EditOption::AutoFormat},
                                                      {"WrapJustify"_id, EditOption::Justify}};
constexpr SelectionKind kBlockTypes[] = {SelectionKind::Stream, SelectionKind::Lines, SelectionKind::Column};
constexpr NameId kQrCommands[] = {"ShowQRPhone"_id, "ShowQRFreeText"_id, "ShowQRURL"_id, "ShowQREMAIL"_id};

QString LineOf(const TPlainEdW& editor, int line) {
    return QStringView(editor.Lines().GetLine(line)).toString();
}

}

std::span<const Command<PadCommands>> PadCommands::Table() {
    static const std::vector<Command<PadCommands>> table = [] {
        std::vector<Command<PadCommands>> rows;
        const auto add = [&rows](auto run, std::initializer_list<NameId> ids) {
            for (const NameId id : ids) rows.push_back({id, run, &PadCommands::IsEnabled});
        };
        for (const EditRow& row : kEdits) add(&PadCommands::Edit, {row.id});
        for (const auto& [id, option] : kOptions) add(&PadCommands::SetOption, {id});
        for (const NameId id : kQrCommands) add(&PadCommands::ShowQr, {id});
        add(&PadCommands::Insert, {"InsertTimeTag"_id, "InsertDate"_id, "InsertTime"_id});
        add(&PadCommands::Search, {"Search"_id, "Searchagain"_id, "ReverseSearch"_id});
        add(&PadCommands::QuickSearch, {"msSearchNext"_id, "msSearchBack"_id});
        add(&PadCommands::Print, {"Print"_id, "MsgPrintPreview"_id, "PrintSetup"_id});
        add(&PadCommands::SetBlockType, {"msbBlockType"_id});
        add(&PadCommands::SetProfile, {"ViewerProfile"_id});
        return rows;
    }();
    return table;
}

PadCommands::PadCommands(Services& services, PadPage& page, TPropertyCollection& commands, QWidget& window)
    : services_(services),
      page_(page),
      editor_(page.Editor()),
      commands_(commands),
      quickSearch_(new QLineEdit(&window)),
      spellTarget_(editor_),
      spelling_(services, commands, window),
      storedLanguages_(spelling_.GetLanguages()),
      runner_(*this, commands, Table()),
      watcher_(page.changed.Watch([this] {
          FollowCharset();
          Update();
      })) {
    commands.AddDynamicProvider(kProfilesQuery, this);
    spelling_.SetTarget(spellTarget_);
    // The layout puts these two into a toolbar.
    quickSearch_->setObjectName("eSearch");
    quickSearch_->setPlaceholderText(Lng(NamedText::PadQuickSearch));
    quickSearch_->setAccessibleName(quickSearch_->placeholderText());
    quickSearch_->setMaximumWidth(window.fontMetrics().averageCharWidth() * 28);
    quickSearch_->hide();
    connect(quickSearch_, &QLineEdit::returnPressed, this,
            [this] { commands_.FindProperty("msSearchNext"_id)->Fire(); });
    auto* date = new QDateEdit(Now().date(), &window);
    date->setObjectName("dtDate");
    date->setDisplayFormat(WholeYearDateFormat());
    date->setCalendarPopup(true);
    date->setAccessibleName(Lng(NamedText::PadGoToDate));
    date->setToolTip(date->accessibleName());
    date->hide();
    connect(date, &QDateEdit::dateChanged, this, &PadCommands::GoToDate);

    for (const auto signal :
         {&TPlainEdW::Changed, &TPlainEdW::SelectionChanged, &TPlainEdW::SelectionTypeChanged})
        connect(&editor_, signal, this, &PadCommands::Update);
    connect(qApp, &QApplication::focusChanged, this, &PadCommands::Update);
    connect(&editor_, &TPlainEdW::LinkClicked, this,
            [this](const QString& link) { OpenLink(services_, link.toStdString(), &editor_); });
    connect(&editor_, &TPlainEdW::BeforePopup, this, [this, &window] {
        editor_.SetPopupMenu(services_.controller.PopupMenu(
            &window, spelling_.PreparePopup() ? "SmartPad_MisspelledPopup"_id : "SmartPad_TextPopup"_id));
    });
    FollowCharset();
    Update();
}

PadCommands::~PadCommands() { commands_.RemoveDynamicProvider(kProfilesQuery); }

void PadCommands::StoreLanguages() {
    if (std::exchange(storedLanguages_, spelling_.GetLanguages()) != spelling_.GetLanguages())
        services_.settings.Set<"Editor/Languages">(storedLanguages_);
}

QDateTime PadCommands::Now() const {
    return QDateTime::fromSecsSinceEpoch(services_.clock.NowSeconds().time_since_epoch().count());
}

void PadCommands::Update() {
    for (const auto& [id, option] : kOptions) commands_.SetBool(id, editor_.GetOption(option), &runner_);
    commands_.SetInt("msbBlockType"_id,
                     std::ranges::find(kBlockTypes, editor_.Caret().GetSelectionKind()) - kBlockTypes,
                     &runner_);
    runner_.UpdateEnabled();
}

// A viewer profile may name the charsets that it is for.
void PadCommands::FollowCharset() {
    if (std::exchange(charset_, page_.Current().charset) == page_.Current().charset) return;
    const TMsgViewerProfile* profile = services_.config.FindProfileByKeyword(charset_);
    commands_.SetInt("ViewerProfile"_id, profile ? profile->StorageId() : 0, &runner_);
    editor_.SetStyleProvider(GetViewStyleProvider(Profile()));
}

std::vector<DynamicItem> PadCommands::Items(NameId) {
    std::vector<DynamicItem> items{{.value = 0, .caption = GetLng(Text::GenericProfile)}};
    for (const TMsgViewerProfile* profile : services_.config.All<TMsgViewerProfile>())
        items.push_back({.value = profile->StorageId(), .caption = profile->Get(TMsgViewerProfile::kName)});
    return items;
}

bool PadCommands::IsEnabled(NameId command) const {
    if (!page_.isVisible()) return false;
    if (std::ranges::count(kQrCommands, command)) {
        auto* codes = services_.interfaces.Find<QrCodes>();
        return codes && editor_.HasSelection() && codes->Accepts(command, editor_.GetSelText().toStdString());
    }
    const EditRow* row = std::ranges::find(kEdits, command, &EditRow::id);
    if (row == std::end(kEdits)) return true;
    if (qobject_cast<QLineEdit*>(page_.window()->focusWidget())) return row->inField;
    if (command == "Undo"_id) return editor_.CanUndo();
    if (command == "Redo"_id) return editor_.CanRedo();
    if (command == "Paste1"_id) return editor_.CanPaste();
    return !(row->needs & kWritable && editor_.IsReadOnly()) &&
           (!(row->needs & kSelection) || editor_.HasSelection());
}

void PadCommands::Edit(TProperty& command) {
    const EditRow& row = *std::ranges::find(kEdits, command.Id(), &EditRow::id);
    if (auto* field = qobject_cast<QLineEdit*>(page_.window()->focusWidget()); field && row.inField)
        row.inField(*field);
    else
        editor_.ExecCommand(row.command);
}

void PadCommands::Insert(TProperty& command) {
    if (command.Id() == "InsertTimeTag"_id) return InsertTimeTag();
    const bool isDate = command.Id() == "InsertDate"_id;
    editor_.InsertText(QString::fromStdString(FormatLocalTime(services_.clock.NowSeconds(),
                                                              isDate ? DateStyle::Full : DateStyle::None,
                                                              isDate ? DateStyle::None : DateStyle::Medium)));
}

void PadCommands::InsertTimeTag() {
    if (editor_.IsReadOnly()) return;
    const int line = std::min(editor_.Caret().Position().line, editor_.Lines().GetLineCount() - 1);
    const TextPos end = editor_.Lines().LineEnd(line);
    const QString now = QString::fromStdString(
        FormatLocalTime(services_.clock.NowSeconds(), DateStyle::Short, DateStyle::Medium));
    const QString tag =
        ">======< " + now + " >====================(" + Now().toString("yyyyMMdd") + ")========\n\n";
    editor_.Caret().ClearSelections();
    editor_.Editor().ReplaceText({end, end}, (QString(end.column > 0 ? "\n\n"
                                                      : line > 0     ? "\n"
                                                                     : "") +
                                              tag)
                                                 .toStdU16String());
    editor_.Caret().GoTo(editor_.Lines().End(), MoveMode::Plain);
}

void PadCommands::GoToDate(QDate day) {
    const QString wanted = day.toString("yyyyMMdd"), opening = "===(";
    for (int line = 0; line < editor_.Lines().GetLineCount(); ++line) {
        const QString text = LineOf(editor_, line);
        const qsizetype at = text.indexOf(opening);
        if (text.startsWith(">=") && text.contains("==<") && at >= 0 &&
            text.mid(at + opening.size(), wanted.size()) >= wanted)
            return editor_.Caret().GoTo({line, 0}, MoveMode::Plain);
    }
}

void PadCommands::Search(TProperty& command) { page_.SearchBar().HandleCommand(command.Id()); }

void PadCommands::QuickSearch(TProperty& command) {
    const QString wanted = quickSearch_->text();
    if (wanted.isEmpty()) return lastFound_.clear();
    const bool isForward = command.Id() == "msSearchNext"_id;
    const int count = editor_.Lines().GetLineCount();
    const TextPos caret = std::min(editor_.Caret().Position(), editor_.Lines().End());
    for (int step = 0; step <= count; ++step) {
        if (step == 0 && !isForward && caret.column == 0) continue;
        const int line = (caret.line + (isForward ? step : count - step)) % count;
        const QString text = LineOf(editor_, line);
        const int at =
            int(isForward ? text.indexOf(wanted, step == 0 ? caret.column + 1 : 0, Qt::CaseInsensitive)
                          : text.lastIndexOf(
                                wanted, step == 0 ? std::min<qsizetype>(caret.column, text.size()) - 1 : -1,
                                Qt::CaseInsensitive));
        if (at < 0) continue;
        editor_.Caret().GoTo({line, at}, MoveMode::Plain);
        editor_.Caret().Select(TextSpan::OnLine(line, at, at + int(wanted.size())));
        lastFound_ = wanted;
        return;
    }
    quickSearch_->setText(lastFound_);
}

void PadCommands::SetOption(TProperty& on) {
    for (const auto& [id, option] : kOptions)
        if (id == on.Id()) editor_.SetOption(option, on.GetBool());
}

void PadCommands::SetBlockType(TProperty& choice) {
    if (std::size_t(choice.GetInt()) < std::size(kBlockTypes))
        editor_.Caret().SetSelectionKind(kBlockTypes[choice.GetInt()]);
}

void PadCommands::SetProfile(TProperty&) { editor_.SetStyleProvider(GetViewStyleProvider(Profile())); }

void PadCommands::Print(TProperty& command) {
    auto* printer = services_.interfaces.Find<DocumentPrinter>();
    if (!printer) return;
    if (command.Id() == "PrintSetup"_id)
        printer->RunPrintSetup(0, &editor_, false);
    else if (const QString text = editor_.GetText(); !text.isEmpty())
        printer->PrintText(
            text.toStdString(), editor_.GetSelText().toStdString(), Profile(),
            command.Id() == "Print"_id ? DocumentPrinter::Mode::Print : DocumentPrinter::Mode::Preview,
            &editor_);
}

void PadCommands::ShowQr(TProperty& command) {
    if (auto* codes = services_.interfaces.Find<QrCodes>())
        codes->Show(command.Id(), editor_.GetSelText().toStdString());
}

}
