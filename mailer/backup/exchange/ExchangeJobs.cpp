/*
 * Runs one Exchange session for an account in a fixed order: load the known ids, Prepare, open the
 * session, Transfer, Conclude, set the final state. Derived jobs supply the steps. A stop from
 * outside and a disconnect meet in end_, while errors passed to Note are kept in the job's status;
 * either one makes the job count as ended early.
 */
#include "backup/exchange/ExchangeJobs.h"

#include "backup/exchange/MapiSession.h"
#include "backup/exchange/TextNames.h"
#include "core/Ascii.h"
#include "core/Texts.h"

namespace mailer::exchange {

namespace {

void TraceKeys(MapiSession& session, const KnownIds& keys) {
    if (!session.IsTracing()) return;
    session.Trace("There are " + std::to_string(keys.recordKeys.size()) + " record keys and " +
                  std::to_string(keys.searchKeys.size()) + " search keys in the list");
    for (const auto& [heading, list] : {std::pair("Listing the record keys", &keys.recordKeys),
                                        {"Listing the search keys", &keys.searchKeys}}) {
        if (!list->empty()) session.Trace(heading);
        int index = 0;
        for (const std::string& key : *list) session.Trace(std::to_string(index++) + ' ' + HexOfBytes(key));
    }
}

}

std::string UnavailableText(const TUser& account) {
    return FormatText(NamedText::ExUnavailable, account.GetName());
}

TMapiConnectionCentreTask::TMapiConnectionCentreTask(const TransferContext& context, Ref<TUser> account,
                                                     mapi::TMapiInterface* provider, LogCategory category)
    : MailJob(context, std::move(account), category), provider_(provider) {
    SetStatus([this](JobStatus& status) {
        status.server = account_->Get(AccountProperty::MailServer) + " / Exchange";
    });
}

Conflict TMapiConnectionCentreTask::ConflictWith(TMailConnectionCentreTask& other) {
    const auto* session = dynamic_cast<const TMapiConnectionCentreTask*>(&other);
    if (!session || session->Account() != Account()) return Conflict::None;
    // Duplicate needs the same kind and another job that covers this one. Any other pair of jobs
    // for one account has to wait.
    if (session->Kind() == Kind() && IsCoveredBy(*session)) return Conflict::Duplicate;
    const std::string text = FormatText(NamedText::ExWaiting, account_->Get(AccountProperty::MailServer));
    // The text is set only when it differs, so asking repeatedly does not report the same status
    // again.
    if (GetStatus().text != text) OnStatus(text);
    return Conflict::Wait;
}

void TMapiConnectionCentreTask::OnDisconnect(DisconnectKind kind) {
    if (kind != DisconnectKind::WhenIdle) end_.request_stop();
}

void TMapiConnectionCentreTask::Note(LogLevel level, const std::string& text) {
    Log(level, text);
    if (level != LogLevel::Error) return;
    SetStatus([&](JobStatus& status) {
        // The first error stays in the status; later ones are only logged.
        if (status.error.empty()) status.error = text;
    });
}

void TMapiConnectionCentreTask::Run(std::stop_token stop) {
    if (!provider_) return LogAndFail(Error(UnavailableText(*account_)));
    // Without the list, everything would be received again.
    Result<KnownIds> keys = LoadKnownIds(*account_);
    if (!keys) return LogAndFail(keys.error());
    // If the stop was requested earlier, the callback runs at once. Afterwards Transfer and
    // MayRetry need to look only at end_.
    const std::stop_callback passOn(stop, [this] { end_.request_stop(); });
    if (Prepare(stop)) {
        {
            // The inner block destroys the session before Conclude runs. isServerAway_ is copied
            // out first because MayRetry still needs it then.
            MapiSession session(*provider_, *account_, *this,
                                std::bind_front(&TMapiConnectionCentreTask::Note, this));
            if (session.Open()) {
                TraceKeys(session, *keys);
                Transfer(session, *keys, end_.get_token());
            }
            isServerAway_ = session.IsServerAway();
        }
        Conclude();
    }
    SetState(end_.stop_requested() || !GetStatus().error.empty() ? JobState::EndedEarly : JobState::Finished);
}

}
