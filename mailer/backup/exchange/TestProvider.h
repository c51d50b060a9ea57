/*
 * Plays a MAPI provider out of maps and vectors, so that code written against the mapi interfaces
 * runs without a mail server. Logon leads to a Session, then to a Store, whose OpenFolder finds a
 * folder in the provider's `folders`; tables are snapshots, built from the folders at the moment
 * of the call. Session, Store and Admin refer back to the MemoryProvider, which holds the shared
 * state and must outlive them. Tests fill it with AddFolder and Add, and set its public fields to
 * make calls fail.
 */
#pragma once

#include <algorithm>

#include "backup/mapi/TestMessage.h"

// A MAPI provider in memory, for tests.
namespace mailer::exchange {

class MemoryProvider : public mapi::TMapiInterface {
public:
    using Prop = mapi::Prop;

    struct Table : mapi::Table {
        explicit Table(mapi::Rows all, std::size_t limit = SIZE_MAX)
            : rows(std::move(all)), batchLimit(limit) {}
        Status SetColumns(const mapi::Columns&) override { return {}; }
        // A query uses up the rows it returns, so a caller asks until it gets none: five rows and
        // a count of two give 2, 2, 1 and then 0. A count above batchLimit also gets none, which
        // looks like the end, but leaves the rows in place.
        Result<mapi::Rows> QueryRows(std::size_t count) override {
            if (count > batchLimit) return mapi::Rows();
            const mapi::Rows taken(rows.begin(), rows.begin() + std::min(count, rows.size()));
            rows.erase(rows.begin(), rows.begin() + taken.size());
            return taken;
        }
        mapi::Rows rows;
        std::size_t batchLimit;
    };
    static Result<std::unique_ptr<mapi::Table>> TableOf(mapi::Rows rows, std::size_t limit = SIZE_MAX) {
        return std::unique_ptr<mapi::Table>(new Table(std::move(rows), limit));
    }

    struct Message : mapi::MemoryMessage {
        // CreateMessage sets `submit`. A message made by Add alone has an empty function, and
        // calling that throws.
        Status SubmitMessage() override { return submit(); }
        std::function<Status()> submit;
    };

    struct Folder : mapi::MemoryObject<mapi::Folder> {
        Result<std::unique_ptr<mapi::Table>> GetHierarchyTable() override {
            mapi::Rows rows;
            for (const auto& child : children) {
                rows.push_back(child->props);
                // The number is worked out for the row and not kept in the child's props, so it
                // fits the moment of the call.
                rows.back().Set(Prop::ContentCount, std::ssize(child->messages));
            }
            return TableOf(rows);
        }
        Result<std::unique_ptr<mapi::Table>> GetContentsTable() override {
            mapi::Rows rows;
            for (const auto& [id, message] : messages) rows.push_back(message->props);
            return TableOf(rows, batchLimit);
        }
        Result<std::shared_ptr<mapi::Message>> OpenMessage(const mapi::EntryId& id) override {
            // An unknown id throws here instead of giving an error. The caller shares the stored
            // object, so what it sets shows up in the folder.
            return messages.at(id);
        }
        Result<std::shared_ptr<mapi::Message>> CreateMessage() override {
            Message& message = provider->Add(*this, "");
            message.failing = provider->failing;
            const std::string id = message.props.Text(Prop::EntryId);
            // Holds the id and not a shared pointer to the message, which would then own itself
            // and never be freed. The folder must live as long as the message can be submitted.
            message.submit = [this, id]() -> Status {
                if (provider->refusesSubmission) return mapi::MakeError(mapi::kNetworkError);
                // Message 7 changes its record key from "r7" to "moved7" but keeps its entry id
                // and search key, so a search by the old record key no longer finds it.
                messages[id]->props.Set(Prop::RecordKey, Binary{"moved" + id});
                // Moves the map's node without copying the message, so pointers that callers hold
                // still lead to the one now in `sent`.
                provider->sent.messages.insert(messages.extract(id));
                return {};
            };
            // An unsaved message does not exist for others.
            const std::shared_ptr<Message> made = messages.at(id);
            // `made` has to be taken before this, or the message would be gone with its entry in
            // the map.
            if (message.failing) messages.erase(id);
            return made;
        }
        Result<Deleted> DeleteMessages(const std::vector<mapi::EntryId>& ids) override {
            // Too many ids at once delete nothing, and the answer is Some rather than an error. An
            // id that the folder lacks is passed over, and the answer is still All.
            if (ids.size() > batchLimit) return Deleted::Some;
            for (const mapi::EntryId& id : ids) messages.erase(id);
            return Deleted::All;
        }

        MemoryProvider* provider = nullptr;
        std::vector<std::shared_ptr<Folder>> children;
        std::map<mapi::EntryId, std::shared_ptr<Message>> messages;
        std::size_t batchLimit = SIZE_MAX; // Larger queries and deletions achieve nothing.
    };

    Folder& AddFolder(Folder* parent, const std::string& name,
                      const std::string& containerClass = "IPF.Note") {
        // The name is the entry id too, so it must be unique in the whole tree: a second folder of
        // that name replaces the first in `folders`, though the first stays among its parent's
        // children. The returned reference survives the growth of the map, as the folder itself is
        // on the heap.
        const auto folder = folders[name] = std::make_shared<Folder>();
        folder->provider = this;
        folder->props = {{{Prop::EntryId, Binary{name}},
                          {Prop::DisplayName, name},
                          {Prop::ContainerClass, containerClass}}};
        if (parent) parent->children.push_back(folder);
        return *folder;
    }

    Message& Add(Folder& folder, const std::string& subject) {
        // The numbers run over all folders, so a submitted message cannot meet another with its id
        // in `sent`. The first message gets the entry id "1", the record key "r1" and the search
        // key "s1".
        const std::string id = std::to_string(++lastId);
        Message& message = *(folder.messages[id] = std::make_shared<Message>());
        message.props = {{{Prop::EntryId, Binary{id}},
                          {Prop::RecordKey, Binary{'r' + id}},
                          {Prop::SearchKey, Binary{'s' + id}},
                          {Prop::MessageClass, std::string("IPM.Note")},
                          {Prop::Subject, subject},
                          {Prop::Body, std::string("text")}}};
        return message;
    }

    std::string GetName() const override { return "memory"; }
    Status Initialize() override { return {}; }
    void Uninitialize() override {}
    Result<std::shared_ptr<mapi::ProfileAdmin>> AdminProfiles() override {
        return std::make_shared<Admin>(*this);
    }
    Result<std::shared_ptr<mapi::Session>> Logon(const std::string& profile) override {
        // A test first has to put the name into `profiles`, directly or through CreateProfile.
        if (std::ranges::count(profiles, profile) == 0) return mapi::MakeError(mapi::kLogonFailed);
        return std::make_shared<Session>(*this);
    }

    int lastId = 0;
    // Must stay above the folders below: members are initialised in this order, and AddFolder
    // writes into this map.
    std::map<mapi::EntryId, std::shared_ptr<Folder>> folders;
    Folder& root = AddFolder(nullptr, "");
    // Store and GetReceiveFolder give out the same names as entry ids, so a change here must be
    // made there too.
    Folder &inbox = AddFolder(&root, "Eingang"), &outbox = AddFolder(&root, "Ausgang"),
           &sent = AddFolder(&root, "Gesendet");
    std::vector<std::string> profiles;
    Status configuration;        // The result of configuring a new profile.
    // Copied when CreateMessage makes a message, whereas refusesSubmission is read when the
    // message is submitted.
    std::optional<Prop> failing; // For new messages; see MemoryMessage.
    bool refusesSubmission = false;

private:
    struct Store : mapi::MemoryObject<mapi::Store> {
        explicit Store(MemoryProvider& owner) : provider(owner) {
            props = {{{Prop::IpmOutboxEntryId, Binary{"Ausgang"}},
                      {Prop::IpmSentMailEntryId, Binary{"Gesendet"}}}};
        }
        Result<std::shared_ptr<mapi::Folder>> OpenFolder(const mapi::EntryId& id) override {
            return provider.folders.at(id);
        }
        Result<mapi::EntryId> GetReceiveFolder() override { return "Eingang"; }
        MemoryProvider& provider;
    };

    struct Session : mapi::Session {
        explicit Session(MemoryProvider& owner) : provider(owner) {}
        Result<std::unique_ptr<mapi::Table>> GetMsgStoresTable() override {
            return TableOf({mapi::Props{{{Prop::DefaultStore, 1}}}});
        }
        Result<std::shared_ptr<mapi::Store>> OpenMsgStore(const mapi::EntryId&) override {
            return std::make_shared<Store>(provider);
        }
        Result<std::shared_ptr<mapi::AddressBook>> OpenAddressBook() override {
            return std::make_shared<mapi::MemoryAddressBook>();
        }
        Status Logoff() override { return {}; }
        MemoryProvider& provider;
    };

    struct Admin : mapi::ProfileAdmin, mapi::ServiceAdmin {
        explicit Admin(MemoryProvider& owner) : provider(owner) {}
        Result<std::unique_ptr<mapi::Table>> GetProfileTable() override {
            mapi::Rows rows;
            for (const std::string& name : provider.profiles) rows.push_back({{{Prop::DisplayName, name}}});
            return TableOf(rows);
        }
        Status CreateProfile(const std::string& name) override {
            return provider.profiles.push_back(name), Status();
        }
        Status DeleteProfile(const std::string& name) override {
            // Removes all entries of that name. A name that is not there is no error.
            return std::erase(provider.profiles, name), Status();
        }
        Result<std::shared_ptr<mapi::ServiceAdmin>> AdminServices(const std::string&) override {
            return std::make_shared<Admin>(provider);
        }
        Status CreateMsgService(const std::string&) override { return {}; }
        Result<std::unique_ptr<mapi::Table>> GetMsgServiceTable() override {
            return TableOf({mapi::Props{{{Prop::ServiceUid, Binary{"uid"}}}}});
        }
        Status ConfigureMsgService(const std::string&, const mapi::Props&) override {
            return provider.configuration;
        }
        MemoryProvider& provider;
    };
};

}
