#include "message/text/TextSettings.h"

#include <atomic>

namespace mailer {
namespace {

std::atomic<std::size_t> wrapColumn{TextSettings().wrapColumn};
std::atomic<std::size_t> quotePosition{TextSettings().quotePosition};
std::atomic<bool> smartWrapQuotes{TextSettings().smartWrapQuotes};

}

TextSettings GetTextSettings() {
    return {.wrapColumn = wrapColumn, .quotePosition = quotePosition, .smartWrapQuotes = smartWrapQuotes};
}

void SetTextSettings(const TextSettings& settings) {
    wrapColumn = settings.wrapColumn;
    quotePosition = settings.quotePosition;
    smartWrapQuotes = settings.smartWrapQuotes;
}

}
