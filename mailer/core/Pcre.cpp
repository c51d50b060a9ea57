/*
 * Compiles patterns with PCRE2 and runs searches under limits on steps, memory and processor time.
 * Match and Search both go through MatchBounded, which walks the text in windows of start
 * positions and checks a time budget before each. Match leaves its result in the State, where
 * GetMatch and GetMatchPos read it, so one object must not run Match on two threads at once.
 * Search makes its own match data and only reads the State.
 */
#include "core/Pcre.h"

#define PCRE2_CODE_UNIT_WIDTH 8
#include <pcre2.h>

#include <chrono>
#include <ctime>
#include <utility>

namespace mailer {

namespace {

// Enough for every sensible pattern on a long message, and well below a second.
constexpr std::uint32_t kMatchLimit = 1'000'000;
// PCRE2 counts this limit in kibibytes, so it is 64 MiB.
constexpr std::uint32_t kHeapLimitKiB = 65536;
constexpr std::uint32_t kDepthLimit = 250'000;

// The match limit starts again at every position of the text. A search therefore tries this many positions at
// a time, and gives up when it has used too much processor time in all.
constexpr std::size_t kPositionsPerStep = 256;
constexpr std::chrono::seconds kTimeLimit{2};

// Measures the processor time of the calling thread, so waiting for other threads costs nothing.
// It is asked only between two steps, so a step that has begun is bounded by the match limit
// alone.
class TimeBudget {
public:
    bool IsSpent() {
        // Reading the processor time is a system call, which quick searches are spared.
        const auto now = std::chrono::steady_clock::now();
        if (now < nextCheck_) return false;
        nextCheck_ = now + kCheckInterval;
        timespec time{};
        ::clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        const auto used = std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
        // The first reading, at least 20 ms after the start, becomes the baseline. What was used
        // before it is not counted.
        if (firstUsed_.count() < 0) firstUsed_ = used;
        return used - firstUsed_ > kTimeLimit;
    }

private:
    static constexpr std::chrono::milliseconds kCheckInterval{20};
    std::chrono::steady_clock::time_point nextCheck_ = std::chrono::steady_clock::now() + kCheckInterval;
    // Negative until the first reading.
    std::chrono::nanoseconds firstUsed_{-1};
};

// Each thread has its own context because MatchBounded changes the offset limit in it before every
// step.
pcre2_match_context* ThreadContext() {
    thread_local const auto context = [] {
        std::unique_ptr<pcre2_match_context, decltype(&pcre2_match_context_free)> made(
            pcre2_match_context_create(nullptr), pcre2_match_context_free);
        pcre2_set_match_limit(made.get(), kMatchLimit);
        pcre2_set_heap_limit(made.get(), kHeapLimitKiB);
        pcre2_set_depth_limit(made.get(), kDepthLimit);
        return made;
    }();
    return context.get();
}

// Returns what pcre2_match returns.
int MatchBounded(const pcre2_code* code, unsigned options, std::string_view text, std::size_t start,
                 pcre2_match_data* match) {
    // A start equal to the size is allowed: a pattern may match the empty text at the end.
    if (start > text.size()) return PCRE2_ERROR_NOMATCH;
    pcre2_match_context* context = ThreadContext();
    const std::uint32_t flags = options & TPcre::NotEmpty ? PCRE2_NOTEMPTY : 0;
    // An empty view may hold a null pointer, so PCRE2 gets a real address instead.
    const auto subject = reinterpret_cast<PCRE2_SPTR>(text.empty() ? "" : text.data());
    for (TimeBudget budget; !budget.IsSpent();) {
        std::size_t next = start + kPositionsPerStep;
        while (next < text.size() && (text[next] & 0xC0) == 0x80) ++next; // Never start inside a character.
        // An anchored search tries only `start`, so no further window follows.
        const bool isLast = next >= text.size() || (options & TPcre::Anchored);
        // The limit is the last position where a match may start: from 0, the first step tries 0
        // to 255 and the second begins at 256.
        pcre2_set_offset_limit(context, isLast ? PCRE2_UNSET : next - 1);
        // The whole text is passed at every step, so lookbehinds see what is before `start`, and a
        // match may run on beyond the window.
        int result = pcre2_match(code, subject, text.size(), start, flags, match, context);
        if (result == PCRE2_ERROR_JIT_STACKLIMIT) // The interpreter keeps its frames on the heap.
            result = pcre2_match(code, subject, text.size(), start, flags | PCRE2_NO_JIT, match, context);
        if (result != PCRE2_ERROR_NOMATCH || isLast) return result;
        start = next;
    }
    // Out of time: Match turns this into no match, and Search into an error of kind TimedOut.
    return PCRE2_ERROR_MATCHLIMIT;
}

std::string_view GroupOf(pcre2_match_data* match, int group, std::string_view text) {
    const PCRE2_SIZE* offsets = pcre2_get_ovector_pointer(match) + 2 * group;
    // With \K in a lookahead, a match can end before it starts, and the length below would wrap
    // around.
    if (offsets[0] == PCRE2_UNSET || offsets[1] < offsets[0]) return {};
    return text.substr(offsets[0], offsets[1] - offsets[0]);
}

// NotEmpty is absent because PCRE2 takes it when matching, not when compiling; MatchBounded passes
// it on.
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
    std::string_view text;
    // How many groups of `match` may be read. It is 0 after a failed search, which keeps the
    // getters away from old offsets.
    int groups = 0;

    ~State() { Free(); }
    // Leaves null pointers behind, so it can run before each compilation and again in the
    // destructor.
    void Free() {
        pcre2_match_data_free(std::exchange(match, nullptr));
        pcre2_code_free(std::exchange(code, nullptr));
        groups = 0;
    }
};

TPcre::TPcre(std::string_view pattern, unsigned options) : state_(std::make_unique<State>()) {
    state_->pattern = pattern;
    state_->options = options;
    Compile();
}
// These are defined here because unique_ptr needs the complete State to delete it. An object that
// was moved from has no State and may only be destroyed or assigned to.
TPcre::~TPcre() = default;
TPcre::TPcre(TPcre&&) noexcept = default;
TPcre& TPcre::operator=(TPcre&&) noexcept = default;

void TPcre::Compile() {
    state_->Free();
    state_->failure.clear();
    // Without this flag, PCRE2 refuses to match with the offset limit that MatchBounded sets.
    std::uint32_t flags = PCRE2_USE_OFFSET_LIMIT;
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
    const int groups = MatchBounded(state_->code, state_->options, text, start, state_->match);
    // PCRE2 returns the highest group that took part, plus one. For (a)|(b) on the text a that is
    // 2, so group 2 counts as out of range. Errors are negative and become 0.
    return state_->groups = groups > 0 ? groups : 0;
}

Result<std::vector<std::string_view>> TPcre::Search(std::string_view text) const {
    if (!state_->code) return GetStatus().error();
    // Separate match data for each call is what lets several threads search with one object.
    const std::unique_ptr<pcre2_match_data, decltype(&pcre2_match_data_free)> match(
        pcre2_match_data_create_from_pattern(state_->code, nullptr), pcre2_match_data_free);
    const int count = MatchBounded(state_->code, state_->options, text, 0, match.get());
    if (count < 0 && count != PCRE2_ERROR_NOMATCH)
        return Error(ErrorKind::TimedOut, "Regexp exceeds the limits: " + state_->pattern);
    std::vector<std::string_view> groups;
    for (int group = 0; group < count; ++group) groups.push_back(GroupOf(match.get(), group, text));
    return groups;
}

std::string_view TPcre::GetMatch(int group) const {
    if (group < 0 || group >= state_->groups) return {};
    return GroupOf(state_->match, group, state_->text);
}

std::size_t TPcre::GetMatchPos(int group) const {
    if (group < 0 || group >= state_->groups) return std::string_view::npos;
    const PCRE2_SIZE at = pcre2_get_ovector_pointer(state_->match)[2 * group];
    return at == PCRE2_UNSET ? std::string_view::npos : at;
}

}
