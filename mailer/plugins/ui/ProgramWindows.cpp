/*
 * Answers the plug-in bridge's requests from the state of the running program: the selection,
 * address picking, skins, certificates and cryptography. The constructor hands RunBlocking to the
 * environment, so that work which needs the main thread can still reach it while a plug-in's call
 * waits there. The selection methods turn message ids into folder handles through the store. The
 * certificate and crypto calls share the S/MIME engine fetched at construction.
 */
#include "plugins/ui/ProgramWindows.h"

#include <QAbstractEventDispatcher>
#include <QCoreApplication>
#include <QThread>
#include <future>

#include "core/Ascii.h"
#include "core/StoredFiles.h"
#include "core/platform/File.h"
#include "net/ui/TlsTrustForm.h"
#include "smime/SmimeEngine.h"
#include "ui/base/Glyphs.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/AddressWindows.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"

namespace mailer::plugins {

namespace {

// The roots of S/MIME, for the certificate viewer. They are not trusted for servers.
class MailRoots final : public TrustedRoots {
public:
    explicit MailRoots(smime::CertificateSources& sources) : sources_(sources) {}
    virtual ~MailRoots() = default;
    std::vector<std::string> TrustedAuthorities() override { return sources_.Roots(); }
    Status AddTrustedRoot(const std::string& certificate) override {
        return sources_.AddTrustedRoot(certificate);
    }

private:
    smime::CertificateSources& sources_;
};

// Plug-ins expect their calls to have ended on return, while the work may need the main thread. Short work
// ends before any event is served.
void RunBlocking(const std::function<void()>& work) {
    if (QThread::currentThread() != QCoreApplication::instance()->thread()) return work();
    std::atomic<bool> hasEnded = false;
    // The dispatcher is fetched here and not inside the task, because instance() returns that of
    // the calling thread. The future is declared after hasEnded and its destructor waits for the
    // task, so the flag outlives its use there.
    const std::future<void> running =
        std::async(std::launch::async, [&, events = QAbstractEventDispatcher::instance()] {
            work();
            hasEnded = true;
            events->wakeUp();
        });
    running.wait_for(std::chrono::milliseconds(20));
    // WaitForMoreEvents sleeps until something arrives. As the flag is set before wakeUp(), the
    // loop finds it when it wakes.
    while (!hasEnded)
        QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents | QEventLoop::WaitForMoreEvents);
}

}

ProgramWindows::ProgramWindows(Services& services, Environment& environment)
    : menus(environment, services.controller),
      services_(services),
      environment_(environment),
      smime_(services.interfaces.Get<smime::SmimeEngine>()) {
    environment.runBlocking = RunBlocking;
}

BridgeWindows::Current ProgramWindows::GetCurrent() {
    const TMailFolder* folder = services_.selection.Folder();
    const MessageId message = services_.selection.FocusedMessage();
    return {services_.selection.Account(),
            folder && !folder->IsRoot() ? folder->Handle() : nullptr,
            {services_.store.FindHandle(message.folder), message.number}};
}

std::vector<MessagePlace> ProgramWindows::GetSelectedMessages() {
    std::vector<MessagePlace> places;
    // A message whose folder has no handle in the store is left out, so the result can be shorter
    // than the selection.
    for (const MessageId message : services_.selection.AwaitMessages())
        if (Ref<FolderHandle> folder = services_.store.FindHandle(message.folder))
            places.push_back({folder, message.number});
    return places;
}

bool ProgramWindows::PickAddresses(const TUser* account, std::span<std::string> lists, std::size_t first) {
    return services_.interfaces.Get<AddressPicker>().SelectAddresses(ActiveOwner(), account, lists, first);
}

bool ProgramWindows::LoadGlyphs(const std::string& skin) {
    // Text that begins with '<' after trimming is the skin itself, anything else a path.
    if (!Trim(skin).starts_with('<')) return LoadSkin(skin);
    // This object has to live until LoadSkin has returned, as the file lies in its folder.
    const auto folder = platform::PrivateFolder::Make("velora-skin");
    return folder && PlainFiles().Replace(folder->Path() / "skin.xml", skin) &&
           LoadSkin(folder->Path() / "skin.xml");
}

Code ProgramWindows::ImportCertificate(const std::string& der) {
    MailRoots roots(smime_.Sources());
    // The qualifier is needed: inside the class the bare name would find this method and not the
    // free function.
    return plugins::ImportCertificate(environment_, smime_, der,
                                      [&] { return ShowTrustQuestion(der, roots); });
}

Held<kvx::IKVXCrypto> ProgramWindows::GetCrypto() { return MakeCrypto(environment_, smime_); }

}
