/*
 * Implements an embeddable template editor around an exchangeable driver for plain text or HTML.
 * Menu commands arrive in PropertyChanged, and RunCommand either handles them here or passes them
 * to the driver. BindDriver is the single place that installs a driver: it connects its signals
 * and copies its state into the command properties. Once a preview window exists, text changes
 * restart a short timer that updates it. While ignoresChanges_ is set, property changes run no
 * commands and text changes are not announced, so loading a text does not look like typing.
 */
#include "templates/ui/TemplateFrame.h"

#include <QFrame>
#include <QHideEvent>
#include <QKeyEvent>
#include <QScopedValueRollback>
#include <QVBoxLayout>

#include "editctl/profiles/ViewProfiles.h"
#include "editctl/spelling/ui/SpellCommands.h"
#include "editor/controls/EditDriver.h"
#include "html/text/HtmlToText.h"
#include "store/config/ConfigDB.h"
#include "store/config/Settings.h"
#include "store/folders/MailStore.h"
#include "templates/ui/MacroMenus.h"
#include "templates/ui/TemplatePreviewer.h"
#include "templates/ui/TextNames.h"
#include "ui/base/LatinKey.h"
#include "ui/base/Lng.h"
#include "ui/controls/CommandTable.h"
#include "ui/controls/GuiController.h"
#include "ui/controls/PressKey.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/Preferences.h"
#include "ui/shell/Services.h"
#include "viewer/pictures/SmileyPicker.h"
#include "viewer/pictures/SmileySets.h"

namespace mailer::templates {
namespace {

using editor::EditState;
using editor::TEditDriver;

constexpr NameId kMacroQueries[] = {"TextMacros"_id, "SenderMacros"_id, "RcptMacros"_id, "DefineMacros"_id,
                                    "MiscMacros"_id};
constexpr NameId kProfileQuery = "EditorProfiles"_id;

// Used in both directions: BindDriver copies the driver's states into these properties, and
// RunCommand copies a changed property back.
constexpr std::pair<NameId, EditState> kSwitches[] = {{"AutoWrap"_id, EditState::AutoWrap},
                                                      {"AutoFormat"_id, EditState::AutoFormat},
                                                      {"WrapJustify"_id, EditState::Justify}};

// These are offered only while the template is HTML.
constexpr NameId kFormatting[] = {"HtmlAlign"_id, "TextStyle"_id, "FontNameN"_id,   "FontSizeS"_id,
                                  "Bold"_id,      "Italic"_id,    "Underline"_id,   "TextColor"_id,
                                  "BkColor"_id,   "DocBkg"_id,    "ListBullets"_id, "ListNumbers"_id,
                                  "TextImage"_id, "AddLink"_id,   "AddHrLine"_id,   "InsertTable"_id};
// With Alt, they align the text.
constexpr Qt::Key kAlignmentKeys[] = {Qt::Key_L, Qt::Key_C, Qt::Key_R, Qt::Key_J};

}

TFr_Template::TFr_Template(Services& services, QWidget* parent, Formats formats)
    : QWidget(parent),
      services_(services),
      editCommands_(services.controller.Manager().CreateInstance("MEdit"_id)),
      frameCommands_(services.controller.Manager().CreateInstance("TplEditFrame"_id)),
      editorPanel_([] {
          auto* panel = new QFrame;
          panel->setFrameShape(QFrame::StyledPanel);
          return panel;
      }()),
      spelling_(std::make_unique<editctl::SpellCommands>(services, *editCommands_, *this)) {
    editorPanel_->setObjectName("pnREdit");
    (new QVBoxLayout(editorPanel_))->setContentsMargins({});
    auto* dock = new QWidget;
    dock->setObjectName("MsgEditDock");
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    layout->addWidget(dock);
    layout->addWidget(editorPanel_, 1);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);

    for (const NameId query : kMacroQueries) frameCommands_->AddDynamicProvider(query, this);
    editCommands_->AddDynamicProvider(kProfileQuery, this);
    frameCommands_->SetVisible({"TplMessageFormat"_id},
                               formats == Formats::All && editor::HasEditDriver("html"));
    editCommands_->SetEnabled({"EditViewerProfiles"_id}, MayOpenPreferences(services.interfaces));
    // The frame starts with plain text, and SetText changes the driver when it gets HTML. The
    // panel's layout and spelling_ must exist by now, because BindDriver uses both.
    BindDriver(editor::CreateEditDriver("txt", editCommands_.get()));
    services.controller.ApplyLayoutCollection("TemplateFrame"_id, this,
                                              {editCommands_.get(), frameCommands_.get()});
    // The frame becomes a client only after the initial values are set, so they do not arrive as
    // commands.
    editCommands_->AddClient(this);
    frameCommands_->AddClient(this);

    // Each change restarts the timer, so changes at 0, 100 and 200 ms cause one refresh at 500 ms.
    previewTimer_.setSingleShot(true);
    previewTimer_.setInterval(300);
    connect(&previewTimer_, &QTimer::timeout, this, &TFr_Template::RefreshPreview);
}

TFr_Template::~TFr_Template() {
    // As a child, the previewer would otherwise be deleted by the QWidget destructor, after the
    // members of this class. Disconnecting first keeps its closing from setting a command property
    // during destruction.
    if (previewer_) previewer_->disconnect(this);
    delete previewer_;
    driver_->disconnect(this);
    editCommands_->RemoveClient(this);
    frameCommands_->RemoveClient(this);
}

void TFr_Template::SetAccount(Ref<TUser> account) {
    account_ = std::move(account);
    if (previewer_) previewTimer_.start();
}

// Loads a template and makes it the unmodified state. The old mark is cut only if something
// follows it: "#Habc" is loaded as "abc", but "#H" alone is kept as text.
void TFr_Template::SetText(const std::string& text) {
    const QScopedValueRollback ignoring(ignoresChanges_, true);
    // Older versions marked HTML templates with "#H".
    loadedText_ = text.size() > 2 && text.starts_with("#H") ? text.substr(2) : text;
    const bool isHtml = html::IsHtmlDocumentText(loadedText_) && editor::HasEditDriver("html");
    // An equal format keeps the driver and its control, and with them states such as wrapping that
    // BindDriver would reset.
    if (isHtml != driver_->IsHtml())
        BindDriver(editor::CreateEditDriver(isHtml ? "html" : "txt", editCommands_.get()));
    if (isHtml)
        driver_->SetContent({{{loadedText_, "text/html"}}, {}});
    else
        driver_->SetText(QString::fromStdString(loadedText_));
    driver_->SetUnmodified();
    isFormatChanged_ = false;
    UpdateCommands();
    RefreshPreview();
}

std::string TFr_Template::GetText() const {
    // An unmodified template comes back from loadedText_, because the driver may write the same
    // HTML differently.
    if (!IsModified()) return loadedText_;
    if (driver_->IsHtml())
        for (editor::TEditContentPart& part : driver_->GetContent().parts)
            if (part.contentType == "text/html") return std::move(part.text);
    return driver_->GetText().toStdString();
}

// A new driver can count as unmodified, so a change of format is remembered apart from it.
bool TFr_Template::IsModified() const { return isFormatChanged_ || driver_->IsModified(); }

// ---- The driver

std::uint32_t TFr_Template::ViewerProfile() const {
    return static_cast<std::uint32_t>(services_.settings.Get<"LastQTEditorViewProfile">());
}

// Replaces the driver and its control in the panel. The old driver is returned so that
// SwitchFormat can still read its text; a caller that ignores the result gives it up.
std::shared_ptr<TEditDriver> TFr_Template::BindDriver(std::shared_ptr<TEditDriver> driver) {
    const bool hadFocus = driver_ && driver_->GetControl().hasFocus();
    if (driver_) driver_->disconnect(this);
    // From here on, `driver` is the old driver, which is null when the constructor calls.
    std::swap(driver_, driver);
    QWidget& control = driver_->GetControl();
    control.setAccessibleName(Lng(NamedText::TplText));
    control.installEventFilter(this);
    editorPanel_->layout()->addWidget(&control);
    control.show(); // The layout would do so later. Until then, the text cannot take the focus.
    setFocusProxy(&control);
    if (hadFocus) setFocus();
    if (driver) setTabOrder(&driver->GetControl(), &control);
    driver_->SetProfile(ViewerProfile());
    // Wrapping would put line breaks and spaces into the parameters of macros, so the user must ask for it.
    for (const EditState state : {EditState::AutoWrap, EditState::AutoFormat})
        driver_->SetState(state, false);
    control.setProperty(editctl::kKeepsWrapping, true);
    spelling_->SetTarget(driver_->Spelling(), driver_);
    // The parameter is one owner, so a higher count means that another exists, such as the copy
    // that RunCommand holds during ExecuteCommand. The control then leaves the panel at once,
    // although its driver lives on.
    if (driver.use_count() > 1) driver->GetControl().setParent(nullptr); // One of its commands still runs.
    // Looks up the account at each call, so SetAccount need not tell the driver. Without an
    // account, the root's history serves.
    driver_->getHistory = [this] {
        return services_.store.History(account_ ? *account_ : services_.store.Root());
    };

    connect(driver_.get(), &TEditDriver::SelectionChanged, this, &TFr_Template::UpdateCommands);
    connect(driver_.get(), &TEditDriver::Changed, this, [this] {
        // The commands must follow the text even while it is being loaded, so this comes before
        // the check.
        UpdateCommands();
        if (ignoresChanges_) return;
        if (previewer_) previewTimer_.start();
        emit Changed();
    });
    connect(driver_.get(), &TEditDriver::BeforePopup, this, [this] {
        const NameId popup = spelling_->PreparePopup() ? "TplEditSpellPopup"_id : "TplEditPopup"_id;
        driver_->SetPopupMenu(services_.controller.PopupMenu(this, popup));
    });
    connect(driver_.get(), &TEditDriver::LinkClicked, this,
            [this](const QString& link) { OpenLink(services_, link.toStdString(), this); });

    // The values set below could otherwise return through PropertyChanged as if the user had
    // chosen them, and "ViewerProfile" would store the setting again.
    const QScopedValueRollback ignoring(ignoresChanges_, true);
    for (const NameId id : kFormatting) editCommands_->SetVisible({id}, driver_->IsHtml());
    editCommands_->SetVisible({"TextAlign"_id}, !driver_->IsHtml());
    editor::OfferDriverCommands(*driver_, *editCommands_);
    for (const auto& [id, state] : kSwitches) editCommands_->SetBool(id, driver_->GetState(state));
    editCommands_->SetInt("ViewerProfile"_id, ViewerProfile());
    frameCommands_->SetInt("TplMessageFormat"_id, driver_->IsHtml());
    UpdateCommands();
    return driver;
}

void TFr_Template::SwitchFormat(bool toHtml) {
    if (toHtml == driver_->IsHtml()) return;
    const Prompt warning{.text = GetLng(NamedText::TplHtmlWillBeLost),
                         .buttons = Buttons::YesNo,
                         .icon = PromptIcon::Warning,
                         .preset = Answer::No};
    // Only the way from HTML to plain text loses formatting and needs consent. The command's value
    // has already changed, so a refusal sets it back to 1, which stands for HTML.
    if (!toHtml && ShowConfirmation(this, warning) != Answer::Yes)
        return frameCommands_->SetInt("TplMessageFormat"_id, 1, this);
    const auto old = BindDriver(editor::CreateEditDriver(toHtml ? "html" : "txt", editCommands_.get()));
    isFormatChanged_ = true;
    driver_->SetText(old->GetText());
    setFocus();
    RefreshPreview();
    emit Changed();
}

// ---- Commands

void TFr_Template::UpdateCommands() {
    editCommands_->SetEnabled({"Copy"_id, "CopyTo"_id, "Cut"_id, "Delete"_id}, driver_->HasSelection());
    editCommands_->SetEnabled({"Undo"_id}, driver_->GetState(EditState::CanUndo));
    editCommands_->SetEnabled({"Redo"_id}, driver_->GetState(EditState::CanRedo));
    for (const NameId id : editor::kTableCommands) {
        editCommands_->SetVisible({id}, driver_->IsHtml());
        editCommands_->SetEnabled({id}, driver_->GetState(EditState::InTable));
    }
}

std::vector<DynamicItem> TFr_Template::Items(NameId query) {
    if (query != kProfileQuery) return GetMacroItems(query);
    // The value 0 stands for the generic profile. The others are storage ids, so RunCommand can
    // store the chosen value as the setting without translating it.
    std::vector<DynamicItem> items{{.value = 0, .caption = GetLng(Text::GenericProfile)}};
    for (const TMsgViewerProfile* profile : services_.config.All<TMsgViewerProfile>())
        items.push_back({.value = profile->StorageId(), .caption = profile->Get(TMsgViewerProfile::kName)});
    return items;
}

void TFr_Template::PropertyChanged(TProperty& property, NameId) {
    if (ignoresChanges_) return;
    try {
        RunCommand(property);
    } catch (const std::exception& exception) {
        ReportCommandFailure(services_.controller.Manager().Names().NameOf(property.Id()), exception);
    }
}

void TFr_Template::RunCommand(TProperty& command) {
    const NameId id = command.Id();
    // A choice in a macro menu arrives under the id of the menu's query, with the macro in its
    // integer value.
    if (std::ranges::count(kMacroQueries, id) > 0) return InsertMacro(GetMacroText(command.GetInt()));
    for (const auto& [each, state] : kSwitches)
        if (each == id) return driver_->SetState(state, command.GetBool());
    switch (id) {
        case "AddFileMacro"_id: {
            QString macros =
                AskForFileMacros(static_cast<NameId>(command.GetInt()), services_.settings, this);
            // In HTML, "%-" does not hide the line break.
            if (driver_->IsHtml()) macros.remove("%-\r\n");
            return Insert(macros);
        }
        case "TplMessageFormat"_id:
            return SwitchFormat(command.GetInt() == 1);
        case "TplPreview"_id:
            return ShowPreview(command.GetBool());
        case "InsSmile"_id:
            return OpenSmileyPanel();
        case "EditViewerProfiles"_id:
            return OpenPreferences(services_.interfaces, PreferencePageOf(id), this);
        case "ViewerProfile"_id:
            // Stored first, because ViewerProfile() reads the setting back for the driver and the
            // preview.
            services_.settings.Set<"LastQTEditorViewProfile">(static_cast<std::int32_t>(command.GetInt()));
            driver_->SetProfile(ViewerProfile());
            return RefreshPreview();
        default:
            // Another text may be loaded before the command has closed its dialog.
            std::shared_ptr(driver_)->ExecuteCommand(command);
    }
}

void TFr_Template::InsertMacro(const QString& macro) {
    // The caret is expected behind the inserted macro, so the next character is the one that would
    // touch it. Before "day", a macro "%A" becomes "%A%-day"; before a space or at the end of the
    // text nothing is added.
    Insert(macro);
    // "%-" keeps a following word from becoming a part of the macro's name.
    const QString next = driver_->GetText().mid(driver_->GetCaretOffset(), 1);
    if (!macro.isEmpty() && macro.back().isLetter() && !next.isEmpty() && next[0].isLetterOrNumber())
        Insert("%-");
}

void TFr_Template::Insert(const QString& text) {
    if (text.isEmpty()) return;
    driver_->InsertText(text);
    setFocus();
}

void TFr_Template::OpenSmileyPanel() {
    viewer::ShowSmileyPicker(*viewer::LoadSmileySets(services_.settings, services_.dataFolder),
                             services_.settings, driver_->IsHtml(), this,
                             [this](const viewer::TRogInfo& smiley, bool asText) {
                                 if (asText || !driver_->InsertPictureData(smiley.picture))
                                     Insert(smiley.text);
                             });
}

// ---- The preview

void TFr_Template::ShowPreview(bool show) {
    // Created on first use and kept while hidden, so it retains its test message.
    if (show && !previewer_) {
        previewer_ = new TTemplatePreviewer(services_, this);
        connect(previewer_, &QDialog::finished, this,
                [this] { frameCommands_->SetBool("TplPreview"_id, false, this); });
    }
    if (previewer_) previewer_->setVisible(show);
    RefreshPreview();
}

void TFr_Template::RefreshPreview() {
    previewTimer_.stop();
    if (previewer_ && previewer_->isVisible()) previewer_->Preview(GetText(), account_, ViewerProfile());
}

// The keys that align HTML may also be those of captions around the frame. In the text, they belong to it.
// The plain-text editor has the same keys and does this itself.
bool TFr_Template::eventFilter(QObject* watched, QEvent* event) {
    // Qt sends ShortcutOverride before it looks for a shortcut. Accepting it makes the key arrive
    // as KeyPress instead, and only that second event is passed to PressKey.
    const bool isKey = event->type() == QEvent::ShortcutOverride || event->type() == QEvent::KeyPress;
    if (!isKey || watched != &driver_->GetControl() || !driver_->IsHtml()) return false;
    const auto& pressed = static_cast<const QKeyEvent&>(*event);
    const Qt::Key key = LatinKeyOf(pressed);
    // The modifiers must be exactly Alt, so combinations with Ctrl+Alt or Shift+Alt go on to the
    // control.
    if (pressed.modifiers() != Qt::AltModifier || std::ranges::count(kAlignmentKeys, key) == 0) return false;
    event->accept();
    return event->type() == QEvent::ShortcutOverride || PressKey(*this, Qt::ALT | key);
}

void TFr_Template::hideEvent(QHideEvent* event) {
    // Spontaneous events come from the window system, as when the window is minimized, and leave
    // the preview on. When the program hides the frame, the command is switched off, which leads
    // through PropertyChanged to ShowPreview(false).
    if (!event->spontaneous()) frameCommands_->SetBool("TplPreview"_id, false);
}

}
