#include "editctl/buffer/RegexScan.h"

#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

#include <vector>

#include "core/Texts.h"
#include "editctl/buffer/TextNames.h"
#include "message/text/CodePoints.h"

namespace mailer::editctl {

namespace {

// The clock is read after this many steps of the matcher or characters passed.
constexpr std::size_t kWorkBetweenChecks = 16384;
constexpr std::size_t kStackLimit = 32 << 20;

template <class T>
using Owned = std::unique_ptr<T, void (*)(T*)>;

}

struct RegexScan::State {
    Owned<pcre2_code> code{nullptr, pcre2_code_free};
    Owned<pcre2_match_data> match{nullptr, pcre2_match_data_free};
    Owned<pcre2_match_context> context{pcre2_match_context_create(nullptr), pcre2_match_context_free};
    Owned<pcre2_jit_stack> stack{pcre2_jit_stack_create(32 << 10, kStackLimit, nullptr),
                                 pcre2_jit_stack_free};
    std::string failure;
    std::chrono::steady_clock::time_point deadline;
    std::size_t work = 0, position = 0;

    // PCRE2 calls this before every item of the pattern.
    static int CheckTime(pcre2_callout_block* block, void* data) {
        State& state = *static_cast<State*>(data);
        const std::size_t now = block->current_position, before = std::exchange(state.position, now);
        state.work += 1 + std::max(now, before) - std::min(now, before);
        if (state.work < kWorkBetweenChecks) return 0;
        state.work = 0;
        return std::chrono::steady_clock::now() < state.deadline ? 0 : PCRE2_ERROR_CALLOUT;
    }
};

RegexScan::RegexScan(std::string_view pattern, bool caseSensitive, std::chrono::milliseconds timeLimit)
    : state_(std::make_unique<State>()) {
    const std::uint32_t options = PCRE2_UTF | PCRE2_UCP | PCRE2_MULTILINE | PCRE2_AUTO_CALLOUT |
                                  PCRE2_NEVER_BACKSLASH_C | (caseSensitive ? 0 : PCRE2_CASELESS);
    int error = 0;
    PCRE2_SIZE offset = 0;
    state_->code.reset(pcre2_compile(reinterpret_cast<PCRE2_SPTR>(pattern.data()), pattern.size(), options,
                                     &error, &offset, nullptr));
    if (!state_->code) {
        char text[256] = "";
        pcre2_get_error_message(error, reinterpret_cast<PCRE2_UCHAR*>(text), sizeof text);
        state_->failure = text;
        return;
    }
    pcre2_jit_compile(state_->code.get(), PCRE2_JIT_COMPLETE);
    state_->match.reset(pcre2_match_data_create_from_pattern(state_->code.get(), nullptr));
    pcre2_jit_stack_assign(state_->context.get(), nullptr, state_->stack.get());
    pcre2_set_heap_limit(state_->context.get(), kStackLimit >> 10);
    pcre2_set_callout(state_->context.get(), State::CheckTime, state_.get());
    state_->deadline = std::chrono::steady_clock::now() + timeLimit;
}

RegexScan::~RegexScan() = default;

Status RegexScan::Scan(std::string_view text, const Found& found) {
    if (!state_->code)
        return Error(ErrorKind::Invalid, FormatText(NamedText::SearchPatternInvalid, state_->failure));
    const PCRE2_SIZE* offsets = pcre2_get_ovector_pointer(state_->match.get());
    std::vector<std::string_view> groups;
    std::uint32_t options = 0; // the first call checks that the text is valid
    for (std::size_t start = 0; start <= text.size();) {
        const int count =
            pcre2_match(state_->code.get(), reinterpret_cast<PCRE2_SPTR>(text.data()), text.size(), start,
                        options, state_->match.get(), state_->context.get());
        if (count == PCRE2_ERROR_NOMATCH) break;
        if (count <= 0 || offsets[0] < start || offsets[1] < offsets[0])
            return Error(ErrorKind::TimedOut, GetLng(NamedText::SearchTookTooLong));
        groups.assign(count, {});
        for (int i = 0; i < count; ++i)
            if (offsets[2 * i] != PCRE2_UNSET)
                groups[i] = text.substr(offsets[2 * i], offsets[2 * i + 1] - offsets[2 * i]);
        options = PCRE2_NO_UTF_CHECK;
        if (found(groups)) {
            start = offsets[1];
            if (groups[0].empty()) options |= PCRE2_NOTEMPTY_ATSTART;
        } else {
            start = std::max(offsets[0] + 1, SkipCodePoints(text, offsets[0], 1));
        }
    }
    return {};
}

}
