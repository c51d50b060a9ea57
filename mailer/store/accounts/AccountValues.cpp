#include "store/accounts/AccountValues.h"

#include <mutex>

#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "core/IniFile.h"
#include "core/StoredObjects.h"
#include "core/Unicode.h"

namespace mailer {

namespace {

constexpr std::string_view kSharedValuesFile = "intval.dat";
constexpr Property<std::string> kName{1, "Name"}, kValue{2, "Value"};
constexpr std::uint8_t kRecordKey = 0, kSearchKey = 1;

// One file of named values, open for one operation.
class NamedValues final : public TDCStorageAbstract {
public:
    NamedValues(const TUser& account, const DataFile& file)
        : TDCStorageAbstract(account.Context().files, account.GetFile(file)), lock_(InUse()) {}

    Result<std::string> Get(std::string_view name) {
        if (auto loaded = Load(); !loaded) return loaded.error();
        const TStoredDC* entry = Find(name);
        return entry ? entry->Get(kValue) : std::string();
    }

    Status Set(std::string_view name, std::string_view value) {
        if (auto loaded = Load(); !loaded) return loaded;
        TStoredDC* entry = Find(name);
        if (value.empty()) {
            if (!entry) return {};
            const auto deleted = Delete(entry->StorageId());
            return deleted ? Compact() : deleted.error();
        }
        if (entry) {
            entry->Set(kValue, std::string(value));
            const Status written = Write(*entry);
            return written ? Compact() : written;
        }
        auto fresh = std::make_unique<TStoredDC>();
        fresh->Set(kName, std::string(name));
        fresh->Set(kValue, std::string(value));
        const auto added = Add(std::move(fresh));
        return added ? Status() : added.error();
    }

private:
    static std::mutex& InUse() {
        static std::mutex mutex; // Guards all such files.
        return mutex;
    }

    std::unique_ptr<TStoredDC> CreateByClassId(std::uint32_t) override {
        return std::make_unique<TStoredDC>();
    }

    TStoredDC* Find(std::string_view name) const {
        const std::string folded = FoldCase(name);
        for (TStoredDC* entry : Objects())
            if (FoldCase(entry->Get(kName)) == folded) return entry;
        return nullptr;
    }

    const std::lock_guard<std::mutex> lock_;
};

}

Result<std::string> TDCVariableContainer::GetValue(std::string_view name) const {
    const std::size_t colon = name.find(':');
    if (colon == name.npos) return NamedValues(*account_, DataFiles::AccountVariables).Get(name);
    PlainFiles files;
    const TBigIniFile shared(files, account_->Context().dataFolder / kSharedValuesFile);
    if (!shared.GetStatus()) return shared.GetStatus().error();
    return shared.ReadString(name.substr(0, colon), name.substr(colon + 1));
}

Status TDCVariableContainer::SetValue(std::string_view name, std::string_view value) const {
    const std::size_t colon = name.find(':');
    if (colon == name.npos) return NamedValues(*account_, DataFiles::AccountVariables).Set(name, value);
    PlainFiles files;
    TBigIniFile shared(files, account_->Context().dataFolder / kSharedValuesFile);
    shared.WriteString(name.substr(0, colon), name.substr(colon + 1), value);
    return shared.Store();
}

Result<KnownIds> LoadKnownIds(const TUser& account) {
    const auto bytes = account.Context().files.ReadOrRecover(account.GetFile(DataFiles::AccountKnownIds),
                                                             [](std::string_view) { return true; });
    if (!bytes) return bytes.error();
    KnownIds ids;
    ByteReader in(*bytes);
    for (std::uint32_t left = in.U32(); left > 0; --left) {
        const std::uint8_t kind = in.U8();
        const std::string_view key = in.Bytes(in.U16());
        if (!in.Ok()) break;
        if (kind == kRecordKey) ids.recordKeys.emplace(key);
        if (kind == kSearchKey) ids.searchKeys.emplace(key);
    }
    return ids;
}

Status StoreKnownIds(const TUser& account, const KnownIds& ids) {
    std::string entries, bytes;
    ByteWriter out(entries);
    std::uint32_t count = 0;
    for (const auto& [kind, keys] :
         {std::pair(kRecordKey, &ids.recordKeys), std::pair(kSearchKey, &ids.searchKeys)})
        for (const std::string& key : *keys) {
            if (key.size() > UINT16_MAX) continue;
            out.U8(kind);
            out.U16(static_cast<std::uint16_t>(key.size()));
            out.Bytes(key);
            ++count;
        }
    ByteWriter(bytes).U32(count);
    return account.Context().files.Replace(account.GetFile(DataFiles::AccountKnownIds), bytes + entries);
}

}
