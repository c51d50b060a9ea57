#include "templates/ui/PreviewOptions.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QClipboard>
#include <QComboBox>
#include <QFormLayout>
#include <QGuiApplication>
#include <QHBoxLayout>
#include <QPushButton>
#include <QRadioButton>

#include "message/charsets/CharsetNames.h"
#include "store/config/Settings.h"
#include "templates/ui/PreviewTemplate.h"
#include "templates/ui/TextNames.h"
#include "ui/base/Lng.h"
#include "ui/shell/Services.h"

namespace mailer::templates {
namespace {

struct Switch {
    const char* name;
    TextId caption;
    const char* macro;
    std::optional<bool> MessageOptions::* option;
};
constexpr Switch kSwitches[] = {
    {"cbRRQ", NamedText::TplConfirmReceipt, "RcptConfirm", &MessageOptions::askReceipt},
    {"cbRCR", NamedText::TplConfirmReading, "ReadConfirm", &MessageOptions::askReadingConfirmation},
    {"cbSign", NamedText::TplSign, "SignComplete", &MessageOptions::sign},
    {"cbEncrypt", NamedText::TplEncrypt, "EncryptComplete", &MessageOptions::encrypt},
    {"cbUseSMIME", NamedText::TplUseSmime, "UseSMIME", &MessageOptions::useSmime},
    {"cbUsePGP", NamedText::TplUsePgp, "UsePGP", &MessageOptions::useOpenPgp},
    {"cbSplit", NamedText::TplSplit, "Split", &MessageOptions::split},
};

struct PgpMimeChoice {
    const char* name;
    TextId caption;
    const char* macro;
    TemplateEditor::PgpMime mode;
};
constexpr PgpMimeChoice kPgpMimeChoices[] = {
    {"cbPGPMIMEauto", NamedText::TplPgpMimeAuto, "%AutoPGPMime", TemplateEditor::PgpMime::Auto},
    {"cbPGPMIMEon", NamedText::TplPgpMimeOn, "%PGPMime", TemplateEditor::PgpMime::On},
    {"cbPGPMIMEoff", NamedText::TplPgpMimeOff, "%NoPGPMime", TemplateEditor::PgpMime::Off},
};

struct PriorityChoice {
    TextId caption;
    const char* parameter;
    int value;
};
constexpr PriorityChoice kPriorities[] = {
    {Text::Normal, "Normal", 0}, {Text::High, "High", 10}, {Text::Low, "Low", -10}};

// The data of an entry is the parameter of the box's macro.
void Select(QComboBox& box, const std::string& parameter) {
    const QString data = QString::fromStdString(parameter);
    if (!data.isEmpty() && box.findData(data) < 0) box.addItem(data, data);
    box.setCurrentIndex(data.isEmpty() ? 0 : box.findData(data));
}

}

PreviewOptions::PreviewOptions(Services& services) : pgpMime_(new QButtonGroup(this)) {
    setObjectName("tsOptions");
    auto* form = new QFormLayout(this);
    const auto addBox = [&](const char* name, TextId caption) {
        auto* box = new QComboBox;
        box->setObjectName(name);
        box->addItem(Lng(NamedText::TplNoChange));
        form->addRow(Lng(caption), box);
        return box;
    };
    account_ = addBox("cbUser", NamedText::TplActiveAccount);
    for (const Ref<TUser>& account : services.store.Accounts().All())
        if (const QString name = QString::fromStdString(account->GetName()); account->IsAccessible())
            account_->addItem(name, name);
    charset_ = addBox("cbCharset", NamedText::TplCharset);
    for (const CharsetMenuItem& item : BuildCharsetMenuList(services.settings.Get<"XLT/Displayed">()))
        if (item.charset && item.charset->IsAvailable())
            charset_->addItem(QString::fromStdString(item.text),
                              QString::fromStdString(item.charset->Name()));
    priority_ = addBox("cbPriority", NamedText::TplPriority);
    for (const PriorityChoice& each : kPriorities)
        priority_->addItem(Lng(each.caption), QString(each.parameter));

    for (const Switch& each : kSwitches) {
        auto* box = switches_.emplace_back(new QCheckBox(Lng(each.caption)));
        box->setObjectName(each.name);
        box->setTristate();
        form->addRow(QString(), box);
    }
    auto* modes = new QHBoxLayout;
    for (const PgpMimeChoice& each : kPgpMimeChoices) {
        auto* button = new QRadioButton(Lng(each.caption));
        button->setObjectName(each.name);
        pgpMime_->addButton(button, static_cast<int>(each.mode));
        modes->addWidget(button);
    }
    modes->addStretch();
    form->addRow(Lng(NamedText::TplPgpMimeMode), modes);

    auto* copy = new QPushButton(Lng(NamedText::TplCopyAsMacros));
    copy->setObjectName("bCopy");
    copy->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    form->addRow(QString(), copy);
    connect(copy, &QPushButton::clicked, this,
            [this] { QGuiApplication::clipboard()->setText(QString::fromStdString(GetMacros())); });
}

void PreviewOptions::Show(const TPreviewTemplate& processor) {
    const MessageOptions& options = processor.state.options;
    Select(*account_, processor.chosenAccount ? processor.chosenAccount->GetName() : "");
    const Charset* charset = processor.state.charset.empty() ? nullptr : FindCharset(processor.state.charset);
    Select(*charset_, charset && charset->IsAvailable() ? charset->Name() : "");
    const auto priority = std::ranges::find(kPriorities, options.priority, &PriorityChoice::value);
    Select(*priority_, priority == std::end(kPriorities) ? "" : priority->parameter);

    for (std::size_t i = 0; i < switches_.size(); ++i) {
        const std::optional<bool> value = options.*kSwitches[i].option;
        switches_[i]->setCheckState(!value ? Qt::PartiallyChecked : *value ? Qt::Checked : Qt::Unchecked);
    }
    pgpMime_->setExclusive(false);
    for (const PgpMimeChoice& each : kPgpMimeChoices)
        pgpMime_->button(static_cast<int>(each.mode))->setChecked(processor.pgpMime == each.mode);
    pgpMime_->setExclusive(true);
}

std::string PreviewOptions::GetMacros() const {
    std::vector<std::string> macros;
    for (const auto& [macro, box] :
         {std::pair{"%Account=", account_}, {"%Charset=", charset_}, {"%Priority=", priority_}})
        if (box->currentIndex() > 0)
            macros.push_back(macro + QuoteParameter(box->currentData().toString().toStdString()));
    for (std::size_t i = 0; i < switches_.size(); ++i)
        if (const Qt::CheckState state = switches_[i]->checkState(); state != Qt::PartiallyChecked)
            macros.push_back((state == Qt::Checked ? "%" : "%No") + std::string(kSwitches[i].macro));
    for (const PgpMimeChoice& each : kPgpMimeChoices)
        if (pgpMime_->checkedId() == static_cast<int>(each.mode)) macros.emplace_back(each.macro);
    return JoinMacros(macros);
}

}
