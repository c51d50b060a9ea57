/*
 * Lets the user name a view profile and tick its charsets. The constructor fills items_ with all
 * charsets, and ShowItems builds tree rows from those that are visible or, with the checkbox on,
 * from all. The tree holds the current ticks; items_ gets a copy just before the rows are rebuilt.
 * accept checks and trims the name, after which the caller uses StoreProfile to read the widgets
 * into the profile.
 */
#include "editctl/profiles/ProfileEditor.h"

#include <QCheckBox>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <set>

#include "editctl/profiles/TextNames.h"
#include "message/charsets/CharsetNames.h"
#include "store/config/ConfigItems.h"
#include "store/config/Settings.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/tree/XTreeView.h"

namespace mailer::editctl {

namespace {

enum ColumnId { kDescription = 1, kCharsetName };

// Names may be separated by commas, semicolons or spaces. "koi8-r, ibm852" turns into two names
// with an empty piece between them, which is skipped.
std::set<const Charset*> CharsetsOf(const TMsgViewerProfile& profile) {
    const std::string names =
        ReplaceAll(ReplaceAll(profile.Get(TMsgViewerProfile::kKeywords), ",", " "), ";", " ");
    std::set<const Charset*> charsets;
    for (const std::string_view name : Split(names, ' '))
        if (!name.empty()) charsets.insert(FindCharset(name));
    return charsets;
}

}

// The data of a row is the address of an element of items_, so that vector must not grow or be
// reordered while rows exist.
class TVProfileEditor::Columns final : public TXTVColumns {
    QString GetText(TreeNode, NodeData data, int columnId) const override {
        const Charset& charset = *data.To<const Item>()->charset;
        return QString::fromStdString(columnId == kDescription ? charset.DisplayText() : charset.Name());
    }
};

TVProfileEditor::TVProfileEditor(QWidget* parent, const Settings& settings, const TMsgViewerProfile* profile,
                                 const std::vector<TMsgViewerProfile*>& allProfiles)
    : QDialog(parent),
      name_(new QLineEdit),
      list_(new TXTreeView),
      showAll_(new QCheckBox(Lng(NamedText::ViewProfileShowAllCharsets))) {
    setObjectName("VProfileEditor");
    setWindowTitle(Lng(NamedText::ViewProfileCaption));
    name_->setObjectName("eName");
    list_->setObjectName("lXLats");
    showAll_->setObjectName("cbShowAllXlat");
    auto* listLabel = new QLabel(Lng(NamedText::ViewProfileCharsets));
    listLabel->setObjectName("lbXlats");
    listLabel->setBuddy(list_);
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    buttons->button(QDialogButtonBox::Ok)->setObjectName("bOK");
    buttons->button(QDialogButtonBox::Cancel)->setObjectName("bCancel");
    // QDialog::accept is virtual, so this connection reaches the override that checks the name.
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    connect(showAll_, &QCheckBox::toggled, this, [this] {
        // The tree still has the old rows here, so their ticks must be saved before ShowItems
        // clears them. A ticked item also becomes visible for good; otherwise turning the checkbox
        // off would hide it and lose its tick.
        for (Item& item : items_) item.visible |= item.checked = IsChecked(item);
        ShowItems();
    });

    auto* form = new QFormLayout;
    form->addRow(Lng(NamedText::ViewProfileName), name_);
    auto* layout = new QVBoxLayout(this);
    layout->addLayout(form);
    for (QWidget* widget : std::initializer_list<QWidget*>{listLabel, list_, showAll_, buttons})
        layout->addWidget(widget);
    resize(480, 440);

    list_->SetColumns(std::make_unique<Columns>());
    list_->Columns().AddColumn(kDescription, 200);
    list_->Columns().AddColumn(kCharsetName, 150);
    list_->Columns().SetStretchedColumn(kDescription);
    list_->SetShowHeader(false);
    list_->SetCheckboxes(true);

    // The profile's own name is left out, so that it can be kept unchanged.
    for (const TMsgViewerProfile* other : allProfiles)
        if (other != profile) otherNames_ << QString::fromStdString(other->Get(TMsgViewerProfile::kName));
    // Finds the first free number: if "Profile #1" is taken, a new profile is offered "Profile
    // #2".
    int number = 1;
    while (IsTaken(Lng(Text::Profile, number))) ++number;
    name_->setText(profile ? QString::fromStdString(profile->Get(TMsgViewerProfile::kName))
                           : Lng(Text::Profile, number));
    name_->selectAll();

    std::set<const Charset*> common;
    for (const CharsetMenuItem& item : BuildCharsetMenuList(settings.Get<"XLT/Displayed">()))
        common.insert(item.charset);
    const std::set<const Charset*> chosen = profile ? CharsetsOf(*profile) : std::set<const Charset*>();
    // A chosen charset is visible even if it is not among the common ones, so a ticked item always
    // has a row.
    for (const Charset* charset : AllCharsets())
        items_.push_back(
            {charset, common.contains(charset) || chosen.contains(charset), chosen.contains(charset)});
    // Must come after the loop, because the rows store addresses of elements and push_back may
    // move them.
    ShowItems();
}

void TVProfileEditor::ShowItems() {
    TXTVNodes& nodes = list_->Nodes();
    const TreeUpdate update(nodes);
    nodes.Clear();
    for (const Item& item : items_) {
        if (!item.visible && !showAll_->isChecked()) continue;
        const TreeNode node = nodes.AddChild(kNoNode, &item);
        nodes.SetHasCheckBox(node, true);
        nodes.SetChecked(node, item.checked);
    }
}

// Asks the tree, because item.checked is only as recent as the last toggle of the checkbox.
bool TVProfileEditor::IsChecked(const Item& item) const {
    return list_->Nodes().IsChecked(list_->Nodes().FindNodeByData(&item));
}

bool TVProfileEditor::IsTaken(const QString& name) const {
    return otherNames_.contains(name, Qt::CaseInsensitive);
}

void TVProfileEditor::accept() {
    const QString name = name_->text().trimmed();
    // Puts the trimmed name back into the field, since StoreProfile takes it from there. On
    // refusal the dialog stays open.
    name_->setText(name);
    if (!name.isEmpty() && !IsTaken(name)) return QDialog::accept();
    ShowMessage(this,
                Lng(name.isEmpty() ? Text::PleaseEnterTheProfileName : Text::AProfileWithTheSame)
                    .replace(u'\r', u'\n'),
                PromptIcon::Error);
    name_->setFocus();
}

// Writes the charsets in the order of items_, not in that of the old keywords, and under their own
// names. Keywords that matched no listed charset are dropped.
void TVProfileEditor::StoreProfile(TMsgViewerProfile& profile) const {
    std::vector<std::string> names;
    for (const Item& item : items_)
        if (IsChecked(item)) names.push_back(item.charset->Name());
    profile.Set(TMsgViewerProfile::kName, name_->text().toStdString());
    profile.Set(TMsgViewerProfile::kKeywords, Join(names, ";"));
}

}
