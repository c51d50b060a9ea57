#include "imap/ui/Banner.h"

#include <QLabel>
#include <QPointer>
#include <QVBoxLayout>

#include "imap/ui/TextNames.h"
#include "net/Wait.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/shell/AccountWindows.h"

namespace mailer::imap {

void FollowSteps(TImapCmdTask& task, platform::RequestQueue& mainQueue, QWidget& window,
                 std::function<void(const QString&)> show) {
    task.onStep = [&mainQueue, alive = QPointer(&window), show = std::move(show)](const std::string& line) {
        mainQueue.Post([alive, show, line] {
            if (alive) show(QString::fromStdString(line).simplified());
        });
    };
}

TImapBanner::TImapBanner(QWidget* owner)
    : QDialog(owner, Qt::Dialog | Qt::FramelessWindowHint),
      caption_(MakeLiteralLabel(Lng(NamedText::ImapPleaseWait))),
      outcome_(net::AbortError()) {
    setObjectName("ImapBanner");
    setWindowTitle(caption_->text());
    setProperty(kWaitsForServer, true);
    caption_->setObjectName("lbCaption");
    caption_->setWordWrap(true);
    caption_->setFrameShape(QFrame::StyledPanel);
    caption_->setMargin(16);
    caption_->setMinimumWidth(360);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSizeConstraint(QLayout::SetFixedSize);
    layout->addWidget(caption_);
}

Status TImapBanner::RunTask(ImapService& service, const TUser& account, const TreeTask& task,
                            platform::RequestQueue& mainQueue, QWidget* owner) {
    const QPointer banner = new TImapBanner(owner);
    FollowSteps(*task, mainQueue, *banner, [banner](const QString& line) {
        banner->caption_->setText((banner->lines_ += line).join(u'\n'));
    });
    service.Run(account, task, [banner](const Status& outcome) {
        if (!banner) return;
        banner->outcome_ = outcome;
        banner->accept();
    });
    banner->exec();
    task->Cancel();
    const Status outcome = banner ? banner->outcome_ : net::AbortError();
    delete banner;
    return outcome;
}

}
