#include "editctl/spelling/ui/SpellingFeature.h"

#include <QCoreApplication>
#include <QStandardPaths>

#include "editctl/spelling/HunspellEngine.h"
#include "editctl/spelling/StringChecker.h"
#include "editctl/spelling/external/ExternalEngines.h"
#include "store/config/ConfigDB.h"

namespace mailer::editctl {

namespace {

std::shared_ptr<TWMESpellCentre> CreateSpellCentre(Services& services) {
    SpellEnvironment environment{QCoreApplication::applicationDirPath().toStdString(), services.dataFolder};
    for (const QString& base : QStandardPaths::standardLocations(QStandardPaths::GenericDataLocation))
        for (const char* name : {"hunspell", "myspell"})
            environment.systemFolders.push_back(std::filesystem::path(base.toStdString()) / name);
    environment.orfoLanguages = GetOrfoLanguages(environment.programFolder);

    // Engines are asked in this order.
    SpellEngines engines;
    engines.push_back(MakeCsapiEngine());
    engines.push_back(MakeSsceEngine());
    engines.push_back(MakeHunspellEngine());

    auto centre = std::make_shared<TWMESpellCentre>(std::move(engines), environment, services.mainQueue);
    for (const TSpellerConfigBlock* block : services.config.All<TSpellerConfigBlock>())
        centre->LoadSettings(*block);
    return centre;
}

}

SpellingFeature::SpellingFeature(Services& services) {
    SetSpellCentreProvider([this, &services] {
        if (!centre_) centre_ = CreateSpellCentre(services);
        return centre_;
    });
    SetSpellRequesterFactory(MakeLineChecker);
}

SpellingFeature::~SpellingFeature() {
    SetSpellRequesterFactory({});
    SetSpellCentreProvider({});
}

void SpellingFeature::StopThreads() {
    if (centre_) centre_->StopThread();
}

}
