#include "store/msgbase/BaseBackup.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <set>

#include "core/Ascii.h"

namespace mailer {

namespace {

struct State {
    std::uint32_t flags = 0;
    std::uint64_t extendedFlags = 0;
    std::string memo;
};

std::uint32_t Hexadecimal(std::string_view digits) {
    std::uint32_t value = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), value, 16);
    return value;
}

// "|FLAGS|high|low|memo|KEY"; leaves the key. False for anything else, which is a bare key.
bool TakeState(std::string_view& line, State& state) {
    if (!line.starts_with('|')) return false;
    line.remove_prefix(1);
    state.flags = Hexadecimal(CutToken(line, '|'));
    const std::uint64_t high = Hexadecimal(CutToken(line, '|'));
    state.extendedFlags = high << 32 | Hexadecimal(CutToken(line, '|'));
    const std::string_view memo = CutToken(line, '|');
    for (std::size_t i = 0; i < memo.size(); ++i) {
        if (memo[i] == '`' && i + 1 < memo.size()) {
            ++i;
            state.memo += memo[i] == '/' ? '|' : memo[i];
        } else {
            state.memo += memo[i];
        }
    }
    return true;
}

// Walks over the live messages; the visitor gets each with its key.
Status ForEachKey(TUnixMsgBase& base, const std::function<void(const TMailMessage&, std::string)>& visit) {
    Status done;
    const Status walked = base.ForEach({}, [&](const MessageRow& row) {
        const Ref<TMailMessage> message = row.Message();
        std::string key = message->GetIdentityKey();
        // Without a Message-ID, different messages can have the same sender, recipients and date.
        if (Trim(message->Get(MessageField::MessageId)).empty()) {
            const auto checksum = base.GetTextChecksum(message->record.number);
            if (!checksum) done = checksum.error();
            if (!done) return false;
            key += '\1' + std::to_string(message->record.size) + '\1' + std::to_string(*checksum);
        }
        visit(*message, std::move(key));
        return true;
    });
    return walked ? done : walked;
}

Result<std::vector<std::string>> StatesOf(TUnixMsgBase& base) {
    std::vector<std::string> states;
    const auto walked = ForEachKey(base, [&](const TMailMessage& message, const std::string& key) {
        states.push_back(message.GetFlagLine() + key);
    });
    if (!walked) return walked.error();
    std::sort(states.begin(), states.end());
    return states;
}

// In portions, so that a folder of gigabytes is never prepared at once.
Result<int> CopyAll(TUnixMsgBase& source, TUnixMsgBase& target, const std::vector<MessageNumber>& numbers) {
    constexpr std::size_t kPortion = 200;
    for (std::size_t at = 0; at < numbers.size(); at += kPortion) {
        const std::span<const MessageNumber> those =
            std::span(numbers).subspan(at, std::min(kPortion, numbers.size() - at));
        if (auto copied = target.CopyMessagesFrom(source, those, {.incomplete = true}); !copied)
            return copied.error();
    }
    return static_cast<int>(numbers.size());
}

// Gives a damaged message its text from the backup, if that is intact. Returns whether it did.
Result<bool> RestoreText(TUnixMsgBase& base, MessageNumber number, TUnixMsgBase& backup,
                         MessageNumber saved) {
    const auto own = base.FindBody(number);
    if (own || own.error().kind != ErrorKind::Damaged) return false;
    const auto body = backup.FindBody(saved);
    if (!body) return false;
    auto bytes = body->Bytes();
    if (!bytes) return bytes.error();
    const Status stored =
        base.StoreBody(number, std::make_shared<MemoryFile>(std::move(*bytes)), BodyPart::Whole);
    if (!stored) return stored.error();
    return true;
}

}

Result<std::vector<std::string>> IdentityKeys(TUnixMsgBase& base) {
    std::set<std::string> keys;
    const auto walked =
        ForEachKey(base, [&](const TMailMessage&, std::string key) { keys.insert(std::move(key)); });
    if (!walked) return walked.error();
    return std::vector<std::string>(keys.begin(), keys.end());
}

Result<BackupResult> BackupNew(TUnixMsgBase& source, TUnixMsgBase& target,
                               const std::vector<std::string>& known) {
    std::set<std::string, std::less<>> keys;
    for (std::string_view line : known) {
        State ignored;
        TakeState(line, ignored);
        keys.emplace(line);
    }
    std::vector<MessageNumber> missing;
    const auto walked = ForEachKey(source, [&](const TMailMessage& message, const std::string& key) {
        if (!keys.contains(key)) missing.push_back(message.record.number);
    });
    if (!walked) return walked.error();
    const auto copied = CopyAll(source, target, missing);
    if (!copied) return copied.error();
    auto states = StatesOf(source);
    if (!states) return states.error();
    return BackupResult{*copied, std::move(*states)};
}

Result<BackupResult> BackupWhole(TUnixMsgBase& source, TUnixMsgBase& target) {
    if (auto copied = target.BecomeCopyOf(source); !copied) return copied.error();
    const auto count = source.Count();
    if (!count) return count.error();
    auto states = StatesOf(source);
    if (!states) return states.error();
    return BackupResult{*count, std::move(*states)};
}

Result<int> RestoreBackup(TUnixMsgBase& base, TUnixMsgBase* backup, const std::vector<std::string>& states) {
    const auto count = base.Count();
    if (!count) return count.error();
    if (*count == 0 && backup) {
        const Status copied = base.BecomeCopyOf(*backup, true);
        if (copied) return backup->Count();
        // If a message has arrived meanwhile, the two are merged instead.
        if (copied.error().kind != ErrorKind::Exists) return copied.error();
    }

    std::vector<std::string> lines = states;
    if (lines.empty() && backup) {
        auto stored = StatesOf(*backup);
        if (!stored) return stored.error();
        lines = std::move(*stored);
    }
    std::map<std::string, State, std::less<>> wanted;
    for (std::string_view line : lines) {
        State state;
        if (TakeState(line, state)) wanted.emplace(line, std::move(state));
    }

    std::multimap<std::string, MessageRecord> present;
    std::vector<std::pair<MessageNumber, MessageValues>> changes;
    const auto walked = ForEachKey(base, [&](const TMailMessage& message, std::string key) {
        const auto found = wanted.find(key);
        present.emplace(std::move(key), message.record);
        if (found == wanted.end()) return;
        const State& state = found->second;
        // These flags describe the stored text, which differs from base to base.
        constexpr std::uint32_t kOwn =
            MessageFlag::Incomplete | MessageFlag::Damaged | MessageFlag::AwaitsRules;
        const std::uint32_t flags = (state.flags & ~kOwn) | (message.record.flags & kOwn);
        MessageValues values;
        values.setFlags = flags & ~message.record.flags;
        values.clearFlags = message.record.flags & ~flags;
        if (state.extendedFlags != message.record.extendedFlags) values.extendedFlags = state.extendedFlags;
        if (state.memo != message.Memo()) values.memo = state.memo;
        if (values.setFlags || values.clearFlags || values.extendedFlags || values.memo)
            changes.emplace_back(message.record.number, std::move(values));
    });
    if (!walked) return walked.error();
    const auto restored = base.ChangeEach(changes);
    if (!restored || !backup) return restored;

    std::vector<MessageNumber> missing;
    std::vector<std::pair<MessageNumber, MessageNumber>> inBoth; // The numbers here and in the backup.
    const auto compared = ForEachKey(*backup, [&](const TMailMessage& message, const std::string& key) {
        const auto [first, last] = present.equal_range(key);
        if (first == last) missing.push_back(message.record.number);
        const auto same = std::find_if(
            first, last, [&](const auto& own) { return own.second.size == message.record.size; });
        if (same != last) inBoth.emplace_back(same->second.number, message.record.number);
    });
    if (!compared) return compared.error();
    int mended = 0;
    for (const auto& [own, saved] : inBoth) {
        const auto replaced = RestoreText(base, own, *backup, saved);
        if (!replaced) return replaced.error();
        mended += *replaced;
    }
    const auto copied = CopyAll(*backup, base, missing);
    if (!copied) return copied.error();
    return *restored + mended + *copied;
}

}
