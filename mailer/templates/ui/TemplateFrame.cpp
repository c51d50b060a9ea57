#include "templates/ui/TemplateFrame.h"

#include <QVBoxLayout>

#include "editctl/view/PlainEd.h"

namespace mailer::templates {

TFr_Template::TFr_Template(Services&, QWidget* parent) : QWidget(parent), editor_(new editctl::TPlainEdW) {
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(editor_);
    setFocusProxy(editor_);
    connect(editor_, &editctl::TPlainEdW::Changed, this, &TFr_Template::Changed);
}

void TFr_Template::SetText(const std::string& text) {
    const QSignalBlocker quiet(this);
    editor_->SetText(QString::fromStdString(text));
}

std::string TFr_Template::GetText() const { return editor_->GetText().toStdString(); }

bool TFr_Template::IsModified() const { return editor_->GetModified(); }

void TFr_Template::SetModified(bool modified) { editor_->SetModified(modified); }

}
