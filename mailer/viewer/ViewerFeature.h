/*
 * Declares the feature that owns the viewer's shared environment and the main window's preview,
 * and hands out further views on request.
 */
#pragma once

#include <memory>
#include <vector>

#include "ui/definitions/Properties.h"
#include "ui/shell/Feature.h"
#include "ui/shell/MessageView.h"
#include "ui/shell/Services.h"

namespace mailer::viewer {

class MessagePreview;
class ViewerEnvironment;

// Puts the viewer into the main window, and provides MessageViewers, ViewerEnvironment, RemotePictures,
// AttachmentActions and the menu entries of "GetCharsets".
class ViewerFeature final : public Feature, private MessageViewers, private IDynamicItemProvider {
public:
    // The services are kept by reference and must outlive the feature.
    explicit ViewerFeature(Services& services);
    ~ViewerFeature() override;

    void StopThreads() override;

private:
    MessageView& MainView() override;
    std::optional<Look> FindLook(MessageId message) const override;
    std::vector<const TMsgContent*> ShownContents() const override;
    std::unique_ptr<MessageView> CreateView(ViewerPlace place, Selection& selection,
                                            TPropertyCollection& listCommands,
                                            TPropertyCollection& viewerCommands) override;
    std::vector<DynamicItem> Items(NameId query) override;

    Services& services_;
    // Members are destroyed from the last to the first: the offers go while the objects behind
    // them still exist, then the main view, and last the environment that the view refers to.
    const std::unique_ptr<ViewerEnvironment> environment_;
    std::unique_ptr<MessagePreview> mainView_;
    std::vector<Interfaces::Offer> offers_;
};

}
