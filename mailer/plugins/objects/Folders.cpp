/*
 * Gives plug-ins objects for accounts and folders, and finds folders by path. The folder tree
 * belongs to the main thread, so an object holds just a handle or an account, and With looks the
 * folder up there for each request. What comes back is a value or a handle, which is wrapped on
 * the calling thread. Objects for accounts and folders are kept for the rest of the run, so they
 * can outlive what they stand for; requests to the tree then give empty results.
 */
#include "plugins/objects/Folders.h"

#include "addrbook/VCardFile.h"
#include "plugins/objects/Books.h"
#include "plugins/objects/Messages.h"
#include "plugins/objects/Providers.h"

namespace mailer::plugins {

namespace {

// Treats the root of a tree like a missing folder, so it isn't handed out as a folder. The parent
// of a top-level folder is therefore reported as none.
Ref<FolderHandle> HandleOrNull(const TMailFolder* folder) {
    return folder && !folder->IsRoot() ? folder->Handle() : nullptr;
}

// What accounts and folders share: a place in the folder tree, which only the main thread may read.
template <class I>
class TreeObject : public DataProvider<I>, public AccountBound {
public:
    explicit TreeObject(Environment& environment) : environment_(environment) {}

    Code FindFolder(const Wide* path, kvx::IKVXFolder** folder) override {
        const auto find = [&](TMailFolder& top) {
            const std::string text = TextOf(path);
            // Text with two leading backslashes, or asked of an account, goes to the tree as it
            // is. Otherwise it is taken relative to this folder: where the relative path is Inbox,
            // Work becomes Inbox\Work.
            return text.starts_with("\\\\") || top.IsRoot()
                       ? top.Tree().FindFolder(text)
                       : top.Tree().FindByPath(top.GetRelativePath() + "\\" + text);
        };
        return GiveFolder(folder, find, kvx::kInvalidArgument);
    }
    Code FindFolderForPath(const Wide* path, Int create, kvx::IKVXFolder** folder) override {
        // The qualifier is needed because this method hides the free function of the same name.
        return Give(folder,
                    [&] { return plugins::FindFolderForPath(environment_, *Account(), path, create); });
    }

protected:
    // Called on the main thread. Returns null if the folder or account is gone.
    virtual TMailFolder* Locate() const = 0;

    // Calls `use` on the main thread. Returns an empty value if the folder is gone.
    template <class Use>
    std::invoke_result_t<Use&, TMailFolder&> With(Use use) const {
        // The look-up and `use` run in one request, so the folder can't vanish between them. `use`
        // should return values or handles, not folder pointers, which other threads may not
        // follow.
        return environment_.OnMainThread([&] {
            TMailFolder* folder = Locate();
            return folder ? use(*folder) : std::invoke_result_t<Use&, TMailFolder&>();
        });
    }

    // `find` returns a plain pointer, which becomes a handle while still on the main thread. A
    // vanished folder, a failed search and the root all end in `missing`.
    template <class Find>
    Code GiveFolder(kvx::IKVXFolder** out, Find find, Code missing) const {
        const auto handle = [&](TMailFolder& folder) { return HandleOrNull(find(folder)); };
        return Give(out, [&] { return WrapFolder(environment_, With(handle)); }, missing);
    }

    Int CountChildren() const {
        return Guard(
            [&] { return With([](TMailFolder& folder) { return Int(folder.Subfolders().size()); }); }, 0);
    }
    Code GiveChild(Int index, kvx::IKVXFolder** out) const {
        const auto find = [&](TMailFolder& folder) {
            // Checked in the same request that reads the list, so the list can't shrink in
            // between.
            return IsIndexOf(index, folder.Subfolders()) ? folder.Subfolders()[index] : nullptr;
        };
        return GiveFolder(out, find, kvx::kInvalidArgument);
    }
    Int CountBelow(Int FolderCounts::* kind) const {
        return Guard(
            [&] { return With([&](TMailFolder& folder) { return folder.GetSubfolderCounts().*kind; }); }, 0);
    }

    Environment& environment_;
};

class TKVXFolder final : public TreeObject<kvx::IKVXFolder> {
public:
    TKVXFolder(Environment& environment, Ref<FolderHandle> folder)
        : TreeObject(environment), handle(std::move(folder)) {}

    const Ref<FolderHandle> handle;

    Ref<TUser> Account() const override { return Ref(&handle->Account()); }

    std::optional<std::string> ReadText(Int id, TextForm form) override {
        // The order must follow the ids from kFolderName on, as the difference is the index: the
        // id after kFolderName gives 1, and so GetPath.
        static constexpr std::array kNames{&TMailFolder::GetName, &TMailFolder::GetPath,
                                           &TMailFolder::GetDisplayName, &TMailFolder::GetDisplayPath};
        if (id < kvx::kFolderName || id > kvx::kFolderTitlePath) return TreeObject::ReadText(id, form);
        return With(
            [&](TMailFolder& folder) { return std::optional((folder.*kNames[id - kvx::kFolderName])()); });
    }
    std::optional<Value> ReadValue(Int id) override {
        return With([&](TMailFolder& folder) { return ValueIn(folder, id); });
    }
    Code WriteValue(Int id, Value value) override {
        const auto write = [&](TMailFolder& folder) {
            // The tree checks a new name, and updates the settings that hold the folder's path.
            if (std::uint32_t(id) == FolderProperty::Name.number)
                return bool(folder.Tree().Rename(folder, *Converted<std::string>(value)));
            folder.SetValue(std::uint32_t(id), value);
            return true;
        };
        // False means a refused rename or a folder that is gone; other properties count as written
        // once SetValue returns.
        return With(write) ? kvx::kOk : kvx::kFail;
    }

    Int GetSubfolderCount() override { return CountChildren(); }
    Code GetSubfolder(Int index, kvx::IKVXFolder** folder) override { return GiveChild(index, folder); }
    Code GetMessages(kvx::IKVXMessageFilter* filter, kvx::IKVXMessageList** list) override {
        return Give(list, [&] {
            const Held<kvx::IKVXMessageList> made = MakeMessageList(environment_, handle);
            // The filter is set before the list is first filled. If either step fails, the plug-in
            // gets no list rather than a partly prepared one.
            return made->SetFilter(filter) == kvx::kOk && made->Refresh() == kvx::kOk ? made : nullptr;
        });
    }
    Code GetParent(kvx::IKVXFolder** parent) override {
        return GiveFolder(parent, [](TMailFolder& folder) { return folder.Parent(); }, kvx::kFalse);
    }
    Code GetAccount(kvx::IKVXAccount** account) override {
        return Give(account, [&] { return WrapAccount(environment_, Account()); }, kvx::kFalse);
    }
    // These two come from the handle without a request to the main thread, while the sums for
    // subfolders need the tree.
    Int GetTotalCount() override { return handle->GetCounts().total; }
    Int GetUnreadCount() override { return handle->GetCounts().unread; }
    Int GetSubfoldersTotalCount() override { return CountBelow(&FolderCounts::total); }
    Int GetSubfoldersUnreadCount() override { return CountBelow(&FolderCounts::unread); }

private:
    TMailFolder* Locate() const override {
        return environment_.store.FindFolderByNumber(handle->FolderNumber());
    }
};

class TKVXAccount final : public TreeObject<kvx::IKVXAccount> {
public:
    TKVXAccount(Environment& environment, Ref<TUser> account)
        : TreeObject(environment), account_(std::move(account)) {}

    Ref<TUser> Account() const override { return account_; }

    std::optional<Value> ReadValue(Int id) override { return ValueIn(account_->GetSettings(), id); }
    Code WriteValue(Int id, Value value) override {
        if (std::uint32_t(id) != AccountProperty::Name.number)
            return account_->SetValue(std::uint32_t(id), std::move(value)), kvx::kOk;
        // Going through With makes the rename fail for an account that is being removed. The root
        // account can't be renamed either.
        const auto rename = [&](TMailFolder&) {
            return !account_->IsRoot() &&
                   environment_.store.RenameAccount(*account_, *Converted<std::string>(value));
        };
        return With(rename) ? kvx::kOk : kvx::kFail;
    }

    Int GetFolderCount() override { return CountChildren(); }
    Code GetFolder(Int index, kvx::IKVXFolder** folder) override { return GiveChild(index, folder); }
    Int GetTotalCount() override { return CountBelow(&FolderCounts::total); }
    Int GetUnreadCount() override { return CountBelow(&FolderCounts::unread); }
    Code SendMessage(const Wide* templateText, const Wide* recipients, Int sendNow) override {
        return SendNewMessage(environment_, account_, templateText, recipients, sendNow);
    }
    Code GetOwnContact(kvx::IKVXAddrBookContact** contact) override {
        return Give(contact, [&] {
            const StoreContext& context = environment_.store.Context();
            // The file is opened anew for each call and only its first contact is used. The result
            // is a card, so a plug-in's changes to it don't reach the file.
            const auto file = addrbook::VCardFile::Open(
                context.files, account_->GetFile(DataFiles::AccountCard), context.clock);
            return file && !file->Contacts().empty() ? WrapCard(environment_, file->Contacts().front())
                                                     : nullptr;
        });
    }

private:
    TMailFolder* Locate() const override {
        // Tested first, so that the store isn't asked for the folders of an account that is being
        // removed.
        return account_->GetRemovalToken().stop_requested() ? nullptr
                                                            : &environment_.store.Folders(*account_).Root();
    }

    const Ref<TUser> account_;
};

// Keeping the object preserves what a plug-in attached to it, even after the plug-in has released
// it. Keeping the same object again changes nothing.
template <class Wrapper, class Thing>
Held<Wrapper> WrapAndKeep(Environment& environment, const Ref<Thing>& thing) {
    if (!thing) return nullptr;
    const Held<Wrapper> wrapper = WrapperOf<Wrapper>(thing.get(), 0, environment, thing);
    environment.Keep(*wrapper.get());
    return wrapper;
}

}

Held<kvx::IKVXAccount> WrapAccount(Environment& environment, const Ref<TUser>& account) {
    return WrapAndKeep<TKVXAccount>(environment, account);
}

Held<kvx::IKVXFolder> WrapFolder(Environment& environment, const Ref<FolderHandle>& folder) {
    return WrapAndKeep<TKVXFolder>(environment, folder);
}

Ref<FolderHandle> HandleOf(kvx::IUnknown* folder) {
    const auto* own = HostObjectOf<TKVXFolder>(folder);
    return own ? own->handle : nullptr;
}

Ref<FolderHandle> FindTarget(Environment& environment, const Wide* path) {
    MailStore& store = environment.store;
    return environment.OnMainThread(
        [&] { return HandleOrNull(store.Folders(store.Root()).FindFolder(TextOf(path))); });
}

Ref<FolderHandle> FindTarget(Environment& environment, kvx::IKVXFolder* folder) {
    // Null ends here too. Only a folder object that isn't the host's goes on, and is found by the
    // path it reports.
    if (Ref<FolderHandle> own = HandleOf(folder); own || !folder) return own;
    constexpr Int kUsualSize = 256, kLargestSize = 65536;
    std::u16string path(kUsualSize, 0);
    Int length = 0;
    Code code = folder->GetWideString(kvx::kFolderPath, path.data(), Int(path.size()), &length);
    // If the path needs 300 characters, the first call reports that length, and the second gets a
    // buffer of that size. A length above the limit leaves the code at kBufferTooSmall, so the
    // result is null.
    if (code == kvx::kBufferTooSmall && length > 0 && length <= kLargestSize) {
        path.resize(std::size_t(length));
        code = folder->GetWideString(kvx::kFolderPath, path.data(), length, &length);
    }
    // `substr` cuts a reported length down to what the buffer holds. The temporary string lives
    // until FindTarget returns.
    return code == kvx::kOk && length > 0
               ? FindTarget(environment, path.substr(0, std::size_t(length)).c_str())
               : nullptr;
}

Held<kvx::IKVXFolder> FindFolderForPath(Environment& environment, TUser& account, const Wide* path,
                                        bool create) {
    // Stays the given path unless makeServerFolder replaces it with the one under which the new
    // folder can be found, or with an error, which ends the search.
    Result<std::string> made = TextOf(path);
    if (create && environment.makeServerFolder)
        environment.runBlocking([&] { made = environment.makeServerFolder(account, TextOf(path)); });
    if (!made) return {};
    const auto find = [&]() -> Ref<FolderHandle> {
        // Tested on the main thread, after the possibly long wait for the server, during which the
        // account may have been removed.
        if (account.GetRemovalToken().stop_requested()) return nullptr;
        MailStore& store = environment.store;
        return HandleOrNull(create ? store.MakeFolder(*made, account).ValueOr(nullptr)
                                   : store.Folders(account).FindFolder(*made));
    };
    return WrapFolder(environment, environment.OnMainThread(find));
}

}
