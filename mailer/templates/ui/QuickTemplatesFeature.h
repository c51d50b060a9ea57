/*
 * Declares the feature that opens the quick template windows. It inherits the two interfaces it
 * offers privately, so callers reach those methods through Services::interfaces and not through
 * this class.
 */
#pragma once

#include <memory>

#include "templates/ui/TemplateFrame.h"
#include "ui/controls/CommandTable.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"
#include "ui/shell/TemplateWindows.h"

namespace mailer::templates {

class TQTemplatesEditor;

// Provides the template windows to other features, and owns the shared quick templates editor.
class QuickTemplatesFeature final : public Feature, private QuickTemplateWindows, private TemplateFrames {
public:
    explicit QuickTemplatesFeature(Services& services);
    // Defined in the source file, where TQTemplatesEditor is complete, as unique_ptr needs to
    // delete it.
    ~QuickTemplatesFeature() override;

    bool PrepareExit(bool mayAsk) override;

private:
    TFr_Template* CreateFrame(QWidget* parent) override { return new TFr_Template(services_, parent); }
    void EditQuickTemplates(const TUser& account, QWidget* owner) override;
    void NewTemplate(const TUser& account, const std::string& text) override;
    const TQTemplate* SelectQuickTemplate(QWidget* owner, const TUser& account,
                                          const std::string& startText) override;
    void QuickTemplatesChanged() override;

    static const Command<QuickTemplatesFeature> kCommands[];
    void Edit(TProperty&);
    TQTemplatesEditor& ShowEditor();

    Services& services_;
    std::unique_ptr<TQTemplatesEditor> editor_;
    CommandRunner<QuickTemplatesFeature> runner_;
    // Declared last and so destroyed first, while the editor and the runner still exist.
    Interfaces::Offer windowsOffer_, framesOffer_;
};

}
