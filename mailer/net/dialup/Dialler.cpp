#include "net/dialup/Dialler.h"

#include <algorithm>

#include "core/AccountEvents.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "core/platform/TimeLimit.h"
#include "net/dialup/TextNames.h"
#include "net/jobs/Resting.h"

namespace mailer::dialup {

namespace {

constexpr std::chrono::seconds kRetryDelay{1};

}

Dialler::Dialler(ConnectionCentre& centre, const AccountList& accounts, Settings& settings,
                 UserPrompts& prompts, NetworkManager system)
    : centre_(centre),
      accounts_(accounts),
      settings_(settings),
      prompts_(prompts),
      system_(std::move(system)) {
    state_.status = GetLng(NamedText::DialNotActive);
    centre_.SetGate([this](TMailConnectionCentreTask& job) { return MayStart(job); });
}

Dialler::~Dialler() { Shutdown(); }

void Dialler::Shutdown() {
    if (!self_) return;
    centre_.SetGate({});
    worker_ = {};
    self_.reset();
    if (!IsAutoDisconnect() && activity_ != Activity::Dialling) return;
    for (const Entry& entry : std::exchange(dialled_, {}))
        if (const Status done = system_.HangUp(entry); !done) LogError("DialUp", done.error().text);
}

DialUpSettings Dialler::SettingsOf(const TUser* account) const {
    return DialUpSettings::Of(account, settings_, accounts_.Root().Context().secrets);
}

bool Dialler::IsDialUpInUse() const {
    return settings_.Get<"InetConnectMode">() == kDialUpMode ||
           std::ranges::any_of(accounts_.All(), [](const Ref<TUser>& account) {
               return account->Get(AccountProperty::OwnConnection) &&
                      account->Get(AccountProperty::UseDialUp);
           });
}

bool Dialler::MayStart(TMailConnectionCentreTask& job) {
    if (const auto known = needs_.find(job.Number()); known != needs_.end()) return known->second.isMet;
    const DialUpSettings settings = SettingsOf(accounts_.FindByNumber(job.Account()).get());
    if (settings.entry.empty()) return true;
    needs_.emplace(job.Number(), Need{job.shared_from_this(), settings, settings.attempts});
    job.SetStatus([&](auto& status) {
        status.text = FormatText(NamedText::DialCaption, settings.entry);
        status.entry = settings.entry;
    });
    // A new job does not wait for the pause that another one has caused.
    if (activity_ == Activity::Pausing) worker_.RequestStop();
    return false;
}

std::vector<Dialler::Need*> Dialler::Unmet(const std::string& entry) {
    std::vector<Need*> unmet;
    for (auto& [number, need] : needs_)
        if (!need.isMet && !need.job->HasEnded() &&
            (entry.empty() || FoldCase(need.settings.entry) == FoldCase(entry)))
            unmet.push_back(&need);
    return unmet;
}

void Dialler::IfOnline(const TUser& account, std::function<void()> run) {
    const DialUpSettings settings = SettingsOf(&account);
    if (settings.entry.empty()) return run();
    probes_.emplace_back(settings, std::move(run));
    JobsChanged();
}

void Dialler::IfCanCheckAutomatically(const TUser& account, std::function<void()> run) {
    SettingsOf(&account).neverDialsByItself ? IfOnline(account, std::move(run)) : run();
}

void Dialler::SetAutoDisconnect(bool isOn) {
    state_.disconnectsAutomatically = isOn;
    JobsChanged();
}

void Dialler::RetryNow() {
    for (Need* need : Unmet()) need->attemptsLeft = need->settings.attempts;
    if (activity_ == Activity::Pausing) worker_.RequestStop();
}

// Jobs reach the centre through the main queue too.
void Dialler::DisconnectWhenFinished() {
    Post([this] {
        disconnectsOnce_ = true;
        Step();
    });
}

bool Dialler::IsAutoDisconnect() const {
    return state_.disconnectsAutomatically || disconnectsOnce_ ||
           settings_.Get<"RAS Always Auto Disconnect">();
}

// The resting session of an account that does not use dial-up must not keep the line open.
bool Dialler::IsIdle() const {
    return std::ranges::all_of(centre_.Jobs(), [this](const ConnectionCentre::Job& job) {
        return job->HasEnded() || (IsResting(*job) && !needs_.contains(job->Number()));
    });
}

void Dialler::Post(std::function<void()> request) {
    accounts_.Root().Context().mainQueue.Post([alive = std::weak_ptr(self_), request = std::move(request)] {
        if (!alive.expired()) request();
    });
}

void Dialler::Start(Activity activity, std::function<std::function<void()>(std::stop_token)> work) {
    activity_ = activity;
    worker_ = platform::Thread("dial-up", [this, work = std::move(work)](std::stop_token stop) {
        Post([this, done = work(std::move(stop))] {
            // `done` may show a dialog, during which nothing else may start.
            activity_ = Activity::Asking;
            if (done) done();
            if (activity_ == Activity::Asking) activity_ = Activity::None;
            centre_.Update();
            Step();
        });
    });
}

void Dialler::JobsChanged() {
    if (!needs_.empty() || !probes_.empty() || !dialled_.empty() || disconnectsOnce_)
        Post([this] { Step(); });
}

void Dialler::Step() {
    const bool isNeeded = !Unmet().empty();
    if (!isNeeded && (activity_ == Activity::Dialling || activity_ == Activity::Pausing))
        worker_.RequestStop();
    if (activity_ != Activity::None) return;
    std::erase_if(needs_, [](const auto& need) { return need.second.job->HasEnded(); });
    if (isNeeded || !probes_.empty())
        return Start(Activity::Listing, [this](std::stop_token stop) {
            return [this, entries = system_.EnumEntries(std::move(stop))] { Listed(entries); };
        });
    if (!IsIdle()) return;
    if (IsAutoDisconnect() && !dialled_.empty()) HangUp();
    disconnectsOnce_ = false;
}

void Dialler::Listed(const Entries& entries) {
    // Without NetworkManager the machine counts as connected.
    for (const auto& [settings, run] : std::exchange(probes_, {}))
        if (!entries || settings.IsServedBy(*entries)) run();
    for (Need* need : Unmet()) need->isMet = !entries || need->settings.IsServedBy(*entries);
    if (!entries) return;
    // A connection that went down is no longer ours, even if another program brings it up again.
    std::erase_if(dialled_, [&](const Entry& ours) {
        return std::ranges::none_of(*entries,
                                    [&](const Entry& each) { return each.uuid == ours.uuid && each.isUp; });
    });
    if (Unmet().empty()) return;

    Need& first = *Unmet().front();
    const auto entry =
        std::ranges::find_if(*entries, [&](const Entry& each) { return first.settings.Names(each); });
    if (entry == entries->end()) {
        const std::string text = FormatText(NamedText::DialNoEntry, first.settings.entry);
        Drop(Unmet(first.settings.entry), text);
        prompts_.Ask({.text = text, .icon = PromptIcon::Error});
    } else if (!first.settings.login.overrides || !first.settings.login.password.empty() ||
               AskDialCredentials(entry->name)) {
        Dial(*entry, first);
    }
}

void Dialler::Dial(const Entry& entry, const Need& need) {
    if (state_.entry != entry.name)
        state_ = {.entry = entry.name, .disconnectsAutomatically = need.settings.hangsUp};
    for (Need* each : Unmet(entry.name)) --each->attemptsLeft;
    if (!entry.isInUse) dialled_.push_back(entry);
    Show(NamedText::DialDialling, state_.error);
    Start(Activity::Dialling, [this, entry, login = need.settings.login](std::stop_token stop) {
        const Status outcome = system_.Connect(entry, login, stop);
        // NetworkManager goes on dialling after its client was stopped.
        const bool wasCut = !outcome && (outcome.error().kind == ErrorKind::Cancelled ||
                                         outcome.error().kind == ErrorKind::TimedOut);
        if (wasCut && !entry.isInUse) (void)system_.HangUp(entry);
        Entry now = entry;
        if (outcome)
            for (const Entry& each : system_.EnumEntries(stop).value_or(std::vector<Entry>()))
                if (each.uuid == entry.uuid) now = each;
        return [this, now, outcome] { Dialled(now, outcome); };
    });
}

void Dialler::Dialled(const Entry& entry, const Status& outcome) {
    if (outcome) {
        for (Need* need : Unmet()) need->isMet = need->settings.usesExisting || need->settings.Names(entry);
        state_.device = entry.device;
        return Show(NamedText::DialConnected);
    }
    std::erase_if(dialled_, [&](const Entry& each) { return each.uuid == entry.uuid; });
    const Error& error = outcome.error();
    Show(NamedText::DialDisconnected, error.kind == ErrorKind::Cancelled ? "" : error.text);
    const std::vector<Need*> unmet = Unmet(entry.name);
    if (unmet.empty() || error.kind == ErrorKind::Cancelled) return;
    if (error.kind != ErrorKind::WrongKey || unmet.front()->settings.login.overrides)
        return DialFailed(entry.name, error);
    if (AskDialCredentials(entry.name))
        for (Need* need : unmet) ++need->attemptsLeft;
}

// Drops the entry's jobs if the user cancels.
bool Dialler::AskDialCredentials(const std::string& entry) {
    const Need& first = *Unmet(entry).front();
    std::optional<Credentials> given =
        askDialCredentials ? askDialCredentials(entry, first.settings.login) : std::nullopt;
    if (!given) return Drop(Unmet(entry), FormatText(NamedText::DialCancelled, entry)), false;
    given->login.overrides = true;
    for (Need* need : Unmet(entry)) need->settings.login = given->login;
    const Status saved = given->isSaved
                             ? StoreLogin(given->login, accounts_.FindByNumber(first.job->Account()).get(),
                                          settings_, accounts_.Root().Context().secrets)
                             : Status();
    if (!saved) prompts_.Ask({.text = saved.error().text, .icon = PromptIcon::Error});
    return true;
}

void Dialler::DialFailed(const std::string& entry, const Error& error) {
    std::chrono::seconds pause = Unmet(entry).front()->settings.redialDelay;
    const std::string caption = FormatText(NamedText::DialCaption, entry),
                      reason = caption + ": " + error.text;
    const Answer answer = settings_.Get<"RAS Automatic">()
                              ? Answer::Ignore
                              : prompts_.Ask({.caption = caption,
                                              .text = error.text,
                                              .buttons = Buttons::AbortRetryIgnore,
                                              .icon = PromptIcon::Error,
                                              .preset = Answer::Retry});
    if (answer == Answer::Abort) return Drop(Unmet(), reason);
    if (answer == Answer::Retry) {
        pause = kRetryDelay;
        for (Need* need : Unmet()) need->attemptsLeft = need->settings.attempts;
    }
    std::vector<Need*> exhausted = Unmet(entry);
    std::erase_if(exhausted, [](const Need* need) { return need->attemptsLeft > 0; });
    Drop(exhausted, reason);
    if (Unmet(entry).empty()) return;
    Start(Activity::Pausing, [pause](std::stop_token stop) {
        platform::PauseFor(pause, stop);
        return nullptr;
    });
}

void Dialler::HangUp() {
    Start(Activity::HangingUp, [this, entries = std::exchange(dialled_, {})](std::stop_token) {
        std::string error;
        for (const Entry& entry : entries)
            if (const Status done = system_.HangUp(entry); !done) error = done.error().text;
        return [this, error] { Show(NamedText::DialDisconnected, error); };
    });
}

void Dialler::Drop(const std::vector<Need*>& needs, const std::string& reason) {
    for (const Need* need : needs) {
        TMailConnectionCentreTask& job = *need->job;
        PostLogEvent({accounts_.Root().Context().clock.NowSeconds(), job.Account(), job.AccountName(),
                      job.Number(), LogLevel::Error,
                      job.Kind() == "smtp" ? LogCategory::Send : LogCategory::Fetch, reason});
        job.SetStatus([&](auto& status) { status.error = reason; });
        job.SetState(JobState::EndedEarly);
    }
}

void Dialler::Show(TextId status, std::string error) {
    state_.status = GetLng(status);
    state_.error = std::move(error);
    if (stateChanged) stateChanged();
}

}
