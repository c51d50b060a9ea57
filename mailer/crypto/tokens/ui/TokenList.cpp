#include "crypto/tokens/ui/TokenList.h"

#include <QLabel>
#include <QListWidget>
#include <QPushButton>

#include "addrbook/ui/forms/Forms.h"
#include "crypto/tokens/ui/TextNames.h"

namespace mailer::tokens {

std::optional<Token> SelectToken(QWidget* owner, const QString& caption, const QString& text) {
    OkCancelDialog dialog(owner, "SelectToken", caption);
    auto* list = addrbook::Named<QListWidget>("lvTokens");
    list->setAccessibleName(Lng(NamedText::TokenList));
    auto* none = addrbook::MakeNote("lNone", Lng(NamedText::TokenNone));
    dialog.Add(addrbook::MakeNote("lText", text));
    dialog.Add(list, 1);
    dialog.Add(none);

    std::vector<Token> tokens;
    const auto fill = [&] {
        // The tokens are asked on another thread, because a reader may be slow.
        Result<std::vector<Token>> found = std::vector<Token>();
        const Status looked = addrbook::RunWithProgress(
            dialog.isVisible() ? &dialog : owner, NamedText::TokenLooking,
            [&](const addrbook::WorkControl& control) { return StatusOf(found = ListTokens(control.stop)); });
        if (!looked) return false;
        tokens = std::move(*found);
        list->clear();
        for (const Token& token : tokens)
            list->addItem(Lng(NamedText::TokenEntry, token.label, token.serial));
        list->setCurrentRow(0);
        none->setVisible(tokens.empty());
        dialog.OkButton().setEnabled(!tokens.empty());
        return true;
    };
    QObject::connect(list, &QListWidget::currentRowChanged, &dialog,
                     [&](int row) { dialog.OkButton().setEnabled(row >= 0); });
    QObject::connect(list, &QListWidget::itemDoubleClicked, &dialog, &QDialog::accept);
    dialog.AddButton("bRefresh", Lng(NamedText::TokenRefresh), fill);
    if (!fill()) return std::nullopt;
    list->setFocus();
    dialog.resize(440, 260);
    if (!dialog.Run() || list->currentRow() < 0) return std::nullopt;
    return tokens.at(static_cast<std::size_t>(list->currentRow()));
}

}
