/*
 * Keeps a row of labels and buttons in step with the pad in the editor. Signals from the editor,
 * the spelling commands, the page and the command collection all lead to Update(), which reads the
 * whole state anew, so no sender has to say what has changed. Clicks go the other way: a switch
 * writes to its property, and a menu button opens a popup that the controller supplies for the
 * window.
 */
#include "organizer/ui/notepad/PadStatusBar.h"

#include <QLabel>
#include <QMenu>
#include <QToolButton>

#include "editctl/view/PlainEd.h"
#include "message/charsets/Charset.h"
#include "message/charsets/TextFile.h"
#include "organizer/ui/notepad/TextNames.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/controls/GuiController.h"

namespace mailer::organizer {

using editctl::TPlainEdW;

PadStatusBar::PadStatusBar(Services& services, PadPage& page, PadCommands& text,
                           TPropertyCollection& commands)
    : services_(services),
      page_(page),
      text_(text),
      commands_(commands),
      modified_(new QLabel),
      caret_(new QLabel),
      watcher_(page.changed.Watch([this] { Update(); })) {
    setObjectName("StatusBar");
    modified_->setObjectName("sbModified");
    modified_->setIndent(6);
    caret_->setObjectName("sbCaret");
    caret_->setToolTip(Lng(NamedText::PadCaret));
    addWidget(modified_, 1);
    addPermanentWidget(caret_);
    block_ = AddMenuButton("sbBlockType", {}, "SmartPad_BlockTypeSBPopup"_id);
    // Each name serves as the button's object name and, hashed, as the key of its property. The
    // result of FindProperty() is used unchecked, so the collection must contain all four.
    for (const char* name : {"AutoWrap", "AutoFormat", "WrapJustify", "AutoSpell"}) {
        TProperty* property = commands.FindProperty(KeywordHash(name));
        QToolButton* button = AddButton(name, QString::fromStdString(property->Tag().Caption()).remove(u'&'));
        button->setCheckable(true);
        button->setIcon(Glyph(property->Tag().image, commands.Manager().Names()));
        // Qt emits clicked() for the user's clicks but not for setChecked(), so Update() can set
        // the buttons without writing back to the properties.
        connect(button, &QToolButton::clicked, this, [property](bool on) { property->SetBool(on); });
        switches_.emplace_back(property, button);
    }
    languages_ = AddMenuButton("sbLanguage", Lng(NamedText::PadLanguages), "SmartPad_LanguageSBPopup"_id);
    charset_ = AddMenuButton("sbCharset", Lng(NamedText::PadCharset), "SmartPad_CharsetSBPopup"_id);

    // Comes after the buttons are made, because a property change runs Update(), which uses all of
    // them.
    commands.AddClient(this);
    connect(&page.Editor(), &TPlainEdW::Changed, this, &PadStatusBar::Update);
    connect(&page.Editor(), &TPlainEdW::CaretMoved, this, &PadStatusBar::Update);
    connect(&text.Spelling(), &editctl::SpellCommands::Changed, this, &PadStatusBar::Update);
    Update();
}

// The bar becomes the button's parent and deletes it. The order of the calls is the order on the
// bar.
QToolButton* PadStatusBar::AddButton(const char* name, const QString& hint) {
    auto* button = new QToolButton;
    button->setObjectName(name);
    button->setAutoRaise(true);
    button->setFocusPolicy(Qt::NoFocus); // Each has a menu entry for the keyboard.
    button->setToolTip(hint);
    button->setAccessibleName(hint);
    addPermanentWidget(button);
    return button;
}

QToolButton* PadStatusBar::AddMenuButton(const char* name, const QString& hint, NameId popup) {
    QToolButton* button = AddButton(name, hint);
    connect(button, &QToolButton::clicked, this, [this, button, popup] {
        if (QMenu* menu = services_.controller.PopupMenu(window(), popup))
            menu->popup(button->mapToGlobal(button->rect().bottomLeft()));
    });
    return button;
}

void PadStatusBar::Update() {
    TPlainEdW& editor = page_.Editor();
    modified_->setText(Lng(editor.GetTextChanged() ? Text::Modified : Text::NotModified));
    const editctl::TextPos caret = editor.Caret().Position();
    caret_->setText(QString::asprintf("%4d:%-4d", caret.line + 1, caret.column + 1));
    const TProperty& blockType = *commands_.FindProperty("msbBlockType"_id);
    // If no choice has the current value, the button keeps its former text.
    for (const DynamicItem& choice : blockType.Choices())
        if (choice.value == blockType.GetInt())
            block_->setText(QString::fromStdString(choice.caption).remove(u'&'));
    block_->setToolTip(Lng(NamedText::PadBlockType, block_->text()));
    for (const auto& [property, button] : switches_) button->setChecked(property->GetBool());
    languages_->setText(LiteralCaption(text_.Spelling().GetLanguageCaption()));

    const std::string& name = page_.Current().charset;
    const Charset* charset = FindCharset(name);
    // An empty name is handled first, then whatever begins with the UTF-16 prefix. A name that
    // FindCharset() does not know is shown as it is.
    charset_->setText(name.empty() ? Lng(NamedText::PadNoCharset)
                      : name.starts_with(kUtf16Little)
                          ? "UTF-16"
                          : LiteralCaption(QString::fromStdString(charset ? charset->DisplayText() : name)));
}

}
