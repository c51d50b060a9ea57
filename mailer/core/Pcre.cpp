#include "core/Pcre.h"

#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

#include <utility>

namespace mailer {

namespace {

// Enough for every sensible pattern on a long message, and well below a second.
constexpr std::uint32_t kMatchLimit = 1'000'000;
constexpr std::uint32_t kHeapLimitKiB = 65536;

constexpr std::pair<unsigned, std::uint32_t> kOptions[] = {
    {TPcre::Anchored, PCRE2_ANCHORED},
    {TPcre::Caseless, PCRE2_CASELESS},
    {TPcre::DollarEndOnly, PCRE2_DOLLAR_ENDONLY},
    {TPcre::DotAll, PCRE2_DOTALL},
    {TPcre::Extended, PCRE2_EXTENDED},
    {TPcre::MultiLine, PCRE2_MULTILINE},
    {TPcre::Ungreedy, PCRE2_UNGREEDY},
    {TPcre::Utf8, PCRE2_UTF | PCRE2_UCP | PCRE2_MATCH_INVALID_UTF},
};

}

struct TPcre::State {
    std::string pattern;
    unsigned options = 0;
    std::string failure;
    pcre2_code* code = nullptr;
    pcre2_match_data* match = nullptr;
    pcre2_match_context* context = pcre2_match_context_create(nullptr);
    std::string_view text;
    int groups = 0;

    State() {
        pcre2_set_match_limit(context, kMatchLimit);
        pcre2_set_heap_limit(context, kHeapLimitKiB);
    }
    ~State() {
        Free();
        pcre2_match_context_free(context);
    }
    void Free() {
        pcre2_match_data_free(std::exchange(match, nullptr));
        pcre2_code_free(std::exchange(code, nullptr));
        groups = 0;
    }
};

TPcre::TPcre() : state_(std::make_unique<State>()) { Compile(); }
TPcre::TPcre(std::string_view pattern, unsigned options) : state_(std::make_unique<State>()) {
    state_->pattern = pattern;
    state_->options = options;
    Compile();
}
TPcre::~TPcre() = default;
TPcre::TPcre(TPcre&&) noexcept = default;
TPcre& TPcre::operator=(TPcre&&) noexcept = default;

void TPcre::SetOptions(unsigned options) {
    if (state_->options == options) return;
    state_->options = options;
    Compile();
}

void TPcre::SetPattern(std::string_view pattern) {
    state_->pattern = pattern;
    Compile();
}

void TPcre::Compile() {
    state_->Free();
    state_->failure.clear();
    std::uint32_t flags = 0;
    for (const auto& [option, flag] : kOptions)
        if (state_->options & option) flags |= flag;
    int error = 0;
    PCRE2_SIZE at = 0;
    state_->code = pcre2_compile(reinterpret_cast<PCRE2_SPTR>(state_->pattern.data()), state_->pattern.size(),
                                 flags, &error, &at, nullptr);
    if (!state_->code) {
        char text[256] = "";
        pcre2_get_error_message(error, reinterpret_cast<PCRE2_UCHAR*>(text), sizeof text);
        state_->failure = std::string("Regexp is wrong: ") + text;
        return;
    }
    pcre2_jit_compile(state_->code, PCRE2_JIT_COMPLETE); // slower without it, but the same
    state_->match = pcre2_match_data_create_from_pattern(state_->code, nullptr);
}

Status TPcre::GetStatus() const {
    if (state_->failure.empty()) return {};
    return Error(ErrorKind::Invalid, state_->failure);
}

int TPcre::Match(std::string_view text, std::size_t start) {
    if (!state_->code) throw ERegExp(state_->failure);
    state_->text = text;
    const std::uint32_t flags = state_->options & NotEmpty ? PCRE2_NOTEMPTY : 0;
    const int groups = start > text.size()
                           ? 0
                           : pcre2_match(state_->code, reinterpret_cast<PCRE2_SPTR>(text.data()), text.size(),
                                         start, flags, state_->match, state_->context);
    return state_->groups = groups > 0 ? groups : 0;
}

std::string_view TPcre::GetMatch(int group) const {
    const std::size_t at = GetMatchPos(group);
    if (at == std::string_view::npos) return {};
    const PCRE2_SIZE* offsets = pcre2_get_ovector_pointer(state_->match);
    return offsets[2 * group + 1] < at ? std::string_view()
                                       : state_->text.substr(at, offsets[2 * group + 1] - at);
}

std::size_t TPcre::GetMatchPos(int group) const {
    if (group < 0 || group >= state_->groups) return std::string_view::npos;
    const PCRE2_SIZE at = pcre2_get_ovector_pointer(state_->match)[2 * group];
    return at == PCRE2_UNSET ? std::string_view::npos : at;
}

}
