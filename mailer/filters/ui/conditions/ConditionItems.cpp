#include "filters/ui/conditions/ConditionItems.h"

#include <QFrame>
#include <QHBoxLayout>
#include <QLabel>
#include <QScopedValueRollback>
#include <QToolButton>
#include <algorithm>

#include "core/Ascii.h"
#include "filters/conditions/ConditionKinds.h"
#include "filters/ui/conditions/TextNames.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"

namespace mailer::filters {

namespace {

constexpr int kSpacing = 4;

bool Negates(Connective connective) { return connective >= Connective::AndNot; }
bool IsOr(Connective connective) { return connective == Connective::Or || connective == Connective::OrNot; }

template <class Layout>
Layout* TightLayout(QWidget* parent = nullptr) {
    auto* layout = parent ? new Layout(parent) : new Layout;
    layout->setContentsMargins({});
    layout->setSpacing(kSpacing);
    return layout;
}

// A stored line that this version cannot read. It can only be kept or deleted.
class UnreadItem final : public TIFContainer {
public:
    UnreadItem(const ConditionEditing& editing, TIFContainerList& block, std::string text)
        : TIFContainer(editing, &block, Connective::And),
          text_(std::move(text)),
          label_(MakeLiteralLabel(Lng(NamedText::ConditionUnread))) {
        label_->setWordWrap(true);
        label_->setFocusPolicy(Qt::StrongFocus);
        label_->setToolTip(LiteralToolTip(QString::fromStdString(text_)));
        editing.adopt(*label_);
        content_->addWidget(label_);
    }

    std::optional<std::string> GetText(const std::string&) const override { return text_; }
    QWidget* GetFirstSelector() const override { return label_; }

private:
    void CollectContent(std::vector<QWidget*>& controls) const override { controls.push_back(label_); }

    const std::string text_;
    QLabel* const label_;
};

}

TIFContainer::TIFContainer(const ConditionEditing& editing, TIFContainerList* block, Connective connective)
    : editing_(editing), content_(TightLayout<QHBoxLayout>()), block_(block) {
    auto* row = TightLayout<QHBoxLayout>(this);
    row->addLayout(content_, 1);
    if (!block) return;

    connective_ = new TJoxStaticText;
    connective_->setObjectName("cbConnective");
    connective_->setAccessibleName(Lng(NamedText::ConditionConnective));
    connective_->AddTexts({Text::AND, Text::OR, Text::ANDNOT, Text::ORNOT});
    connective_->setCurrentIndex(static_cast<int>(connective));
    connect(connective_, &QComboBox::currentIndexChanged, editing.changed);
    editing.adopt(*connective_);
    row->insertWidget(0, connective_, 0, Qt::AlignTop);

    auto* button = new QToolButton;
    button->setObjectName("bRemove");
    button->setIcon(Glyph("list_remove", GlyphTone::Grey));
    button->setAutoRaise(true);
    button->setFocusPolicy(Qt::NoFocus);
    button->setToolTip(Lng(NamedText::ConditionDeleteItem).remove(u'&'));
    button->setAccessibleName(button->toolTip());
    // The click deletes this button, so it must have returned first.
    connect(button, &QToolButton::clicked, this, [this] { editing_.remove(*this); }, Qt::QueuedConnection);
    row->addWidget(button, 0, Qt::AlignTop);
}

Connective TIFContainer::GetConnective() const {
    return connective_ ? static_cast<Connective>(connective_->currentIndex()) : Connective::And;
}

void TIFContainer::ShowConnective(bool isFirst, bool isOnly) {
    QSizePolicy policy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    policy.setRetainSizeWhenHidden(!isOnly);
    connective_->setSizePolicy(policy);
    connective_->setVisible(!isFirst || Negates(GetConnective()));
}

void TIFContainer::CollectControls(std::vector<QWidget*>& controls) const {
    if (connective_) controls.push_back(connective_);
    CollectContent(controls);
}

TIFContainerList::TIFContainerList(const ConditionEditing& editing, TIFContainerList* block,
                                   Connective connective, const TMsgComplexFilter& group)
    : TIFContainer(editing, block, connective), column_(TightLayout<QVBoxLayout>()) {
    auto* frame = new QFrame;
    frame->setFrameShape(block ? QFrame::StyledPanel : QFrame::NoFrame);
    frame->setLayout(column_);
    column_->setContentsMargins(kSpacing, kSpacing, kSpacing, kSpacing);
    column_->addStretch();
    content_->addWidget(frame);
    for (const auto& [joinedBy, test] : group.Members()) {
        if (const auto* plain = std::get_if<TBasicMsgFilter>(&test))
            Append(new TIFContainerLine(editing, *this, joinedBy, plain));
        else if (const auto* nested = std::get_if<TMsgComplexFilter::Group>(&test))
            Append(new TIFContainerList(editing, this, joinedBy, **nested));
        else
            Append(new UnreadItem(editing, *this, std::get<TMsgComplexFilter::UnreadLine>(test).text));
    }
    if (items_.empty()) AddLine();
}

TIFContainer& TIFContainerList::Append(TIFContainer* item) {
    column_->insertWidget(static_cast<int>(items_.size()), item);
    items_.push_back(item);
    ShowConnectives();
    item->show();
    return *item;
}

void TIFContainerList::ShowConnectives() {
    for (TIFContainer* item : items_) item->ShowConnective(item == items_.front(), items_.size() == 1);
}

TIFContainer& TIFContainerList::AddLine() {
    return Append(new TIFContainerLine(editing_, *this, Connective::And, nullptr));
}

TIFContainer& TIFContainerList::AddBlock() {
    return Append(new TIFContainerList(editing_, this, Connective::And, {}));
}

void TIFContainerList::Remove(TIFContainer& item) {
    std::erase(items_, &item);
    item.hide();
    item.setParent(nullptr);
    item.deleteLater(); // One of its controls may be handling the key that deletes it.
    ShowConnectives();
}

std::optional<std::string> TIFContainerList::GetText(const std::string& connective) const {
    std::string lines;
    bool startsRun = false;
    for (const TIFContainer* item : items_) {
        // If a blank item began an OR run, the next item begins that run.
        startsRun |= IsOr(item->GetConnective());
        const bool negates = Negates(item->GetConnective());
        const Connective joinedBy = startsRun ? (negates ? Connective::OrNot : Connective::Or)
                                              : (negates ? Connective::AndNot : Connective::And);
        const auto text =
            item->GetText(lines.empty() && !negates ? "" : std::to_string(static_cast<int>(joinedBy)));
        if (!text) continue;
        lines += *text + "\r\n";
        startsRun = false;
    }
    if (lines.empty()) return std::nullopt;
    return "{" + connective + "\r\n" + lines + "}";
}

QWidget* TIFContainerList::GetFirstSelector() const {
    return items_.empty() ? nullptr : items_.front()->GetFirstSelector();
}

void TIFContainerList::CollectContent(std::vector<QWidget*>& controls) const {
    for (const TIFContainer* item : items_) item->CollectControls(controls);
}

TIFContainerLine::TIFContainerLine(const ConditionEditing& editing, TIFContainerList& block,
                                   Connective connective, const TBasicMsgFilter* condition)
    : TIFContainer(editing, &block, connective), kinds_(new TJoxStaticText), isAsStored_(condition) {
    const ConditionKind& own = condition ? condition->Kind() : ConditionKinds().front();
    for (std::size_t i = 0; condition && i < own.fields.size(); ++i)
        values_.emplace(own.fields[i].name, condition->Fields()[i]);

    kinds_->setObjectName("cbKind");
    kinds_->setAccessibleName(Lng(NamedText::ConditionKindName));
    for (const ConditionKind& kind : ConditionKinds()) {
        if (kind.startsSection) kinds_->insertSeparator(kinds_->count());
        if (kind.editors & editing.editors || &kind == &own)
            kinds_->addItem(Lng(kind.caption), static_cast<int>(kind.type));
    }
    kinds_->setCurrentIndex(kinds_->findData(static_cast<int>(own.type)));
    editing.adopt(*kinds_);
    content_->addWidget(kinds_, 0, Qt::AlignTop);
    connect(kinds_, &QComboBox::currentIndexChanged, this, [this] {
        isAsStored_ = false;
        BuildControls();
        editing_.changed();
    });
    BuildControls();
}

const ConditionKind& TIFContainerLine::Kind() const {
    return *FindConditionClass(kinds_->currentData().toInt());
}

void TIFContainerLine::BuildControls() {
    const QScopedValueRollback building(isBuilding_, true);
    controls_.clear();
    delete valueArea_;
    valueArea_ = new QWidget;
    auto* row = TightLayout<QHBoxLayout>(valueArea_);
    const auto wantsLines = [this] {
        return ParseInteger<int>(values_["presence"]) >= static_cast<int>(TextMode::ContainsAnyOf);
    };
    for (const LayoutItem& item : ParseConditionLayout(Kind().layout)) {
        const auto changed = [this, name = item.name, index = controls_.size()] {
            if (isBuilding_) return;
            values_[name] = controls_[index].getValue();
            isAsStored_ = false;
            editing_.changed();
        };
        const TIFListControl control = CreateValueControl(item, {editing_.services, changed, wantsLines});
        if (!control.widget) continue;
        controls_.push_back(control);
        control.widget->setObjectName(QString::fromStdString(item.name));
        row->addWidget(control.widget, control.stretches, control.setValue ? Qt::AlignTop : Qt::Alignment());
        if (!control.setValue) continue;
        control.widget->setAccessibleName(Lng(Kind().caption));
        editing_.adopt(*control.widget);
        if (const auto value = values_.find(item.name); value != values_.end())
            control.setValue(value->second);
        // A stored value stays as it is even if its control cannot show it exactly.
        if (!isAsStored_) values_[item.name] = control.getValue();
    }
    if (std::ranges::none_of(controls_, &TIFListControl::stretches)) row->addStretch();
    content_->addWidget(valueArea_, 1);
    QWidget* previous = kinds_;
    for (const TIFListControl& control : controls_)
        if (control.setValue) setTabOrder(std::exchange(previous, control.widget), control.widget);
}

void TIFContainerLine::CollectContent(std::vector<QWidget*>& controls) const {
    controls.push_back(kinds_);
    for (const TIFListControl& control : controls_)
        if (control.setValue) controls.push_back(control.widget);
}

// Returns true if the value that the line is about has not been filled in.
bool TIFContainerLine::IsBlank() const {
    const auto isEmpty = [this](std::string_view name) { return values_.find(name)->second.empty(); };
    switch (Kind().type) {
        case ConditionType::HeaderField:
        case ConditionType::UserParam:
            return isEmpty("field");
        case ConditionType::Tags:
            return isEmpty("tags");
        case ConditionType::SourceFolder:
        case ConditionType::TargetFolder:
            return isEmpty("folder");
        default:
            break;
    }
    if (Kind().type > ConditionType::Memo || !isEmpty("text")) return false;
    // "Subject is" with an empty text finds the messages without a subject.
    const auto mode = static_cast<TextMode>(ParseInteger<int>(values_.at("presence")).value_or(0));
    return mode != TextMode::Is && mode != TextMode::IsNot;
}

std::optional<std::string> TIFContainerLine::GetText(const std::string& connective) const {
    if (!isAsStored_ && IsBlank()) return std::nullopt;
    std::vector<std::string> fields;
    for (const ConditionField& field : Kind().fields) fields.push_back(values_.find(field.name)->second);
    std::string text =
        (connective.empty() ? " " : connective) + "`" + std::to_string(static_cast<int>(Kind().type));
    return fields.empty() ? text : text + "`" + TBasicMsgFilter(Kind().type, std::move(fields)).WriteFields();
}

}
