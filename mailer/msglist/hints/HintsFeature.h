#pragma once

#include "html/hints/HtmlHints.h"
#include "msglist/hints/MessageHints.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer::msglist {

class TMessageListFrame;

// Gives the program its hint pages. It provides html::HtmlHints through Services::interfaces.
class HintsFeature final : public Feature {
public:
    explicit HintsFeature(Services& services);
    ~HintsFeature() override;
    void Begin() override;

private:
    void ServeFolderTree();
    void ServeList(TMessageListFrame& frame);
    void ServeViewer(QWidget& frame);
    void GetLinkedPage(const html::HintLink& link, html::THelpControler::Receiver receive);

    Services& services_;
    // Workers that outlast the feature still use the pages.
    const std::shared_ptr<html::HintPages> pages_;
    html::HtmlHints hints_;
    MessageHints messages_;
    std::vector<EventWatcher> watchers_;
    std::vector<Interfaces::Offer> offers_;
};

}
