/*
 * Supplies the building blocks of the backup dialogs. The free functions create a control, give it
 * an object name and append it to a layout, and EnableWith ties controls to a check box.
 * BrowseForArchive and ArchivePathIn share the setting "Last backup path": the first stores the
 * folder of the chosen file there, and the second completes relative paths from it. PasswordBox
 * combines these helpers into a password entry, and TMLVGrid keeps the texts of its nodes in a map
 * that its column object reads.
 */
#include "backup/ui/Controls.h"

#include <QCheckBox>
#include <QDir>
#include <QFileInfo>
#include <QFormLayout>
#include <QLabel>
#include <QPushButton>
#include <QStackedWidget>
#include <QStandardPaths>

#include "backup/ui/TextNames.h"
#include "store/config/Settings.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer::backup {
namespace {

constexpr int kIndent = 24;

}

// The page is reached through parentWidget() of the returned layout. It has no owner until the
// caller puts it into a container.
QVBoxLayout* NewPage(const char* name) {
    auto* page = new QWidget;
    page->setObjectName(QLatin1String(name));
    return new QVBoxLayout(page);
}

QHBoxLayout* AddRow(QBoxLayout* layout, bool indented) {
    auto* row = new QHBoxLayout;
    if (indented) row->addSpacing(kIndent);
    layout->addLayout(row);
    return row;
}

QLabel* AddText(QBoxLayout* layout, const char* name, const QString& text) {
    // The texts may use carriage returns as line breaks, and the label gets line feeds instead.
    QLabel* label = MakeLiteralLabel(QString(text).replace(u'\r', u'\n'));
    label->setObjectName(QLatin1String(name));
    label->setWordWrap(true);
    layout->addWidget(label);
    return label;
}

QLabel* AddHeading(QBoxLayout* layout, const char* name, const QString& text) {
    // The gap separates the heading from what is above it, so a heading at the top of a page gets
    // none.
    if (layout->count() > 0) layout->addSpacing(8);
    QLabel* label = AddText(layout, name, text);
    QFont font = label->font();
    font.setBold(true);
    label->setFont(font);
    return label;
}

QPushButton* AddButton(QBoxLayout* layout, const char* name, const QString& caption,
                       std::function<void()> action) {
    auto* button = Add<QPushButton>(layout, name, caption);
    // In a QDialog, buttons are auto-default unless told otherwise, and Enter could then press one
    // that the user did not mean.
    button->setAutoDefault(false);
    // The connection lives as long as the button, so whatever `action` captures must live that
    // long too.
    QObject::connect(button, &QPushButton::clicked, button, std::move(action));
    return button;
}

QLineEdit* AddField(QBoxLayout* row, const char* name, const QString& caption) {
    auto* label = new QLabel(caption);
    row->addWidget(label);
    auto* field = Add<QLineEdit>(row, name);
    label->setBuddy(field);
    return field;
}

void EnableWith(QAbstractButton* master, const std::vector<QWidget*>& dependents) {
    for (QWidget* widget : dependents) {
        // The signal reports only later changes, so the present state has to be applied here.
        widget->setEnabled(master->isChecked());
        QObject::connect(master, &QAbstractButton::toggled, widget, &QWidget::setEnabled);
    }
}

bool BrowseForArchive(QLineEdit& field, ArchiveUse use, Settings& settings) {
    TOpenDialog opening;
    TSaveDialog saving;
    // The reference lets the same setup serve both kinds of dialog.
    TOpenDialog& dialog = use == ArchiveUse::Write ? saving : opening;
    dialog.title =
        Lng(use == ArchiveUse::Write ? NamedText::ChooseArchiveFile : NamedText::ChooseArchiveToUpdate);
    dialog.filter = Lng(Text::VeloraBackupFilesKvkKvk);
    dialog.defaultExtension = "KVK";
    dialog.initialDir = QString::fromStdString(settings.Get<"Last backup path">());
    dialog.fileName = field.text().trimmed();
    // Cancelling leaves both the field and the stored folder as they were.
    if (!dialog.Execute(field.window())) return false;
    settings.Set<"Last backup path">(QFileInfo(dialog.fileName).path().toStdString());
    field.setText(dialog.fileName);
    return true;
}

// Empty paths, absolute ones and those starting with a percent sign are returned as typed, apart
// from surrounding spaces.
QString ArchivePathIn(const QLineEdit& field, const Settings& settings) {
    const QString path = field.text().trimmed();
    const bool startsWithMacro = path.startsWith(u'%');
    if (path.isEmpty() || startsWithMacro || QDir::isAbsolutePath(path)) return path;
    // mid(1) drops the tilde but keeps the slash: "~/a.kvk" becomes the home folder followed by
    // "/a.kvk".
    if (path.startsWith(u"~/")) return QDir::homePath() + path.mid(1);
    // The first folder that exists wins, so a stored one that has since disappeared gives way to
    // the documents folder, and that to the home folder.
    for (const QString& folder : {QString::fromStdString(settings.Get<"Last backup path">()),
                                  QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation)})
        if (!folder.isEmpty() && QFileInfo(folder).isDir()) return QDir(folder).absoluteFilePath(path);
    return QDir::home().absoluteFilePath(path);
}

PasswordBox::PasswordBox() {
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    on_ = Add<QCheckBox>(layout, "cbPassword", Lng(NamedText::ProtectArchive));
    auto* form = new QFormLayout;
    AddRow(layout, true)->addLayout(form);
    const auto addField = [&](const char* name, TextId caption) {
        auto* field = new QLineEdit;
        field->setObjectName(QLatin1String(name));
        field->setEchoMode(QLineEdit::Password);
        form->addRow(Lng(caption), field);
        // The form has a label for the field only after addRow, so this must come second.
        EnableWith(on_, {field, form->labelForField(field)});
        return field;
    };
    password_ = addField("ePsw", NamedText::ArchivePassword);
    confirmation_ = addField("ePswCfm", NamedText::ArchivePasswordAgain);
    // A password typed right after ticking the box must not end up in the box, where a space clears it again.
    connect(on_, &QAbstractButton::clicked, password_, [this](bool on) {
        if (on) password_->setFocus();
    });
    // Both notes have the height of the longer one, so that nothing moves under the mouse.
    auto* notes = new QStackedWidget;
    notes->setObjectName("lbNoPassword");
    // The order matters: the state of the box is used as the index, so 0 is the note for no
    // password and 1 the one for a password.
    for (const TextId text : {NamedText::ArchiveWithoutPassword, NamedText::ArchiveWithPassword}) {
        QLabel* note = MakeLiteralLabel(Lng(text).replace(u'\r', u'\n'));
        note->setWordWrap(true);
        note->setAlignment(Qt::AlignLeading | Qt::AlignTop);
        notes->addWidget(note);
    }
    layout->addWidget(notes);
    connect(on_, &QAbstractButton::toggled, notes, [notes](bool on) { notes->setCurrentIndex(on); });
}

// Filling both fields makes a stored password count as confirmed in Check.
void PasswordBox::Set(bool on, const std::string& password) {
    on_->setChecked(on);
    for (QLineEdit* field : {password_, confirmation_}) field->setText(QString::fromStdString(password));
}

bool PasswordBox::IsOn() const { return on_->isChecked(); }

// Text that is still in the field does not count once the box is cleared.
std::string PasswordBox::Password() const { return IsOn() ? password_->text().toStdString() : ""; }

bool PasswordBox::Check(const QString& notConfirmed) {
    // A cleared box passes whatever the fields hold. An empty password is reported as missing even
    // if the second field has text; "a" and "b" give `notConfirmed`.
    if (!IsOn() || (!password_->text().isEmpty() && password_->text() == confirmation_->text())) return true;
    ShowMessage(window(), password_->text().isEmpty() ? Lng(NamedText::EnterArchivePassword) : notConfirmed,
                PromptIcon::Error);
    password_->setFocus();
    return false;
}

// Looks texts up by node in the map of the grid. It holds a reference, so the grid may empty the
// map but must keep it alive.
class TMLVGrid::Names final : public TXTVColumns {
public:
    explicit Names(const std::unordered_map<TreeNode, QString>& names) : names_(names) {}

    QString GetText(TreeNode node, NodeData, int) const override {
        const auto found = names_.find(node);
        // AddNode creates the node before it records the name, so a node without a name has to be
        // harmless.
        return found == names_.end() ? QString() : found->second;
    }
    void GetCellLook(TreeNode, NodeData, int, TreeLook& look) const override { look.glyph = glyph_; }

private:
    const std::unordered_map<TreeNode, QString>& names_;
    const QIcon glyph_ = Glyph("FolderClosed", GlyphTone::Grey);
};

TMLVGrid::TMLVGrid() {
    SetColumns(std::make_unique<Names>(names_));
    Columns().AddColumn(1);
    Columns().SetStretchedColumn(1);
    SetOptions(xtoQuickSearch | xtoDrawTreeLines);
    SetShowHeader(false);
    SetCheckboxes(true);
}

TreeNode TMLVGrid::AddNode(TreeNode parent, const std::string& name, bool checkable) {
    // The data is a running number that starts at 1 after each Clear.
    const TreeNode node = Nodes().AddChild(parent, NodeData(std::uint64_t{names_.size() + 1}));
    names_[node] = QString::fromStdString(name);
    Nodes().SetHasCheckBox(node, checkable);
    Nodes().SetChecked(node, checkable);
    // Expanding after each child leaves the finished tree fully unfolded.
    if (parent != kNoNode) Nodes().Expand(parent);
    return node;
}

// The two go together: a name left behind would show up on a new node that got the same handle.
void TMLVGrid::Clear() {
    Nodes().Clear();
    names_.clear();
}

}
