/*
 * Moves settings between the storage and one bag of values in memory, guided by the tables.
 * VisitKeys turns each table entry into its keys and ids, ReadValue and WriteValue convert by
 * kind, and LoadBlock and StoreBlock join the two for one section. The public methods choose
 * blocks by group, open the section and hold mutex_, shared for reading the bag and exclusive for
 * changing it. Window places take a separate route, because they are stored for each screen.
 */
#include "store/config/Settings.h"

namespace mailer {

using namespace SettingGroup;

namespace {

// Keeps "%d" in the name of a numbered setting, so that all its numbers share one hash to count
// from. The name must match what callers write in kSetting, such as "Editor/ReplyHtml".
std::string NameOf(const SettingBlock& block, const Setting& setting) {
    std::string name = block.section == "General" ? "" : std::string(block.section) + "/";
    return name.append(block.prefix).append(setting.key);
}

// The key within the section: "Color #%d" with number 3 gives "Color #3". For a single setting the
// number is ignored.
std::string KeyOf(const SettingBlock& block, const Setting& setting, int number) {
    const std::string key = std::string(block.prefix).append(setting.key);
    return setting.count > 1 ? ReplaceAll(key, "%d", std::to_string(number)) : key;
}

// A named list counts its items from 0 and one without a name from 1, so Item(0) is "Advanced #0"
// or "#1".
struct LineKeys {
    std::string count, item;
    int first;

    explicit LineKeys(std::string_view key)
        : count(key.empty() ? "Count" : std::string(key) + " count"),
          item(key.empty() ? "#" : std::string(key) + " #"),
          first(key.empty() ? 1 : 0) {}
    std::string Item(std::int64_t index) const { return item + std::to_string(first + index); }
};

constexpr std::int64_t kMaxLines = 1000;

std::string ReadLines(const TConfigStorageIni& storage, std::string_view key) {
    const LineKeys keys(key);
    // The limit keeps a damaged count from causing an endless run of lookups; a negative count
    // reads nothing.
    const std::int64_t count = std::min(storage.ReadInteger(keys.count), kMaxLines);
    std::vector<std::string> lines;
    for (std::int64_t i = 0; i < count; ++i)
        if (std::string line = storage.ReadString(keys.Item(i)); !Trim(line).empty())
            lines.push_back(std::move(line));
    return Join(lines, "\n");
}

void WriteLines(TConfigStorageIni& storage, std::string_view key, std::string_view text) {
    const LineKeys keys(key);
    // The old count must be read before it is overwritten, since it tells which items are left
    // over.
    const std::int64_t before = std::min(storage.ReadInteger(keys.count), kMaxLines);
    std::int64_t count = 0;
    for (const std::string_view line : SplitLines(text))
        if (!Trim(line).empty() && count < kMaxLines) storage.WriteString(keys.Item(count++), line);
    storage.WriteInteger(keys.count, count);
    // Blank lines were skipped without using up a number, so the items have no gaps. If there were
    // five and three remain, indexes 3 and 4 are erased.
    for (std::int64_t i = count; i < before; ++i) storage.EraseKey(keys.Item(i));
}

// Gives no value if the key is absent or its content is not acceptable. LoadBlock then leaves the
// bag as it is, so an earlier value or the default stays in force.
std::optional<TDataContainer::Value> ReadValue(const TConfigStorageIni& storage, const Setting& setting,
                                               const std::string& key) {
    switch (setting.kind) {
        case SettingKind::WideText:
            return storage.ReadText(key);
        case SettingKind::Path: {
            const auto path = storage.ReadPath(key);
            return path ? std::optional<TDataContainer::Value>(path->string()) : std::nullopt;
        }
        case SettingKind::Bytes: {
            auto bytes = storage.ReadBytes(key, setting.size);
            return bytes ? std::optional<TDataContainer::Value>(Binary{std::move(*bytes)}) : std::nullopt;
        }
        case SettingKind::Lines:
            if (!storage.Has(LineKeys(key).count)) return std::nullopt;
            return ReadLines(storage, key);
        default:
            break;
    }
    if (!storage.Has(key)) return std::nullopt;
    if (setting.kind == SettingKind::Boolean) return storage.ReadBool(key, setting.number != 0);
    if (setting.kind != SettingKind::Integer) return storage.ReadString(key);
    // Colours were once stored as unsigned numbers.
    const std::int64_t stored = storage.ReadInteger(key, std::numeric_limits<std::int64_t>::max());
    // Numbers up to 4294967295 are let through and wrap to signed ones, so that 4294967295 becomes
    // -1. The fallback of the call above is larger than that and therefore counts as no value.
    if (stored > std::numeric_limits<std::uint32_t>::max()) return std::nullopt;
    const auto number = static_cast<std::int32_t>(stored);
    if (number < setting.low || number > setting.high) return std::nullopt;
    return number;
}

// A secret is written exactly as the bag holds it, like any text, so it must be sealed before it
// is put there.
void WriteValue(TConfigStorageIni& storage, const Setting& setting, const std::string& key,
                const TDataContainer& values, std::uint32_t id) {
    switch (setting.kind) {
        case SettingKind::Boolean:
            return storage.WriteBool(key, values.GetBoolean(id));
        case SettingKind::Integer:
            return storage.WriteInteger(key, values.GetInteger(id));
        case SettingKind::Text:
        case SettingKind::Secret:
            return storage.WriteString(key, values.GetText(id));
        case SettingKind::WideText:
            return storage.WriteText(key, values.GetText(id));
        case SettingKind::Path:
            return storage.WritePath(key, values.GetText(id));
        case SettingKind::Bytes:
            return storage.WriteBytes(key, values.GetBinary(id));
        case SettingKind::Lines:
            return WriteLines(storage, key, values.GetText(id));
    }
}

// Calls back with every key of a block: the setting, its key in the file and its number in the bag.
template <class Visitor>
void VisitKeys(const SettingBlock& block, Visitor visit) {
    for (const Setting& setting : block.settings) {
        // Numbered settings use the hash plus their number: "Color #3" of the source viewer has
        // the hash of "Source Viewer/Color #%d" plus 3. Code that looks up a single one has to add
        // the number in the same way.
        const std::uint32_t id = KeywordHash(NameOf(block, setting));
        if (setting.count == 1) visit(setting, KeyOf(block, setting, 0), id);
        for (int number = setting.first; setting.count > 1 && number < setting.first + setting.count;
             ++number)
            visit(setting, KeyOf(block, setting, number), id + static_cast<std::uint32_t>(number));
    }
}

// For example "res1920x1080 dpi96x96". The text is part of the stored file, so another format
// would no longer find the places already saved.
std::string VariantOf(const Screen& screen) {
    return "res" + std::to_string(screen.width) + "x" + std::to_string(screen.height) + " dpi" +
           std::to_string(screen.dpiX) + "x" + std::to_string(screen.dpiY);
}

}

TDataContainer Settings::Copy() const {
    const std::shared_lock lock(mutex_);
    return values_;
}

void Settings::Apply(const TDataContainer& edited) {
    {
        const std::unique_lock lock(mutex_);
        // Only the entries present in the edited bag are set; the others keep their values, so
        // nothing is removed here.
        for (const auto& [id, value] : edited.Entries()) values_.SetValue(id, value);
    }
    // Called after the lock is released, because a listener that calls Copy would otherwise wait
    // for a lock its own thread holds.
    if (changed_) changed_();
}

// The caller must have opened the section and hold mutex_ exclusively.
void Settings::LoadBlock(TConfigStorageIni& storage, const SettingBlock& block) {
    VisitKeys(block, [&](const Setting& setting, const std::string& key, std::uint32_t id) {
        if (auto value = ReadValue(storage, setting, key)) values_.SetValue(id, std::move(*value));
    });
}

void Settings::StoreBlock(TConfigStorageIni& storage, const SettingBlock& block) const {
    VisitKeys(block, [&](const Setting& setting, const std::string& key, std::uint32_t id) {
        // A setting that was never given a value is not written, so a later change of its default
        // still reaches the user.
        if (values_.HasProperty(id)) WriteValue(storage, setting, key, values_, id);
    });
}

void Settings::Load(TConfigStorageIni& storage, std::uint32_t groups) {
    const std::unique_lock lock(mutex_);
    for (const SettingBlock& block : setting_tables::kAll) {
        // Window places are masked out even if the caller asks for them, as they need a screen to
        // choose the variant.
        if (!(block.groups & groups & ~WindowPlaces)) continue;
        storage.OpenSection(block.section);
        LoadBlock(storage, block);
    }
    // Keys that had another name or unit once.
    if (groups & Preferences) {
        // The loop leaves the section of its last block open, so it has to be chosen again before
        // the older keys are read.
        storage.OpenSection();
        if (values_.Get(kSetting<"Redial delay">) < 1) {
            const auto minutes = storage.ReadInteger("Dial Treshhold", 0);
            // The older value is in minutes: 2 becomes 120 seconds. The upper bound keeps the
            // product far below the limit of 32 bits.
            if (minutes > 0 && minutes < 100'000)
                values_.Set(kSetting<"Redial delay">, static_cast<std::int32_t>(minutes * 60));
        }
        // The older form had one item on each line; the newer joins them with "*", so that lines a
        // and b become "a*b". It is used only while the newer key is absent.
        if (const std::string order = storage.ReadString("MslOrder"); !storage.Has("MslOrder2"))
            values_.Set(kSetting<"MslOrder2">, Join(SplitLines(order), "*"));
    }
    if (groups & EditorSettings) {
        storage.OpenSection("Editor");
        if (!storage.Has("ReplyHtml") && storage.Has("ReplayHtml"))
            values_.Set(kSetting<"Editor/ReplyHtml">, storage.ReadBool("ReplayHtml"));
    }
}

void Settings::Store(TConfigStorageIni& storage, std::uint32_t groups) const {
    const std::shared_lock lock(mutex_);
    for (const SettingBlock& block : setting_tables::kAll) {
        if (!(block.groups & groups & ~WindowPlaces)) continue;
        storage.OpenSection(block.section);
        StoreBlock(storage, block);
    }
}

// Returns false and leaves the bag untouched if no stored places suit the screen.
bool Settings::LoadWindows(TConfigStorageIni& storage, const Screen& screen) {
    // The places saved for exactly this screen come first, then the general copy, which holds
    // those stored last for whatever screen.
    for (const std::string& variant : {VariantOf(screen), std::string()}) {
        storage.OpenSection("General", variant);
        const auto width = storage.ReadInteger("Screen width"), height = storage.ReadInteger("Screen height");
        const bool sameDots = storage.ReadInteger("Screen DPI X") == screen.dpiX &&
                              storage.ReadInteger("Screen DPI Y") == screen.dpiY;
        // The general copy also serves a smaller screen with the same dots per inch: places from
        // 1920x1080 are taken on 1280x1024, but not on 2560x1440.
        const bool fits = variant.empty() ? width >= screen.width && height >= screen.height
                                          : width == screen.width && height == screen.height;
        if (!sameDots || !fits) continue;
        const std::unique_lock lock(mutex_);
        for (const SettingBlock& block : setting_tables::kAll) {
            if (!(block.groups & WindowPlaces)) continue;
            storage.OpenSection(block.section, variant);
            LoadBlock(storage, block);
        }
        return true;
    }
    return false;
}

// Writes the places twice, once for this screen and once as the general copy. The size and dots
// per inch go into both, since LoadWindows checks them before it takes anything.
void Settings::StoreWindows(TConfigStorageIni& storage, const Screen& screen) const {
    const std::shared_lock lock(mutex_);
    for (const std::string& variant : {VariantOf(screen), std::string()}) {
        storage.OpenSection("General", variant);
        storage.WriteInteger("Screen width", screen.width);
        storage.WriteInteger("Screen height", screen.height);
        storage.WriteInteger("Screen DPI X", screen.dpiX);
        storage.WriteInteger("Screen DPI Y", screen.dpiY);
        for (const SettingBlock& block : setting_tables::kAll) {
            if (!(block.groups & WindowPlaces)) continue;
            storage.OpenSection(block.section, variant);
            StoreBlock(storage, block);
        }
    }
}

}
