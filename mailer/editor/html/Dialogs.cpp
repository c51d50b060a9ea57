#include "editor/html/Dialogs.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QGuiApplication>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QRegularExpression>

#include "core/Texts.h"
#include "editor/html/TextNames.h"
#include "ui/base/Clipboard.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/widgets/ChoiceButtons.h"
#include "ui/widgets/SpinEdit.h"

namespace mailer::editor {

namespace {

// A dialog whose content is one column of labelled controls.
class FormDialog : public OkCancelDialog {
public:
    FormDialog(QWidget* owner, const char* name, TextId title) : OkCancelDialog(owner, name, Lng(title)) {
        Content().addLayout(form_);
        // The title is between an icon and three buttons.
        constexpr int kBesideTitle = 130;
        Content().addStrut(fontMetrics().horizontalAdvance(windowTitle()) * 5 / 4 + kBesideTitle);
    }

    template <class Control>
    Control& AddRow(const char* name, TextId label, Control* control) {
        control->setObjectName(QLatin1String(name));
        label ? form_->addRow(Lng(label), control) : form_->addRow(control);
        return *control;
    }
    void AddHeading(TextId text) {
        QLabel* heading = MakeLiteralLabel(Lng(text));
        QFont bold = heading->font();
        bold.setBold(true);
        heading->setFont(bold);
        form_->addRow(heading);
    }
    ColorButton& AddColor(const char* name, TextId label, const QColor& color) {
        ColorButton& button = AddRow(name, label, new ColorButton);
        button.SetColor(color);
        return button;
    }
    TXSpinEdit& AddNumber(const char* name, TextId label, int value, int lowest, int highest) {
        TXSpinEdit& field = AddRow(name, label, new TXSpinEdit);
        field.SetLimits(lowest, std::max(highest, value));
        field.setValue(value);
        return field;
    }
    // Opens where the user last left the dialog. `place` names it in the file.
    bool RunAtLastPlace(std::string_view place) {
        constexpr std::string_view kSection = "\\Other";
        LoadFormSizes(*this, kSection, {}, FormKeeps::Position, place);
        const bool isAccepted = Run();
        SaveFormSizes(*this, kSection, {}, FormKeeps::Position, place);
        return isAccepted;
    }

private:
    QFormLayout* const form_ = new QFormLayout;
};

class THtmlBkSetup final : public FormDialog {
public:
    THtmlBkSetup(QWidget* owner, BackgroundChoice choice)
        : FormDialog(owner, "HtmlBkSetup", NamedText::HeBackgroundCaption),
          picture_(std::move(choice.picture)),
          color_(AddColor("clColor", NamedText::HeColour, choice.color)),
          usesPicture_(AddRow("cbUseImage", {}, new QCheckBox(Lng(NamedText::HeUseImage)))) {
        QWidget& group = AddRow("gbImage", {}, new QWidget);
        group.setAccessibleName(Lng(NamedText::HeImage));
        preview_->setObjectName("pnImage");
        preview_->setFixedSize(kPreview);
        preview_->setFrameShape(QFrame::StyledPanel);
        preview_->setAlignment(Qt::AlignCenter);
        auto* side = new QVBoxLayout;
        const auto addButton = [&](const char* name, TextId caption, auto action) {
            auto* button = new QPushButton(Lng(caption));
            button->setObjectName(QLatin1String(name));
            button->setAutoDefault(false);
            connect(button, &QPushButton::clicked, this, action);
            side->addWidget(button);
        };
        addButton("bLoad", NamedText::HeLoad, [this] {
            if (std::optional<Picture> chosen = AskForPicture(this, Lng(Text::LoadPhoto)))
                ShowPicture(std::move(chosen));
        });
        addButton("bClear", NamedText::HeClear, [this] { ShowPicture({}); });
        side->addStretch();
        side->addWidget(MakeLiteralLabel(Lng(NamedText::HeStyle)));
        auto* fixed = new QRadioButton(Lng(NamedText::HeFixed));
        tiles_->setObjectName("rg_repeat");
        side->addWidget(tiles_);
        side->addWidget(fixed);
        auto* row = new QHBoxLayout(&group);
        row->addWidget(preview_);
        row->addLayout(side);

        (choice.isTiled ? tiles_ : fixed)->setChecked(true);
        usesPicture_.setChecked(picture_.has_value());
        group.setVisible(picture_.has_value());
        connect(&usesPicture_, &QCheckBox::toggled, &group, &QWidget::setVisible);
        layout()->setSizeConstraint(QLayout::SetFixedSize);
        ShowPicture(picture_);
    }

    BackgroundChoice GetValues() const {
        return {color_.Color(), usesPicture_.isChecked() ? picture_ : std::nullopt, tiles_->isChecked()};
    }

private:
    static constexpr QSize kPreview{220, 160};

    void ShowPicture(std::optional<Picture> picture) {
        picture_ = std::move(picture);
        const QImage image = picture_ ? picture_->Decode(kPreview) : QImage();
        image.isNull() ? preview_->setText(Lng(Text::NoImage))
                       : preview_->setPixmap(QPixmap::fromImage(image));
    }

    std::optional<Picture> picture_;
    ColorButton& color_;
    QCheckBox& usesPicture_;
    QLabel* const preview_ = MakeLiteralLabel({});
    QRadioButton* const tiles_ = new QRadioButton(Lng(NamedText::HeTiles));
};

QString AddressOnClipboard() {
    static const QRegularExpression kScheme("^[a-z0-9]{1,19}:");
    const QString text = ReadClipboardText();
    return text.size() > 3 && kScheme.match(text).hasMatch() ? text.section(u'\n', 0, 0).trimmed()
                                                             : QString();
}

}

std::optional<BackgroundChoice> AskForBackground(QWidget* owner, BackgroundChoice choice) {
    THtmlBkSetup dialog(owner, std::move(choice));
    return dialog.Run() ? std::optional(dialog.GetValues()) : std::nullopt;
}

std::optional<LinkChoice> AskForLink(QWidget* owner, const LinkChoice& link, const QStringList& names) {
    FormDialog dialog(owner, "Fm_UrlLink", NamedText::HeLinkCaption);
    QLineEdit& text = dialog.AddRow("txtText", NamedText::HeLinkText, new QLineEdit(link.text));
    QLineEdit& url = dialog.AddRow("txtUrl", NamedText::HeLinkUrl,
                                   new QLineEdit(link.url.isEmpty() ? AddressOnClipboard() : link.url));
    QLineEdit& name = dialog.AddRow("txtLink", NamedText::HeLinkName, new QLineEdit(link.name));
    QComboBox& places = dialog.AddRow("cb_InternalLinks", NamedText::HeInternalLinks, new QComboBox);
    text.setEnabled(link.text.isEmpty());
    url.selectAll();
    url.setMinimumWidth(url.fontMetrics().averageCharWidth() * 48);
    places.addItems(names);
    places.setEnabled(!names.isEmpty());
    places.setCurrentIndex(static_cast<int>(names.indexOf(link.name.mid(link.name.startsWith(u'#')))));
    QObject::connect(&places, &QComboBox::textActivated, &name,
                     [&](const QString& place) { name.setText(u'#' + place); });
    if (!dialog.Run()) return std::nullopt;

    LinkChoice chosen{text.text(), url.text().trimmed(), name.text().trimmed()};
    if (chosen.name.startsWith(u'#')) chosen.url = std::exchange(chosen.name, {});
    if (link.text.isEmpty() && chosen.text.isEmpty()) chosen.text = chosen.url;
    if (link.text.isEmpty() && chosen.url.isEmpty() && chosen.name.isEmpty())
        chosen.url = chosen.text.trimmed();
    return chosen;
}

std::optional<TableLook> AskForTableLook(QWidget* owner, const TableLook& look) {
    FormDialog dialog(owner, "HtmlTableProp", NamedText::HeTableCaption);
    dialog.AddHeading(NamedText::HeTable);
    ColorButton& fill = dialog.AddColor("cbTableColor", NamedText::HeFill, look.fill);
    TXSpinEdit& border = dialog.AddNumber("XSBorderWidth", NamedText::HeBorderWidth, look.border, 0, 10);
    ColorButton& borderColor =
        dialog.AddColor("cbTableBorderColor", NamedText::HeBorderColour, look.borderColor);
    TXSpinEdit& padding = dialog.AddNumber("XSPaddingWidth", NamedText::HePadding, look.padding, 0, 10);
    TXSpinEdit& spacing = dialog.AddNumber("XSSpacingWidth", NamedText::HeSpacing, look.spacing, 0, 100);
    dialog.AddHeading(NamedText::HeCells);
    TXSpinEdit& cellBorder =
        dialog.AddNumber("XSCellBorderWidth", NamedText::HeBorderWidth, look.cellBorder, 0, 100);
    ColorButton& cellColor =
        dialog.AddColor("cbCellBorderColor", NamedText::HeBorderColour, look.cellBorderColor);
    if (!dialog.RunAtLastPlace("TableProp")) return std::nullopt;
    return TableLook{.fill = fill.Color(),
                     .borderColor = borderColor.Color(),
                     .cellBorderColor = cellColor.Color(),
                     .border = border.Value(),
                     .padding = padding.Value(),
                     .spacing = spacing.Value(),
                     .cellBorder = cellBorder.Value()};
}

std::optional<QSize> AskForTableSize(QWidget* owner) {
    FormDialog dialog(owner, "InsertTable", NamedText::HeInsertTable);
    TXSpinEdit& columns = dialog.AddNumber("seColumns", NamedText::HeColumns, 2, 1, 50);
    TXSpinEdit& rows = dialog.AddNumber("seRows", NamedText::HeRows, 2, 1, 200);
    columns.selectAll();
    return dialog.RunAtLastPlace("TableInsert") ? std::optional(QSize(columns.Value(), rows.Value()))
                                                : std::nullopt;
}

std::optional<Picture> AskForPicture(QWidget* owner, const QString& title) {
    TOpenDialog dialog;
    dialog.title = title;
    dialog.filter = Lng(Text::PictureFilesJpgJpegGif);
    if (!dialog.Execute(owner)) return std::nullopt;
    if (std::optional<Picture> picture = PictureOfFile(dialog.fileName.toStdString());
        picture && !picture->IsTooLarge())
        return picture;
    ShowMessage(owner, Lng(NamedText::HeNoPicture, dialog.fileName), PromptIcon::Warning);
    return std::nullopt;
}

}
