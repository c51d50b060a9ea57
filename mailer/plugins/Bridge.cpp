#include "plugins/Bridge.h"

#include <algorithm>

#include "addrbook/AddressBooks.h"
#include "core/FileNames.h"
#include "core/Product.h"
#include "core/Texts.h"
#include "plugins/TextNames.h"
#include "plugins/objects/Addresses.h"
#include "plugins/objects/Books.h"
#include "plugins/objects/Folders.h"
#include "plugins/objects/Providers.h"
#include "plugins/objects/Structures.h"

namespace mailer::plugins {

namespace {

// A read-only view of the anti-spam options.
class TKVXPrefs final : public DataProvider<kvx::IKVXDataProvider> {
public:
    explicit TKVXPrefs(const PluginList& plugins) : plugins_(plugins) {}

    Code GetInteger(Int id, Int* value) override {
        return DataProvider::GetInteger(Is<Int>(id) ? id : 0, value);
    }
    Code GetBoolean(Int id, Int* value) override {
        return DataProvider::GetBoolean(Is<bool>(id) ? id : 0, value);
    }
    Code GetString(Int, char*, Int, Int*) override { return kvx::kNotImplemented; }
    Code GetWideString(Int, Wide*, Int, Int*) override { return kvx::kNotImplemented; }
    Code GetInt64(Int, std::int64_t*) override { return kvx::kNotImplemented; }
    Code GetDouble(Int, double*) override { return kvx::kNotImplemented; }

private:
    template <class T>
    bool Is(Int id) {
        const std::optional<Value> value = ReadValue(id);
        return value && std::holds_alternative<T>(*value);
    }

    std::optional<Value> ReadValue(Int id) override {
        const SpamOptions options = plugins_.GetOptions();
        switch (id) {
            case kvx::kScoreType:
                return options.scoreType;
            case kvx::kDeletesSpam:
                return options.deletes;
            case kvx::kMovesJunk:
                return options.movesJunk;
            case kvx::kDeleteScore:
                return options.deleteScore;
            case kvx::kJunkScore:
                return options.junkScore;
            case kvx::kMarksJunkRead:
                return options.markJunkRead;
            case kvx::kMovesMarkedJunk:
                return options.markJunkToJunk;
            case kvx::kUsesCommonJunkFolder:
                return options.globalJunkFolder;
        }
        return std::nullopt;
    }
    Code WriteValue(Int, Value) override { return kvx::kNotImplemented; }
    bool KeepsObjects() const override { return false; }

    const PluginList& plugins_;
};

class TPluginBridge final : public Implements<kvx::IKVXCoreBridge> {
public:
    TPluginBridge(Environment& environment, const PluginList& plugins, PluginEvents& events,
                  BridgeWindows& windows)
        : environment_(environment), plugins_(plugins), events_(events), windows_(windows) {}

    Code GetVersionInfo(Int kind, Wide* buffer, Int size, Int* length) override {
        return GiveText(buffer, size, length, [&]() -> std::optional<std::string> {
            const std::string name(kProductName), version(kProductVersion);
            const std::vector<std::string> texts{name, version, "", version, name, name + " " + version};
            return IsIndexOf(kind, texts) ? std::optional(texts[kind]) : std::nullopt;
        });
    }
    Code Reserved1() override { return kvx::kNotImplemented; }
    Code Reserved2() override { return kvx::kNotImplemented; }

    // ---- Accounts, folders and messages

    Int GetAccountCount() override {
        return Guard([&] { return Int(Accounts().All().size()); }, 0);
    }
    Code GetAccount(Int index, kvx::IKVXAccount** account) override {
        return Give(
            account, [&] { return WrapAccount(environment_, At(Accounts().All(), index)); },
            kvx::kInvalidArgument);
    }
    Code FindAccount(const Wide* name, kvx::IKVXAccount** account) override {
        return Give(
            account, [&] { return WrapAccount(environment_, Accounts().FindUser(TextOf(name))); },
            kvx::kInvalidArgument);
    }
    Code FindFolder(const Wide* path, kvx::IKVXFolder** folder) override {
        return Give(
            folder, [&] { return WrapFolder(environment_, FindTarget(environment_, path)); },
            kvx::kInvalidArgument);
    }
    Code FindFolderByPath(const Wide* path, Int create, kvx::IKVXFolder** folder) override {
        return Give(folder, [&] { return FindFolderForPath(environment_, Accounts().Root(), path, create); });
    }
    Code GetCurrentAccount(kvx::IKVXAccount** account) override {
        return Give(account, [&] { return WrapAccount(environment_, Current().account); }, kvx::kOk);
    }
    Code GetCurrentFolder(kvx::IKVXFolder** folder) override {
        return Give(folder, [&] { return WrapFolder(environment_, Current().folder); }, kvx::kOk);
    }
    Code GetCurrentMessage(kvx::IKVXMessage** message) override {
        return Give(message, [&] { return WrapMessage(environment_, Current().message); }, kvx::kOk);
    }
    Code GetSelectedMessages(kvx::IKVXMessageList** list) override {
        return Give(list, [&] {
            return environment_.OnMainThread([this] {
                return MakeMessageList(environment_, windows_.GetCurrent().folder,
                                       windows_.GetSelectedMessages());
            });
        });
    }
    Code GetMessageStructure(kvx::IKVXMessage* message, kvx::IKVXMessageStructure** structure) override {
        return Give(structure, [&] {
            const MessagePlace place = PlaceOf(message);
            return place.folder ? MakeStructure(environment_, place) : nullptr;
        });
    }

    // ---- Events

    Code Subscribe(Int kind, kvx::IKVXEventListener* listener, std::intptr_t) override {
        TKVXEventNotificatorList* list = events_.ListOf(kind);
        return list ? list->Add(listener) : kvx::kInvalidArgument;
    }
    Code Unsubscribe(Int kind, kvx::IKVXEventListener* listener, std::intptr_t) override {
        TKVXEventNotificatorList* list = events_.ListOf(kind);
        return list ? list->Remove(listener) : kvx::kInvalidArgument;
    }

    // ---- New objects

    Code CreateStringProvider(kvx::IKVXStringProvider** provider) override {
        return Give(provider, MakeObject<TKVXStringProviderAdaptor>);
    }
    Code CreateDataProvider(kvx::IKVXDataProvider** provider) override {
        return Give(provider, MakeObject<TKVXDataProviderAdaptor>);
    }
    Code CreateMessageList(kvx::IKVXMessageList** list) override {
        return Give(list, [&] { return MakeMessageList(environment_); });
    }
    Code CreateAddressList(kvx::IKVXAddressList** list) override { return Give(list, MakeAddressList); }
    Code CreateMessageStructure(kvx::IKVXMessageStructure** structure) override {
        return Give(structure, [&] { return MakeStructure(environment_, {}); });
    }
    Code GetPrefs(kvx::IKVXDataProvider** preferences) override {
        return Give(preferences, [&] { return MakeObject<TKVXPrefs>(plugins_); });
    }
    Code GetCrypto(kvx::IKVXCrypto** crypto) override {
        return Give(crypto, [&] { return windows_.GetCrypto(); });
    }

    // ---- Address books

    Int GetAddressBookCount() override {
        return Guard([&] { return Int(environment_.books.Books().size()); }, 0);
    }
    Code GetAddressBook(Int index, kvx::IKVXAddressBook** book) override {
        return Give(
            book, [&] { return WrapBook(environment_, At(environment_.books.Books(), index)); },
            kvx::kInvalidArgument);
    }
    Code CreateAddressBook(const Wide* name, const Wide* fileName, kvx::IKVXAddressBook** book) override {
        return Give(book, [&] {
            const std::string file = TextOf(fileName);
            return WrapBook(
                environment_,
                environment_.books.CreateBook({.name = TextOf(name)}, file.empty() ? "" : CleanFileName(file))
                    .ValueOr({}));
        });
    }
    Code PickAddresses(kvx::IUnknown* context, kvx::IKVXAddressList* list) override {
        return Guard([&] { return Pick(context, {list}, 0); });
    }
    Code PickAddressesEx(kvx::IUnknown* context, Int mode, kvx::IKVXAddressList* to, kvx::IKVXAddressList* cc,
                         kvx::IKVXAddressList* bcc) override {
        return Guard([&] {
            return Pick(context, {to, cc, bcc}, std::size_t(std::clamp<Int>(mode, kvx::kTo, kvx::kBcc)));
        });
    }

    // ---- Windows

    Code LoadGlyphs(const Wide* skin) override {
        return Guard([&] {
            return environment_.OnMainThread(
                       [this, text = TextOf(skin)] { return windows_.LoadGlyphs(text); })
                       ? kvx::kOk
                       : kvx::kFail;
        });
    }
    Code GetMenu(const Wide* collection, kvx::IKVXMenu** menu) override {
        const auto find = [&] {
            return environment_.OnMainThread(
                [this, name = TextOf(collection)] { return windows_.GetMenu(name); });
        };
        return Give(menu, find, kvx::kInvalidArgument);
    }
    Code ImportCertificate(const void* der, Int length) override {
        if (!der || length <= 0) return kvx::kInvalidArgument;
        return Guard([&] {
            const auto import = [this,
                                 bytes = std::string(static_cast<const char*>(der), std::size_t(length))] {
                return std::optional(windows_.ImportCertificate(bytes));
            };
            return environment_.OnMainThread(import).value_or(kvx::kFail);
        });
    }

private:
    template <class T>
    static T At(const std::vector<T>& list, Int index) {
        return IsIndexOf(index, list) ? list[index] : nullptr;
    }

    const AccountList& Accounts() const { return environment_.store.Accounts(); }
    BridgeWindows::Current Current() {
        return environment_.OnMainThread([this] { return windows_.GetCurrent(); });
    }

    Code Pick(kvx::IUnknown* context, const std::vector<kvx::IKVXAddressList*>& lists, std::size_t first) {
        std::vector<std::string> texts;
        for (kvx::IKVXAddressList* list : lists) {
            const std::optional<std::string> text = TextOfFreeList(list);
            if (!text) return kvx::kInvalidArgument;
            texts.push_back(*text);
        }
        texts = environment_.OnMainThread([this, account = AccountOf(context), texts, first]() mutable {
            return windows_.PickAddresses(account.get(), texts, first) ? texts : std::vector<std::string>();
        });
        for (std::size_t i = 0; i < texts.size(); ++i) RefillFreeList(environment_, lists[i], texts[i]);
        return texts.empty() ? kvx::kFalse : kvx::kOk;
    }

    Environment& environment_;
    const PluginList& plugins_;
    PluginEvents& events_;
    BridgeWindows& windows_;
};

}

Held<kvx::IKVXCoreBridge> MakePluginBridge(Environment& environment, const PluginList& plugins,
                                           PluginEvents& events, BridgeWindows& windows) {
    return MakeObject<TPluginBridge>(environment, plugins, events, windows);
}

// ---- Events

TKVXEventNotificatorList* PluginEvents::ListOf(Int kind) {
    return kind > 0 && IsIndexOf(kind - 1, lists_) ? &lists_[kind - 1] : nullptr;
}

void PluginEvents::NotifyPlugins(kvx::EventKind kind) {
    const bool isOnce = kind <= kvx::kMainWindowClosing;
    if (isOnce && wasSent_[kind - 1].exchange(true)) return;
    ListOf(kind)->Notify(kind);
    if (isOnce) ListOf(kind)->Clear();
}

bool PluginEvents::HasListeners() {
    plugins_.gate.Wait();
    return ListOf(kvx::kBeforeFiltering)->HasListeners() || ListOf(kvx::kAfterFiltering)->HasListeners();
}

bool PluginEvents::Notify(kvx::EventKind kind, const Event& event) {
    namespace Mode = filters::RunMode;
    const auto data = MakeObject<TKVXDataProviderAdaptor>();
    data->SetInterface(kvx::kFilteredMessage, WrapMessage(environment_, {event.folder, event.number}).get());
    for (const auto setKind : event.kinds)
        if (const Int id = kvx::kRunsIncoming + Int(setKind) - 1;
            id >= kvx::kRunsIncoming && id <= kvx::kRunsReplied)
            data->SetBoolean(id, true);
    const std::pair<Int, bool> states[] = {
        {kvx::kRulesSkipped, event.skipped},          {kvx::kRuleStopped, event.stopped},
        {kvx::kRuleDeleted, event.deleted},           {kvx::kManualRun, event.mode & Mode::Manual},
        {kvx::kHotKeyRun, event.mode & Mode::Hotkey}, {kvx::kOnlyManualRules, event.mode & Mode::OnlyManual},
        {kvx::kTestRun, event.mode & Mode::TestOnly}};
    for (const auto& [id, on] : states) data->SetBoolean(id, on);
    data->isReadOnly = true;
    return ListOf(kind)->Notify(kind, data.get());
}

// The interface has no export for such an action. Stored rules may still contain one.
Status PluginEvents::RunPlugin(const filters::PluginSettings& settings, const TMsgContent&) {
    return Error(FormatText(NamedText::NoPluginAction, settings.name));
}

}
