/*
 * Lets the user put together a list of tags by typing names or by clicking coloured links in a
 * page, starting from text the caller loads. The rows of selected_ are the one record of the
 * choice, and GetTagsText reads them back. Adding or removing a row starts filterTimer_, which
 * rebuilds the page through ShowTags once control is back in the event loop. isTyped_ ties the
 * parts together: it decides whether the field filters the page, whether a selected row may
 * overwrite the field, and which button Enter presses.
 */
#include "msglist/tags/TagPicker.h"

#include <QBoxLayout>
#include <QDialogButtonBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>

#include "core/Ascii.h"
#include "core/SearchFolding.h"
#include "core/Unicode.h"
#include "html/parser/Entities.h"
#include "html/view/ViewerCss.h"
#include "message/text/Url.h"
#include "msglist/tags/TagEditor.h"
#include "msglist/tags/TextNames.h"
#include "store/config/Tags.h"
#include "ui/base/Colors.h"
#include "ui/base/Lng.h"
#include "ui/shell/Services.h"

namespace mailer::msglist {
namespace {

constexpr std::string_view kTagScheme = "xtag:";
constexpr std::chrono::milliseconds kFilterDelay{200};

QPushButton* MakeButton(const char* name, TextId caption) {
    auto* button = new QPushButton(Lng(caption));
    button->setObjectName(QLatin1String(name));
    // UpdateButtons alone decides what Enter presses; an auto-default button would take over that
    // role whenever it has the focus.
    button->setAutoDefault(false);
    return button;
}

QLabel* MakeLabel(TextId caption, QWidget* buddy) {
    auto* label = new QLabel(Lng(caption));
    label->setBuddy(buddy);
    return label;
}

// An invalid stored colour gives no CSS at all, so the link falls back on the view's own colours.
std::string CssColor(const char* property, std::int32_t stored) {
    const QColor color = ColorOfStored(stored);
    return color.isValid() ? property + (":" + color.name().toStdString()) + ";" : std::string();
}

}

TMsgTagger::TMsgTagger(Services& services, QWidget* owner)
    : QDialog(owner),
      services_(services),
      tag_(new QLineEdit),
      add_(MakeButton("bAdd", NamedText::TaggerAdd)),
      edit_(MakeButton("bEdit", NamedText::TaggerEdit)),
      remove_(MakeButton("bRemove", NamedText::TaggerRemove)),
      selected_(new QListWidget),
      available_(new html::TViewerCss) {
    BuildControls();
    filterTimer_.setSingleShot(true);
    filterTimer_.callOnTimeout([this] { ShowTags(); });
    connect(tag_, &QLineEdit::textChanged, this, [this] { UpdateButtons(); });
    // textEdited comes from the user's typing but not from setText or clear, so isTyped_ stays
    // false when a row's name is copied into the field. Each edit restarts the timer, and the page
    // is filtered 200 ms after the last one.
    connect(tag_, &QLineEdit::textEdited, this, [this](const QString& text) {
        isTyped_ = !text.trimmed().isEmpty();
        UpdateButtons();
        filterTimer_.start(kFilterDelay);
    });
    connect(selected_, &QListWidget::currentTextChanged, this, [this](const QString& text) {
        // Without the focus check, rows added by code would fill the field as well.
        if (selected_->hasFocus() && !isTyped_) tag_->setText(text);
        UpdateButtons();
    });
    connect(add_, &QPushButton::clicked, this, [this] { AddTyped(); });
    connect(edit_, &QPushButton::clicked, this, [this] { Edit(); });
    connect(remove_, &QPushButton::clicked, this, [this] { Remove(); });
    available_->onHotSpotClick = [this](const html::HotSpot& spot) {
        if (spot.href.starts_with(kTagScheme))
            TagClicked(QString::fromStdString(PercentDecode(spot.href.substr(kTagScheme.size()))));
        return true;
    };
    UpdateButtons();
    // The first page waits for the event loop, so tags the caller loads right after construction
    // are already struck through in it.
    filterTimer_.start(0);
}

void TMsgTagger::BuildControls() {
    setObjectName(QStringLiteral("MsgTagger"));
    setWindowTitle(Lng(NamedText::TaggerCaption));
    tag_->setObjectName(QStringLiteral("eTag"));
    selected_->setObjectName(QStringLiteral("lTags"));
    selected_->setAccessibleName(Lng(NamedText::TaggerSelected).remove(u'&'));
    available_->setObjectName(QStringLiteral("tlFrame"));
    available_->SetNoSelect(true);
    available_->SetUserCharSetStr("utf-8");
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    ok_ = buttons->button(QDialogButtonBox::Ok);
    ok_->setObjectName(QStringLiteral("bOK"));
    buttons->button(QDialogButtonBox::Cancel)->setObjectName(QStringLiteral("bCancel"));
    connect(buttons, &QDialogButtonBox::accepted, this, [this] {
        // Text that was typed but not yet added still counts when the user presses OK.
        if (isTyped_) AddTyped();
        accept();
    });
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);

    auto* grid = new QGridLayout(this);
    grid->addWidget(MakeLabel(NamedText::TaggerTag, tag_), 0, 0);
    grid->addWidget(tag_, 1, 0);
    grid->addWidget(add_, 1, 1);
    grid->addWidget(MakeLabel(NamedText::TaggerSelected, selected_), 2, 0);
    grid->addWidget(selected_, 3, 0, 3, 1);
    grid->addWidget(edit_, 3, 1);
    grid->addWidget(remove_, 4, 1);
    grid->addWidget(MakeLabel(NamedText::TaggerAvailable, available_), 6, 0);
    grid->addWidget(available_, 7, 0, 1, 2);
    grid->addWidget(buttons, 8, 0, 1, 2);
    grid->setRowStretch(5, 1);
    grid->setRowStretch(7, 2);
    resize(460, 480);
}

// The names join the rows already there, and names that differ only in case end up as one row.
void TMsgTagger::LoadTagsText(std::string_view text) {
    for (const std::string& name : SplitTagNames(text)) Add(QString::fromStdString(name));
}

std::string TMsgTagger::GetTagsText() const {
    TTagList tags(services_.tags);
    for (int row = 0; row < selected_->count(); ++row)
        tags.Add(services_.tags.GetTagNumber(selected_->item(row)->text().toStdString()));
    return tags.GetText();
}

int TMsgTagger::RowOf(const QString& tag) const {
    for (int row = 0; row < selected_->count(); ++row)
        if (selected_->item(row)->text().compare(tag, Qt::CaseInsensitive) == 0) return row;
    return -1;
}

void TMsgTagger::Add(const QString& tag) {
    if (RowOf(tag) < 0) selected_->addItem(tag);
    selected_->setCurrentRow(RowOf(tag));
    filterTimer_.start(0); // The page must not be replaced while it handles a click.
}

void TMsgTagger::AddTyped() {
    // The text "red; ;blue" adds red and blue. isTyped_ is still true in this loop, which keeps
    // the row changes from overwriting the field.
    for (const QString& tag : tag_->text().split(u';'))
        if (!tag.trimmed().isEmpty()) Add(tag.trimmed());
    // The flag is reset by hand because clear() emits no textEdited, and before clear() because
    // the textChanged it emits already runs UpdateButtons.
    isTyped_ = false;
    tag_->clear();
    tag_->setFocus();
}

void TMsgTagger::Remove() {
    // Deleting an item also takes it out of the list. Without a current item this deletes null,
    // which does nothing.
    delete selected_->currentItem();
    UpdateButtons();
    filterTimer_.start(0);
}

void TMsgTagger::Edit() {
    if (selected_->currentItem() &&
        EditTagLabel(services_, selected_->currentItem()->text().toStdString(), this))
        ShowTags();
}

// A click on an unlisted tag adds it, a click on a listed one makes its row current, and a click
// on the current one removes it. Two clicks on a new tag thus cancel out.
void TMsgTagger::TagClicked(const QString& tag) {
    if (const int row = RowOf(tag); row >= 0 && row == selected_->currentRow())
        Remove();
    else
        Add(tag);
}

void TMsgTagger::UpdateButtons() {
    add_->setEnabled(!tag_->text().trimmed().isEmpty());
    // While typed text is pending, Enter adds it; the next Enter then presses OK.
    add_->setDefault(isTyped_);
    ok_->setDefault(!isTyped_);
    edit_->setEnabled(selected_->currentItem());
    remove_->setEnabled(selected_->currentItem());
}

void TMsgTagger::ShowTags() {
    // Both sides are folded before they are compared. An empty filter is found at position 0 of
    // every name, so all tags pass.
    const std::string filter = isTyped_ ? FoldForSearch(tag_->text().trimmed().toStdString()) : std::string();
    std::string page = "<html><body style=\"line-height:180%\">";
    std::size_t place = 0;
    for (const std::string& name : services_.tags.Names()) {
        if (FoldForSearch(name).find(filter) == std::string::npos) continue;
        // place counts only the tags that pass the filter, so it is the position in the page and
        // not in Names().
        const TagColors colors = services_.tags.GetTagColors(services_.tags.GetTagNumber(name), place++);
        const QString shown = QString::fromStdString(name);
        // The name goes in twice: percent-encoded in the link, where the click handler decodes it
        // again, and escaped as visible text. Quotes or angle brackets in a name would otherwise
        // break the page.
        page +=
            "<a href=\"" + std::string(kTagScheme) + shown.toUtf8().toPercentEncoding().toStdString() +
            "\" style=\"" + CssColor("color", colors.text) + CssColor("background-color", colors.background) +
            (RowOf(shown) >= 0 ? "text-decoration:line-through;font-style:italic" : "text-decoration:none") +
            "\">&nbsp;" + html::EscapeMarkup(name) + "&nbsp;</a>&nbsp; ";
    }
    available_->viewStyle.font = font();
    available_->viewStyle.backgroundColor = palette().color(QPalette::Base);
    available_->viewStyle.linkColor = palette().color(QPalette::Text);
    available_->LoadFromText(page + "</body></html>");
}

}
