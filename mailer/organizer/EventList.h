#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "core/platform/Clock.h"
#include "organizer/TimeTemplate.h"

namespace mailer::organizer {

// The defaults for new events.
class TEventTemplate final : public TTimeTemplate {
public:
    static constexpr std::uint32_t kClassId = 0x100;
    enum Role : std::int32_t { Notification = 1, Event = 2 };
    static constexpr Property<std::int32_t> kRole{83, "Role"};

    std::uint32_t ClassId() const override { return kClassId; }
};

class TEventCategory final : public TStoredDC {
public:
    static constexpr std::uint32_t kClassId = 0x200;
    static constexpr Property<std::string> kName{1, "Name"};
    static constexpr Property<std::string> kHandle{2, "Handle"}; // unique, whatever its case; has no comma
    static constexpr Property<std::string> kMemo{13, "Memo"};

    std::uint32_t ClassId() const override { return kClassId; }
};

// Who has logged on. By default every event is visible and active.
struct EventUser {
    bool isControlled = false; // Some account has only user rights.
    bool isAdministrator = true;
    std::string account = {};
    std::vector<std::string> groups = {};

    bool MayEdit(const TTimeTemplate& event) const;
    bool MayRun(const TTimeTemplate& event) const;
};

// The stored events, categories and defaults. The file is read on first use. Safe from any thread; readers
// get immutable snapshots and do not wait for a write.
class TEventList {
public:
    using Id = std::uint32_t; // a storage id

    TEventList(StoredFiles& files, std::filesystem::path file, const platform::Clock& clock);
    ~TEventList();

    // Returns why the file could not be read. It is then never written.
    Status Open();
    const std::filesystem::path& Path() const;

    // Returns all events in the order of their ids, including those that the user may not see.
    std::vector<EventPtr> Events();
    // Returns null if there is no such event.
    EventPtr FindEvent(Id id);

    // Replaces the event with the same storage id, or adds it and gives `event` its id. The record of what
    // has run and of put-off reminders stays as it is stored.
    Status StoreEvent(TTimeTemplate& event);
    // Changes a stored event in one step and returns it; null if it no longer exists. `change` must not call
    // this object.
    Result<EventPtr> ChangeEvent(Id id, const std::function<void(TTimeTemplate&)>& change);
    Status DeleteEvents(const std::vector<Id>& ids);
    Status DeleteEvent(Id id) { return DeleteEvents({id}); }

    // Sets the callback that runs on the changing thread after an event was added, changed or deleted. Call
    // this before any other thread uses the list.
    void SetChangeCallback(std::function<void(Id)> callback) { changed_ = std::move(callback); }

    std::vector<TEventCategory> Categories();
    Status StoreCategory(TEventCategory& category);
    Status DeleteCategory(Id id);

    // Returns the settings of EventProperty::kNotification for new events.
    TDataContainer GetDefaultNotificationTemplate();
    Status SetDefaultNotificationTemplate(const TDataContainer& settings);

    // The system event that retries postponed messages. Its links are those that are due but not yet sent.
    static bool IsResendEvent(const TTimeTemplate& event);
    // Passes those links, sorted and without duplicates, to `change`, and stores and returns the result.
    Result<std::vector<std::string>> ChangeResendLinks(
        const std::function<void(std::vector<std::string>&)>& change);
    // `links` has one link per line.
    Result<std::vector<std::string>> AddResendLinks(std::string_view links);

    // Merges the events, categories and defaults of another events file, and then deletes that file. After an
    // error the file is kept.
    Status ImportEventsFile(StoredFiles& files, const std::filesystem::path& file,
                            const std::function<void(TTimeTemplate&)>& adapt = {});
    // Keeps a dated copy of the file, drops the oldest copies, and then deletes the events that `isObsolete`
    // names. Does nothing if the file could not be read completely.
    Status PurgeAndBackupEvents(const std::function<bool(const TTimeTemplate&)>& isObsolete);

private:
    class Storage;

    Status Load();
    Status EnsureResendEvent();
    Result<TStoredDC*> Put(Id id, std::uint32_t classId, const TDataContainer& properties);
    Status StoreTemplate(std::int32_t role, TDataContainer properties);
    Status ImportEvent(const TTimeTemplate& imported);
    Status KeepDatedCopy();
    void Publish(Id id);

    StoredFiles& files_;
    const platform::Clock& clock_;
    std::function<void(Id)> changed_;
    std::once_flag opened_;
    Status openStatus_;
    Id resendEvent_ = 0;

    std::mutex writing_; // Guards the next two. Taken before mutex_.
    const std::unique_ptr<Storage> storage_;
    std::int64_t lastUniqueId_ = 0;

    std::mutex mutex_; // Guards the snapshots.
    std::map<Id, EventPtr> events_;
    std::map<Id, TEventCategory> categories_;
    TDataContainer notification_;
};

// Returns an event that sends the linked messages of an Outbox at the given time, and then deletes itself.
TTimeTemplate CreateResendEvent(std::string links, EventTime when, std::string description);

}
