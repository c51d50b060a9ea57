/*
 * Presents a PST file, read through libpff, as the objects of the mapi interfaces. OpenPstStore
 * opens the file, and PstStore looks for the folder to start from. Folders hand out tables of ids,
 * which are just positions in the file, so OpenFolder and OpenMessage find an object again by its
 * position. Properties go through ReadProps and ValueOf, large data through the ReadStream
 * methods. Each item holds its parent in its deleter, so items are freed before the file they came
 * from.
 */
#include "backup/import/PstStore.h"

#include <libpff.h>

#include <algorithm>

#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "core/Unicode.h"
#include "message/charsets/Charset.h"

namespace mailer::mapi {
namespace {

constexpr std::uint32_t kShort = 0x0002, kLong = 0x0003, kBoolean = 0x000B, kLongLong = 0x0014,
                        kString8 = 0x001E, kUnicode = 0x001F, kTime = 0x0040;
// A size claimed by a damaged file is checked against this limit of 1 GiB before a buffer of that
// size is allocated.
constexpr std::uint64_t kLargestValue = 1 << 30;

// An item keeps its parent, and so the file, alive.
using Item = std::shared_ptr<libpff_item_t>;

// Calls a libpff function that returns an item. Its result is 1 for success and 0 if there is no such item.
template <class Open>
Result<Item> OpenItem(std::shared_ptr<void> parent, Open open) {
    libpff_item_t* item = nullptr;
    const int result = open(&item);
    if (result != 1 || !item) return MakeError(result == 0 ? kNotFound : kCorruptData);
    // The deleter's copy of `parent` goes away only after the item has been freed, which keeps the
    // order child, parent, file.
    return Item(item, [parent](libpff_item_t* each) { libpff_item_free(&each, nullptr); });
}

// Frees a libpff handle at the end of its scope. The handle starts as null for a libpff call to
// fill in. Copying is deleted because two owners would free the same handle twice.
template <class Handle>
struct Owned {
    explicit Owned(int (*itsFree)(Handle**, libpff_error_t**)) : free(itsFree) {}
    Owned(const Owned&) = delete;
    ~Owned() {
        if (handle) free(&handle, nullptr);
    }
    Handle* handle = nullptr;
    int (*free)(Handle**, libpff_error_t**);
};

std::uint8_t* BufferOf(std::string& bytes) { return reinterpret_cast<std::uint8_t*>(bytes.data()); }

Props::Value ValueOf(std::uint32_t type, std::string bytes, const Charset& charset) {
    ByteReader in(bytes);
    if (type == kShort) return in.U16();
    if (type == kBoolean) return in.U8();
    if (type == kLong) return in.I32();
    if (type == kLongLong || type == kTime) return in.I64();
    if (type != kString8 && type != kUnicode) return Binary{std::move(bytes)};
    std::string text = type == kUnicode ? Utf8OfUtf16Bytes(bytes, false) : charset.Decode(bytes);
    while (text.ends_with('\0')) text.pop_back();
    return text;
}

// `row` is 0 except in tables.
Result<Props> ReadProps(const Item& item, int row, const Columns& ids, const Charset& charset) {
    Owned<libpff_record_set_t> set(libpff_record_set_free);
    if (libpff_item_get_record_set_by_index(item.get(), row, &set.handle, nullptr) != 1)
        return MakeError(kCorruptData);
    Props props;
    // A property that the item lacks is skipped, so callers must expect gaps. One damaged entry
    // makes the whole call fail.
    for (const Prop id : ids) {
        // Ids below NamedProp(0) are looked up by their number as it stands; for the others libpff
        // goes through the file's map of named properties. Any value type is accepted here, and
        // the one found is asked for below.
        const std::uint8_t flags = LIBPFF_ENTRY_VALUE_FLAG_MATCH_ANY_VALUE_TYPE |
                                   (id < NamedProp(0) ? LIBPFF_ENTRY_VALUE_FLAG_IGNORE_NAME_TO_ID_MAP : 0);
        Owned<libpff_record_entry_t> entry(libpff_record_entry_free);
        const int found = libpff_record_set_get_entry_by_type(set.handle, std::uint32_t(id) & 0xFFFF, 0,
                                                              &entry.handle, flags, nullptr);
        if (found == 0) continue;
        std::uint32_t type = 0;
        std::size_t size = 0;
        if (found != 1 || libpff_record_entry_get_value_type(entry.handle, &type, nullptr) != 1 ||
            libpff_record_entry_get_data_size(entry.handle, &size, nullptr) != 1 || size > kLargestValue)
            return MakeError(kCorruptData);
        std::string bytes(size, '\0');
        if (size && libpff_record_entry_get_data(entry.handle, BufferOf(bytes), size, nullptr) != 1)
            return MakeError(kCorruptData);
        props.Set(id, ValueOf(type, std::move(bytes), charset));
    }
    // A subject may start with a mark and the length of its "Re: ".
    if (const std::string subject = props.Text(Prop::Subject); subject.starts_with('\1'))
        props.Set(Prop::Subject, subject.substr(std::min<std::size_t>(2, subject.size())));
    return props;
}

// Holds the item and reads its properties for stores, folders, messages and attachments alike.
// `charset_` is a pointer so that PstMessage can replace it in its constructor; the charset must
// outlive the object.
template <class Base>
class PstObject : public Base {
public:
    PstObject(Item item, const Charset& charset) : item_(std::move(item)), charset_(&charset) {}
    Result<Props> GetProps(const Columns& ids) override { return ReadProps(item_, 0, ids, *charset_); }

protected:
    const Item item_;
    const Charset* charset_; // of 8-bit texts
};

class PstAttachment final : public PstObject<Attachment> {
public:
    using PstObject::PstObject;

    Result<Props::Value> ReadStream(Prop id) override {
        if (id != Prop::AttachData) return Attachment::ReadStream(id);
        // A link to a file elsewhere has no data.
        const std::int64_t method =
            GetProps({Prop::AttachMethod}).ValueOr({}).Number(Prop::AttachMethod, kByValue);
        // A method that is missing or cannot be read counts as kByValue, so the data is still
        // tried.
        if (method != kByValue && method != kOle) return MakeError(kNotFound);
        size64_t size = 0;
        const int found = libpff_attachment_get_data_size(item_.get(), &size, nullptr);
        if (found != 1 || size > kLargestValue) return MakeError(found == 0 ? kNotFound : kCorruptData);
        std::string bytes(size, '\0');
        // The read position belongs to the item and stays where the last read ended, so without
        // this a second ReadStream would start at the end. The function returns the new offset,
        // hence 0 for success.
        if (size && libpff_attachment_data_seek_offset(item_.get(), 0, SEEK_SET, nullptr) != 0)
            return MakeError(kCorruptData);
        for (std::size_t at = 0; at < size;) {
            const ssize_t got =
                libpff_attachment_data_read_buffer(item_.get(), BufferOf(bytes) + at, size - at, nullptr);
            // A read may deliver less than was asked for, and the loop then goes on from there.
            // Getting nothing before `size` is reached has to be an error, or the loop would not
            // end.
            if (got <= 0) return MakeError(kCorruptData);
            at += got;
        }
        return Binary{std::move(bytes)};
    }

    Result<std::shared_ptr<Message>> OpenMessage() override;

    // The compound file is handed over in one piece.
    Result<Storage> OpenStorage() override {
        auto value = ReadStream(Prop::AttachData);
        if (!value) return value.error();
        // For AttachData, ReadStream returns a Binary whenever it succeeds, so std::get cannot
        // throw.
        return Storage{{}, {std::move(std::get<Binary>(*value).bytes)}};
    }
};

class PstMessage final : public PstObject<Message> {
public:
    // The code pages are numbers, so they can be read before the charset is known. MessageCodePage
    // wins: with 1251 there and 65001 in InternetCodePage, 8-bit texts are decoded as 1251. A page
    // of 0 or one without a known charset leaves the default in place.
    explicit PstMessage(Item item) : PstObject(std::move(item), DefaultCharset()) {
        const Props pages = GetProps({Prop::MessageCodePage, Prop::InternetCodePage}).ValueOr({});
        const auto page = pages.Number(Prop::MessageCodePage, pages.Number(Prop::InternetCodePage));
        if (const Charset* charset = page ? FindCharsetByCodePage(std::uint32_t(page)) : nullptr)
            charset_ = charset;
    }

    // RtfBody has its own libpff calls; other ids go to the base class. Zeros at the end are cut,
    // so the result may be shorter than the size that libpff gave.
    Result<Props::Value> ReadStream(Prop id) override {
        if (id != Prop::RtfBody) return Message::ReadStream(id);
        std::size_t size = 0;
        const int found = libpff_message_get_rtf_body_size(item_.get(), &size, nullptr);
        if (found != 1 || size > kLargestValue) return MakeError(found == 0 ? kNotFound : kCorruptData);
        std::string bytes(size, '\0');
        if (size && libpff_message_get_rtf_body(item_.get(), BufferOf(bytes), size, nullptr) != 1)
            return MakeError(kCorruptData);
        while (bytes.ends_with('\0')) bytes.pop_back();
        return Binary{std::move(bytes)};
    }

    // The recipients are one libpff item with a record set for each of them, so the row selects
    // the recipient. A message without that item gives an empty list, but one unreadable row fails
    // the whole call.
    Result<Rows> GetRecipients(const Columns& ids) override {
        const auto table = OpenItem(
            item_, [&](auto item) { return libpff_message_get_recipients(item_.get(), item, nullptr); });
        if (!table) return table.error().kind == ErrorKind::NotFound ? Result<Rows>(Rows()) : table.error();
        int count = 0;
        if (libpff_item_get_number_of_record_sets(table->get(), &count, nullptr) != 1)
            return MakeError(kCorruptData);
        Rows rows;
        for (int row = 0; row < count; ++row) {
            auto props = ReadProps(*table, row, ids, *charset_);
            if (!props) return props.error();
            rows.push_back(std::move(*props));
        }
        return rows;
    }

    Result<std::size_t> CountAttachments() override {
        int count = 0;
        if (libpff_message_get_number_of_attachments(item_.get(), &count, nullptr) != 1)
            return MakeError(kCorruptData);
        return std::size_t(count);
    }

    Result<std::shared_ptr<Attachment>> OpenAttach(std::size_t index) override {
        const auto found = OpenItem(item_, [&](auto item) {
            return libpff_message_get_attachment(item_.get(), int(index), item, nullptr);
        });
        if (!found) return found.error();
        return std::make_shared<PstAttachment>(*found, *charset_);
    }
};

// The embedded message chooses a charset from its own code pages and does not take over
// `charset_`.
Result<std::shared_ptr<Message>> PstAttachment::OpenMessage() {
    const auto found =
        OpenItem(item_, [&](auto item) { return libpff_attachment_get_item(item_.get(), item, nullptr); });
    if (!found) return found.error();
    return std::make_shared<PstMessage>(*found);
}

// A table whose rows have only an entry id; their objects have the rest.
class IdTable final : public Table {
public:
    IdTable(std::string prefix, int count) : prefix_(std::move(prefix)), count_(count) {}

    Status SetColumns(const Columns&) override { return {}; }
    // Goes on where the last call ended; once all ids are used up the result is empty. With the
    // prefix "/2/" and 3 entries, two calls with a count of 2 give "/2/0" and "/2/1", then "/2/2".
    Result<Rows> QueryRows(std::size_t count) override {
        Rows rows;
        while (next_ < count_ && rows.size() < count)
            rows.push_back({{{Prop::EntryId, Binary{prefix_ + std::to_string(next_++)}}}});
        return rows;
    }

private:
    const std::string prefix_;
    const int count_;
    int next_ = 0;
};

// The id of a folder is its position and those of its parents, each after a "/". That of a message is its
// position.
class PstFolder final : public PstObject<Folder> {
public:
    PstFolder(Item item, EntryId id) : PstObject(std::move(item), DefaultCharset()), id_(std::move(id)) {}

    Result<std::unique_ptr<Table>> GetHierarchyTable() override {
        return MakeTable(libpff_folder_get_number_of_sub_folders, id_ + "/");
    }
    Result<std::unique_ptr<Table>> GetContentsTable() override {
        return MakeTable(libpff_folder_get_number_of_sub_messages, "");
    }
    Result<std::shared_ptr<Message>> OpenMessage(const EntryId& id) override {
        // An id that is not a number becomes -1, a position that no message has, so the call
        // fails.
        const auto found = OpenItem(item_, [&](auto item) {
            return libpff_folder_get_sub_message(item_.get(), ParseInteger<int>(id).value_or(-1), item,
                                                 nullptr);
        });
        if (!found) return found.error();
        return std::make_shared<PstMessage>(*found);
    }

private:
    Result<std::unique_ptr<Table>> MakeTable(int (*getCount)(libpff_item_t*, int*, libpff_error_t**),
                                             std::string prefix) {
        int count = 0;
        if (getCount(item_.get(), &count, nullptr) != 1) return MakeError(kCorruptData);
        return std::make_unique<IdTable>(std::move(prefix), count);
    }

    const EntryId id_;
};

Result<Item> SubfolderOf(const Item& folder, int index) {
    return OpenItem(
        folder, [&](auto item) { return libpff_folder_get_sub_folder(folder.get(), index, item, nullptr); });
}

// Searches the two top levels for the folder that holds the user's folders.
Item FindTop(const Item& folder, std::uint32_t wanted, int depth) {
    int count = 0;
    libpff_folder_get_number_of_sub_folders(folder.get(), &count, nullptr);
    for (int index = 0; index < count; ++index) {
        const auto child = SubfolderOf(folder, index);
        std::uint32_t id = 0;
        if (!child || libpff_item_get_identifier(child->get(), &id, nullptr) != 1) continue;
        const Props props = ReadProps(*child, 0, {Prop::DisplayName}, DefaultCharset()).ValueOr({});
        // The public tree is not entered, so an "IPM_SUBTREE" inside it cannot be taken for the
        // user's own.
        const bool isPublic = props.Text(Prop::DisplayName) == "Root - Public";
        // Either sign is enough, so the name still finds the folder if the id from the store's
        // properties is missing or wrong.
        if (id == wanted || props.Text(Prop::DisplayName) == "IPM_SUBTREE") return *child;
        if (const Item below = depth == 0 && !isPublic ? FindTop(*child, wanted, 1) : nullptr) return below;
    }
    return nullptr;
}

class PstStore final : public PstObject<Store> {
public:
    PstStore(Item store, const Item& root) : PstObject(std::move(store), DefaultCharset()) {
        const std::string id = GetProps({Prop::IpmSubtreeEntryId}).ValueOr({}).Text(Prop::IpmSubtreeEntryId);
        // The last 4 bytes of the entry id are the folder's number in the file; in an id of 24
        // bytes they start at 20. The min is for a shorter id, where the subtraction would wrap
        // round and substr would throw.
        top_ = FindTop(root, ByteReader(id.substr(id.size() - std::min<std::size_t>(id.size(), 4))).U32(), 0);
        // Without a match the root itself is the top, so the folders below it stay reachable.
        if (!top_) top_ = root;
    }

    Result<std::shared_ptr<Folder>> OpenFolder(const EntryId& id) override {
        Result<Item> folder = top_;
        // The id "/2/0" means the third subfolder of the top and then its first subfolder; an
        // empty id gives the top itself. After a failed step `folder` holds the error and the
        // remaining positions are skipped.
        for (const std::string_view position : Split(id, '/'))
            if (folder && !position.empty())
                folder = SubfolderOf(*folder, ParseInteger<int>(position).value_or(-1));
        if (!folder) return folder.error();
        return std::make_shared<PstFolder>(*folder, id);
    }

private:
    Item top_;
};

}

Result<std::shared_ptr<Store>> OpenPstStore(const std::filesystem::path& path) {
    // Shared because the deleters of both items below keep a copy. The file is closed when the
    // last item is gone.
    const auto file = std::make_shared<Owned<libpff_file_t>>(libpff_file_free);
    if (libpff_file_initialize(&file->handle, nullptr) != 1 ||
        libpff_file_open(file->handle, path.c_str(), LIBPFF_OPEN_READ, nullptr) != 1)
        return MakeError(kCorruptData);
    const auto root =
        OpenItem(file, [&](auto item) { return libpff_file_get_root_folder(file->handle, item, nullptr); });
    if (!root) return root.error();
    auto store =
        OpenItem(file, [&](auto item) { return libpff_file_get_message_store(file->handle, item, nullptr); });
    // If the message store cannot be opened, the root folder stands in for it, and FindTop can
    // still find the top by its name.
    return std::make_shared<PstStore>(std::move(store).ValueOr(*root), *root);
}

}
