#include "editctl/spelling/ui/SpellingFeature.h"

#include <QCoreApplication>
#include <QStandardPaths>

#include "core/Ascii.h"
#include "core/StoredFiles.h"
#include "editctl/spelling/HunspellEngine.h"
#include "editctl/spelling/StringChecker.h"
#include "editctl/spelling/external/ExternalEngines.h"
#include "store/config/BackupSources.h"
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
    engines.push_back(MakeSsceEngine());
    engines.push_back(MakeCsapiEngine());
    engines.push_back(MakeHunspellEngine());

    auto centre = std::make_shared<TWMESpellCentre>(std::move(engines), environment, services.mainQueue);
    for (const TSpellerConfigBlock* block : services.config.All<TSpellerConfigBlock>())
        centre->LoadSettings(*block);
    return centre;
}

Result<std::vector<BackupEntry>> SaveUserWords(const std::filesystem::path& dataFolder) {
    std::vector<BackupEntry> entries;
    for (const std::filesystem::path& file : UserWordFiles(dataFolder)) {
        Result<std::string> bytes = PlainFiles().Read(file);
        if (!bytes) return bytes.error();
        entries.push_back({file.filename(), std::move(*bytes)});
    }
    return entries;
}

}

SpellingFeature::SpellingFeature(Services& services) {
    SetSpellCentreProvider([this, &services] {
        if (!centre_) centre_ = CreateSpellCentre(services);
        return centre_;
    });
    SetSpellRequesterFactory(MakeLineChecker);

    const auto restore = [this, &services](const BackupEntry& entry) {
        const Status merged = MergeUserWordFile(services.dataFolder, entry.name, entry.bytes);
        if (centre_) centre_->ReloadUserDictionaries();
        return merged;
    };
    if (auto* sources = services.interfaces.Find<BackupSources>())
        backup_ = sources->Add({.save = [&services] { return SaveUserWords(services.dataFolder); },
                                .accepts = [](std::string_view name) { return EndsWithNoCase(name, ".udc"); },
                                .acceptsFromAnybody = true,
                                .restore = restore});
}

SpellingFeature::~SpellingFeature() {
    SetSpellRequesterFactory({});
    SetSpellCentreProvider({});
}

void SpellingFeature::StopThreads() {
    if (centre_) centre_->StopThread();
}

}
