#include "ui/controls/PresentCaptions.h"

namespace mailer {

PresentCaptions::PresentCaptions(TPropertyCollection& commands) : commands_(&commands) {
    commands.AddClient(this);
}

PresentCaptions::~PresentCaptions() {
    if (commands_) commands_->RemoveClient(this);
}

void PresentCaptions::Set(NameId command, std::string caption, const std::string& hint) {
    if (!hint.empty()) caption += '\n' + hint;
    std::string& present = captions_[command];
    if (present == caption) return;
    present = std::move(caption);
    if (TProperty* property = commands_ ? commands_->FindProperty(command) : nullptr)
        property->StateChanged(StateChange::List);
}

std::optional<std::string> PresentCaptions::TextOfValue(const TProperty& command) {
    const auto found = captions_.find(command.Id());
    return found == captions_.end() || found->second.empty() ? std::nullopt : std::optional(found->second);
}

}
