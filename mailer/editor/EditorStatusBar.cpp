#include "editor/EditorStatusBar.h"

#include <QLabel>
#include <QLayout>
#include <QMenu>
#include <QToolButton>
#include <algorithm>

#include "editctl/spelling/ui/SpellCommands.h"
#include "editctl/view/PlainEd.h"
#include "editor/EditorStoring.h"
#include "editor/MsgEditor.h"
#include "editor/TextNames.h"
#include "ui/base/Colors.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/controls/GuiController.h"

namespace mailer::editor {

namespace {

constexpr int kIconSize = 16, kShortestCaption = 24, kReadableLetters = 12;

void SetHint(QWidget& widget, QString hint) {
    widget.setAccessibleName(hint.replace(u'\r', u'\n'));
    widget.setAccessibleDescription(hint); // Otherwise a screen reader reads the tooltip's HTML.
    widget.setToolTip(LiteralToolTip(hint));
}

QString SecurityText(const DraftOptions& options) {
    const TextId modes[] = {Text::OpenpgpAuto, Text::PGPMIME, Text::OpenpgpCleartext};
    QStringList methods;
    if (options.useSmime) methods.append(QStringLiteral("S/MIME"));
    if (options.usePgp) methods.append(Lng(modes[static_cast<int>(options.pgpMime)]));
    return methods.isEmpty() ? Lng(Text::ClearText) : methods.join(u" + ");
}

// Returns the account's name for a delay, or the delay itself.
QString DelayName(const TUser& account, const std::string& delay) {
    for (const auto& [caption, code] : account.GetPostponedSendingChoices())
        if (!delay.empty() && code == delay && !caption.empty()) return QString::fromStdString(caption);
    return QString::fromStdString(delay);
}

}

EditorStatusBar::EditorStatusBar(TMsgEditor& editor)
    : editor_(editor), modified_(MakeLiteralLabel({})), caret_(MakeLiteralLabel({})) {
    setObjectName(QStringLiteral("StatusBar"));
    setSizeGripEnabled(false);
    setMinimumWidth(1); // The window may be narrower than the full captions.
    modified_->setObjectName(QStringLiteral("sbModified"));
    modified_->setIndent(6);
    caret_->setObjectName(QStringLiteral("sbCaret"));
    caret_->setToolTip(Lng(NamedText::EdCaretPosition));
    addWidget(modified_, 1);
    addPermanentWidget(caret_);

    insert_ = AddButton("sbInsert", {});
    connect(insert_, &QToolButton::clicked, this, [this] {
        editor_.Body().SetState(EditState::InsertMode, !editor_.Body().GetState(EditState::InsertMode));
    });
    block_ = AddMenuButton("sbBlockType", "BlockTypeSBPopup"_id, {});
    for (const char* command : {"AutoWrap", "AutoFormat", "WrapJustify", "AutoSpell"}) AddSwitch(command);
    language_ = AddMenuButton("sbLanguage", "SpellSBPopup"_id, Lng(NamedText::EdSpellLanguages));
    priority_ = AddMenuButton("sbPriority", "PrioritySBPopup"_id, {});
    for (const char* command : {"RcptConfirm", "ReadConfirm"}) AddSwitch(command);
    account_ = AddMenuButton("sbAccount", "AccountSBPopup"_id, Lng(NamedText::EdActiveAccount));
    delay_ = AddMenuButton("sbDelay", "DelaySBPopup"_id, {});
    delay_->setIcon(Glyph("chronometer"));
    kind_ = AddMenuButton("sbFormat", "EditorSBPopup"_id, Lng(NamedText::EdTextFormat));
    charset_ = AddMenuButton("sbCharset", "XLatSBpopup"_id, Lng(NamedText::EdCharacterSet));
    security_ = AddMenuButton("sbSecurity", "SecuritySBPopup"_id, {});
    for (const char* command : {"Crypt", "Sign"}) AddSwitch(command);

    connect(&editor.Storing(), &EditorStoring::StateChanged, this, &EditorStatusBar::ShowModified);
    connect(&editor, &TMsgEditor::StateChanged, this, &EditorStatusBar::ShowTextState);
    connect(&editor, &TMsgEditor::DraftChanged, this, &EditorStatusBar::ShowOptions);
    ShowModified();

    // Qt leaves a menu entry's hint only the space beside the permanent fields.
    QLabel* hint = MakeLiteralLabel({});
    hint->setParent(this);
    hint->setIndent(6);
    hint->setAutoFillBackground(true);
    hint->hide();
    connect(this, &QStatusBar::messageChanged, hint, [this, hint](const QString& text) {
        hint->setText(text);
        hint->setGeometry(rect());
        hint->setVisible(!text.isEmpty());
        hint->raise();
    });
}

QToolButton* EditorStatusBar::AddButton(const char* name, const QString& hint) {
    auto* button = new QToolButton;
    button->setObjectName(QLatin1String(name));
    button->setAutoRaise(true);
    button->setFocusPolicy(Qt::NoFocus); // Each has a menu entry for the keyboard.
    button->setIconSize({kIconSize, kIconSize});
    button->setToolButtonStyle(Qt::ToolButtonIconOnly);
    SetHint(*button, hint);
    addPermanentWidget(button);
    return button;
}

QToolButton* EditorStatusBar::AddMenuButton(const char* name, NameId popup, const QString& hint) {
    QToolButton* button = AddButton(name, hint);
    connect(button, &QToolButton::clicked, this, [this, button, popup] { ShowPopup(*button, popup); });
    return button;
}

void EditorStatusBar::ShowPopup(QToolButton& button, NameId popup) {
    if (QMenu* menu = editor_.GetServices().controller.PopupMenu(&editor_, popup))
        menu->popup(button.mapToGlobal(button.rect().bottomLeft()));
}

void EditorStatusBar::AddSwitch(const char* command) {
    TProperty& property = *editor_.Commands().FindProperty(KeywordHash(command));
    QToolButton* button = AddButton(command, QString::fromStdString(property.Tag().Caption()));
    button->setCheckable(true);
    button->setIcon(Glyph(property.Tag().image, editor_.Commands().Manager().Names()));
    switches_.emplace_back(property.Id(), button);
    connect(button, &QToolButton::clicked, this, [this, button, &property] {
        // Signing and encrypting are disabled until a method is chosen.
        const bool needsMethod = !property.IsEnabled();
        property.SetBool(!property.GetBool());
        FitCaptions(); // This shows the state of the switches, too.
        if (needsMethod) ShowPopup(*button, "SecuritySBPopup"_id);
    });
}

void EditorStatusBar::ShowSwitches() {
    for (const auto& [id, button] : switches_) {
        const TProperty& property = *editor_.Commands().FindProperty(id);
        button->setChecked(property.GetBool());
        if (button->isHidden() == property.IsVisible()) button->setVisible(property.IsVisible());
    }
}

void EditorStatusBar::ShowModified() {
    const EditorStoring& storing = editor_.Storing();
    const bool hasFailed = !storing.LastFailure().empty() && storing.IsModified() &&
                           storing.Session().GetState() == DraftSession::State::Failed;
    modified_->setText(storing.Session().IsBusy() ? Lng(NamedText::EdSaving)
                       : hasFailed                ? Lng(NamedText::EdNotSaved)
                       : storing.IsModified()     ? Lng(Text::Modified)
                                                  : Lng(Text::NotModified));
    modified_->setToolTip(hasFailed ? LiteralToolTip(QString::fromStdString(storing.LastFailure()))
                                    : QString());
    QPalette colors;
    if (hasFailed) colors.setColor(QPalette::WindowText, ErrorColor(palette()));
    modified_->setPalette(colors);
    FitCaptions();
}

void EditorStatusBar::ShowTextState() {
    const TEditCtl& body = editor_.Body();
    std::optional<TEditCtl::CaretPosition> caret = body.GetCaretPosition();
    if (editor_.FocusedPane() == TMsgEditor::Pane::Original) {
        const editctl::TextPos position = editor_.OriginalPane()->Caret().Position();
        caret = {position.line, position.column};
    }
    caret_->setText(caret ? QString::asprintf("%4d:%-4d", caret->column + 1, caret->line + 1) : QString());
    insert_->setVisible(body.GetCaretPosition().has_value());
    insert_->setText(body.GetState(EditState::InsertMode) ? Lng(Text::Insert) : Lng(Text::Overwrite));
    SetCaption(*language_, editor_.Spelling().GetLanguageCaption());
    SetCaption(*kind_, EditorKindName(body.Kind()));

    block_->setVisible(body.HasFeature(EditFeature::BlockTypes));
    const int block = std::max(static_cast<int>(editor_.Commands().GetInt("BlockType"_id)), 0);
    if (std::exchange(shownBlock_, block) != block) {
        const std::pair<const char*, TextId> looks[] = {{"edit_select_text", NamedText::EdBlockStream},
                                                        {"view_list_text", NamedText::EdBlockLinear},
                                                        {"select_rectangular", NamedText::EdBlockColumn}};
        block_->setIcon(Glyph(looks[block].first));
        SetHint(*block_, Lng(looks[block].second));
    }
    FitCaptions();
}

void EditorStatusBar::ShowOptions() {
    const DraftOptions options = editor_.GetDraft().options;
    const std::pair<const char*, TextId> priorities[] = {{"go_down", NamedText::EdPriorityLow},
                                                         {"mail_message", NamedText::EdPriorityNormal},
                                                         {"emblem_important", NamedText::EdPriorityHigh}};
    priority_->setIcon(Glyph(priorities[options.priority + 1].first));
    SetHint(*priority_, Lng(priorities[options.priority + 1].second));
    SetCaption(*account_, QString::fromStdString(editor_.Account().GetName()));
    SetCaption(*charset_,
               options.charset ? QString::fromStdString(options.charset->Name()) : Lng(Text::None));
    const QString delay = DelayName(editor_.Account(), options.delay);
    SetCaption(*delay_, delay);
    delay_->setToolButtonStyle(delay.isEmpty() ? Qt::ToolButtonIconOnly : Qt::ToolButtonTextBesideIcon);
    SetHint(*delay_, Lng(Text::PostponedSending) + ": " + (delay.isEmpty() ? Lng(Text::None) : delay));
    SetCaption(*security_, SecurityText(options));
    SetHint(*security_, options.usePgp || options.useSmime ? Lng(Text::PrivacyAndSecurityOptions)
                                                           : Lng(Text::ThisMessageWillBeSent));
    FitCaptions();
}

void EditorStatusBar::SetCaption(QToolButton& button, const QString& text) { captions_[&button] = text; }

void EditorStatusBar::FitCaptions() {
    ShowSwitches(); // An earlier call may have hidden some.
    std::vector<int> widths;
    for (const auto& [button, text] : captions_) {
        button->setText(LiteralCaption(text));
        button->setToolTip(LiteralToolTip(button->accessibleName()));
        button->setAccessibleDescription(text.isEmpty() ? button->accessibleName() : text);
        widths.push_back(button->fontMetrics().horizontalAdvance(text));
    }
    if (widths.empty()) return;
    const auto findExcess = [this] {
        layout()->activate(); // Otherwise the size hint may be that of the earlier captions.
        return layout()->sizeHint().width() - width();
    };
    int longest = std::ranges::max(widths);
    const auto shorten = [&](int shortest) {
        const int before = longest;
        for (int excess = findExcess(); excess > 0 && longest > shortest; --longest)
            excess -=
                static_cast<int>(std::ranges::count_if(widths, [&](int each) { return each >= longest; }));
        if (longest == before) return;
        for (const auto& [button, text] : captions_) {
            const QString shortened = button->fontMetrics().elidedText(text, Qt::ElideRight, longest);
            if (shortened == text) continue;
            button->setText(LiteralCaption(shortened));
            button->setToolTip(LiteralToolTip(button->accessibleName() + u'\n' + text));
        }
    };
    // Only long names are shortened before the switches, which the menus have too, give way.
    shorten(std::max(kShortestCaption, kReadableLetters * fontMetrics().averageCharWidth()));
    int excess = findExcess();
    for (const auto& [id, button] : switches_) {
        if (excess <= 0) break;
        if (button->isHidden()) continue;
        excess -= button->sizeHint().width() + layout()->spacing();
        button->hide();
    }
    shorten(kShortestCaption);
}

void EditorStatusBar::resizeEvent(QResizeEvent* event) {
    QStatusBar::resizeEvent(event);
    FitCaptions();
}

}
