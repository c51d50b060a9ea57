/*
 * Hooks Exchange accounts into the mail service: the constructor registers a factory for checkers
 * and a function that makes send jobs. Both ways look up the MAPI provider when a check or a send
 * begins, so one that is added later is found.
 */
#include "backup/exchange/ui/ExchangeFeature.h"

#include "backup/exchange/ExchangeJobs.h"
#include "core/UserPrompts.h"
#include "net/ui/MailService.h"
#include "store/folders/MailStore.h"

namespace mailer::exchange {

namespace {

class TUserXChangeMailChecker final : public TProtocolHandler {
public:
    TUserXChangeMailChecker(Ref<TUser> account, Services& services, const TransferContext& context)
        : TProtocolHandler(std::move(account)), services_(services), context_(context) {}

    bool CheckMail(bool interactive) override {
        auto* provider = services_.interfaces.Find<mapi::TMapiInterface>();
        if (!provider && interactive)
            return services_.prompts.Ask({.text = UnavailableText(Account()), .icon = PromptIcon::Error}),
                   false;
        // Without a provider, a check that is not interactive also gets here and passes on null.
        // True means that the task was handed over, not that mail has come.
        services_.connections.Add(CreateReceiveTask(context_, Ref(&Account()), provider, services_.store));
        return true;
    }

    // An Exchange store has no dispatcher.
    void DispatchOnServer(bool) override { CheckMail(true); }

private:
    Services& services_;
    const TransferContext& context_;
};

}

ExchangeFeature::ExchangeFeature(Services& services) {
    MailService& mail = services.interfaces.Get<MailService>();
    const TransferContext& context = mail.Context();
    // The lambdas outlive this constructor, so `services` and the context must live as long as
    // they can be called.
    mail.Checkers().Register(MailProtocol::Exchange, [&](Ref<TUser> account) {
        return std::make_unique<TUserXChangeMailChecker>(std::move(account), services, context);
    });
    mail.Transfer().makeExchangeJob = [&](TUser& account, SmtpJob::Folders folders,
                                          std::vector<MessageNumber> numbers) {
        return CreateSendTask(context, Ref(&account), services.interfaces.Find<mapi::TMapiInterface>(),
                              std::move(folders), std::move(numbers));
    };
}

}
