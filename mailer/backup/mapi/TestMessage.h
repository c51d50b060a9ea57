/*
 * Keeps properties, recipients, attachments and a directory in plain members that a test fills
 * beforehand and inspects afterwards. The code under test sees the objects through their MAPI
 * interfaces and works on the same members. One property id, `failing`, is the switch by which
 * several of the overrides return kFailed instead of a result.
 */
#pragma once

#include "backup/mapi/Mapi.h"

// MAPI objects in memory, for tests.
namespace mailer::mapi {

template <class Base>
struct MemoryObject : Base {
    Props props;
    std::optional<Prop> failing; // Reading or writing this property fails.

    // An id without a stored value is left out of the result and is no error, but the failing id
    // ends the call even if it has no value.
    Result<Props> GetProps(const Columns& ids) override {
        Props found;
        for (const Prop id : ids) {
            if (id == failing) return MakeError(kFailed);
            if (props.Has(id)) found.Set(id, props.values.at(id));
        }
        return found;
    }
    Status SetProps(const Props& values) override {
        // The check comes before the loop, so a refused call leaves `props` unchanged.
        if (failing && values.Has(*failing)) return MakeError(kFailed);
        for (const auto& [id, value] : values.values) props.Set(id, value);
        return {};
    }
    Status SaveChanges() override { return {}; }
};

struct MemoryAttachment : MemoryObject<Attachment> {
    std::shared_ptr<Message> embedded;
    Storage storage;

    Result<std::shared_ptr<Message>> OpenMessage() override { return embedded; }
    Result<Storage> OpenStorage() override { return storage; }
};

// Set `failing` to Prop::RecipientType to fail the recipients, or to Prop::AttachData for new attachments.
struct MemoryMessage : MemoryObject<Message> {
    Rows recipients;
    std::vector<std::shared_ptr<MemoryAttachment>> attachments;

    Result<Rows> GetRecipients(const Columns&) override {
        return failing == Prop::RecipientType ? Result<Rows>(MakeError(kFailed)) : recipients;
    }
    Status AddRecipient(const Props& entry) override {
        if (failing == Prop::RecipientType) return MakeError(kFailed);
        recipients.push_back(entry);
        return {};
    }
    Result<std::size_t> CountAttachments() override { return attachments.size(); }
    Result<std::shared_ptr<Attachment>> OpenAttach(std::size_t index) override {
        // An index outside the list makes at() throw; it does not come back as an error.
        return attachments.at(index);
    }
    Result<std::shared_ptr<Attachment>> CreateAttach() override {
        attachments.push_back(std::make_shared<MemoryAttachment>());
        // Copied once, at creation: changing `failing` on the message later does not reach
        // attachments that already exist.
        attachments.back()->failing = failing;
        return attachments.back();
    }
};

struct MemoryAddressBook : AddressBook {
    std::map<std::string, std::string> directory; // SMTP addresses by Prop::EmailAddress

    // The address must match a key exactly. The answer is the whole entry with the SMTP address
    // added.
    Result<Props> ResolveName(const Props& entry) override {
        const auto found = directory.find(entry.Text(Prop::EmailAddress));
        if (found == directory.end()) return MakeError(kNotFound);
        Props resolved = entry;
        resolved.Set(Prop::SmtpAddress, found->second);
        return resolved;
    }
    Result<EntryId> CreateOneOff(const std::string&, const std::string& address) override { return address; }
};

}
