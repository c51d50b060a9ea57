/*
 * Edits the colour groups that the message list uses to draw its rows. The page works on a copy of
 * the store's groups, keeps it sorted by name and draws each row in the group's own look. New and
 * Edit open a modal editor on a copy of one group, which comes back only if the dialog is
 * accepted. Nothing reaches the store before Commit(), which then tells the rest of the program.
 * Colours that a group leaves unset come from the palette, both in the list and in the editor's
 * sample.
 */
#include <QCheckBox>
#include <QLabel>
#include <QLineEdit>
#include <QStyledItemDelegate>
#include <QTabBar>
#include <QTreeWidget>
#include <QVBoxLayout>
#include <algorithm>

#include "core/Ascii.h"
#include "settings/preferences/ItemList.h"
#include "settings/preferences/pages/Pages.h"
#include "store/config/ColorGroups.h"
#include "store/folders/MailStore.h"
#include "ui/base/Colors.h"
#include "ui/controls/GuiController.h"
#include "ui/definitions/PropertyManager.h"
#include "ui/dialogs/Confirm.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/widgets/ColorGroupLook.h"
#include "ui/widgets/SpinEdit.h"

namespace mailer::preferences {
namespace {

using namespace rows;

// The states alternate between read and unread, so odd numbers are unread: 3, selected and unread,
// gives 3 % 2 = 1.
bool IsUnread(RowState state) { return int(state) % 2 != 0; }

struct RowColors {
    QColor text, background;
};

// Returns the colours of a row, with the theme's in place of the defaults.
RowColors ColorsOf(const TColorGroup& group, RowState state, const QPalette& palette) {
    // Starts with an ordinary row and replaces what differs by state. The higher state is tested
    // first, because an inactive selection would also pass the test for a selected one. It keeps
    // the normal text colour and changes just the background.
    RowColors theme{palette.color(QPalette::Text), palette.color(QPalette::Base)};
    if (state >= RowState::Inactive)
        theme.background = UnfocusedSelectionColor(palette);
    else if (state >= RowState::Selected)
        theme = {palette.color(QPalette::Active, QPalette::HighlightedText),
                 palette.color(QPalette::Active, QPalette::Highlight)};
    // An invalid colour means that the group sets none for this state, and text and background
    // fall back separately.
    const QColor text = ColorOfStored(group.GetFontColor(state)),
                 background = ColorOfStored(group.GetBackColor(state));
    return {text.isValid() ? text : theme.text, background.isValid() ? background : theme.background};
}

// The order has to match the numbering of RowState, because State() casts the index of the tab to
// it.
constexpr TextId kStates[] = {NamedText::PgNormal,           NamedText::PgUnread,
                              NamedText::PgSelected,         NamedText::PgSelectedUnread,
                              NamedText::PgInactiveSelected, NamedText::PgInactiveSelectedUnread};
constexpr PageRow kEditorRows[] = {
    Plain(PageRow::Text, "eName", NamedText::PgName),
    Plain(PageRow::Text, "eHandle", NamedText::PgUniqueId),
    Plain(PageRow::Check, "cbChangeFont", NamedText::PgChangeFont),
    Beside("cbChangeFont", Plain(PageRow::Font, "bBrowseFont")),
    Plain(PageRow::Check, "cbChangeFontSize", NamedText::PgChangeFontSize),
    Beside("cbChangeFontSize", Number("eFontSize", {}, Range{1, 1000}, NamedText::PgSign)),
    Plain(PageRow::Custom, "pnTabs"),
    Plain(PageRow::Color, "ccbText", NamedText::PgTextColour),
    Plain(PageRow::Color, "ccbBack", NamedText::PgBackgroundColour),
    Heading("lStyle", NamedText::PgFontStyle),
    Plain(PageRow::Check, "cbBold", NamedText::PgBold),
    SameLine(Plain(PageRow::Check, "cbItalic", NamedText::PgItalic)),
    SameLine(Plain(PageRow::Check, "cbUnderline", NamedText::PgUnderlined)),
    SameLine(Plain(PageRow::Check, "cbStrikeOut", NamedText::PgStrikeout)),
    Plain(PageRow::Note, "lSample", NamedText::PgColourGroupPreview),
};

class TColourGroupEditor final : public PageSection {
public:
    // `others` are the groups whose handles are taken. The handle of an existing group cannot be changed.
    TColourGroupEditor(Session& session, QWidget* owner, TColorGroup group,
                       const std::vector<TColorGroup>& others)
        : PageSection(session.services, "pnGroup", kEditorRows),
          dialog_(owner, "ColourGroupEditor", Lng(NamedText::PgEditColourGroup)),
          listFont_(session.listFont.AppliedTo(owner->font())),
          group_(std::move(group)),
          isNew_(group_.handle.empty()) {
        dialog_.Add(page_);
        AddHelpButton(dialog_, services_);
        // `others` is held by reference, so the caller's vector must stay unchanged until the
        // dialog has closed.
        dialog_.canAccept = [this, &others] { return CheckColourGroup(others); };
        tabs_->setObjectName("Tabs");
        tabs_->setAccessibleName(Lng(NamedText::PgStateRow));
        tabs_->setUsesScrollButtons(false);
        for (const TextId state : kStates) tabs_->addTab(Lng(state));
        auto& sample = Get<QLabel>("lSample");
        sample.setAlignment(Qt::AlignCenter);
        sample.setFrameShape(QFrame::StyledPanel);
        sample.setAutoFillBackground(true);
        // The height is fixed from the font before any group font is applied, and the width is
        // ignored, so that a large sample font cannot resize the dialog.
        sample.setFixedHeight(4 * sample.fontMetrics().height());
        sample.setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);

        Get<QLineEdit>("eName").setText(isNew_ ? QString() : ToQt(group_.GetCaption()));
        Get<QLineEdit>("eHandle").setText(isNew_ ? QString() : ToQt(group_.GetHandleCaption()));
        page_->SetEnabled("eHandle", isNew_);
        SetChecked("cbChangeFont", group_.useCustomFont);
        SetChecked("cbChangeFontSize", group_.useCustomFontSize);
        Get<FontButton>("bBrowseFont").SetChoice({ToQt(group_.customFontName)});
        Get<TXSpinEdit>("eFontSize").setValue(group_.customFontSize);
        // The default group cannot have a font or size of its own.
        for (const char* name : {"cbChangeFont", "cbChangeFontSize"})
            page_->SetEnabled(name, group_.handle != TColorGroup::kDefaultHandle);
        // Called before the signals are connected, so that filling the controls stores nothing.
        LoadState();
        connect(tabs_, &QTabBar::currentChanged, this, [this] { LoadState(); });
        // Each change is stored at once. When the tab changes, State() already gives the new tab,
        // so storing at that point would put the old tab's colours into the wrong state.
        connect(page_, &SettingsPage::Changed, this, [this] { StoreControls(); });
        SetTabOrderByLayout(dialog_);
    }

    // Returns the edited copy, or nothing after Cancel. Name and handle are read here, as
    // StoreControls() leaves them out.
    std::optional<TColorGroup> Run() {
        if (!dialog_.Run()) return std::nullopt;
        StoreControls();
        // The default group keeps its empty name, so that its caption follows the language.
        if (const std::string name = TextOf("eName"); isNew_ || name != group_.GetCaption())
            group_.name = name;
        // An existing group keeps its handle, by which its key is formed.
        if (isNew_) group_.handle = TextOf("eHandle");
        return group_;
    }

private:
    static constexpr BitBox kStyles[] = {{"cbBold", FontStyle::Bold},
                                         {"cbItalic", FontStyle::Italic},
                                         {"cbUnderline", FontStyle::Underline},
                                         {"cbStrikeOut", FontStyle::StrikeOut}};

    RowState State() const { return RowState(tabs_->currentIndex()); }
    std::string TextOf(const char* name) const { return Get<QLineEdit>(name).text().trimmed().toStdString(); }

    // Shows the colours and styles of the current tab.
    void LoadState() {
        // Without this, the first control to be filled would trigger StoreControls(), which would
        // save the previous tab's values from the others.
        const QSignalBlocker quiet(page_);
        TColorGroup unset = group_;
        // Takes the state's own colours out of a scratch copy. What ColorsOf() then returns is how
        // the row looks without them, and the buttons show that as their default.
        const TColorGroup::Colors own = std::exchange(unset.colors[int(State())], {});
        const RowColors defaults = ColorsOf(unset, State(), page_->palette());
        Get<ColorButton>("ccbText").SetDefaultColor(defaults.text);
        Get<ColorButton>("ccbText").SetColor(ColorOfStored(own.text));
        Get<ColorButton>("ccbBack").SetDefaultColor(defaults.background);
        Get<ColorButton>("ccbBack").SetColor(ColorOfStored(own.background));
        ShowBits(kStyles, group_.GetFontStyle(State()));
        // Styles differ between read and unread but not by selection, so they can be edited on the
        // first two tabs.
        for (const BitBox& box : kStyles) page_->SetEnabled(box.name, State() < RowState::Selected);
        ShowSample();
    }

    // Copies the controls into the group, with the colours going to the state of the current tab.
    // The six states share two styles: tabs 0, 2 and 4 write the read style, and tabs 1, 3 and 5
    // the unread one. The style word is built from zero, so it consists of the bits of the four
    // boxes.
    void StoreControls() {
        // A stored system colour stays one unless the user chooses another.
        TColorGroup::Colors& colors = group_.colors[int(State())];
        for (const auto& [name, stored] :
             {std::pair("ccbText", &colors.text), {"ccbBack", &colors.background}})
            if (const QColor color = Get<ColorButton>(name).Color(); color != ColorOfStored(*stored))
                *stored = StoredColorOf(color);
        (IsUnread(State()) ? group_.unreadStyle : group_.readStyle) = ReadBits(kStyles, 0);
        auto& font = Get<FontButton>("bBrowseFont");
        // Reduces the choice to the font's name, because size and style are set by other controls
        // of this dialog.
        font.SetChoice({font.Choice().name});
        group_.useCustomFont = IsChecked("cbChangeFont");
        group_.customFontName = font.Choice().name.toStdString();
        group_.useCustomFontSize = IsChecked("cbChangeFontSize");
        group_.customFontSize = Get<TXSpinEdit>("eFontSize").Value();
        ShowSample();
    }

    // A label paints its text in WindowText and, with automatic filling switched on in the
    // constructor, its background in Window.
    void ShowSample() {
        const RowColors colors = ColorsOf(group_, State(), page_->palette());
        QPalette palette;
        palette.setColor(QPalette::WindowText, colors.text);
        palette.setColor(QPalette::Window, colors.background);
        Get<QLabel>("lSample").setPalette(palette);
        Get<QLabel>("lSample").setFont(FontOfGroup(group_, listFont_, IsUnread(State())));
    }

    // Decides whether the dialog may close. The fields are checked in turn, so one problem is
    // reported at a time, at the control concerned.
    bool CheckColourGroup(const std::vector<TColorGroup>& others) {
        auto& handle = Get<QLineEdit>("eHandle");
        if (TextOf("eHandle").empty()) return Refuse(handle, Lng(Text::PleaseSpecifyTheHandleOf));
        if (TextOf("eName").empty())
            return Refuse(Get<QLineEdit>("eName"), Lng(Text::PleaseSpecifyTheNameOf));
        const std::uint32_t key = TColorGroup::KeyOf(TextOf("eHandle"));
        // Handles are compared by key, so two different spellings with the same key count as a
        // duplicate, and the key 0 is refused. An existing group skips this, since its handle is
        // fixed and it is itself among `others`.
        return !isNew_ || (key != 0 && std::ranges::count(others, key, &TColorGroup::GetKey) == 0) ||
               Refuse(handle, Lng(Text::TheHandleCouldNotBe, handle.text()));
    }

    OkCancelDialog dialog_;
    QTabBar* const tabs_ = Put("pnTabs", new QTabBar);
    const QFont listFont_;
    TColorGroup group_;
    // Declared after the group, whose handle it reads, since members are initialised in order of
    // declaration. It keeps its value when Run() fills in the handle.
    const bool isNew_;
};

// Draws each row as the message list would draw a read message of that group.
class GroupRows final : public QStyledItemDelegate {
public:
    GroupRows(QObject* parent, const std::vector<TColorGroup>& groups)
        : QStyledItemDelegate(parent), groups_(groups) {}

    // The base class asks initStyleOption() for the font, so the height follows each group's font
    // before the padding is added.
    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override {
        return QStyledItemDelegate::sizeHint(option, index) + QSize(12, 6);
    }

private:
    void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const override {
        QStyledItemDelegate::initStyleOption(option, index);
        // The groups change before the rows do. After a deletion from 5 groups, the list still has
        // a row 4 until SetRows() runs, and that row is drawn plainly.
        if (index.row() >= std::ssize(groups_)) return;
        const TColorGroup& group = groups_[index.row()];
        // A selected row counts as inactive while the list lacks the focus.
        const RowState state = !(option->state & QStyle::State_Selected) ? RowState::Normal
                               : option->widget->hasFocus()              ? RowState::Selected
                                                                         : RowState::Inactive;
        const RowColors colors = ColorsOf(group, state, option->palette);
        option->font = FontOfGroup(group, option->font, false);
        // The metrics are a separate field and do not follow the font by themselves.
        option->fontMetrics = QFontMetrics(option->font);
        option->backgroundBrush = colors.background;
        // A selected row is painted with the highlight colours rather than the background brush,
        // so both get the group's colours.
        option->palette.setColor(QPalette::Highlight, colors.background);
        for (const auto role : {QPalette::Text, QPalette::HighlightedText})
            option->palette.setColor(role, colors.text);
    }

    const std::vector<TColorGroup>& groups_;
};

constexpr PageRow kGroupRows[] = {Plain(PageRow::Custom, "pnGroups")};

class ColorGroupsPage final : public PageSection {
public:
    explicit ColorGroupsPage(Session& session)
        : PageSection(session.services, "tsColGroups", kGroupRows), session_(session) {
        list_->View().setItemDelegate(new GroupRows(this, groups_));
        list_->AddAction({"bNewCG", NamedText::PgNew, Qt::Key_Insert, [this](int) { New(); }});
        list_->AddAction({"bEditCG", NamedText::PgEditLabel, Qt::Key_Return, [this](int row) { Edit(row); },
                          ItemList::AnyRow});
        list_->AddAction({"bDeleteCG", NamedText::PgDelete, Qt::Key_Delete, [this](int row) { Delete(row); },
                          [this](int row) { return groups_[row].handle != TColorGroup::kDefaultHandle; }});
        FillColourGroupList(0);
        // Copied after sorting. Commit() compares the vectors element by element, so a mere
        // difference in order would count as a change.
        shown_ = groups_;
        ShowFont();
    }
    // The list outlives the delegate, which refers to this object.
    ~ColorGroupsPage() override { delete list_; }

    // The groups live in the store, not in the settings, so the container is left alone. They are
    // set before the notification, so that listeners already find the new ones. The result is that
    // of saving them.
    Status Commit(TDataContainer&) override {
        if (groups_ == shown_) return {};
        services_.store.ColorGroups().SetGroups(groups_);
        services_.settingsChanged.Notify();
        services_.controller.Manager().RefreshDynamic("QueryColourGroupItems"_id);
        return services_.store.ColorGroups().SaveColorGroups();
    }

private:
    void ShowFont() { list_->View().setFont(session_.listFont.AppliedTo(page_->font())); }

    // Sorts the groups and rebuilds the rows in the same order, on which the delegate and the
    // actions rely. The selection is passed as a key because sorting changes row numbers. If no
    // group has the key, the first row is selected.
    void FillColourGroupList(std::uint32_t selectedKey) {
        SortGroupsByName(groups_);
        std::vector<QStringList> rows;
        for (const TColorGroup& group : groups_)
            rows.push_back({ToQt(group.GetCaption()), ToQt(group.GetHandleCaption())});
        const auto found = std::ranges::find(groups_, selectedKey, &TColorGroup::GetKey);
        list_->SetRows(rows, found == groups_.end() ? 0 : int(found - groups_.begin()));
    }

    void New() {
        TColorGroup blank;
        // An empty handle is what marks the group as new for the editor.
        blank.handle.clear();
        if (const auto group = TColourGroupEditor(session_, page_, blank, groups_).Run())
            FillColourGroupList(groups_.emplace_back(*group).GetKey());
    }

    void Edit(int row) {
        // The key is read after the assignment and passed by value, so the sort cannot disturb it.
        if (const auto group = TColourGroupEditor(session_, page_, groups_[row], groups_).Run())
            FillColourGroupList((groups_[row] = *group).GetKey());
    }

    void Delete(int row) {
        if (!AskToConfirm(page_, FormatText(Text::OKToDeleteTheGroup, groups_[row].GetCaption()),
                          Buttons::OkCancel, Answer::Cancel))
            return;
        groups_.erase(groups_.begin() + row);
        // Selects the group that moved up into the gap, or the last one: deleting row 4 of 5 gives
        // min(4, 3) = 3. At least one group must remain, or size() - 1 would wrap around; the
        // default group is exempt from deletion.
        FillColourGroupList(groups_[std::min<std::size_t>(row, groups_.size() - 1)].GetKey());
    }

    Session& session_;
    std::vector<TColorGroup> groups_ = services_.store.ColorGroups().Groups(), shown_;
    ItemList* const list_ =
        Put("pnGroups", new ItemList("lCGList", {Text::NameCaption, NamedText::PgHandle}));
    // Declared after the list, which its callback uses, and therefore destroyed before that
    // pointer.
    const EventWatcher fontWatcher_ = session_.listFontChanged.Watch([this] { ShowFont(); });
};

}

Section MakeColorGroupsPage(Session& session) { return std::make_unique<ColorGroupsPage>(session); }

}
