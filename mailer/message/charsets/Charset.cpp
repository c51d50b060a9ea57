/*
 * Finds charsets by name, alias, stored key or code page and hands out shared objects for them.
 * The Registry owns the objects and makes the built-in ones when they are first asked for.
 * FindCharset cleans the name, then asks the catalogue, the user's tables and ICU in that order;
 * an ICU name is led back to a catalogue row where one fits, so that different spellings give the
 * same object. FindCharsetByKey does the like for numbers, where the key of a name is its
 * KeywordHash.
 */
#include "message/charsets/Charset.h"

#include <unicode/ucnv.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <deque>
#include <map>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "core/Ascii.h"
#include "core/KeywordHash.h"
#include "core/Unicode.h"
#include "message/charsets/CharsetCatalogue.h"
#include "message/charsets/Converters.h"
#include "message/charsets/UserCharsets.h"

namespace mailer {

namespace {

using detail::CharsetRow;
using detail::kCharsetRows;

constexpr std::size_t kRows = std::size(kCharsetRows);

// Names from outside that are longer than any charset's.
constexpr std::size_t kMaxName = 60;

struct Name {
    std::uint32_t key;
    std::string_view name;
    std::size_t row;
};

// Every name and alias of the catalogue, sorted by the keys.
const std::vector<Name>& CatalogueNames() {
    static const std::vector<Name> names = [] {
        std::vector<Name> all;
        const auto add = [&](std::string_view name, std::size_t row) {
            all.push_back({KeywordHash(name), name, row});
        };
        // Of equal names the first one stays: a charset's own before an alias, the later row's before the
        // other's.
        for (std::size_t row = kRows; row-- > 0;) add(kCharsetRows[row].name, row);
        // Counts down without going below zero: the test comes before the decrement, so row 0 is
        // the last one visited.
        for (std::size_t row = kRows; row-- > 0;)
            for (std::string_view alias : Split(kCharsetRows[row].aliases, ' ')) add(alias, row);
        // Stable, so that entries with equal keys stay in the order of insertion, which is the
        // precedence. For example, "l5" stands in the rows iso-8859-5 and iso-8859-9; the latter
        // was added first and survives.
        std::stable_sort(all.begin(), all.end(), [](const Name& a, const Name& b) { return a.key < b.key; });
        all.erase(
            std::unique(all.begin(), all.end(), [](const Name& a, const Name& b) { return a.key == b.key; }),
            all.end());
        return all;
    }();
    return names;
}

const Name* FindName(std::uint32_t key) {
    const auto& names = CatalogueNames();
    // Gives the first entry that is not below the key, so the key itself still has to be compared.
    // The vector does not change once it is built, so the returned pointer stays valid.
    const auto at =
        std::lower_bound(names.begin(), names.end(), key,
                         [](const Name& entry, std::uint32_t value) { return entry.key < value; });
    return at != names.end() && at->key == key ? &*at : nullptr;
}

std::string_view CleanName(std::string_view name) {
    name = Trim(name);
    // A lone quote or an empty pair stays as it is. Only one pair of quotes is removed.
    if (name.size() > 2 && name.front() == name.back() && (name.front() == '"' || name.front() == '\''))
        name = Trim(name.substr(1, name.size() - 2));
    return name;
}

// ICU's own name of a converter, null when it knows none. Only names of its list are ever opened: it would
// look for files by others.
const char* IcuNameOf(std::string_view name) {
    // In ICU a comma separates converter options from the name, and slashes belong to paths.
    if (name.empty() || name.size() > kMaxName || name.find_first_of(",/\\") != std::string_view::npos)
        return nullptr;
    UErrorCode status = U_ZERO_ERROR;
    const char* icuName = ucnv_getAlias(std::string(name).c_str(), 0, &status);
    return U_FAILURE(status) ? nullptr : icuName;
}

const char* WrittenAs(const CharsetRow& row) { return *row.writes ? row.writes : row.reads; }

std::string StandardName(const char* icuName) {
    for (const char* standard : {"MIME", "IANA"}) {
        // A fresh status for each try, because ICU calls do nothing once it holds a failure.
        UErrorCode status = U_ZERO_ERROR;
        if (const char* name = ucnv_getStandardName(icuName, standard, &status)) return ToLowerAscii(name);
    }
    return ToLowerAscii(icuName);
}

class Registry {
public:
    const Charset& OfRow(std::size_t row) {
        // The acquire load pairs with the release store below: a thread that sees the pointer also
        // sees the finished object, and a row already made costs no lock.
        if (const Charset* made = rows_[row].load(std::memory_order_acquire)) return *made;
        // Another thread may have made the row while this one waited, hence the second look. The
        // mutex is not recursive, so nothing called while it is held may come back for it.
        const std::lock_guard lock(mutex_);
        if (const Charset* made = rows_[row].load(std::memory_order_relaxed)) return *made;
        const CharsetRow& entry = kCharsetRows[row];
        auto charset = detail::MakeCharset(std::string(entry.name), entry.codePage, entry.reads,
                                           WrittenAs(entry), entry.display);
        const Charset& made = *charsets_.emplace_back(std::move(charset));
        rows_[row].store(&made, std::memory_order_release);
        return made;
    }

    // A charset under another name of ICU's than the catalogue's; one that the catalogue lacks is made.
    const Charset* OfIcu(const char* icuName) {
        {
            const std::lock_guard lock(mutex_);
            if (const auto known = others_.find(icuName); known != others_.end()) return known->second;
        }
        // The lock is released by now, because FindInCatalogue and OfRow may take it themselves.
        const std::string name = StandardName(icuName);
        const Charset* charset = FindInCatalogue(name);
        // The first row that encodes with this converter is used. Rows whose converter is unknown
        // to ICU give null and are passed over.
        for (std::size_t row = 0; row < kRows && !charset; ++row)
            if (const char* known = IcuNameOf(WrittenAs(kCharsetRows[row]));
                known && std::string_view(known) == icuName)
                charset = &OfRow(row);
        auto made = charset ? nullptr : detail::MakeCharset(name, 0, icuName, icuName, std::nullopt);
        // Two threads may get this far with the same name. The first entry stays, and the other
        // thread drops its own object and returns the stored one.
        const std::lock_guard lock(mutex_);
        const auto [entry, added] = others_.emplace(icuName, charset);
        if (added && made) entry->second = charsets_.emplace_back(std::move(made)).get();
        return entry->second;
    }

    const Charset* OfUser(std::string_view name) {
        const std::lock_guard lock(mutex_);
        for (const Charset* charset : users_)
            if (EqualNoCase(charset->Name(), name)) return charset;
        return nullptr;
    }
    const Charset* OfUserNumber(std::uint32_t number) {
        const std::lock_guard lock(mutex_);
        // A table answers to its charset's key or to its own id; an id of 0 counts as none.
        for (std::size_t i = 0; i < users_.size(); ++i)
            if (users_[i]->Key() == number || (userNumbers_[i] != 0 && userNumbers_[i] == number))
                return users_[i];
        return nullptr;
    }
    std::vector<const Charset*> Users() {
        const std::lock_guard lock(mutex_);
        return users_;
    }
    // The old ones stay alive, because they may be in use.
    void SetUsers(std::vector<UserCharset> tables) {
        // Filled before the lock is taken, since FindInCatalogue may need the mutex.
        std::vector<std::unique_ptr<const Charset>> made;
        std::vector<std::uint32_t> numbers;
        for (UserCharset& table : tables) {
            // A table with the name of a catalogue entry is dropped, so it cannot hide a built-in
            // charset.
            if (table.description.empty() || table.name.empty() || FindInCatalogue(table.name)) continue;
            // Read before the table is moved from. Both lists grow together, because OfUserNumber
            // pairs them by index.
            numbers.push_back(table.id);
            made.push_back(detail::MakeUserCharset(std::move(table)));
        }
        const std::lock_guard lock(mutex_);
        users_.clear();
        userNumbers_ = std::move(numbers);
        for (auto& charset : made) users_.push_back(charsets_.emplace_back(std::move(charset)).get());
    }

    // Different names may share a key, so the text is compared as well.
    const Charset* FindInCatalogue(std::string_view name) {
        const Name* known = FindName(KeywordHash(name));
        return known && EqualNoCase(known->name, name) ? &OfRow(known->row) : nullptr;
    }

private:
    // Indexed like kCharsetRows; null until the row is first asked for.
    std::array<std::atomic<const Charset*>, kRows> rows_{};

    std::mutex mutex_; // guards what follows, and the making of rows
    // Owns the charsets, and nothing is ever removed, so the plain pointers elsewhere stay valid.
    std::deque<std::unique_ptr<const Charset>> charsets_;
    std::map<std::string, const Charset*, std::less<>> others_;
    std::vector<const Charset*> users_;
    // The ids of the tables, at the same indexes as in users_.
    std::vector<std::uint32_t> userNumbers_;
};

// Never destroyed: charsets are used until the last thread has ended.
Registry& TheRegistry() {
    static Registry& registry = *new Registry;
    return registry;
}

// The keys of the names that ICU knows, most of them beside the catalogue.
const std::unordered_map<std::uint32_t, const char*>& IcuNamesByKey() {
    static const auto names = [] {
        std::unordered_map<std::uint32_t, const char*> byKey;
        for (std::int32_t i = 0; i < ucnv_countAvailable(); ++i) {
            UErrorCode status = U_ZERO_ERROR;
            const char* converter = ucnv_getAvailableName(i);
            const std::uint16_t count = ucnv_countAliases(converter, &status);
            for (std::uint16_t alias = 0; alias < count; ++alias)
                if (const char* name = ucnv_getAlias(converter, alias, &status))
                    byKey.emplace(KeywordHash(name), name);
        }
        return byKey;
    }();
    return names;
}

}

const Charset* FindCharset(std::string_view name) {
    name = CleanName(name);
    if (name.empty()) return nullptr;
    Registry& registry = TheRegistry();
    if (const Charset* charset = registry.FindInCatalogue(name)) return charset;
    if (const Charset* charset = registry.OfUser(name)) return charset;
    const char* icuName = IcuNameOf(name);
    return icuName ? registry.OfIcu(icuName) : nullptr;
}

// Keys and code pages share one range of numbers, so the order decides: a catalogue name's key
// comes first, then a code page, then a user table, and ICU's names last.
const Charset* FindCharsetByKey(std::uint32_t key) {
    if (key == 0) return nullptr;
    if (const Name* name = FindName(key)) return &TheRegistry().OfRow(name->row);
    if (const Charset* charset = FindCharsetByCodePage(key)) return charset;
    if (const Charset* charset = TheRegistry().OfUserNumber(key)) return charset;
    const auto icuName = IcuNamesByKey().find(key);
    return icuName == IcuNamesByKey().end() ? nullptr : FindCharset(icuName->second);
}

const Charset* FindCharsetByCodePage(std::uint32_t codePage) {
    // The row us-ascii has the number 0 and would be found without this test.
    if (codePage == 0) return nullptr;
    for (std::size_t row = 0; row < kRows; ++row)
        if (kCharsetRows[row].codePage == codePage) return &TheRegistry().OfRow(row);
    return nullptr;
}

std::uint32_t CharsetKey(std::string_view name) {
    name = Trim(name);
    return name.empty() ? 0 : KeywordHash(name);
}

const Charset& Utf8Charset() {
    // Not null, since the catalogue has a row of this name.
    static const Charset& utf8 = *FindCharset("utf-8");
    return utf8;
}

bool NamesEncoding(const Charset* charset) {
    return charset && charset->Name() != "us-ascii" && charset->Name() != "ascii";
}

bool HasJapaneseEscapes(std::string_view rawText) {
    // ESC $ B and ESC $ @ switch to the two-byte JIS X 0208 set. The way back to ASCII, ESC ( B,
    // does not count.
    return rawText.find("\x1B$B") != std::string_view::npos ||
           rawText.find("\x1B$@") != std::string_view::npos;
}

void SetUserCharsets(std::vector<UserCharset> tables) { TheRegistry().SetUsers(std::move(tables)); }

std::vector<const Charset*> AllCharsets() {
    std::vector<const Charset*> all;
    for (std::size_t row = 0; row < kRows; ++row) all.push_back(&TheRegistry().OfRow(row));
    for (const Charset* charset : TheRegistry().Users()) all.push_back(charset);
    return all;
}

bool Charset::IsValid(std::string_view rawText) const {
    // Rests on the rule that DecodeTo writes U+FFFD for invalid bytes, at the price of decoding
    // the whole text.
    return Decode(rawText).find("\uFFFD") == std::string::npos;
}

std::optional<std::string> Charset::Encode(std::string_view text) const {
    std::string rawText;
    // On failure the result has "?" for the missing characters and is thrown away; EncodeLossy
    // keeps it.
    if (!EncodeTo(rawText, text)) return std::nullopt;
    return rawText;
}

std::string Charset::EncodeLossy(std::string_view text) const {
    std::string rawText;
    EncodeTo(rawText, text);
    return rawText;
}

}
