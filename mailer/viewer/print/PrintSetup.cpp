/*
 * Builds the tabs of the dialog and turns their state back into print settings. The margins and
 * their unit are written to the dialog's own copy as the user edits them, while the profile, the
 * page number controls and the template are read only when GetSettings is called. Margins are held
 * in inches whatever unit is shown, so changing the unit only redraws them. The printer button is
 * different: it changes the shared PrinterChoice directly, and cancelling this dialog does not
 * undo that.
 */
#include "viewer/print/PrintSetup.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QFormLayout>
#include <QLabel>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QTabWidget>

#include "settings/preferences/PageSection.h"
#include "store/config/ColorGroups.h"
#include "store/config/ConfigDB.h"
#include "store/config/Settings.h"
#include "templates/ui/TemplateFrame.h"
#include "ui/base/Colors.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/pages/Rows.h"
#include "ui/pages/SettingsPage.h"
#include "ui/shell/Preferences.h"
#include "ui/shell/Services.h"
#include "ui/widgets/ChoiceButtons.h"
#include "viewer/print/PrinterChoice.h"
#include "viewer/print/TextNames.h"

namespace mailer::viewer {
namespace {

namespace P = PrintProperty;
using namespace rows;

// The limit applies to the number in the box, whichever unit is shown.
constexpr double kMillimetresPerInch = 25.4, kMaxShownMargin = 99.99;

// The index of a row is also the index of its box in margins_, so the table needs as many rows as
// that array. The order is left, right, top, bottom, which is not the order of QMarginsF.
constexpr struct {
    const char* name;
    TextId caption;
    const Property<double>& property;
} kMargins[] = {{"eLeft", NamedText::SetupLeft, P::MarginLeft},
                {"eRight", NamedText::SetupRight, P::MarginRight},
                {"eTop", NamedText::SetupTop, P::MarginTop},
                {"eBottom", NamedText::SetupBottom, P::MarginBottom}};

constexpr TextId kAlignments[] = {NamedText::SetupAlignLeft, NamedText::SetupAlignCentre,
                                  NamedText::SetupAlignRight};
// Paired by position with kAlignments, so both must be changed together.
constexpr std::int32_t kAlignmentValues[] = {P::kAlignLeft, P::kAlignCentre, P::kAlignRight};
constexpr TextId kLocations[] = {NamedText::SetupAtTop, NamedText::SetupAtBottom};
// The property is a yes or no for the top, so the first choice stores 1 and the second 0.
constexpr std::int32_t kLocationValues[] = {true, false};
constexpr auto kFontDetails = PropertyTable(P::PgNumSize, P::PgNumStyle);
// Rows refer to the check box that governs them by its name, and the template memo hangs on
// cbNUseTemplate, which itself hangs on cbNumbers. MakeNumbersPage and ShowSample also look up
// controls by these names, so a renamed row must be changed there too.
constexpr PageRow kNumberRows[] = {
    Check("cbNumbers", NamedText::SetupNumbers, P::Numbers),
    Under("cbNumbers",
          Combo("rgNAlign", NamedText::SetupAlignment, P::PgNumAlign, kAlignments, kAlignmentValues)),
    Under("cbNumbers",
          Combo("rgNumTop", NamedText::SetupLocation, P::PgNumOnTop, kLocations, kLocationValues)),
    {.kind = PageRow::Font,
     .name = "bHeadFont",
     .caption = NamedText::SetupFont,
     .property = PropertyInfo(P::PgNumFont),
     .more = kFontDetails,
     .dependsOn = "cbNumbers"},
    Beside("cbNumbers", Bound(PageRow::Color, "bHeadColor", {}, P::PgNumColor)),
    Under("cbNumbers", Check("cbNUseTemplate", NamedText::SetupUseTemplate, P::PgNumUseTemplate)),
    Under("cbNUseTemplate", Bound(PageRow::Memo, "eNTemplate", {}, P::PgNumTemplate)),
    Under("cbNumbers", Plain(PageRow::Note, "lNumberSample", NamedText::SetupSample)),
};

double UnitsPerInch(const TMsgPrintControl& settings) {
    return settings.Get(P::Units) == P::kInches ? 1 : kMillimetresPerInch;
}

}

TMsgPrintSetup::TMsgPrintSetup(Services& services, PrinterChoice& printer, const TMsgPrintControl& settings,
                               bool showsTemplate, QWidget* owner)
    : OkCancelDialog(owner, "MsgPrintSetup", Lng(NamedText::PrintSetupCaption)),
      services_(services),
      settings_(settings) {
    auto* book = new QTabWidget;
    book->setObjectName("Book");
    book->addTab(MakeGeneralPage(printer), Lng(NamedText::SetupGeneral));
    // Without this tab template_ stays null, which GetSettings checks before it reads the text.
    if (showsTemplate) {
        template_ = new templates::TFr_Template(services, book, templates::TFr_Template::Formats::PlainOnly);
        template_->setObjectName("TplFrame");
        template_->SetText(settings.GetTemplate());
        book->addTab(template_, Lng(NamedText::SetupTemplate));
    }
    book->addTab(MakeNumbersPage(), Lng(NamedText::SetupPageNumbers));
    Add(book, 1);
    preferences::AddHelpButton(*this, services);
    resize(720, 460);
    const Settings& stored = services.settings;
    const QRect place(stored.Get<"PrnSetupPosX">(), stored.Get<"PrnSetupPosY">(),
                      stored.Get<"PrnSetupPosW">(), stored.Get<"PrnSetupPosH">());
    // A stored width or height of zero or less makes the rectangle empty, and the size set above
    // then stands.
    if (!place.isEmpty()) PlaceFormOnScreen(*this, place);
}

// The place is saved here rather than on OK, so it is kept after Cancel too.
TMsgPrintSetup::~TMsgPrintSetup() {
    const QRect place = PlaceOfForm(*this);
    services_.settings.Set<"PrnSetupPosX">(place.x());
    services_.settings.Set<"PrnSetupPosY">(place.y());
    services_.settings.Set<"PrnSetupPosW">(place.width());
    services_.settings.Set<"PrnSetupPosH">(place.height());
}

QWidget* TMsgPrintSetup::MakeGeneralPage(PrinterChoice& printer) {
    auto* page = new QWidget;
    page->setObjectName("tsMain");
    auto* form = new QFormLayout(page);
    // The first control becomes the buddy of the label, which takes the shortcut key, so the list
    // must not be empty.
    const auto addLine = [form](const QString& caption, std::initializer_list<QWidget*> controls) {
        auto* line = new QHBoxLayout;
        for (QWidget* control : controls) line->addWidget(control);
        line->addStretch();
        auto* label = new QLabel(caption);
        label->setBuddy(*controls.begin());
        form->addRow(label, line);
    };
    const auto makeButton = [this](const char* name, TextId caption, std::function<void()> run) {
        auto* button = new QPushButton(Lng(caption));
        button->setObjectName(name);
        // Push buttons in a dialog are auto-default in Qt, so Enter could otherwise press this one
        // instead of OK.
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, this, std::move(run));
        return button;
    };
    const auto makeUnit = [this](const char* name, TextId caption, std::int32_t unit) {
        auto* radio = new QRadioButton(Lng(caption));
        radio->setObjectName(name);
        // Comparing both sides with kInches checks exactly one of the two buttons, even if the
        // stored unit is neither value.
        radio->setChecked((settings_.Get(P::Units) == P::kInches) == (unit == P::kInches));
        connect(radio, &QRadioButton::clicked, this, [this, unit] {
            // The unit must be set first, because ShowMargins converts with it. The stored inches
            // do not change.
            settings_.Set(P::Units, unit);
            ShowMargins();
        });
        return radio;
    };

    auto* heading = new QLabel(Lng(NamedText::SetupMargins));
    heading->setObjectName("gbMargins");
    heading->setFont(FontChoice{.style = FontStyle::Bold}.AppliedTo(font()));
    form->addRow(heading);
    for (std::size_t i = 0; i < margins_.size(); ++i) {
        QDoubleSpinBox* edit = margins_[i] = new QDoubleSpinBox;
        edit->setObjectName(kMargins[i].name);
        edit->setMaximum(kMaxShownMargin);
        // Converts back to inches with the unit in force at that moment: 25.4 in millimetres is
        // stored as 1.
        connect(edit, &QDoubleSpinBox::valueChanged, this, [this, i](double value) {
            settings_.Set(kMargins[i].property, value / UnitsPerInch(settings_));
        });
        addLine(Lng(kMargins[i].caption), {edit});
    }
    addLine(Lng(NamedText::SetupUnits),
            {makeUnit("rbInches", NamedText::SetupInches, P::kInches),
             makeUnit("rbMillimeters", NamedText::SetupMillimetres, P::kMillimetres)});
    // Called after the loop because it fills all four boxes, which must exist by then.
    ShowMargins();

    form->addItem(new QSpacerItem(0, fontMetrics().height()));
    profiles_ = new QComboBox;
    profiles_->setObjectName("cbVProfile");
    FillProfiles(settings_.Get(P::ViewerProfile));
    auto* preferences = services_.interfaces.Find<Preferences>();
    QPushButton* editProfiles = makeButton("SpTBXButton1", NamedText::SetupProfiles, [this, preferences] {
        preferences->ExecuteGlobalPrefs(PreferencePage::Profiles, this);
        // The user may have added, renamed or removed profiles. The chosen number is read before
        // the list is cleared, so the choice survives if its profile does.
        FillProfiles(profiles_->currentData().toInt());
    });
    // The pointer is null if no Preferences interface was found; the disabled button then keeps
    // the handler above from using it.
    editProfiles->setEnabled(preferences);
    addLine(Lng(NamedText::SetupUseProfile), {profiles_, editProfiles});
    // The handler keeps a reference, so the PrinterChoice must outlive this dialog.
    addLine({}, {makeButton("bSetupPrn", NamedText::SetupPrinter,
                            [this, &printer] { printer.RunPrinterSetup(this); })});
    return page;
}

void TMsgPrintSetup::ShowMargins() {
    for (std::size_t i = 0; i < margins_.size(); ++i) {
        // The boxes round what they show. Without the blocker a margin of 0.33 inches, shown as
        // 8.4 millimetres, would be written back as about 0.3307 just by changing the unit.
        const QSignalBlocker quiet(margins_[i]);
        const bool isInches = settings_.Get(P::Units) == P::kInches;
        // Set before the value, because setValue rounds to the number of decimals then in force.
        margins_[i]->setDecimals(isInches ? 2 : 1);
        margins_[i]->setSingleStep(isInches ? 0.1 : 1);
        margins_[i]->setValue(settings_.Get(kMargins[i].property) * UnitsPerInch(settings_));
    }
}

void TMsgPrintSetup::FillProfiles(std::int32_t chosen) {
    profiles_->clear();
    profiles_->addItem(Lng(Text::CurrentProfile), P::kCurrentProfile);
    profiles_->addItem(Lng(Text::GenericProfileChoice), 0);
    for (const TMsgViewerProfile* profile : services_.config.All<TMsgViewerProfile>()) {
        const auto id = static_cast<std::int32_t>(profile->StorageId());
        const std::string name = profile->Get(TMsgViewerProfile::kName);
        // A profile without a name is listed by its number, so that several of them can be told
        // apart.
        profiles_->addItem(
            name.empty() ? Lng(NamedText::SetupUnnamedProfile, id) : QString::fromStdString(name), id);
    }
    // findData returns -1 for a profile that no longer exists, and the choice then falls back to
    // the first entry, the current profile.
    profiles_->setCurrentIndex(std::max(profiles_->findData(chosen), 0));
}

QWidget* TMsgPrintSetup::MakeNumbersPage() {
    numbers_ = new SettingsPage("tsPageNumbers", kNumberRows, services_.secrets);
    numbers_->Fill(settings_);
    numbers_->Get<QPlainTextEdit>("eNTemplate").setLineWrapMode(QPlainTextEdit::NoWrap);
    auto& sample = numbers_->Get<QLabel>("lNumberSample");
    sample.setAlignment(Qt::AlignCenter);
    sample.setMargin(8);
    sample.setAutoFillBackground(true);
    connect(numbers_, &SettingsPage::Changed, this, &TMsgPrintSetup::ShowSample);
    // Changed is connected only after Fill, so the first sample has to be drawn by hand.
    ShowSample();
    return numbers_;
}

void TMsgPrintSetup::ShowSample() {
    auto& sample = numbers_->Get<QLabel>("lNumberSample");
    // The font and colour come from the controls, because settings_ does not follow this page
    // while the user edits it.
    sample.setFont(numbers_->Get<FontButton>("bHeadFont").Choice().AppliedTo(font()));
    const QColor colour = numbers_->Get<ColorButton>("bHeadColor").Color();
    QPalette paper;
    // The sample imitates paper, so its background is white whatever the colours of the program
    // are.
    paper.setColor(QPalette::Window, Qt::white);
    paper.setColor(QPalette::WindowText, colour.isValid() ? colour : Qt::black);
    // Must come after the calls without a group, which set the colour for every group and would
    // overwrite the gray.
    paper.setColor(QPalette::Disabled, QPalette::WindowText, Qt::gray);
    sample.setBackgroundRole(QPalette::Window);
    sample.setForegroundRole(QPalette::WindowText);
    sample.setPalette(paper);
}

TMsgPrintControl TMsgPrintSetup::GetSettings() const {
    // Works on another copy, so a call leaves the dialog's state as it was and may be repeated.
    TMsgPrintControl settings = settings_;
    numbers_->Store(settings);
    settings.Set(P::ViewerProfile, profiles_->currentData().toInt());
    // An untouched template is not written back, so its stored text stays exactly as it was.
    if (template_ && template_->IsModified()) settings.SetTemplate(template_->GetText());
    return settings;
}

}
