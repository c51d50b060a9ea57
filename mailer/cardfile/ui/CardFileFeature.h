#pragma once

#include <QObject>
#include <deque>

#include "cardfile/ui/Submitter.h"
#include "ui/definitions/Properties.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer::cardfile {

// Connects submission forms to the program: their commands and preferences page, the opening of received
// forms, and the queue of submissions.
class CardFileFeature final : public QObject,
                              public Feature,
                              private FormSubmissions,
                              private IDynamicItemProvider {
public:
    explicit CardFileFeature(Services& services);
    ~CardFileFeature() override;

    void Begin() override;
    // Handles "/EDIT_SUBMISSION_FORMS".
    bool RunSwitch(std::string_view line) override;

private:
    class ListCommands;

    void QueueCardFileSubmission(TSubmitCardFileCommand command) override;
    void RunNextCardFileSubmission();
    std::vector<DynamicItem> Items(NameId query) override;

    Services& services_;
    bool allowsDesign_ = false;
    std::deque<TSubmitCardFileCommand> queue_; // The first one is being served.
    const std::unique_ptr<ListCommands> commands_;
    Interfaces::Offer offer_, page_, backup_;
    EventWatcher listWatcher_;
};

}
