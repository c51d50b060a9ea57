#pragma once

#include <QIcon>
#include <QObject>
#include <QTimer>
#include <string>
#include <unordered_map>

#include "addrbook/history/MailHistory.h"
#include "addrbook/ui/forms/BookContext.h"
#include "addrbook/ui/forms/PhotoCache.h"
#include "core/platform/ThreadGroup.h"

namespace mailer {
class TMailFolder;
}

namespace mailer::addrbook {

// The main thread's copy of the address history, with the texts and icons of its rows. It is read on a
// thread, when it is first used and again after every change.
class CorrespondentList final : public QObject {
public:
    static constexpr QSize kPhotoSize{25, 30};

    CorrespondentList(BookContext& context, TMailHistory& history);
    ~CorrespondentList() override;
    void StopThreads() { threads_.Stop(); }

    // Returns a number for an address that is never 0 and the same in any letter case.
    static std::uint64_t KeyOf(std::string_view address);
    // Returns the records by their keys. They are empty until the first `changed`.
    const std::unordered_map<std::uint64_t, TMailHistoryItem>& Items();
    bool IsLoaded() const { return isLoaded_; }
    // Returns null if there is no such record.
    const TMailHistoryItem* Find(std::uint64_t key);

    // Returns null unless the record is linked to a folder that still exists.
    TMailFolder* GetVirtualFolder(const TMailHistoryItem& item) const;
    QString GetText(const TMailHistoryItem& item, int columnId) const;
    // Returns the bytes by which the column is sorted.
    std::string GetSortKey(const TMailHistoryItem& item, int columnId) const;
    QIcon GetGlyph(const std::string& address);
    // Returns a null image while there is no photo to show.
    QImage GetPhoto(const std::string& address);

    Notifier<> changed;
    Notifier<> iconsChanged;

private:
    void Load();
    Contact ContactOf(const std::string& address, bool wantsPhoto) const;

    BookContext& context_;
    TMailHistory& history_;
    std::unordered_map<std::uint64_t, TMailHistoryItem> items_;
    bool isUsed_ = false, isLoaded_ = false, isLoading_ = false;
    PhotoCache photos_;
    QTimer reloadTimer_;
    std::uint64_t itemsWatch_, itemWatch_;
    EventWatcher booksWatcher_;
    platform::ThreadGroup threads_;
};

}
