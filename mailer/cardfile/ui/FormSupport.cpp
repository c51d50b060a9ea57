/*
 * Holds the steps shared by the windows that show forms: reading a card file, creating and filling
 * its view, showing the state of its signatures, choosing addresses and storing a link. Errors are
 * returned as results rather than shown here. Storing a link changes the object in the
 * configuration and then refreshes the menus that list forms.
 */
#include "cardfile/ui/FormSupport.h"

#include <QLabel>
#include <QPushButton>

#include "cardfile/ui/Controls.h"
#include "html/view/ViewerCss.h"
#include "store/accounts/Account.h"
#include "store/config/ConfigDB.h"
#include "store/folders/AccountChoice.h"
#include "store/folders/MailStore.h"
#include "ui/base/Colors.h"
#include "ui/controls/GuiController.h"
#include "ui/definitions/PropertyManager.h"
#include "ui/shell/AddressWindows.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"
#include "viewer/Security.h"

namespace mailer::cardfile {

Ref<TUser> CurrentAccount(const Services& services) {
    return ChooseAccount(services.store.Accounts(), services.selection.Account());
}

Result<LoadedCardFile> OpenCardFile(Services& services, QWidget* owner, std::string rawMessage,
                                    Ref<TUser> account) {
    // Without registered engines the file is still read, but LoadCardFile gets a null decoder.
    const auto* engines = services.interfaces.Find<viewer::SecurityEngines>();
    std::optional<LoadedCardFile> loaded;
    // The work can return only a Status, so the card file itself leaves through `loaded`. A failed
    // read makes `done` an error, which is why `loaded` has a value once that check is passed.
    const Status done = RunWithProgress(owner, NamedText::CfOpening, [&](const WorkControl&) {
        Result<LoadedCardFile> read =
            LoadCardFile(std::move(rawMessage), engines ? engines->decoder.get() : nullptr, account.get());
        if (read) loaded = std::move(*read);
        return StatusOf(read);
    });
    if (!done) return done.error();
    return std::move(*loaded);
}

html::TViewerCss* MakeFormView() {
    auto* view = Named<html::TViewerCss>("HtmlViewer");
    view->viewStyle.font = view->font();
    view->SetCaretEnabled(false);
    view->SetCopyShortcut(true);
    return view;
}

void ShowForm(html::TViewerCss& view, const std::string& rawHtml) {
    view.LoadFromText(rawHtml);
    // Completes the layout before returning, since a caller may go through the view's child
    // widgets right away, as the import window does.
    view.CompleteLayout();
}

QWidget* MakeSecurityPanel(const std::vector<Ref<TMailSecurityObject>>& signatures) {
    // all_of is true for an empty vector, so the case without signatures must be tested first
    // wherever isValid is used. A single signature that is not valid makes the whole form count as
    // false: two valid ones and one invalid give the red panel.
    const bool isValid = std::ranges::all_of(signatures, [](const auto& signature) {
        return signature->GetSignatureState() == SignatureState::Valid;
    });
    auto* state = Named<QLabel>("lSecurity", Lng(signatures.empty() ? NamedText::CardFileNoSecurity
                                                 : isValid          ? NamedText::CardFileOKSecurity
                                                                    : NamedText::CardFileFalseSecurity));
    QBoxLayout* line = Line({{state, 1}});
    line->setContentsMargins(6, 3, 6, 3);
    QWidget* panel = Holder(line);
    panel->setObjectName("pnSecurity");
    if (signatures.empty()) return panel;

    QPalette colours = panel->palette();
    colours.setColor(QPalette::Window,
                     BlendColors(colours.window().color(), isValid ? Qt::green : Qt::red, 0.3));
    panel->setPalette(colours);
    // Without this, Qt would not paint the panel's own background, and the blended colour would
    // not be seen.
    panel->setAutoFillBackground(true);
    // The vector is captured by value because the button outlives this call. A click shows one
    // message after another, one for each signature.
    line->addWidget(MakeButton("bResult", NamedText::CfResult, [panel, signatures] {
        for (const auto& signature : signatures) ShowMessage(panel, ToQt(signature->GetStatusText()));
    }));
    return panel;
}

std::optional<std::string> PickAddresses(Services& services, QWidget* owner, const TUser* account,
                                         std::string current) {
    auto* picker = services.interfaces.Find<AddressPicker>();
    // The picker gets a span of one string and edits it in place. `current` is this function's own
    // copy, so the caller's text is untouched on cancel. A missing picker gives the same result as
    // cancelling.
    if (!picker || !picker->SelectAddresses(owner, account, {&current, 1})) return std::nullopt;
    return current;
}

Result<std::uint32_t> StoreLink(Services& services, std::uint32_t id, const TDataContainer& properties) {
    if (TStoredDC* link = services.config.FindById(id)) {
        // Kept so that a failed write can be undone in memory. Otherwise the running program would
        // use properties that were never written.
        const TDataContainer before = *link;
        link->AssignProperties(properties);
        if (const Status written = services.config.Write(*link); !written) {
            link->AssignProperties(before);
            return written.error();
        }
    } else {
        auto fresh = std::make_unique<TCardFileLink>();
        fresh->AssignProperties(properties);
        const Result<TStoredDC*> added = services.config.Add(std::move(fresh));
        if (!added) return added.error();
        // A new link gets its id from the configuration. Callers must go on with the returned id,
        // or their next call would add another link.
        id = (*added)->StorageId();
    }
    RefreshFormMenus(services);
    return id;
}

void RefreshFormMenus(Services& services) { services.controller.Manager().RefreshDynamic("SubmitForm"_id); }

}
