#include "msglist/list/ListView.h"

#include "core/Log.h"
#include "core/Texts.h"
#include "store/config/Settings.h"
#include "store/folders/MailStore.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/Services.h"
#include "ui/tree/XTreeView.h"

namespace mailer::msglist {
namespace {

// The values of the setting "VMSaveMode"; any other asks.
constexpr int kNeverSave = 1, kAlwaysSave = 2;

}

ListView::ListView(TXTreeView& tree, TXTMessages& model, TMsgListColumns& columns, Services& services,
                   ViewSlot slot)
    : tree_(tree), model_(model), columns_(columns), services_(services), slot_(slot) {
    tree_.allowSort = IsSortable;
    columns_.onSortChanged = [this](const std::vector<int>&) { UpdateShape(true); };
    Apply({});
}

std::pair<TDataContainer, ListView::Origin> ListView::ModeFor(const TMsgListHolder& holder) const {
    TConfigDB& config = services_.config;
    const std::string& ident = tabIdent_.empty() ? forcedIdent_ : tabIdent_;
    const TViewMode* named = ident.empty() ? nullptr : config.FindViewModeByIdent(ident);
    if (const TMailFolder* folder = holder.GetFolder(); folder && !named) {
        TDataContainer mode = GetViewMode(*folder, slot_, config).value_or(TDataContainer());
        Origin origin{folder->Number(), mode.Get(TViewMode::kIdent)};
        return {std::move(mode), std::move(origin)};
    }
    if (!named) named = &config.GetListKindViewMode(holder.GetListKind(slot_ == ViewSlot::OwnWindow));
    return {*named, Origin{.ident = named->Get(TViewMode::kIdent)}};
}

void ListView::ShowHolder(TMLHolders::Holder holder) {
    const std::string nextIdent = holder ? ModeFor(*holder).second.ident : std::string();
    const bool isSameMode = origin_ && !nextIdent.empty() && origin_->ident == nextIdent;
    if (!isSameMode) OfferSaveViewMode();
    const TXTMessages::Fill fill(model_);
    const TMailFolder* folder = holder ? holder->GetFolder() : nullptr;
    columns_.SetShowsOutbox(folder && folder->Handle()->IsOutbox());
    model_.SetHolder(std::move(holder));
    if (!isSameMode) return Reload();
    origin_ = ModeFor(*model_.Holder()).second;
    changed.Notify();
}

void ListView::Reload() {
    origin_.reset();
    if (!model_.Holder()) return;
    auto [mode, origin] = ModeFor(*model_.Holder());
    origin_ = std::move(origin);
    Apply(mode);
}

void ListView::Apply(const TDataContainer& mode) {
    const TXTMessages::Fill fill(model_);
    stored_ = edited_ = mode;
    threading_ = GetThreading(mode);
    groupByDate_ = mode.Get(TViewMode::kGroupByDate);
    model_.RemoveFilterModes({FilterMode::ViewMode});
    if (mode.Get(TViewMode::kFilterOn))
        model_.SetQuickFilter(TXTMLFilter::OfCondition(mode.Get(TViewMode::kFilter), FilterMode::ViewMode));
    ApplyLevel();
}

void ListView::ApplyLevel() {
    ViewLevel level = GetLevel(edited_, threading_);
    columns_.SetViewColumns(level.columns);
    std::erase(level.sortKeys, 0);
    columns_.SetSortOrderQuiet(std::move(level.sortKeys));
    UpdateShape(true);
}

void ListView::UpdateShape(bool force) {
    const ListShape shape{
        .threading = threading_,
        .sortKeys = columns_.GetSortOrder(),
        .groupByDate = groupByDate_,
        .newestOrdersThread = UsesReferences(threading_) && edited_.Get(TViewMode::kNewestOrdersThread),
        .messagesHeadGroups = services_.settings.Get<"MsgsAsGroups">(),
        .oldestHeadsGroup = services_.settings.Get<"OldestStartsThread">(),
        .attachments = columns_.GetAttachmentDisplay()};
    if (!force && shape.messagesHeadGroups == model_.Shape().messagesHeadGroups &&
        shape.oldestHeadsGroup == model_.Shape().oldestHeadsGroup)
        return;
    model_.SetShape(shape, edited_.Get(TViewMode::kExpandAll));
    changed.Notify();
}

ViewState ListView::State() const {
    ViewState state{threading_, groupByDate_, {columns_.GetViewColumns(), columns_.GetSortOrder()}};
    if (state.level.sortKeys.empty()) state.level.sortKeys = {0};
    return state;
}

TDataContainer ListView::GetEditedMode() const {
    TDataContainer mode = edited_;
    SaveViewMode(State(), mode);
    return mode;
}

void ListView::SwitchThreading(Threading threading) {
    if (threading == threading_) return;
    edited_ = GetEditedMode();
    if (UsesReferences(threading) && !UsesReferences(threading_)) KeepDateOrder(threading);
    threading_ = threading;
    ApplyLevel();
}

// Without this, a new reply to an old message would be out of sight.
void ListView::KeepDateOrder(Threading threading) {
    ViewLevel level = GetLevel(edited_, threading);
    const bool isArranged = UsesReferences(GetThreading(stored_)) ||
                            edited_.Get(TViewMode::kNewestOrdersThread) ||
                            level.sortKeys != DefaultLevel(threading).sortKeys;
    if (isArranged) return; // by the user, or here before
    edited_.Set(TViewMode::kNewestOrdersThread, true);
    if (!IsDateColumn(std::abs(columns_.PrimarySortKey()))) return;
    level.sortKeys = columns_.GetSortOrder();
    SetLevel(edited_, threading, level);
}

void ListView::SetDateGrouping(bool isOn) {
    if (std::exchange(groupByDate_, isOn) != isOn) UpdateShape(true);
}

void ListView::OfferSaveViewMode(bool mayAsk) {
    if (!origin_) return;
    const ViewDifference difference = CompareWithViewMode(State(), stored_);
    if (!difference.inLayout && !difference.inOrder) return;
    const TDataContainer mode = GetEditedMode();
    if (NeedsSaveConfirmation(stored_)) {
        const int saveMode = services_.settings.Get<"VMSaveMode">();
        if (!difference.inLayout || saveMode == kNeverSave || (saveMode != kAlwaysSave && !mayAsk)) return;
        Prompt question;
        question.text = GetLng(Text::ViewModeWasChangedOK) + "\r\n" + difference.lines;
        question.buttons = Buttons::OkCancel;
        question.icon = PromptIcon::Warning;
        // Without an origin, nothing that happens during the question asks again.
        const auto origin = std::exchange(origin_, std::nullopt);
        const bool isWanted = saveMode == kAlwaysSave || ShowConfirmation(&tree_, question) == Answer::Ok;
        origin_ = origin;
        if (!isWanted) return;
    }
    Store(mode);
}

void ListView::Store(const TDataContainer& mode) {
    if (!origin_) return;
    AssignViewMode(stored_, mode); // The name and the identity are not stored.
    Status status;
    if (TMailFolder* folder = services_.store.FindFolderByNumber(origin_->folder))
        status = SetViewMode(*folder, slot_, mode, services_.config);
    for (TViewMode* shared : services_.config.All<TViewMode>()) {
        if (origin_->folder != 0 || shared->Get(TViewMode::kIdent) != origin_->ident) continue;
        AssignViewMode(*shared, mode);
        status = services_.config.Write(*shared);
    }
    if (!status) TellUser(status.error().text);
}

void ListView::ReplaceMode(const TDataContainer& mode) {
    Store(mode);
    Apply(mode);
}

void ListView::ModeWasSaved(const TViewMode& mode) {
    if (origin_ && origin_->ident == mode.Get(TViewMode::kIdent)) stored_ = mode;
}

void ListView::SetForcedMode(std::string ident) {
    OfferSaveViewMode();
    forcedIdent_ = std::move(ident);
    Reload();
}

void ListView::SetHolderMode(const TViewMode* mode) {
    const std::string ident = mode ? mode->Get(TViewMode::kIdent) : std::string();
    OfferSaveViewMode();
    const TMLHolders::Holder holder = model_.Holder();
    if (!holder) return;
    mode = mode ? services_.config.FindViewModeByIdent(ident) : nullptr;
    const ListKind kind = holder->GetListKind(slot_ == ViewSlot::OwnWindow);
    const Status status = holder->GetFolder() ? SetNamedViewMode(*holder->GetFolder(), mode)
                                              : services_.config.SetListKindViewMode(kind, mode);
    if (!status) TellUser(status.error().text);
    forcedIdent_.clear();
    Reload();
}

std::string ListView::HolderMode() const {
    return origin_ && forcedIdent_.empty() ? origin_->ident : std::string();
}

}
