#pragma once

#include "core/platform/Thread.h"
#include "ui/shell/Feature.h"
#include "ui/shell/Services.h"

namespace mailer::editor {

// Makes the rich editor kinds and the driver "html" available, and removes pictures that no template names.
class HtmlEditorFeature final : public Feature {
public:
    explicit HtmlEditorFeature(Services& services);
    ~HtmlEditorFeature() override;

    void Begin() override;
    void StopThreads() override { cleaner_ = {}; }

private:
    Services& services_;
    std::shared_ptr<void> backup_;
    platform::Thread cleaner_;
};

}
