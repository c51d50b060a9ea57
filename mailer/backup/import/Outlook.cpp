/*
 * Presents a MAPI store as a tree of folders to import and as a list of contacts. The constructor
 * walks the hierarchy once and gives mail folders a function that imports their messages later;
 * contact folders are only noted for ReadContacts. Importing turns a message into RFC 822 text
 * that streams into the sink, with a second, more tolerant attempt if the first fails. The import
 * functions share ownership of the store, so they stay usable after the object that made them is
 * gone.
 */
#include "backup/import/Outlook.h"

#include <algorithm>

#include "backup/import/TextNames.h"
#include "backup/mapi/Conversion.h"
#include "core/Texts.h"

namespace mailer::backup {
namespace {

using namespace mapi;
namespace Field = addrbook::Field;

// These limits end the walk even if the folders of a damaged store contain each other. Depth
// starts at 0, so 51 levels are listed; the folder limit is for the whole tree.
constexpr int kMaxDepth = 50;
constexpr std::size_t kMaxFolders = 100'000;
// Folders of these classes get no import function, but stay in the tree if something below them
// can be imported.
constexpr std::string_view kOtherContainers[] = {"IPF.Journal",     "IPF.Task",    "IPF.StickyNote",
                                                 "IPF.Appointment", "IPF.Contact", "IPF.Configuration"};

constexpr std::pair<int, Prop> kContactFields[] = {{Field::FirstName, Prop{0x3A06}},
                                                   {Field::MiddleName, Prop{0x3A44}},
                                                   {Field::LastName, Prop{0x3A11}},
                                                   {Field::NamePrefix, Prop{0x3A45}},
                                                   {Field::NameSuffix, Prop{0x3A05}},
                                                   {Field::DisplayName, Prop::DisplayName},
                                                   {Field::HomeStreet, Prop{0x3A5D}},
                                                   {Field::HomeCity, Prop{0x3A59}},
                                                   {Field::HomeState, Prop{0x3A5C}},
                                                   {Field::HomeZip, Prop{0x3A5B}},
                                                   {Field::HomeCountry, Prop{0x3A5A}},
                                                   {Field::HomePhone, Prop{0x3A09}},
                                                   {Field::HomeFax, Prop{0x3A25}},
                                                   {Field::Mobile, Prop{0x3A1C}},
                                                   {Field::HomePage, Prop{0x3A50}},
                                                   {Field::Company, Prop{0x3A16}},
                                                   {Field::WorkStreet, NamedProp(0x8045)},
                                                   {Field::WorkCity, NamedProp(0x8046)},
                                                   {Field::WorkState, NamedProp(0x8047)},
                                                   {Field::WorkZip, NamedProp(0x8048)},
                                                   {Field::WorkCountry, NamedProp(0x8049)},
                                                   {Field::JobTitle, Prop{0x3A17}},
                                                   {Field::Department, Prop{0x3A18}},
                                                   {Field::Office, Prop{0x3A19}},
                                                   {Field::WorkPhone, Prop{0x3A08}},
                                                   {Field::WorkFax, Prop{0x3A24}},
                                                   {Field::Pager, Prop{0x3A21}},
                                                   {Field::WorkPage, Prop{0x3A51}},
                                                   {Field::Notes, Prop::Body}};
constexpr Prop kContactAddresses[] = {NamedProp(0x8083), NamedProp(0x8093), NamedProp(0x80A3)};
// ContactOf adds 12 hours before it cuts the time to a day. Midnight on 14 June at UTC+2 is stored
// as 22:00 on 13 June; 12 hours later it is 10:00 on the 14th. At UTC-5 it is 05:00 on the 14th
// and becomes 17:00, still the right day.
constexpr Prop kBirthday{0x3A42};

// What can still be read of a damaged message: its header and bodies.
class SalvagedMessage final : public Message {
public:
    // Keeps only a reference, so the message has to outlive this wrapper.
    explicit SalvagedMessage(Message& message) : message_(message) {}

    // Asks for one property at a time, so that an unreadable one is left out without losing the
    // others.
    Result<Props> GetProps(const Columns& ids) override {
        Props props;
        for (const Prop id : ids) props.values.merge(message_.GetProps({id}).ValueOr({}).values);
        return props;
    }
    // Any read error is turned into "not found", so the converter sees a missing property instead
    // of a damaged one.
    Result<Props::Value> ReadStream(Prop id) override {
        auto value = message_.ReadStream(id);
        return value ? std::move(value) : MakeError(kNotFound);
    }
    Result<Rows> GetRecipients(const Columns& ids) override {
        return message_.GetRecipients(ids).ValueOr({});
    }
    // Reporting no attachments keeps the second conversion away from them altogether.
    Result<std::size_t> CountAttachments() override { return std::size_t{0}; }
    Result<std::shared_ptr<Attachment>> OpenAttach(std::size_t) override { return MakeError(kNotFound); }

private:
    Message& message_;
};

// Lets the converter write straight into the sink; a failed write goes back to it as the status.
class SinkOutput final : public OutputStream {
public:
    explicit SinkOutput(ImportSink& sink) : sink_(sink) {}
    Status Write(std::string_view bytes) override { return sink_.Write(bytes); }

private:
    ImportSink& sink_;
};

// Takes the unchecked result of opening a table, so callers need to test for an error only once.
Result<Rows> IdsOf(const Result<std::unique_ptr<Table>>& table) {
    return table ? (*table)->QueryAllRows({Prop::EntryId}) : table.error();
}

Status ConvertOutlookMessage(Message& message, ImportSink& sink) {
    constexpr ConversionOptions kOptions{.skipCalendarItems = true};
    SinkOutput output(sink);
    TM2R_InternalAttributes attributes;
    if (const Status converted = ConvertMapiMessageToRfc822(message, output, kOptions, nullptr, attributes);
        !converted) {
        // The first attempt may have written part of the message. That text has to be dropped
        // before the retry, or the message would begin twice.
        if (const auto dropped = sink.TakeText(); !dropped) return dropped.error();
        SalvagedMessage rest(message);
        // SalvagedMessage hides read errors, so the retry can succeed with nothing in it. An empty
        // message class is the sign of that, and the message is then reported with the error of
        // the first attempt.
        if (!ConvertMapiMessageToRfc822(rest, output, kOptions, nullptr, attributes) ||
            attributes.messageClass.empty())
            return sink.Fail(converted.error().text);
        sink.Warn(FormatText(NamedText::ImportWithoutAttachments, converted.error().text));
    }
    // Checked after the retry, so it applies to either attempt. No text is flushed for such a
    // message.
    if (attributes.skipped) {
        sink.Skip();
        return {};
    }
    // Without a delivery time the message gets the zero time, 1 January 1970.
    return sink.FlushMessage({.flags = (attributes.read ? MessageFlag::Read : 0) |
                                       (attributes.hasAttachments ? MessageFlag::Attachments : 0),
                              .received = attributes.deliveryTime.value_or(std::chrono::sys_seconds())});
}

Status ImportFolder(Store& store, const EntryId& id, ImportSink& sink) {
    const auto folder = store.OpenFolder(id);
    const auto rows = folder ? IdsOf((*folder)->GetContentsTable()) : folder.error();
    if (!rows) return rows.error();
    for (std::size_t i = 0; i < rows->size(); ++i) {
        const auto message = (*folder)->OpenMessage((*rows)[i].Text(Prop::EntryId));
        Status done = sink.Advance(i, rows->size());
        // A message that cannot be opened is handed to the sink as a failure, and the loop goes on
        // as long as the sink returns success.
        if (done) done = message ? ConvertOutlookMessage(**message, sink) : sink.Fail(message.error().text);
        if (!done) return done;
    }
    // Messages in subfolders are not imported here, as those have their own nodes. Their list is
    // read only for its error: AddSubfolders treats an unreadable list as empty, so this is where
    // the user can learn of it.
    const auto subfolders = IdsOf((*folder)->GetHierarchyTable());
    return subfolders ? Status() : subfolders.error();
}

addrbook::TAddressItem ContactOf(Message& message) {
    // One request for each property, so a damaged one costs only its own field.
    const auto text = [&](Prop id) { return message.GetProps({id}).ValueOr({}).Text(id); };
    addrbook::TAddressItem contact;
    for (const auto& [field, id] : kContactFields)
        if (const std::string value = text(id); !value.empty()) contact.SetField(field, value);
    // A value without "@" is not a mail address and is passed over.
    for (const Prop id : kContactAddresses)
        if (const std::string address = text(id); address.find('@') != address.npos)
            contact.AddAddresses(address);
    // The time is midnight in an unknown zone.
    if (const auto time = message.GetProps({kBirthday}).ValueOr({}).Time(kBirthday))
        contact.SetBirthday(std::chrono::floor<std::chrono::days>(*time + std::chrono::hours(12)));
    return contact;
}

}

TMyMsOutlook::TMyMsOutlook(std::shared_ptr<Store> store, std::string fallbackName)
    : store_(std::move(store)) {
    // A store whose name cannot be read is treated like one without a name and gets the fallback.
    top_.name = store_->GetProps({Prop::DisplayName}).ValueOr({}).Text(Prop::DisplayName);
    if (top_.name.empty()) top_.name = std::move(fallbackName);
    // The empty ID stands for the root folder, as in the OpenFolder call below. Messages that lie
    // directly in the root are thus imported by the top node.
    top_.import = [store = store_](ImportSink& sink) { return ImportFolder(*store, {}, sink); };
    if (const auto root = store_->OpenFolder({})) AddSubfolders(**root, top_, 0);
}

void TMyMsOutlook::AddSubfolders(Folder& folder, TImportFolder& node, int depth) {
    for (const Props& row : IdsOf(folder.GetHierarchyTable()).ValueOr({})) {
        // Once the folder count is exceeded it stays so, and the callers' loops end at their next
        // row as well. Folders found until then are kept.
        if (depth > kMaxDepth || ++folderCount_ > kMaxFolders) return;
        const EntryId id = row.Text(Prop::EntryId);
        // A folder that cannot be opened has empty properties and so still gets a node with an
        // import function. Running that function then reports the error, instead of the folder
        // silently missing from the tree.
        const auto child = store_->OpenFolder(id);
        const Props props =
            child ? (*child)->GetProps({Prop::DisplayName, Prop::ContainerClass}).ValueOr({}) : Props();
        const auto isOf = [&](std::string_view base) {
            return IsOfClass(props.Text(Prop::ContainerClass), base);
        };
        TImportFolder made{props.Text(Prop::DisplayName)};
        if (std::ranges::none_of(kOtherContainers, isOf))
            made.import = [store = store_, id](ImportSink& sink) { return ImportFolder(*store, id, sink); };
        // The subclasses are caches that Outlook keeps for itself.
        if (props.Text(Prop::ContainerClass) == "IPF.Contact") contactFolders_.push_back(id);
        // Has to come before the test below, which looks at the children found here.
        if (child) AddSubfolders(**child, made, depth + 1);
        // Drops branches with nothing to import. A contact folder dropped here is still read,
        // because its ID has already been noted.
        if (made.import || !made.children.empty()) node.children.push_back(std::move(made));
    }
}

std::vector<addrbook::TAddressItem> TMyMsOutlook::ReadContacts() const {
    std::vector<addrbook::TAddressItem> contacts;
    for (const EntryId& id : contactFolders_) {
        const auto folder = store_->OpenFolder(id);
        // A folder that cannot be opened or listed adds nothing to the result, and no error is
        // returned.
        for (const Props& row : folder ? IdsOf((*folder)->GetContentsTable()).ValueOr({}) : Rows()) {
            const auto message = (*folder)->OpenMessage(row.Text(Prop::EntryId));
            const auto props = message ? (*message)->GetProps({Prop::MessageClass}) : message.error();
            // An unreadable entry leaves an empty item in the result, as its class is unknown.
            // Readable entries of another class are left out.
            if (!props)
                contacts.emplace_back();
            else if (IsOfClass(props->Text(Prop::MessageClass), "IPM.Contact"))
                contacts.push_back(ContactOf(**message));
        }
    }
    return contacts;
}

}
