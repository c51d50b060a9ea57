#include <QLayout>
#include <QPushButton>
#include <algorithm>

#include "core/OneLine.h"
#include "plugins/antivirus/LibraryChecker.h"
#include "plugins/library/Library.h"
#include "plugins/ui/LibraryList.h"
#include "plugins/ui/Pages.h"
#include "plugins/ui/TextNames.h"
#include "store/folders/MailStore.h"
#include "templates/ui/TemplateFrame.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/Confirm.h"
#include "ui/pages/Rows.h"
#include "ui/pages/SettingsPage.h"
#include "ui/shell/Services.h"

namespace mailer::plugins {

namespace {

constexpr Property<bool> kOpen{1}, kSave{2}, kOutgoing{3}, kIncoming{4}, kNotify{5};
constexpr Property<std::int32_t> kAction{6};
constexpr std::pair<Property<bool>, bool TAVSettings::*> kSwitches[] = {
    {kOpen, &TAVSettings::checkOpenAttach},
    {kSave, &TAVSettings::checkSaveAttach},
    {kOutgoing, &TAVSettings::checkOutgoing},
    {kIncoming, &TAVSettings::checkMail},
    {kNotify, &TAVSettings::sendNotify}};

constexpr TextId kActions[] = {NamedText::AvCure, NamedText::AvRemoveParts, NamedText::AvForwardToSelf,
                               NamedText::AvDelete, NamedText::AvQuarantine};

constexpr PageRow kRows[] = {
    rows::Plain(PageRow::Custom, "pnCheckers"),
    rows::Heading("lDefaults", NamedText::AvDefaults),
    rows::Check("cbOpenAttach", NamedText::AvCheckOpen, kOpen),
    rows::Check("cbSaveAttach", NamedText::AvCheckSave, kSave),
    rows::Check("cbCheckOutgoing", NamedText::AvCheckOutgoing, kOutgoing),
    rows::Check("cbMail", NamedText::AvCheckIncoming, kIncoming),
    rows::Combo("cbAction", NamedText::AvIfDetected, kAction, kActions),
    rows::Check("cbSendNote", NamedText::AvNotify, kNotify),
    rows::Beside("cbSendNote", rows::Button("bAVTemplate", NamedText::AvTemplate)),
};

class AntiVirusPage final : public PreferenceSection {
public:
    AntiVirusPage(Services& services, AntiVirus& antiVirus, std::function<void()> committed)
        : services_(services),
          antiVirus_(antiVirus),
          committed_(std::move(committed)),
          isLoaded_(antiVirus.gate.Wait()),
          settings_(antiVirus.GetSettings()),
          checkers_(antiVirus.GetCheckers()) {}

    QWidget* Widget() override {
        page_ = new SettingsPage("tsAntivirus", kRows, services_.secrets);
        page_->Fill(Values());
        page_->setEnabled(isLoaded_);
        QObject::connect(&page_->Get<QPushButton>("bAVTemplate"), &QPushButton::clicked, page_,
                         [this] { EditTemplate(); });

        list_ = MakeLibraryList("lAVItems", false);
        const auto isRow = [this](int row) { return IsIndexOf(row, checkers_); };
        list_->AddAction({"bAddAV", NamedText::LibraryAdd, Qt::Key_Insert, [this](int) { AddCheckers(); }});
        list_->AddAction({"bConfig", NamedText::LibraryConfigure, Qt::Key_Return,
                          [this](int row) {
                              isConfigured_ |= checkers_[row]->Setup();
                              Show(row);
                          },
                          [=, this](int row) { return isRow(row) && checkers_[row]->ConfigNeeded(); }});
        list_->AddAction(
            {"bDeleteAV", NamedText::LibraryDelete, Qt::Key_Delete, [this](int row) { Delete(row); }, isRow});
        list_->AddMoveActions("mMoveUp", NamedText::LibraryMoveUp, "mDown", NamedText::LibraryMoveDown,
                              [this](int from, int to) { Move(from, to); });
        page_->Get<QWidget>("pnCheckers").layout()->addWidget(list_);
        Show(0);
        if (!isLoaded_) ShowAsLoading(*list_);
        return page_;
    }

    Status Commit(TDataContainer&) override {
        if (!isLoaded_) return {};
        TDataContainer values = Values();
        page_->Store(values);
        for (const auto& [property, member] : kSwitches) settings_.*member = values.Get(property);
        settings_.action = TAVSettings::Action(values.Get(kAction));
        if (!isConfigured_ && settings_ == antiVirus_.GetSettings() && checkers_ == antiVirus_.GetCheckers())
            return {};
        const Status saved = antiVirus_.SaveAVSettings(settings_, checkers_);
        committed_();
        return saved;
    }

private:
    TDataContainer Values() const {
        TDataContainer values;
        for (const auto& [property, member] : kSwitches) values.Set(property, settings_.*member);
        values.Set(kAction, int(settings_.action));
        return values;
    }

    void Show(int selected) {
        std::vector<LibraryRow> rows;
        for (const auto& checker : checkers_)
            rows.push_back({checker->GetName(), checker->GetVersion(), checker->GetStatus(),
                            checker->GetProblem(), checker->GetPath()});
        ShowLibraries(*list_, rows, selected);
    }

    void AddCheckers() {
        for (const auto& path : ChooseLibraries(page_, Text::AddAntiVirusPlugIn, Text::AntiVirusPlugInsJav,
                                                services_.dataFolder)) {
            // A library must not be initialised twice.
            if (FindLoaded(checkers_, path)) continue;
            std::shared_ptr<TAVChecker> checker = FindLoaded(antiVirus_.GetCheckers(), path);
            if (!checker && !(checker = Load(path))) continue;
            std::erase_if(checkers_, [&](const auto& other) { return other->GetPath() == path; });
            checkers_.push_back(checker);
            Show(int(checkers_.size()));
        }
    }

    std::shared_ptr<TAVChecker> Load(const std::filesystem::path& path) {
        const auto checker = std::make_shared<TAVDLLPlugin>(path);
        const Status loaded = checker->Load();
        if (loaded && (!checker->ConfigNeeded() || checker->Setup())) {
            ForgetCrash(services_.dataFolder, path);
            return checker;
        }
        ShowError(page_, Error(ErrorKind::Other, GetLng(Text::CannotInitialiseThePlugIn),
                               loaded ? path.string() : loaded.error().text));
        return nullptr;
    }

    void Delete(int row) {
        const std::string question = FormatText(Text::OKToDeleteTheAnti, OnOneLine(checkers_[row]->GetName()),
                                                OnOneLine(checkers_[row]->GetVersion()));
        if (!AskToConfirm(page_, question, Buttons::YesNo, Answer::No)) return;
        checkers_.erase(checkers_.begin() + row);
        Show(row);
    }

    void Move(int from, int to) {
        std::swap(checkers_[from], checkers_[to]);
        Show(to);
    }

    void EditTemplate() {
        const auto text = templates::EditTemplate(services_, page_, services_.store.Accounts().Default(),
                                                  settings_.notifyTemplate);
        if (text && !text->empty()) settings_.notifyTemplate = *text;
    }

    Services& services_;
    AntiVirus& antiVirus_;
    const std::function<void()> committed_;
    const bool isLoaded_; // Otherwise the list is not complete, and must not be stored.
    bool isConfigured_ = false;
    TAVSettings settings_;
    Checkers checkers_;
    SettingsPage* page_ = nullptr;
    preferences::ItemList* list_ = nullptr;
};

}

std::unique_ptr<PreferenceSection> MakeAntiVirusPage(Services& services, AntiVirus& antiVirus,
                                                     std::function<void()> committed) {
    return std::make_unique<AntiVirusPage>(services, antiVirus, std::move(committed));
}

}
