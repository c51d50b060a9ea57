#pragma once

#include "msglist/list/MessageColumns.h"
#include "msglist/model/FolderViews.h"

namespace mailer::msglist {

// The view mode of one list on screen: which mode applies, what the user has changed since, and where that is
// saved when the mode is left.
class ListView {
public:
    ListView(TXTreeView& tree, TXTMessages& model, TMsgListColumns& columns, Services& services,
             ViewSlot slot);

    // Switches the model to the holder and to the mode that applies to it.
    void ShowHolder(TMLHolders::Holder holder);
    // Applies the stored mode again; unsaved changes are lost.
    void Reload();
    // Saves the user's changes, after a question if the mode needs one. `mayAsk` false skips the question.
    void OfferSaveViewMode(bool mayAsk = true);
    // Follows a change of the settings that concern grouping.
    void UpdateShape(bool force = false);

    // A named mode that replaces those of all holders; a tab's mode goes first. Empty for none.
    void SetForcedMode(std::string ident);
    const std::string& ForcedMode() const { return forcedIdent_; }
    // Takes effect with the next ShowHolder.
    void SetTabMode(std::string ident) { tabIdent_ = std::move(ident); }
    // Makes a named mode that of the holder; null gives it its own again.
    void SetHolderMode(const TViewMode* mode);
    // Returns the identifier of the named mode that the holder uses, or an empty text.
    std::string HolderMode() const;

    // Returns the mode with the user's changes in it.
    TDataContainer GetEditedMode() const;
    // Applies the mode and stores it where the present one came from.
    void ReplaceMode(const TDataContainer& mode);

    // The list's state has been saved into a named mode, which may be the present one.
    void ModeWasSaved(const TViewMode& mode);

    void SwitchThreading(Threading threading);
    void SetDateGrouping(bool isOn);

    // The mode, the grouping or the order has changed.
    Notifier<> changed;

private:
    // Where a mode is stored: with a folder, or else in the configuration database.
    struct Origin {
        std::uint32_t folder = 0;
        std::string ident = {};
    };
    std::pair<TDataContainer, Origin> ModeFor(const TMsgListHolder& holder) const;
    void Apply(const TDataContainer& mode);
    void ApplyLevel();
    // Call this before conversations are shown for the first time. If the list is sorted by date, it stays
    // so, and each conversation is placed by its newest message.
    void KeepDateOrder(Threading threading);
    void Store(const TDataContainer& mode);
    ViewState State() const;

    TXTreeView& tree_;
    TXTMessages& model_;
    TMsgListColumns& columns_;
    Services& services_;
    const ViewSlot slot_;
    std::string forcedIdent_, tabIdent_;
    std::optional<Origin> origin_;
    TDataContainer stored_; // as it was applied or saved
    TDataContainer edited_; // with the levels that the user has changed and left
    Threading threading_ = Threading::Flat;
    bool groupByDate_ = false;
};

}
