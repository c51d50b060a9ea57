#include "net/ui/MailService.h"

#include <QCoreApplication>
#include <limits>

#include "core/Ascii.h"
#include "net/ui/ServerQuestions.h"

namespace mailer {

MailService::MailService(MailStore& store, ConnectionCentre& centre, UserPrompts& prompts)
    : store_(store),
      questions_(std::make_shared<ServerQuestions>(store.Context().mainQueue, prompts, store.Context().files,
                                                   store.Context().dataFolder)),
      context_(new TransferContext{
          .clock = store.Context().clock,
          .files = store.Context().files,
          .dataFolder = store.Context().dataFolder,
          .trust = questions_,
          .askLogin = [questions = questions_](
                          const TUser& account,
                          const net::Login& known) { return questions->AskLogin(account, known); },
          .proxy = {},
          .authorityFile = {},
          .received =
              [this](const Ref<FolderHandle>& folder, int count) {
                  store_.Context().mainQueue.Post(
                      [this, number = folder->FolderNumber(), count] { NewMail(number, count); });
              }}),
      checkers_(prompts),
      transfer_(*context_, store, centre, checkers_),
      rounds_(store, checkers_, transfer_, prompts, store.Context().clock),
      sounds_(std::filesystem::path(QCoreApplication::applicationDirPath().toStdString()) / "sounds") {
    due_.setSingleShot(true);
    QObject::connect(&due_, &QTimer::timeout, [this] {
        rounds_.CheckDue();
        SetTimer();
    });
}

MailService::~MailService() = default;

void MailService::Begin() {
    rounds_.CheckAtStart();
    SetTimer();
    // Accounts came or went, or have other settings.
    watcher_ = store_.Changes().Watch([this](const FolderChange& change) {
        if (change.folder == 0 || change.settings) SetTimer();
    });
}

void MailService::SetTimer() {
    const auto next = rounds_.NextDue();
    if (!next) return due_.stop();
    const auto wait =
        std::chrono::ceil<std::chrono::milliseconds>(*next - store_.Context().clock.Steady()).count();
    due_.start(static_cast<int>(std::clamp<std::int64_t>(wait, 0, std::numeric_limits<int>::max())));
}

void MailService::NewMail(std::uint32_t folder, int count) {
    received_ += count;
    const TMailFolder* inbox = store_.FindFolderByNumber(folder);
    bool accountPlayed = false;
    if (!inbox) return;
    if (auto sound = NewMailSound(*inbox, store_.Context().clock.NowSeconds(), accountPlayed))
        sounds_.PlayFile(std::move(*sound));
}

bool MailService::RunLine(std::string_view line) {
    constexpr struct {
        std::string_view name;
        bool sends, all;
    } kSwitches[] = {{"/CHECKALL", false, true},
                     {"/SENDALL", true, true},
                     {"/CHECK", false, false},
                     {"/SEND", true, false}};
    for (const auto& each : kSwitches) {
        if (!StartsWithNoCase(line, each.name)) continue;
        const std::string_view names = each.all ? "*" : line.substr(each.name.size());
        for (const Ref<TUser>& account : FindAccounts(store_.Accounts(), names))
            each.sends ? rounds_.Send(*account) : rounds_.Check(*account);
        return true;
    }
    return false;
}

}
