#pragma once

#include <algorithm>
#include <filesystem>
#include <functional>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <vector>

#include "core/Ascii.h"
#include "core/DataContainer.h"
#include "core/KeywordHash.h"
#include "crypto/MasterKey.h"
#include "store/config/ConfigStorage.h"
#include "store/config/SettingTables.h"

namespace mailer {

// The name of a setting as the compiler sees it: "Show Tips" in the section "General", otherwise
// "Editor/Autospell".
template <std::size_t size>
struct SettingName {
    char text[size];
    constexpr SettingName(const char (&name)[size]) { std::copy_n(name, size, text); }
    constexpr std::string_view View() const { return {text, size - 1}; }
};

// Finds a setting in the tables; a name that no table has ends the compilation.
consteval const Setting& FindSetting(std::string_view name) {
    for (const SettingBlock& block : setting_tables::kAll) {
        std::string_view key = name;
        if (block.section != "General") {
            if (!key.starts_with(block.section) || !key.substr(block.section.size()).starts_with('/'))
                continue;
            key.remove_prefix(block.section.size() + 1);
        }
        if (!key.starts_with(block.prefix)) continue;
        key.remove_prefix(block.prefix.size());
        for (const Setting& setting : block.settings)
            if (setting.key == key) return setting;
    }
    throw "no such setting";
}

template <SettingKind kind>
struct SettingType {
    using Type = std::string;
};
template <>
struct SettingType<SettingKind::Boolean> {
    using Type = bool;
};
template <>
struct SettingType<SettingKind::Integer> {
    using Type = std::int32_t;
};
template <>
struct SettingType<SettingKind::Bytes> {
    using Type = Binary;
};

// A setting as a property of the bag that Settings::Copy() returns, for tables of dialog pages. Settings with
// a "%d" in their name have their own number added to the property's.
template <SettingName name>
inline constexpr auto kSetting = [] {
    constexpr const Setting& setting = FindSetting(name.View());
    using Type = typename SettingType<setting.kind>::Type;
    if constexpr (std::is_same_v<Type, std::string> || std::is_same_v<Type, Binary>)
        return Property<Type>{KeywordHash(name.View()), name.View(), setting.text};
    else
        return Property<Type>{KeywordHash(name.View()), name.View(), static_cast<Type>(setting.number)};
}();

struct Screen {
    int width = 0, height = 0; // pixels
    int dpiX = 96, dpiY = 96;
};

// What the user has set for the whole program, in memory.
//
//     if (settings.Get<"Show Tips">()) ...
//     settings.Set<"Editor/Left margin">(72);
//     settings.Get<"Mail Dispatcher/Header #%d">(3);
//
// Texts, paths and lists of lines are std::string (lines joined by "\n"), byte blocks Binary. What was
// neither loaded nor set has its default. Safe from any thread.
class Settings {
public:
    template <SettingName name>
    auto Get(int number = 0) const {
        static_assert(FindSetting(name.View()).kind != SettingKind::Secret, "use GetSecret");
        return Read(At(kSetting<name>, FindSetting(name.View()), number));
    }
    template <SettingName name, class Value>
    void Set(Value&& value, int number = 0) {
        static_assert(FindSetting(name.View()).kind != SettingKind::Secret, "use SetSecret");
        Write(At(kSetting<name>, FindSetting(name.View()), number), std::forward<Value>(value));
    }

    // A password stays sealed in here and in the file. One that can't be opened reads as an error, and the
    // user is asked again.
    template <SettingName name>
    Result<std::string> GetSecret(const crypto::SecretBox& box) const {
        static_assert(FindSetting(name.View()).kind == SettingKind::Secret);
        return box.Open(Read(kSetting<name>));
    }
    template <SettingName name>
    void SetSecret(const crypto::SecretBox& box, std::string_view secret) {
        static_assert(FindSetting(name.View()).kind == SettingKind::Secret);
        Write(kSetting<name>, box.Seal(secret));
    }

    // Sets the callback that runs after Set or Apply changed a value, on the thread that changed it. No other
    // thread may use the settings during this call.
    void SetChangeCallback(std::function<void()> callback) { changed_ = std::move(callback); }

    // For a dialog that edits many at once, by kSetting<"...">.
    TDataContainer Copy() const;
    void Apply(const TDataContainer& edited);

    // A key that the file lacks leaves the present value alone. `groups` are bits of SettingGroup, other than
    // WindowPlaces.
    void Load(TConfigStorageIni& storage, std::uint32_t groups);
    // Hands the values over to the storage, whose Store() writes the file.
    void Store(TConfigStorageIni& storage, std::uint32_t groups) const;

    // Places and sizes of windows are kept for each screen and once for all. False when the file has none
    // that fit this one: stored with other dots per inch, or on a smaller screen.
    bool LoadWindows(TConfigStorageIni& storage, const Screen& screen);
    void StoreWindows(TConfigStorageIni& storage, const Screen& screen) const;

private:
    template <class T>
    static constexpr Property<T> At(Property<T> property, const Setting& setting, int number) {
        if (setting.count > 1) property.number += static_cast<std::uint32_t>(number);
        return property;
    }
    template <class T>
    T Read(const Property<T>& property) const {
        const std::shared_lock lock(mutex_);
        return values_.Get(property);
    }
    template <class T>
    void Write(const Property<T>& property, std::type_identity_t<T> value) {
        std::unique_lock lock(mutex_);
        const bool differs = values_.Get(property) != value;
        values_.Set(property, std::move(value));
        lock.unlock();
        if (differs && changed_) changed_();
    }
    void LoadBlock(TConfigStorageIni& storage, const SettingBlock& block);
    void StoreBlock(TConfigStorageIni& storage, const SettingBlock& block) const;

    mutable std::shared_mutex mutex_; // guards the values
    TDataContainer values_;           // by the hash of their names
    std::function<void()> changed_;
};

}
