#include "filters/ui/FiltersFeature.h"

#include <QApplication>

#include "core/DataFiles.h"
#include "filters/run/ConditionLookups.h"
#include "filters/run/WaitingJob.h"
#include "net/ui/MailService.h"
#include "store/actions/MailActions.h"
#include "templates/TemplateHelp.h"

namespace mailer::filters {

namespace {

RuleServices MakeRuleServices(Services& services, ScreenSaver& screenSaver) {
    const templates::TemplateHelp& help = services.interfaces.Get<templates::TemplateHelp>();
    RuleServices made{services.actions, services.tags, help, MakeSourceContext(services.store, help.books)};
    made.conditions.isScreenSaverActive = [&screenSaver] { return screenSaver.IsActive(); };
    EventSounds& sounds = services.interfaces.Get<MailService>().Sounds();
    made.playSound = [&sounds](const std::filesystem::path& file) { sounds.PlayFile(file); };
    made.playSystemSound = [&sounds](SystemSound sound) { sounds.Play(sound); };
    made.beep = [&queue = services.mainQueue, isPosted = std::make_shared<std::atomic<bool>>()] {
        if (isPosted->exchange(true)) return; // One sound serves a whole series of messages.
        queue.Post([isPosted] {
            QApplication::beep();
            *isPosted = false;
        });
    };
    made.showWaiting = std::bind_front(ShowWaitingJob, std::ref(services.connections));
    return made;
}

}

FiltersFeature::FiltersFeature(Services& services)
    : actions_(services.actions),
      screenSaver_(services.clock),
      offices_(services.store),
      ruleServices_(MakeRuleServices(services, screenSaver_)),
      runner_(offices_, ruleServices_),
      books_(services.interfaces.Get<templates::TemplateHelp>().books) {
    runner_.Register(services.actions);
    services.interfaces.Get<MailService>().SetRules(runner_);
    offers_ = {services.interfaces.Provide(offices_), services.interfaces.Provide(runner_),
               services.interfaces.Provide(ruleServices_),
               services.interfaces.Provide(ruleServices_.conditions)};
    if (!books_) return;
    // Until the rules are changed, they don't find the old name, and fail.
    bookWatcher_ =
        books_->Renamings().Watch([this, &queue = services.mainQueue, alive = std::weak_ptr(isAlive_)](
                                      const addrbook::TAddressBook::Renaming& renaming) {
            queue.Post([this, alive, renaming] {
                if (alive.expired()) return;
                const bool isStillUsed = renaming.isGroup ? bool(books_->FindGroup(renaming.before))
                                                          : bool(books_->FindBook(renaming.before));
                offices_.FollowBookName(renaming, isStillUsed);
            });
        });
}

void FiltersFeature::Begin() {
    offices_.ConvertOldFiles();
    runner_.Resume([this](const std::filesystem::path& base) { return actions_.FindByBase(base); });
}

FiltersFeature::~FiltersFeature() {
    if (books_) books_->Renamings().Unwatch(bookWatcher_);
    offices_.SaveCounters();
}

}
