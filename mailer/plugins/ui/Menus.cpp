#include "plugins/ui/Menus.h"

#include <algorithm>

#include "plugins/objects/Providers.h"
#include "ui/base/Glyphs.h"
#include "ui/definitions/Placement.h"
#include "ui/definitions/PropertyManager.h"

namespace mailer::plugins {

namespace {

// Every command of a plug-in's toolbar fires this property with its position.
constexpr std::string_view kTrigger = "PluginCommand";
constexpr char kLastPlace[] = ";100;100"; // in the dock that precedes this text

GuiText Literal(std::string text) {
    return {text.empty() ? GuiText::Kind::NotSet : GuiText::Kind::Literal, std::move(text)};
}

// What a plug-in passes to AddItem.
struct Description {
    Int kind = 0;
    std::string name = {}, caption = {}, hint = {};
    std::optional<Int> image = {};
};

std::string ReadWide(kvx::IKVXDataProvider& provider, Int id) {
    constexpr Int kLongest = 10'000;
    Int length = 0;
    provider.GetWideString(id, nullptr, 0, &length);
    std::u16string text(std::size_t(std::clamp(length, 0, kLongest)), 0);
    return provider.GetWideString(id, text.data(), Int(text.size()), &length) == kvx::kOk ? Utf8Of(text) : "";
}

std::optional<Description> ReadDescription(kvx::IKVXDataProvider* provider) {
    Description description;
    if (!provider || provider->GetInteger(kvx::kMenuKind, &description.kind) != kvx::kOk) return std::nullopt;
    char name[256];
    if (Int length = 0; provider->GetString(kvx::kMenuName, name, sizeof name, &length) == kvx::kOk)
        description.name.assign(name, std::size_t(std::clamp<Int>(length, 0, sizeof name)));
    description.caption = ReadWide(*provider, kvx::kMenuCaption);
    description.hint = ReadWide(*provider, kvx::kMenuHint);
    if (Int image = 0; provider->GetInteger(kvx::kMenuImage, &image) == kvx::kOk) description.image = image;
    return description;
}

}

struct PluginMenus::Command {
    explicit Command(Description itsDescription) : description(std::move(itsDescription)) {}

    Description description;
    TKVXEventNotificatorList listeners;
    std::atomic<bool> wasSubscribed = false;
};

class PluginMenus::Bar final : public IPropertyClient {
public:
    Bar(PluginMenus& menus, NameId itsWindow, const std::string& name, std::string itsCaption)
        : window(itsWindow),
          id(menus.controller_.Manager().Names().RegisterName(name)),
          caption(std::move(itsCaption)),
          menus_(menus),
          manager_(menus.controller_.Manager()) {
        Publish();
        manager_.ShareInstance(id).AddClient(this);
    }
    ~Bar() override { manager_.ShareInstance(id).RemoveClient(this); }

    const NameId window, id;
    const std::string caption;
    std::list<Command> commands; // including separators
    bool isShown = true;

    // Brings the definitions, and with them all windows, up to date.
    void Publish() {
        const NameId trigger = manager_.Names().RegisterName(kTrigger);
        CollectionDefinition collection{.id = id,
                                        .caption = Literal(caption),
                                        .properties = {{.id = trigger, .kind = ValueKind::Trigger}}};
        TPropertyLayout layout{.id = id, .type = LayoutType::ToolBar, .caption = Literal(caption)};
        for (PropertyValue position = 0; const Command& command : commands) {
            ++position;
            const Description& item = command.description;
            if (item.kind == kvx::kMenuSeparator) {
                layout.nodes.push_back({.kind = LayoutNode::Kind::Separator});
                continue;
            }
            const NameId name = manager_.Names().RegisterName(item.name);
            const TGuiTag tag{
                .caption = Literal(item.caption), .hint = Literal(item.hint), .image = GlyphOf(*item.image)};
            collection.items[name] = {
                .id = name, .attributes = {.tag = tag}, .property = trigger, .with = position};
            layout.nodes.push_back({.reference = {id, name}});
        }
        TLayoutCollection bars = *manager_.FindLayoutCollection(window, false);
        std::erase_if(bars.entries, [&](const auto& entry) { return entry.layout == id; });
        const auto first =
            std::ranges::find(bars.entries, LayoutType::ToolBar, &TLayoutCollection::Entry::type);
        const std::string dock =
            first == bars.entries.end() ? "" : BarPlacement::Parse(first->placement).dock;
        if (isShown) bars.AddItem(LayoutType::ToolBar, id, dock + kLastPlace);
        manager_.Define(std::move(collection));
        // Windows show every defined bar that has a stored place.
        if (isShown)
            manager_.Define(std::move(layout));
        else
            manager_.RemoveLayout(id);
        manager_.Define(std::move(bars));
        menus_.controller_.RequestRebuild();
    }

    void PropertyChanged(TProperty& trigger, NameId) override;

private:
    // Returns 0 unless the number is the hash of a glyph's name.
    NameId GlyphOf(Int image) const {
        if (image == 0 || image == -1) return 0;
        if (manager_.Names().Knows(NameId(image))) return NameId(image);
        for (const QString& name : GlyphNames())
            if (KeywordHash(name.toStdString()) == NameId(image))
                return manager_.Names().RegisterName(name.toStdString());
        return 0;
    }

    PluginMenus& menus_;
    TPropertyManager& manager_;
};

// What the three kinds of menu objects share. Their own functions run on the main thread.
class PluginMenus::TKVXMenu : public DataProvider<kvx::IKVXMenu>, public kvx::IKVXMenuEvents {
public:
    explicit TKVXMenu(PluginMenus& menus) : menus_(menus) {}

    Code QueryInterface(const kvx::Guid& id, void** object) override {
        if (!object || std::memcmp(&id, &IKVXMenuEvents::kId, sizeof id) != 0)
            return DataProvider::QueryInterface(id, object);
        *object = static_cast<IKVXMenuEvents*>(this);
        AddRef();
        return kvx::kOk;
    }
    std::uint32_t AddRef() override { return TKVXObject::AddRef(); }
    std::uint32_t Release() override { return TKVXObject::Release(); }

    Code GetInt64(Int, std::int64_t*) override { return kvx::kNotImplemented; }
    Code SetInt64(Int, std::int64_t) override { return kvx::kNotImplemented; }
    Code GetBoolean(Int, Int*) override { return kvx::kNotImplemented; }
    Code SetBoolean(Int, Int) override { return kvx::kNotImplemented; }
    Code GetDouble(Int, double*) override { return kvx::kNotImplemented; }
    Code SetDouble(Int, double) override { return kvx::kNotImplemented; }
    Code GetInteger(Int id, Int* value) override {
        return DataProvider::GetInteger(IsText(id) ? 0 : id, value);
    }

    std::optional<std::string> ReadText(Int id, TextForm form) override {
        return DataProvider::ReadText(IsText(id) ? id : 0, form);
    }
    std::optional<Value> ReadValue(Int id) override {
        const std::optional<Description> self =
            menus_.environment_.OnMainThread([this] { return std::optional(Describe()); });
        switch (self ? id : 0) {
            case kvx::kMenuIdentifier:
                return Int(KeywordHash(self->name));
            case kvx::kMenuKind:
                return self->kind;
            case kvx::kMenuName:
                return self->name;
            case kvx::kMenuCaption:
                return self->caption;
            case kvx::kMenuHint:
                return self->hint;
            case kvx::kMenuImage:
                return self->image.value_or(-1);
        }
        return std::nullopt;
    }
    Code WriteValue(Int id, Value value) override {
        if (std::holds_alternative<std::string>(value) ? !IsText(id) : id != kvx::kMenuImage)
            return kvx::kInvalidArgument;
        return OnMainThread([&] { return Change(id, value), Apply(); });
    }

    Int GetCount() override {
        return Guard([&] { return menus_.environment_.OnMainThread([this] { return Count(); }); }, 0);
    }
    Code GetItem(Int, kvx::IKVXMenu** item) override { return Reserved1(0, 0, item); }
    Code Reserved1(std::intptr_t, std::intptr_t, kvx::IKVXMenu** item) override {
        if (item) *item = nullptr;
        return kvx::kNotImplemented;
    }
    Code Reserved2() override { return kvx::kNotImplemented; }
    Code Apply() override { return kvx::kOk; }
    Code AddItem(kvx::IKVXDataProvider* provider, kvx::IKVXMenu** item) override {
        if (item) *item = nullptr;
        return Guard([&] {
            const std::optional<Description> description = ReadDescription(provider);
            Held<kvx::IKVXMenu> added;
            const Code code =
                description ? OnMainThread([&] { return Add(*description, added); }) : kvx::kFail;
            if (item) *item = added.Detach();
            return code;
        });
    }
    // Only commands are ever run.
    Code Subscribe(Int kind, std::intptr_t, kvx::IKVXEventListener* listener) override {
        return kind == kvx::kCommandRun ? listeners_.Add(listener) : kvx::kInvalidArgument;
    }
    Code Unsubscribe(Int kind, std::intptr_t, kvx::IKVXEventListener* listener) override {
        return kind == kvx::kCommandRun ? listeners_.Remove(listener) : kvx::kInvalidArgument;
    }
    Code OnCommand(Int) override { return kvx::kNotImplemented; }

protected:
    virtual Description Describe() const = 0;
    virtual Int Count() const { return 0; }
    virtual void Change(Int, const Value&) {}
    virtual Code Add(const Description&, Held<kvx::IKVXMenu>&) { return kvx::kNotImplemented; }

    template <class Request>
    Code OnMainThread(Request request) {
        return Guard([&] {
            return menus_.environment_.OnMainThread([&] { return std::optional<Code>(request()); })
                .value_or(kvx::kFail);
        });
    }
    TPropertyManager& Manager() const { return menus_.controller_.Manager(); }

    PluginMenus& menus_;

private:
    static bool IsText(Int id) { return id >= kvx::kMenuName && id <= kvx::kMenuHint; }
    bool KeepsObjects() const override { return false; }

    TKVXEventNotificatorList listeners_;
};

class PluginMenus::TKVXMenu_Element final : public TKVXMenu {
public:
    TKVXMenu_Element(PluginMenus& menus, Bar& bar, Command& command)
        : TKVXMenu(menus), bar_(bar), command_(command) {}

    Code Apply() override {
        return OnMainThread([this] { return bar_.Publish(), kvx::kOk; });
    }
    Code Subscribe(Int kind, std::intptr_t, kvx::IKVXEventListener* listener) override {
        const Code code = kind == kvx::kCommandRun ? command_.listeners.Add(listener) : kvx::kInvalidArgument;
        if (code == kvx::kOk) command_.wasSubscribed = true;
        return code;
    }
    Code Unsubscribe(Int kind, std::intptr_t, kvx::IKVXEventListener* listener) override {
        return kind == kvx::kCommandRun ? command_.listeners.Remove(listener) : kvx::kInvalidArgument;
    }
    Code OnCommand(Int parameter) override {
        return Guard([&] {
            const auto data = MakeObject<TKVXDataProviderAdaptor>();
            data->SetInterface(kvx::kCommandElement, static_cast<kvx::IKVXMenu*>(this));
            data->SetInteger(kvx::kCommandIdentifier, Int(KeywordHash(command_.description.name)));
            data->SetInteger(kvx::kCommandParameter, parameter);
            data->isReadOnly = true;
            command_.listeners.Notify(kvx::kCommandRun, data.get());
            return kvx::kOk;
        });
    }

private:
    Description Describe() const override { return command_.description; }
    void Change(Int id, const Value& value) override {
        if (id == kvx::kMenuCaption) command_.description.caption = std::get<std::string>(value);
        if (id == kvx::kMenuHint) command_.description.hint = std::get<std::string>(value);
        if (id == kvx::kMenuImage) command_.description.image = std::get<Int>(value);
    }

    Bar& bar_;
    Command& command_;
};

void PluginMenus::Bar::PropertyChanged(TProperty& trigger, NameId) {
    if (trigger.GetInt() < 1 || trigger.GetInt() > std::ssize(commands)) return;
    Command& command = *std::next(commands.begin(), trigger.GetInt() - 1);
    WrapperOf<TKVXMenu_Element>(&command, 0, menus_, *this, command)->OnCommand(0);
}

class PluginMenus::TKVXMenu_Layout final : public TKVXMenu {
public:
    TKVXMenu_Layout(PluginMenus& menus, Bar& bar) : TKVXMenu(menus), bar_(bar) {}

private:
    Description Describe() const override {
        return {kvx::kMenuToolBar, Manager().Names().NameOf(bar_.id), bar_.caption};
    }
    Int Count() const override { return Int(bar_.commands.size()); }
    Code Add(const Description& description, Held<kvx::IKVXMenu>& added) override {
        const bool isCommand = description.kind == kvx::kMenuCommand;
        if (isCommand ? description.name.empty() : description.kind != kvx::kMenuSeparator)
            return kvx::kInvalidArgument;
        if (isCommand && !description.image) return kvx::kFail;
        // A plug-in that is added again gets its commands back.
        auto command = std::ranges::find_if(bar_.commands, [&](const Command& each) {
            return isCommand && KeywordHash(each.description.name) == KeywordHash(description.name);
        });
        if (command == bar_.commands.end()) command = bar_.commands.emplace(command, description);
        command->description = description;
        bar_.isShown = true;
        bar_.Publish();
        if (isCommand) added = WrapperOf<TKVXMenu_Element>(&*command, 0, menus_, bar_, *command);
        return kvx::kOk;
    }

    Bar& bar_;
};

class PluginMenus::TKVXMenu_Collection final : public TKVXMenu {
public:
    TKVXMenu_Collection(PluginMenus& menus, NameId id) : TKVXMenu(menus), id_(id) {}

private:
    Description Describe() const override {
        return {kvx::kMenuCollection, Manager().Names().NameOf(id_),
                Manager().FindLayoutCollection(id_)->caption.Get()};
    }
    Int Count() const override { return Int(Manager().FindLayoutCollection(id_)->entries.size()); }
    Code Add(const Description& description, Held<kvx::IKVXMenu>& added) override {
        if (description.kind != kvx::kMenuToolBar) return kvx::kInvalidArgument;
        const std::string name = Manager().Names().NameOf(id_) + "_" + description.name;
        const NameId id = KeywordHash(name);
        auto bar = std::ranges::find(menus_.bars_, id, &Bar::id);
        if (bar == menus_.bars_.end()) {
            if (Manager().GetLayout(id) || Manager().FindCollection(id))
                return kvx::kInvalidArgument; // It is the program's.
            bar = menus_.bars_.emplace(bar, menus_, id_, name, description.caption);
        }
        added = WrapperOf<TKVXMenu_Layout>(&*bar, 0, menus_, *bar);
        return kvx::kOk;
    }

    const NameId id_;
};

PluginMenus::PluginMenus(Environment& environment, TGUIController& controller)
    : environment_(environment), controller_(controller) {}

PluginMenus::~PluginMenus() = default;

Held<kvx::IKVXMenu> PluginMenus::GetMenu(const std::string& collection) {
    const NameId id = KeywordHash(collection);
    if (!controller_.Manager().FindLayoutCollection(id)) return nullptr;
    return WrapperOf<TKVXMenu_Collection>(this, id, *this, id);
}

void PluginMenus::RemoveOrphans() {
    for (Bar& bar : bars_) {
        const bool hadListeners =
            std::ranges::any_of(bar.commands, [](const Command& each) { return each.wasSubscribed.load(); });
        const bool hasListeners = std::ranges::any_of(
            bar.commands, [](const Command& each) { return each.listeners.HasListeners(); });
        if (!bar.isShown || !hadListeners || hasListeners) continue;
        bar.isShown = false;
        bar.Publish();
    }
}

}
