#include "organizer/EventList.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/StoredFiles.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "organizer/TextNames.h"

namespace mailer::organizer {

namespace E = EventProperty;
namespace fs = std::filesystem;

namespace {

constexpr std::uint32_t kEventClassId = 0, kClassMask = 0xF00;
constexpr std::int32_t kResendKind = 1;
constexpr std::size_t kDatedCopies = 7;

// The watcher owns these. A window's copy of them is out of date.
constexpr auto kRunState =
    PropertyTable(E::LastRun, E::RemindedOf, E::PutOffUntil, E::PutOffOccurrence, E::Unanswered);

bool IsListed(const EventUser& user, const TTimeTemplate& event, bool AccessEntry::* right) {
    const auto isUser = [&](const AccessEntry& entry) {
        const auto isNamed = [&](const std::string& name) { return FoldCase(name) == FoldCase(entry.name); };
        return entry.*right &&
               (entry.isGroup ? std::ranges::any_of(user.groups, isNamed) : isNamed(user.account));
    };
    return event.Get(E::Access) == AccessMode::Listed && std::ranges::any_of(event.GetAccessList(), isUser);
}

std::vector<std::string> NamesBeside(const fs::path& file) {
    std::vector<std::string> names;
    std::error_code ignored;
    for (fs::directory_iterator each(file.parent_path(), ignored), end; each != end; each.increment(ignored))
        names.push_back(each->path().filename().string());
    return names;
}

void SortUnique(std::vector<std::string>& links) {
    std::ranges::sort(links);
    links.erase(std::unique(links.begin(), links.end()), links.end());
    std::erase(links, "");
}

}

bool EventUser::MayEdit(const TTimeTemplate& event) const {
    return !isControlled || isAdministrator || event.Get(E::Access) == AccessMode::All ||
           IsListed(*this, event, &AccessEntry::mayEdit);
}

bool EventUser::MayRun(const TTimeTemplate& event) const {
    const std::int32_t access = event.Get(E::Access);
    return !isControlled || access == AccessMode::All ||
           (access == AccessMode::Administrators && isAdministrator) ||
           IsListed(*this, event, &AccessEntry::mayRun);
}

// Records of other classes, such as colour entries, stay in the file unchanged.
class TEventList::Storage final : public TDCStorageAbstract {
public:
    using TDCStorageAbstract::TDCStorageAbstract;

    // Loads the file and notes whether any of it was lost.
    Status Read() {
        const int before = CountDamagedCopies();
        const Status loaded = Load();
        wasDamaged_ = CountDamagedCopies() > before;
        return loaded;
    }
    bool WasDamaged() const { return wasDamaged_; }

    std::unique_ptr<TStoredDC> CreateByClassId(std::uint32_t classId) override {
        switch (classId & kClassMask) {
            case kEventClassId:
                return std::make_unique<TTimeTemplate>();
            case TEventTemplate::kClassId:
                return std::make_unique<TEventTemplate>();
            case TEventCategory::kClassId:
                return std::make_unique<TEventCategory>();
            default:
                return nullptr;
        }
    }

private:
    // Loading leaves such a copy whenever it finds damage.
    int CountDamagedCopies() const {
        const std::string prefix = Path().filename().string() + ".damaged";
        return int(std::ranges::count_if(NamesBeside(Path()),
                                         [&](const std::string& name) { return name.starts_with(prefix); }));
    }

    bool wasDamaged_ = false;
};

TEventList::TEventList(StoredFiles& files, fs::path file, const platform::Clock& clock)
    : files_(files), clock_(clock), storage_(std::make_unique<Storage>(files, std::move(file))) {
    notification_.Set(E::PlaySound, true);
    notification_.Set(E::SoundFile, "RING.WAV");
    notification_.Set(E::RepeatSignal, true);
    notification_.Set(E::SignalPeriod, 5);
    notification_.Set(E::SignalPeriodUnit, std::int32_t(TimeUnit::Minutes));
    notification_.Set(E::Activate, true);
}

TEventList::~TEventList() = default;

const fs::path& TEventList::Path() const { return storage_->Path(); }

Status TEventList::Open() {
    std::call_once(opened_, [this] { openStatus_ = Load(); });
    return openStatus_;
}

Status TEventList::Load() {
    const std::lock_guard lock(writing_);
    if (const Status loaded = storage_->Read(); !loaded) return loaded;
    for (const TStoredDC* object : storage_->Objects()) Publish(object->StorageId());
    // On a full disk the events still run; ChangeResendLinks tries again.
    (void)EnsureResendEvent();
    return {};
}

Status TEventList::EnsureResendEvent() {
    if (storage_->FindById(resendEvent_)) return {};
    std::vector<Id> surplus;
    for (const TStoredDC* object : storage_->Objects()) {
        if (object->ClassId() != kEventClassId) continue;
        if (object->Get(E::Ident) == "%1ReSendMailEvent%2")
            surplus.push_back(object->StorageId());
        else if (object->Get(E::SystemKind) == kResendKind)
            surplus.push_back(std::exchange(resendEvent_, object->StorageId()));
    }
    std::erase(surplus, TStoredDC::kNotStored);
    if (!surplus.empty() && storage_->DeleteAll(surplus))
        for (const Id id : surplus) Publish(id);
    if (storage_->FindById(resendEvent_)) return {};

    TTimeTemplate event = CreateResendEvent({}, ToEventTime(clock_.NowSeconds()), "System event ReSendMail");
    event.Set(E::Ident, "ReSendMailEvent");
    event.Set(E::DeleteAfter, false);
    event.Set(E::Recurring, true);
    event.Set(E::Frequency, std::int32_t(TimeUnit::Minutes));
    event.Set(E::Interval, 5);
    event.Set(E::System, true);
    event.Set(E::SystemKind, kResendKind);
    const Result<TStoredDC*> stored = Put(TStoredDC::kNotStored, kEventClassId, event);
    if (!stored) return stored.error();
    resendEvent_ = (*stored)->StorageId();
    return {};
}

// Renews the snapshot of one object. The caller holds writing_.
void TEventList::Publish(Id id) {
    const TStoredDC* object = storage_->FindById(id);
    const std::lock_guard lock(mutex_);
    if (!object) {
        events_.erase(id);
        categories_.erase(id);
    } else if (object->ClassId() == kEventClassId) {
        events_[id] = std::make_shared<TTimeTemplate>(static_cast<const TTimeTemplate&>(*object));
    } else if (object->ClassId() == TEventCategory::kClassId) {
        categories_[id] = static_cast<const TEventCategory&>(*object);
    } else if (object->Get(TEventTemplate::kRole) == TEventTemplate::Notification) {
        CopyNotification(*object, notification_);
    }
}

// Writes the properties to the object with this id, or to a new one. The caller holds writing_.
Result<TStoredDC*> TEventList::Put(Id id, std::uint32_t classId, const TDataContainer& properties) {
    TStoredDC* object = storage_->FindById(id);
    if (object && object->ClassId() == classId) {
        if (object->SameProperties(properties)) return object;
        const TDataContainer before = *object;
        object->AssignProperties(properties);
        if (const Status written = storage_->Write(*object); !written) {
            object->AssignProperties(before);
            return written.error();
        }
        // A frequent event is written at each run. If this fails, the file is only longer than necessary.
        (void)storage_->Compact();
    } else {
        std::unique_ptr<TStoredDC> fresh = storage_->CreateByClassId(classId);
        fresh->AssignProperties(properties);
        if (classId == kEventClassId && fresh->Get(E::UniqueId) == 0) {
            const auto fraction = clock_.Now().time_since_epoch() % std::chrono::seconds(1);
            const std::int64_t now = ToFileTime(ToEventTime(clock_.NowSeconds())) + fraction.count() * 10'000;
            lastUniqueId_ = std::max(lastUniqueId_ + 1, now);
            fresh->Set(E::UniqueId, lastUniqueId_);
        }
        const Result<TStoredDC*> added = storage_->Add(std::move(fresh));
        if (!added) return added;
        object = *added;
    }
    Publish(object->StorageId());
    return object;
}

std::vector<EventPtr> TEventList::Events() {
    (void)Open();
    const std::lock_guard lock(mutex_);
    std::vector<EventPtr> events;
    for (const auto& [id, event] : events_) events.push_back(event);
    return events;
}

EventPtr TEventList::FindEvent(Id id) {
    (void)Open();
    const std::lock_guard lock(mutex_);
    const auto found = events_.find(id);
    return found == events_.end() ? nullptr : found->second;
}

Status TEventList::StoreEvent(TTimeTemplate& event) {
    if (const Status opened = Open(); !opened) return opened;
    {
        const std::lock_guard lock(writing_);
        if (const TStoredDC* stored = storage_->FindById(event.StorageId()))
            for (const PropertyInfo& property : kRunState) {
                event.Remove(property.number);
                event.CopyRangeFrom(*stored, property.number, property.number, 0);
            }
        const Result<TStoredDC*> stored = Put(event.StorageId(), kEventClassId, event);
        if (!stored) return stored.error();
        event = static_cast<const TTimeTemplate&>(**stored);
    }
    if (changed_) changed_(event.StorageId());
    return {};
}

Result<EventPtr> TEventList::ChangeEvent(Id id, const std::function<void(TTimeTemplate&)>& change) {
    (void)Open();
    std::unique_lock lock(writing_);
    const EventPtr before = FindEvent(id);
    if (!before) return before;
    const auto event = std::make_shared<TTimeTemplate>(*before);
    change(*event);
    if (event->SameProperties(*before)) return before;
    if (const Result<TStoredDC*> stored = Put(id, kEventClassId, *event); !stored) return stored.error();
    lock.unlock();
    if (changed_) changed_(id);
    return EventPtr(event);
}

Status TEventList::DeleteEvents(const std::vector<Id>& ids) {
    if (const Status opened = Open(); !opened || ids.empty()) return opened;
    {
        const std::lock_guard lock(writing_);
        if (const auto deleted = storage_->DeleteAll(ids); !deleted) return deleted.error();
        for (const Id id : ids) Publish(id);
    }
    if (changed_) std::ranges::for_each(ids, changed_);
    return {};
}

std::vector<TEventCategory> TEventList::Categories() {
    (void)Open();
    const std::lock_guard lock(mutex_);
    std::vector<TEventCategory> categories;
    for (const auto& [id, category] : categories_) categories.push_back(category);
    return categories;
}

Status TEventList::StoreCategory(TEventCategory& category) {
    if (const Status opened = Open(); !opened) return opened;
    const std::lock_guard lock(writing_);
    const Result<TStoredDC*> stored = Put(category.StorageId(), TEventCategory::kClassId, category);
    if (!stored) return stored.error();
    category = static_cast<const TEventCategory&>(**stored);
    return {};
}

Status TEventList::DeleteCategory(Id id) { return DeleteEvents({id}); }

TDataContainer TEventList::GetDefaultNotificationTemplate() {
    (void)Open();
    const std::lock_guard lock(mutex_);
    return notification_;
}

Status TEventList::SetDefaultNotificationTemplate(const TDataContainer& settings) {
    TDataContainer properties;
    CopyNotification(settings, properties);
    return StoreTemplate(TEventTemplate::Notification, properties);
}

Status TEventList::StoreTemplate(std::int32_t role, TDataContainer properties) {
    if (const Status opened = Open(); !opened) return opened;
    const std::lock_guard lock(writing_);
    Id id = TStoredDC::kNotStored;
    for (const TStoredDC* object : storage_->Objects())
        if (object->ClassId() == TEventTemplate::kClassId && object->Get(TEventTemplate::kRole) == role)
            id = object->StorageId();
    properties.Set(TEventTemplate::kRole, role);
    const Result<TStoredDC*> stored = Put(id, TEventTemplate::kClassId, properties);
    return stored ? Status() : stored.error();
}

bool TEventList::IsResendEvent(const TTimeTemplate& event) { return event.Get(E::SystemKind) == kResendKind; }

Result<std::vector<std::string>> TEventList::ChangeResendLinks(
    const std::function<void(std::vector<std::string>&)>& change) {
    if (const Status opened = Open(); !opened) return opened.error();
    std::unique_lock lock(writing_);
    if (const Status exists = EnsureResendEvent(); !exists) return exists.error();
    const Id id = resendEvent_;
    lock.unlock();

    std::vector<std::string> links;
    const Result<EventPtr> changed = ChangeEvent(id, [&](TTimeTemplate& event) {
        const std::string text = event.Get(E::Links);
        for (const std::string_view line : SplitLines(text)) links.emplace_back(line);
        change(links);
        SortUnique(links);
        event.Set(E::Links, Join(links, "\r\n"));
    });
    if (!changed) return changed.error();
    return links;
}

Result<std::vector<std::string>> TEventList::AddResendLinks(std::string_view text) {
    return ChangeResendLinks([text](std::vector<std::string>& links) {
        for (const std::string_view line : SplitLines(text)) links.emplace_back(Trim(line));
    });
}

Status TEventList::ImportEvent(const TTimeTemplate& imported) {
    if (IsResendEvent(imported)) {
        const auto added = AddResendLinks(imported.Get(E::Links));
        return added ? Status() : added.error();
    }
    TTimeTemplate event;
    const std::int64_t uniqueId = imported.Get(E::UniqueId);
    for (const EventPtr& present : Events())
        if (uniqueId ? present->Get(E::UniqueId) == uniqueId
                     : present->StorageId() == imported.StorageId() &&
                           present->Get(E::Ident) == imported.Get(E::Ident))
            event = *present;
    event.AssignProperties(imported);
    // The events of postponed messages still run, because a restore makes drafts of these messages.
    if (event.Get(E::DelayEvent) == 0) event.Set(E::RestoredAt, ToFileTime(ToEventTime(clock_.NowSeconds())));
    return StoreEvent(event);
}

Status TEventList::ImportEventsFile(StoredFiles& files, const fs::path& file,
                                    const std::function<void(TTimeTemplate&)>& adapt) {
    const auto failure = [&file](const Error& error) {
        return Error(error.kind, FormatText(NamedText::SchImportFailed, file.string(), error.text),
                     error.detail);
    };
    {
        // Storage takes a missing file for an empty one.
        if (const auto exists = files.Open(file, platform::OpenMode::Read); !exists)
            return failure(exists.error());
        Storage other(files, file);
        if (const Status loaded = other.Read(); !loaded) return failure(loaded.error());
        for (TStoredDC* object : other.Objects()) {
            const auto hasHandle = [object](const TEventCategory& category) {
                return FoldCase(category.Get(TEventCategory::kHandle)) ==
                       FoldCase(object->Get(TEventCategory::kHandle));
            };
            Status stored;
            if (object->ClassId() == kEventClassId) {
                auto& event = static_cast<TTimeTemplate&>(*object);
                if (adapt) adapt(event);
                stored = ImportEvent(event);
            } else if (object->ClassId() == TEventTemplate::kClassId) {
                stored = StoreTemplate(object->Get(TEventTemplate::kRole), *object);
            } else if (std::ranges::none_of(Categories(), hasHandle)) {
                TEventCategory category;
                category.AssignProperties(*object);
                stored = StoreCategory(category);
            }
            if (!stored) return failure(stored.error());
        }
        if (other.WasDamaged()) return failure(Error(ErrorKind::Damaged, GetLng(NamedText::SchFileDamaged)));
    }
    std::error_code ignored;
    fs::remove(file, ignored);
    return {};
}

// The copies are named like "Events.20240229.~EFG". The first one of a day is kept.
Status TEventList::KeepDatedCopy() {
    const std::string prefix = Path().stem().string() + ".";
    const std::string suffix = ReplaceAll(Path().extension().string(), ".", ".~");
    const std::string today = FileTimeToIsoBasicLocal(ToEventTime(clock_.NowSeconds())).substr(0, 8);
    const fs::path copy = Path().parent_path() / (prefix + today + suffix);
    std::error_code ignored;
    if (fs::exists(copy, ignored)) return {};
    const Result<std::string> bytes = files_.Read(Path());
    if (!bytes) return bytes.error();
    if (const Status written = files_.Replace(copy, *bytes, platform::Previous::Drop); !written)
        return written;

    std::vector<fs::path> copies;
    for (const std::string& name : NamesBeside(Path()))
        if (name.size() == copy.filename().native().size() && name.starts_with(prefix) &&
            name.ends_with(suffix))
            copies.push_back(Path().parent_path() / name);
    std::ranges::sort(copies, std::greater());
    for (std::size_t i = kDatedCopies; i < copies.size(); ++i) fs::remove(copies[i], ignored);
    return {};
}

Status TEventList::PurgeAndBackupEvents(const std::function<bool(const TTimeTemplate&)>& isObsolete) {
    if (!Open() || storage_->WasDamaged()) return {};
    std::unique_lock lock(writing_);
    if (const Status copied = KeepDatedCopy(); !copied) return copied;
    lock.unlock();

    std::vector<Id> obsolete;
    for (const EventPtr& event : Events())
        if (isObsolete(*event)) obsolete.push_back(event->StorageId());
    if (const Status deleted = DeleteEvents(obsolete); !deleted) return deleted;
    lock.lock();
    return storage_->Compact();
}

TTimeTemplate CreateResendEvent(std::string links, EventTime when, std::string description) {
    TTimeTemplate event;
    event.Set(E::Description, std::move(description));
    event.Set(E::ReportMissed, true);
    event.Set(E::RunMissed, true);
    event.Set(E::DeleteAfter, true);
    event.SetStart(when);
    event.Set(E::Duration, 1);
    event.Set(E::Links, std::move(links));
    event.SetActions(ActionTime::Start, {{ActionKind::SendMsgs}});
    return event;
}

}
