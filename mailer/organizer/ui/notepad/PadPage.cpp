#include "organizer/ui/notepad/PadPage.h"

#include <QApplication>
#include <QBoxLayout>
#include <QLabel>
#include <QScopedValueRollback>
#include <QTabBar>
#include <algorithm>

#include "core/FileNames.h"
#include "core/Log.h"
#include "editctl/filer/Filer.h"
#include "editctl/profiles/ViewProfiles.h"
#include "editctl/search/SearchFrame.h"
#include "editctl/search/Searcher.h"
#include "editctl/view/PlainEd.h"
#include "message/charsets/Charset.h"
#include "organizer/ui/Controls.h"
#include "organizer/ui/notepad/TextNames.h"
#include "store/folders/MailStore.h"
#include "ui/base/Colors.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer::organizer {

namespace fs = std::filesystem;
using editctl::TWMEFiler;

namespace {

constexpr std::chrono::seconds kSavePeriod{30};

}

const Command<PadPage> PadPage::kCommands[] = {
    {"NewPad"_id, &PadPage::NewPad, &PadPage::IsEnabled},
    {"Save"_id, &PadPage::SaveAs, &PadPage::IsEnabled},
    {"ClosePad"_id, &PadPage::ClosePad, &PadPage::IsEnabled},
    {"mNextPad"_id, &PadPage::StepPad, &PadPage::IsEnabled},
    {"PreviousPad"_id, &PadPage::StepPad, &PadPage::IsEnabled},
    {"XLats"_id, &PadPage::ChooseCharset, &PadPage::IsEnabled},
};

PadPage::PadPage(Services& services, PadSettings& settings, TPropertyCollection& commands)
    : services_(services),
      settings_(settings),
      commands_(commands),
      editor_(new editctl::TPlainEdW),
      search_(new editctl::TSearchFrame),
      problem_(MakeLiteralLabel({})),
      tabs_(new QTabBar),
      runner_(*this, commands, kCommands) {
    setObjectName("tsNotepad");
    editor_->setObjectName("eText");
    editor_->setAccessibleName(Lng(NamedText::PadNotepad));
    editor_->UseEmailText();
    editor_->SetStyleProvider(editctl::GetViewStyleProvider());
    editctl::ApplyEditorPreferences(*editor_);
    editor_->SetOption(editctl::EditOption::QuoteContinuation, true);
    editor_->SetWordWrap(true); // Load makes it writable.
    TWMEFiler::Attach(*editor_);
    const auto history = services.store.History(services.store.Root());
    (new editctl::TWMESearcher(*editor_, "SearchText", "ReplaceText"))->getHistory = [history] {
        return history;
    };
    search_->setObjectName("frmSearch");
    search_->SetEditor(editor_);
    search_->SetHistory(history);
    connect(search_, &editctl::TSearchFrame::Closed, editor_, qOverload<>(&QWidget::setFocus));

    QPalette colors;
    colors.setColor(QPalette::WindowText, ErrorColor(palette()));
    problem_->setObjectName("lProblem");
    problem_->setPalette(colors);
    problem_->setWordWrap(true);
    problem_->setMargin(6);
    tabs_->setObjectName("TextTabs");
    tabs_->setShape(QTabBar::RoundedSouth);
    tabs_->setExpanding(false);
    connect(tabs_, &QTabBar::currentChanged, this, [this](int index) { SwitchTo(std::size_t(index)); });

    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->setSpacing(0);
    auto* dock = new QWidget;
    dock->setObjectName("SmartPadDock");
    for (QWidget* part : std::initializer_list<QWidget*>{dock, search_, problem_, editor_, tabs_})
        column->addWidget(part, part == editor_);
    setFocusProxy(editor_);
    Load(settings.active);

    saveTimer_.setSingleShot(true);
    connect(&saveTimer_, &QTimer::timeout, this, &PadPage::AutoSave);
    connect(editor_, &editctl::TPlainEdW::Changed, this, [this] {
        if (editor_->GetTextChanged() && !saveTimer_.isActive()) saveTimer_.start(kSavePeriod);
    });
}

PadPage::~PadPage() {
    tabs_->disconnect(this);
    editor_->disconnect(this);
}

void PadPage::ShowTabs() {
    const QSignalBlocker quiet(tabs_);
    while (std::size_t(tabs_->count()) > settings_.pads.size()) tabs_->removeTab(0);
    while (std::size_t(tabs_->count()) < settings_.pads.size()) tabs_->addTab({});
    for (int index = 0; const TJoxPad& pad : settings_.pads) {
        tabs_->setTabText(index, index == 0
                                     ? Lng(NamedText::PadMain)
                                     : LiteralCaption(QString::fromStdString(pad.File().stem().string())));
        tabs_->setTabToolTip(index++, LiteralToolTip(QString::fromStdString(pad.File().string())));
    }
    tabs_->setCurrentIndex(int(settings_.active));
    tabs_->setVisible(tabs_->count() > 1);
    commands_.SetInt("XLats"_id, CharsetKey(Current().charset), &runner_);
    runner_.UpdateEnabled();
    changed.Notify();
}

void PadPage::Load(std::size_t index) {
    settings_.active = index;
    editor_->SetText(QString::fromStdString(Pad().Load()));
    const Status& loaded = Current().GetLoadStatus();
    editor_->SetReadOnly(!loaded);
    editor_->SetTextChanged(Current().NeedsConversion());
    editor_->Caret().GoTo({Current().caretLine, Current().caretColumn}, editctl::MoveMode::Plain);
    problem_->setVisible(!loaded);
    if (!loaded) problem_->setText(Lng(NamedText::PadReadOnly, loaded.error().text));
    ShowTabs();
}

Status PadPage::Write(bool mayAsk) {
    const std::string text = editor_->GetText().toStdString();
    const Status saved = Pad().Save(text);
    if (saved || saved.error().kind != ErrorKind::Exists) return saved;
    if (mayAsk) {
        if (!AskYesNo(this, saved.error().text + "\r\r" + GetLng(NamedText::PadOverwrite)))
            return Error(ErrorKind::Cancelled, saved.error().text);
        return Pad().Save(text, true);
    }
    TJoxPad copy = Current();
    const Status kept =
        copy.SaveAs(FreshPathIn(copy.File().parent_path(), copy.File().filename().string()), text, {});
    if (kept) settings_.pads.push_back(std::move(copy));
    return kept;
}

bool PadPage::Save(bool mayAsk) {
    const QScopedValueRollback asking(isAsking_, isAsking_ || mayAsk);
    const auto succeeded = [&](const Status& status) {
        if (!status && !mayAsk) LogError("SmartPad", status.error().text);
        return mayAsk ? Succeeded(this, status) : bool(status);
    };
    Pad().caretLine = editor_->Caret().Position().line;
    Pad().caretColumn = editor_->Caret().Position().column;
    if (editor_->GetTextChanged() && !editor_->IsReadOnly() && !succeeded(Write(mayAsk))) return false;
    editor_->SetTextChanged(false);
    succeeded(settings_.Store());
    ShowTabs();
    return true;
}

bool PadPage::SaveOrAbandon() {
    const QScopedValueRollback asking(isAsking_, true);
    return Save() || ShowConfirmation(this, {.text = GetLng(NamedText::PadAbandon),
                                             .buttons = Buttons::YesNoCancel,
                                             .icon = PromptIcon::Warning,
                                             .preset = Answer::No}) == Answer::Yes;
}

// The notepad may stay open for days. A problem is reported when the user leaves the pad.
void PadPage::AutoSave() {
    saveTimer_.stop();
    if (!editor_->GetTextChanged() || editor_->IsReadOnly()) return;
    // The dialog may be the one that saves the text elsewhere.
    if (const QWidget* modal = QApplication::activeModalWidget(); modal && modal != window())
        return saveTimer_.start(kSavePeriod);
    if (!Pad().Save(editor_->GetText().toStdString())) return;
    editor_->SetTextChanged(false);
    ShowTabs();
}

bool PadPage::event(QEvent* event) {
    if (event->type() == QEvent::WindowDeactivate) AutoSave();
    return QWidget::event(event);
}

void PadPage::SwitchTo(std::size_t index) {
    Save() ? Load(index) : ShowTabs();
    editor_->setFocus();
}

std::size_t PadPage::IndexOf(const fs::path& file) const {
    return std::size_t(std::ranges::find_if(settings_.pads,
                                            [&](const TJoxPad& pad) {
                                                std::error_code ignored;
                                                return pad.File() == file ||
                                                       fs::equivalent(pad.File(), file, ignored);
                                            }) -
                       settings_.pads.begin());
}

void PadPage::OpenPad(const fs::path& file, std::string charset) {
    if (!Save()) return;
    const std::size_t index = IndexOf(file);
    if (index == settings_.pads.size())
        settings_.pads.emplace_back(services_.files, file, std::move(charset));
    Load(index);
    Succeeded(this, settings_.Store());
    editor_->setFocus();
}

void PadPage::OfferLeftOverCopies() {
    const QScopedValueRollback asking(isAsking_, true);
    for (const fs::path& copy : settings_.TakeLeftOverCopies())
        if (AskYesNo(this, FormatText(NamedText::PadLeftOver, copy.string())))
            Succeeded(this, settings_.AddCopy(copy));
    ShowTabs();
}

bool PadPage::IsEnabled(NameId command) const {
    if (!isVisible()) return false;
    if (command == "ClosePad"_id) return settings_.active > 0;
    if (command == "Save"_id) return !editor_->IsReadOnly();
    return command == "NewPad"_id || command == "XLats"_id || settings_.pads.size() > 1;
}

void PadPage::NewPad(TProperty&) {
    // Only a dialog for saving accepts the name of a file that does not exist yet.
    TSaveDialog dialog;
    dialog.title = Lng(NamedText::PadOpenTitle);
    dialog.initialDir = QString::fromStdString(services_.dataFolder.string());
    dialog.filter = TWMEFiler::BuildFilter(TWMEFiler::Dialog::Open);
    dialog.confirmsOverwrite = false;
    if (!dialog.Execute(this)) return;
    fs::path file = dialog.fileName.toStdString();
    if (std::error_code ignored; !file.has_extension() && !fs::exists(file, ignored)) file += ".ext";
    OpenPad(file, TWMEFiler::CharsetOfType(TWMEFiler::Dialog::Open, dialog.filterIndex));
}

void PadPage::SaveAs(TProperty&) {
    TSaveDialog dialog;
    dialog.title = Lng(NamedText::PadSaveTitle);
    dialog.initialDir = QString::fromStdString(Current().File().parent_path().string());
    dialog.fileName = QString::fromStdString(Current().File().filename().string());
    dialog.filter = TWMEFiler::BuildFilter(TWMEFiler::Dialog::Save);
    dialog.defaultExtension = "ext";
    constexpr int kTypes = 4, kUtf8Type = 3;
    dialog.filterIndex = kUtf8Type;
    for (int type = 1; type <= kTypes; ++type)
        if (TWMEFiler::CharsetOfType(TWMEFiler::Dialog::Save, type) == Current().charset)
            dialog.filterIndex = type;
    const int proposed = dialog.filterIndex;
    if (!dialog.Execute(this)) return;

    const fs::path file = dialog.fileName.toStdString();
    const std::size_t index = IndexOf(file);
    if (index != settings_.active && index < settings_.pads.size())
        return ShowMessage(this, Lng(NamedText::PadIsOpen), PromptIcon::Error);
    const TJoxPad before = Current();
    const std::string charset = dialog.filterIndex == proposed
                                    ? ""
                                    : TWMEFiler::CharsetOfType(TWMEFiler::Dialog::Save, dialog.filterIndex);
    if (!Succeeded(this, Pad().SaveAs(file, editor_->GetText().toStdString(), charset))) return;
    if (settings_.active == 0 && index != 0) {
        settings_.pads.insert(settings_.pads.begin(), before);
        settings_.active = 1;
    }
    editor_->SetTextChanged(false);
    Save();
}

void PadPage::ClosePad(TProperty&) {
    if (settings_.active == 0 || !Save()) return;
    settings_.pads.erase(settings_.pads.begin() + std::ptrdiff_t(settings_.active));
    Load(std::min(settings_.active, settings_.pads.size() - 1));
    Succeeded(this, settings_.Store());
}

void PadPage::StepPad(TProperty& command) {
    const std::size_t count = settings_.pads.size();
    SwitchTo((settings_.active + (command.Id() == "mNextPad"_id ? 1 : count - 1)) % count);
}

void PadPage::ChooseCharset(TProperty& choice) {
    const Charset* chosen = FindCharsetByKey(std::uint32_t(choice.GetInt()));
    if (!Save()) return ShowTabs();
    Pad().ChooseCharset(NamesEncoding(chosen) ? chosen->Name() : "");
    Load(settings_.active);
    Save();
}

}
