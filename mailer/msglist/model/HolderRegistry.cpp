#include "msglist/model/HolderRegistry.h"

#include <algorithm>

#include "core/platform/Memory.h"
#include "core/platform/RequestQueue.h"
#include "msglist/model/Holders.h"
#include "store/folders/MailStore.h"

namespace mailer::msglist {

TMLHolders::TMLHolders(MailStore& store)
    : store_(store), watcher_(store.Changes().Watch([this](const FolderChange& change) {
          for (const Holder& holder : Living()) holder->ProcessChange(change);
      })) {
    RegisterBuiltInHolders(*this);
}

TMLHolders::~TMLHolders() {
    threads_.Stop();
    onSweepNeeded = nullptr;
    std::exchange(holders_, {}).clear();
}

void TMLHolders::RegisterMsgListHolderClass(HolderClass holderClass) {
    std::erase_if(classes_, [&](const HolderClass& known) { return known.kind == holderClass.kind; });
    // A folder that is shown already gets a new holder, and its entries must not stay in memory twice.
    for (Registered& each : holders_) {
        const TMailFolder* folder =
            each.kept && each.kind == HolderKind::Folder ? each.kept->GetFolder() : nullptr;
        if (folder && holderClass.listsFolder && holderClass.listsFolder(*folder)) each.kept = nullptr;
    }
    classes_.push_back(std::move(holderClass));
}

TMLHolders::Holder TMLHolders::AcquireHolder(HolderKind kind, const HolderSource& source) {
    std::erase_if(holders_, [](const Registered& each) { return each.holder.expired(); });
    for (const Registered& each : holders_)
        if (each.kept && each.kind == kind && each.source == source) return each.kept;
    const auto found = std::ranges::find(classes_, kind, &HolderClass::kind);
    if (found == classes_.end()) return nullptr;
    Holder holder = found->create(*this, source);
    if (!holder) return nullptr;
    const bool isKept = found->lifetime != Lifetime::Private;
    holders_.push_back(
        {kind, isKept ? source : HolderSource(), found->lifetime, holder, isKept ? holder : nullptr});
    NoteUnwatched(*holder);
    return holder;
}

TMLHolders::Holder TMLHolders::AcquireFolderHolder(const TMailFolder& folder, bool includeDeleted) {
    HolderKind kind = HolderKind::Folder;
    for (const HolderClass& each : classes_)
        if (each.listsFolder && each.listsFolder(folder)) kind = each.kind;
    return AcquireHolder(kind, {.folders = {folder.Number()}, .includeDeleted = includeDeleted});
}

std::vector<TMLHolders::Holder> TMLHolders::Living() const {
    std::vector<Holder> living;
    for (const Registered& each : holders_)
        if (Holder holder = each.holder.lock()) living.push_back(std::move(holder));
    return living;
}

void TMLHolders::RefreshFolder(std::uint32_t folder) {
    for (const Holder& holder : Living())
        if (holder->UsesFolder(folder)) holder->Refresh();
}

void TMLHolders::StartFillThread(std::function<void(std::stop_token)> work, std::function<void()> done) {
    threads_.Start("message list", [work = std::move(work), done = std::move(done),
                                    &queue = store_.Context().mainQueue](std::stop_token stop) mutable {
        std::exchange(work, nullptr)(stop); // A finished thread's closure lives on until the next one starts.
        if (!stop.stop_requested()) queue.Post(std::exchange(done, nullptr));
    });
}

void TMLHolders::NoteUnwatched(TMsgListHolder& holder) {
    holder.lastUse_ = store_.Context().clock.Steady();
    if (onSweepNeeded) onSweepNeeded();
}

bool TMLHolders::Sweep() {
    const platform::SteadyTime now = store_.Context().clock.Steady();
    constexpr std::size_t kLargeList = 20'000;
    bool isAnyWaiting = false, hasFreedMuch = false;
    for (Registered& each : holders_) {
        if (!each.kept || each.lifetime == Lifetime::Permanent || each.kept->HasListeners()) continue;
        if (now - each.kept->lastUse_ < kKeepUnwatched) {
            isAnyWaiting = true;
            continue;
        }
        hasFreedMuch |= each.kept->GetEntries().size() >= kLargeList;
        each.kept = nullptr;
    }
    if (hasFreedMuch) StartFillThread([](std::stop_token) { platform::ReturnFreedMemory(); }, [] {});
    return isAnyWaiting;
}

}
