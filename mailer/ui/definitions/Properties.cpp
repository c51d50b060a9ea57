#include "ui/definitions/Properties.h"

#include <algorithm>
#include <charconv>

#include "core/Log.h"
#include "ui/definitions/PropertyManager.h"

namespace mailer {
namespace {

std::optional<std::int32_t> NumberIn(std::string_view text) {
    std::int32_t number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc{} || end != text.data() + text.size()) return std::nullopt;
    return number;
}

std::optional<bool> FontValue::* StyleOf(NameId subValue) {
    switch (subValue) {
        case FontPart::Bold:
            return &FontValue::bold;
        case FontPart::Italic:
            return &FontValue::italic;
        case FontPart::Underline:
            return &FontValue::underline;
        case FontPart::StrikeOut:
            return &FontValue::strikeOut;
        default:
            return nullptr;
    }
}

}

TProperty::TProperty(TPropertyCollection& collection, const PropertyDefinition& definition)
    : collection_(collection), definition_(definition) {
    if (const auto* flag = std::get_if<bool>(&definition.defaultValue)) value_ = *flag;
    if (const auto* text = std::get_if<std::string>(&definition.defaultValue)) value_ = *text;
    if (const auto* number = std::get_if<PropertyValue>(&definition.defaultValue)) {
        if (IsSelect())
            value_ = std::vector{*number};
        else
            value_ = *number;
    }
}

bool TProperty::GetBool(NameId subValue) const {
    if (subValue == 0) {
        const bool* value = std::get_if<bool>(&value_);
        return value && *value;
    }
    const auto* font = std::get_if<FontValue>(&value_);
    const auto style = StyleOf(subValue);
    return font && style && (font->*style).value_or(false);
}

PropertyValue TProperty::GetInt(NameId subValue) const {
    if (subValue == FontPart::Size) {
        const auto* font = std::get_if<FontValue>(&value_);
        return font ? font->size.value_or(0) : 0;
    }
    if (IsSelect()) return Selection().empty() ? -1 : Selection().front();
    const auto* value = std::get_if<PropertyValue>(&value_);
    return value ? *value : 0;
}

std::string TProperty::GetText(NameId subValue) const {
    if (const auto* font = std::get_if<FontValue>(&value_)) {
        if (subValue == FontPart::Name) return font->name.value_or("");
        if (subValue == FontPart::Size && font->size) return std::to_string(*font->size);
        return {};
    }
    if (const auto* text = std::get_if<std::string>(&value_)) return *text;
    if (Kind() == ValueKind::Boolean) return GetBool() ? "T" : "F";
    if (Kind() == ValueKind::Integer) return std::to_string(GetInt());
    return {};
}

std::string TProperty::GetDisplayText(NameId subValue) const {
    for (IPropertyClient* client : collection_.clients_)
        if (auto text = client->TextOfValue(*this)) return *text;
    return GetText(subValue);
}

std::optional<PropertyValue> TProperty::ValueOfText(std::string_view text) const {
    for (IPropertyClient* client : collection_.clients_)
        if (const auto value = client->ValueOfText(*this, text)) return value;
    return NumberIn(text);
}

std::optional<ColorValue> TProperty::GetColor() const {
    const auto* color = std::get_if<ColorValue>(&value_);
    return color ? std::optional(*color) : std::nullopt;
}

const std::vector<PropertyValue>& TProperty::Selection() const {
    static const std::vector<PropertyValue> kNone;
    const auto* values = std::get_if<std::vector<PropertyValue>>(&value_);
    return values ? *values : kNone;
}

bool TProperty::IsSelected(PropertyValue value) const {
    return std::find(Selection().begin(), Selection().end(), value) != Selection().end();
}

bool TProperty::IsUnset(NameId subValue) const {
    if (subValue == 0) return std::holds_alternative<std::monostate>(value_);
    const auto* font = std::get_if<FontValue>(&value_);
    if (!font) return true;
    if (subValue == FontPart::Name) return !font->name;
    if (subValue == FontPart::Size) return !font->size;
    const auto style = StyleOf(subValue);
    return !style || !(font->*style);
}

void TProperty::Store(Value value, const IPropertyClient* except) {
    const bool changed = value != value_;
    previous_ = std::exchange(value_, std::move(value));
    if (changed || Mode() != ChangeMode::OnChange || Kind() == ValueKind::Trigger) Changed(0, except);
}

template <class Part, class Given>
void TProperty::StoreFontPart(std::optional<Part> FontValue::* part, Given value, NameId subValue,
                              const IPropertyClient* except) {
    if (Kind() != ValueKind::Font) return;
    if (!std::holds_alternative<FontValue>(value_)) value_ = FontValue();
    std::optional<Part>& place = std::get<FontValue>(value_).*part;
    const bool changed = place != Part(value);
    place = Part(value);
    if (changed || Mode() != ChangeMode::OnChange) Changed(subValue, except);
}

void TProperty::SetBool(bool value, NameId subValue, const IPropertyClient* except) {
    if (const auto style = StyleOf(subValue)) return StoreFontPart(style, value, subValue, except);
    if (subValue == 0 && Kind() == ValueKind::Boolean) Store(value, except);
}

void TProperty::SetInt(PropertyValue value, NameId subValue, const IPropertyClient* except) {
    if (subValue == FontPart::Size)
        return StoreFontPart(&FontValue::size, static_cast<std::int32_t>(value), subValue, except);
    if (subValue != 0) return;
    if (IsSelect())
        SetSelected(value, true, except);
    else if (Kind() == ValueKind::Integer || Kind() == ValueKind::Trigger)
        Store(value, except);
}

void TProperty::SetText(std::string_view value, NameId subValue, const IPropertyClient* except) {
    if (subValue == FontPart::Name)
        return StoreFontPart(&FontValue::name, std::string(value), subValue, except);
    const auto number = NumberIn(value);
    if (subValue == FontPart::Size && number) return SetInt(*number, subValue, except);
    if (subValue != 0) return;
    if (Kind() == ValueKind::String) Store(std::string(value), except);
    if (Kind() == ValueKind::Integer && number) Store(PropertyValue(*number), except);
    if (Kind() == ValueKind::Boolean)
        Store(value == "True" || value == "T" || value == "Yes" || value == "Y", except);
}

void TProperty::SetColor(std::optional<ColorValue> value, const IPropertyClient* except) {
    if (Kind() != ValueKind::Color) return;
    value_ = value ? Value(*value) : Value();
    Changed(0, except);
}

void TProperty::SetSelected(PropertyValue value, bool selected, const IPropertyClient* except) {
    if (!IsSelect()) return;
    std::vector<PropertyValue> values = Selection();
    if (selected != IsSelected(value)) {
        lastSelectionChange_ = value;
        if (Kind() == ValueKind::Select && selected) values.clear();
        if (selected)
            values.push_back(value);
        else if (Kind() == ValueKind::MultiSelect)
            std::erase(values, value);
    }
    Store(std::move(values), except);
}

void TProperty::SetSelection(std::vector<PropertyValue> values, const IPropertyClient* except) {
    if (IsSelect()) Store(std::move(values), except);
}

void TProperty::Fire(PropertyValue value) {
    if (Kind() == ValueKind::Trigger) Store(value, nullptr);
}

void TProperty::SetEnabled(bool enabled) {
    if (std::exchange(isEnabled_, enabled) != enabled) StateChanged(StateChange::Enabled);
}

void TProperty::SetVisible(bool visible) {
    if (std::exchange(isVisible_, visible) != visible) StateChanged(StateChange::Visible);
}

namespace {

// Tells whether a collection was destroyed meanwhile. A command may open a dialog, and its window may close
// before that returns.
class Watch {
public:
    explicit Watch(const TPropertyCollection& collection)
        : collection_(&collection), outer_(std::exchange(last, this)) {}
    ~Watch() { last = outer_; }
    Watch(const Watch&) = delete;
    bool IsGone() const { return !collection_; }
    static void Destroyed(const TPropertyCollection& collection) {
        for (Watch* each = last; each; each = each->outer_)
            if (each->collection_ == &collection) each->collection_ = nullptr;
    }

private:
    static thread_local Watch* last;
    const TPropertyCollection* collection_;
    Watch* const outer_;
};
thread_local Watch* Watch::last = nullptr;

}

// A change that a client makes while it is notified of another is silent: all clients read the value
// itself, and there is no endless notification.
void TProperty::Changed(NameId subValue, const IPropertyClient* except) {
    if (updating_ > 0) return;
    ++updating_;
    const auto tell = [&](IPropertyClient& client) { client.PropertyChanged(*this, subValue); };
    const Watch watch(collection_);
    collection_.ForEachClient(except, tell);
    if (watch.IsGone()) return;
    const auto& rejected = collection_.Definition().rejected;
    if (std::find(rejected.begin(), rejected.end(), Id()) != rejected.end()) {
        value_ = previous_;
        collection_.ForEachClient(except, tell);
        if (watch.IsGone()) return;
    }
    --updating_;
}

void TProperty::StateChanged(StateChange change) {
    collection_.ForEachClient(nullptr,
                              [&](IPropertyClient& client) { client.PropertyStateChanged(*this, change); });
}

std::vector<DynamicItem> TProperty::Choices() const {
    std::vector<DynamicItem> choices;
    for (const SelectionList::Entry& entry : collection_.Definition().ListOf(definition_).entries) {
        if (entry.query) {
            for (DynamicItem& item : collection_.ItemsOf(entry.query)) choices.push_back(std::move(item));
            continue;
        }
        DynamicItem& choice = choices.emplace_back();
        const ItemAttributes& attributes = entry.attributes;
        choice.value = entry.value;
        choice.caption = attributes.tag.MenuCaption();
        choice.hasAccelerator = true;
        choice.hint = attributes.tag.Hint();
        choice.image = attributes.tag.image;
        if (!attributes.shortcuts.empty()) choice.shortcut = attributes.shortcuts.back();
    }
    return choices;
}

bool TProperty::DrawsOn(NameId query) const {
    const auto& entries = collection_.Definition().ListOf(definition_).entries;
    return std::any_of(entries.begin(), entries.end(),
                       [&](const SelectionList::Entry& entry) { return entry.query == query; });
}

TPropertyCollection::TPropertyCollection(TPropertyManager& manager,
                                         std::shared_ptr<const CollectionDefinition> definition)
    : manager_(manager), definition_(std::move(definition)) {
    for (const PropertyDefinition& property : definition_->properties) {
        properties_.push_back(std::make_unique<TProperty>(*this, property));
        byId_[property.id] = properties_.back().get();
    }
}

TPropertyCollection::~TPropertyCollection() {
    ForEachClient(nullptr, [this](IPropertyClient& client) { client.CollectionDestroyed(*this); });
    manager_.Forget(this);
    Watch::Destroyed(*this);
}

TProperty* TPropertyCollection::FindProperty(NameId id) const {
    const auto found = byId_.find(id);
    return found == byId_.end() ? nullptr : found->second;
}

template <class Call>
void TPropertyCollection::ForEachClient(const IPropertyClient* except, Call call) {
    const Watch watch(*this);
    for (IPropertyClient* client : std::vector(clients_)) {
        if (watch.IsGone()) return;
        if (client == except || std::find(clients_.begin(), clients_.end(), client) == clients_.end())
            continue;
        try {
            call(*client);
        } catch (const std::exception& exception) {
            LogError("GUIDEF", "telling clients of " + manager_.Names().NameOf(Id()), &exception);
        }
    }
}

void TPropertyCollection::AddClient(IPropertyClient* client) { clients_.push_back(client); }
std::vector<NameId> TPropertyCollection::HandledCommands() const {
    std::vector<NameId> ids;
    for (const IPropertyClient* client : clients_)
        for (const NameId id : client->HandledCommands()) ids.push_back(id);
    return ids;
}

void TPropertyCollection::RemoveClient(IPropertyClient* client) { std::erase(clients_, client); }

void TPropertyCollection::AddDynamicProvider(NameId query, IDynamicItemProvider* provider) {
    providers_[query] = provider;
    RefreshDynamic(query);
}

void TPropertyCollection::RemoveDynamicProvider(NameId query) {
    if (providers_.erase(query)) RefreshDynamic(query);
}

void TPropertyCollection::RefreshDynamic(NameId query) {
    for (const auto& property : properties_)
        if (property->DrawsOn(query)) property->StateChanged(StateChange::List);
}

std::vector<DynamicItem> TPropertyCollection::ItemsOf(NameId query) const {
    const auto found = providers_.find(query);
    IDynamicItemProvider* provider =
        found == providers_.end() ? manager_.FindDynamicProvider(query) : found->second;
    return provider ? provider->Items(query) : std::vector<DynamicItem>();
}

bool TPropertyCollection::GetBool(NameId id) const {
    const TProperty* property = FindProperty(id);
    return property && property->GetBool();
}
PropertyValue TPropertyCollection::GetInt(NameId id) const {
    const TProperty* property = FindProperty(id);
    return property ? property->GetInt() : 0;
}
void TPropertyCollection::SetBool(NameId id, bool value, const IPropertyClient* except) {
    if (TProperty* property = FindProperty(id)) property->SetBool(value, 0, except);
}
void TPropertyCollection::SetInt(NameId id, PropertyValue value, const IPropertyClient* except) {
    if (TProperty* property = FindProperty(id)) property->SetInt(value, 0, except);
}
void TPropertyCollection::SetText(NameId id, std::string_view value, const IPropertyClient* except) {
    if (TProperty* property = FindProperty(id)) property->SetText(value, 0, except);
}
void TPropertyCollection::SetEnabled(std::initializer_list<NameId> ids, bool enabled) {
    for (const NameId id : ids)
        if (TProperty* property = FindProperty(id)) property->SetEnabled(enabled);
}
void TPropertyCollection::SetVisible(std::initializer_list<NameId> ids, bool visible) {
    for (const NameId id : ids)
        if (TProperty* property = FindProperty(id)) property->SetVisible(visible);
}

}
