#include "filters/ui/ScreenSaver.h"

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusReply>

namespace mailer::filters {

namespace {

constexpr std::chrono::seconds kAnswerLifetime{3};
constexpr int kTimeoutMs = 300;

bool AskDesktop() {
    for (const char* service : {"org.freedesktop.ScreenSaver", "org.gnome.ScreenSaver",
                                "org.cinnamon.ScreenSaver", "org.mate.ScreenSaver", "org.xfce.ScreenSaver"}) {
        const QString path = "/" + QString(service).replace('.', '/');
        QDBusMessage question = QDBusMessage::createMethodCall(service, path, service, "GetActive");
        question.setAutoStartService(false);
        const QDBusReply<bool> answer =
            QDBusConnection::sessionBus().call(question, QDBus::Block, kTimeoutMs);
        if (answer.isValid()) return answer.value();
    }
    return false;
}

}

bool ScreenSaver::IsActive() {
    {
        const std::lock_guard lock(mutex_);
        if (clock_.Steady() < validUntil_) return isActive_;
    }
    const bool isActive = AskDesktop();
    const std::lock_guard lock(mutex_);
    validUntil_ = clock_.Steady() + kAnswerLifetime;
    return isActive_ = isActive;
}

}
