#include "viewer/downloads/DownloadManager.h"

#include <algorithm>
#include <utility>

#include "core/Ascii.h"
#include "core/Product.h"
#include "core/Texts.h"
#include "net/http/HttpClient.h"
#include "viewer/downloads/TextNames.h"

namespace mailer::viewer {
namespace {

constexpr int kMaxRunning = 6, kMaxRedirects = 5;
constexpr std::size_t kMaxListed = 2000, kMaxContexts = 50;
constexpr std::uint64_t kMaxPictureSize = 10 * 1024 * 1024;
constexpr std::chrono::seconds kTimeLimit(30), kRetryDelay(60);

bool IsPicture(std::string_view bytes) {
    constexpr std::string_view kSignatures[] = {"\x89PNG", "\xFF\xD8\xFF", "GIF8", "BM"};
    return std::ranges::any_of(kSignatures,
                               [&](std::string_view start) { return bytes.starts_with(start); }) ||
           (bytes.starts_with("RIFF") && bytes.find("WEBP") == 8);
}

// A picture that the user has forbidden by a rule is not offered again. One that only the mode forbids is.
bool IsForbiddenByRule(PictureDecision decision, TImgRulesMngr::Mode mode) {
    return decision == PictureDecision::Deny &&
           (mode == TImgRulesMngr::Mode::DenyUnknown || mode == TImgRulesMngr::Mode::DenyDenied);
}

}

std::string ResolveUrl(std::string_view reference, std::string_view base) {
    reference = Trim(reference);
    if (StartsWithNoCase(reference, "URL:")) reference.remove_prefix(4);
    std::optional<net::HttpUrl> url;
    if (StartsWithNoCase(reference, "www."))
        url = net::HttpUrl::Parse("http://" + std::string(reference));
    else if (const auto root = net::HttpUrl::Parse(base))
        url = root->Resolve(reference);
    else
        url = net::HttpUrl::Parse(reference);
    return url ? url->ToText() : std::string();
}

TDLManager::TDLManager(StoredFiles& files, const std::filesystem::path& dataFolder,
                       const platform::Clock& clock, platform::RequestQueue& mainQueue, NetworkAccess access)
    : clock_(clock),
      mainQueue_(mainQueue),
      access_(std::move(access)),
      rules_(files, dataFolder / "dwnloadrules.dat", clock),
      cache_(files, dataFolder / "imgfiles", clock) {}

std::optional<std::string> TDLManager::Request(const std::string& url, const PictureContext& context) {
    std::optional<std::string> cached = cache_.Read(url);
    if ((cached && !cache_.NeedsRefresh(url)) || active_.contains(url)) return cached;
    // A picture that has just failed is neither fetched nor offered to the user again.
    if (const auto retry = retryAt_.find(url); retry != retryAt_.end() && retry->second > clock_.Steady())
        return cached;
    const PictureDecision decision = rules_.Check(url, context);
    if (decision == PictureDecision::Allow)
        Enqueue({url, context});
    else if (!cached && !IsForbiddenByRule(decision, rules_.mode))
        Block(url, context);
    return cached;
}

void TDLManager::Block(const std::string& url, const PictureContext& context) {
    const auto [entry, isNew] = blocked_.try_emplace(url);
    if (entry->second.contains(context)) return;
    if (entry->second.size() == kMaxContexts) entry->second.erase(entry->second.begin());
    entry->second.insert(context);
    if (isNew) {
        std::erase(blockedOrder_, url);
        blockedOrder_.push_back(url);
    }
    for (; blockedOrder_.size() > kMaxListed; blockedOrder_.pop_front())
        blocked_.erase(blockedOrder_.front());
    BlockedChanged();
}

std::vector<std::string> TDLManager::BlockedOf(const PictureContext& context) const {
    std::vector<std::string> urls;
    for (const auto& [url, contexts] : blocked_)
        if (contexts.contains(context)) urls.push_back(url);
    return urls;
}

void TDLManager::AllowAndDownload(const std::vector<std::string>& urls) {
    for (const std::string& url : urls)
        if (const auto entry = blocked_.extract(url)) Enqueue({url, *entry.mapped().begin(), true});
    BlockedChanged();
}

void TDLManager::AllowAll() {
    for (const auto& [url, contexts] : std::exchange(blocked_, {})) Enqueue({url, *contexts.begin(), true});
    BlockedChanged();
}

void TDLManager::ForgetWaiting(const std::vector<std::string>& urls) {
    for (const std::string& url : urls) blocked_.erase(url);
    BlockedChanged();
}

void TDLManager::ClearBlocked() {
    blocked_.clear();
    BlockedChanged();
}

void TDLManager::RecheckWaiting() {
    for (auto& [url, contexts] : std::exchange(blocked_, {})) {
        std::set<PictureContext> waiting;
        for (const PictureContext& context : contexts) {
            const PictureDecision decision = rules_.Check(url, context);
            if (decision == PictureDecision::Allow)
                Enqueue({url, context});
            else if (!IsForbiddenByRule(decision, rules_.mode))
                waiting.insert(context);
        }
        if (!waiting.empty() && !active_.contains(url)) blocked_[url] = std::move(waiting);
    }
    BlockedChanged();
}

void TDLManager::ApplyRule(const TImgDlRule& rule) {
    for (const auto& [url, contexts] : BlockedList(blocked_))
        for (const PictureContext& context : contexts) {
            const PictureDecision decision = rule.Match(url, context);
            if (decision == PictureDecision::Undecided) continue;
            blocked_.erase(url);
            if (decision == PictureDecision::Allow) Enqueue({.url = url, .context = context, .rule = rule});
            break;
        }
    BlockedChanged();
}

PictureDecision TDLManager::Check(const Download& download, const std::string& url) {
    const PictureDecision decision =
        download.rule ? download.rule->Match(url, download.context) : rules_.Check(url, download.context);
    // The user's command is stronger than the mode, but not than a rule.
    const bool isAllowed = download.isByUser && !IsForbiddenByRule(decision, rules_.mode);
    return isAllowed ? PictureDecision::Allow : decision;
}

void TDLManager::Enqueue(Download download) {
    if (queue_.size() >= kMaxListed || !active_.insert(download.url).second) return;
    if (blocked_.erase(download.url)) BlockedChanged();
    queue_.push_back(std::move(download));
    StartQueued();
}

void TDLManager::StartQueued() {
    while (running_ < kMaxRunning && !queue_.empty()) {
        const Download download = std::move(queue_.front());
        queue_.pop_front();
        // The rules may have changed while it waited.
        if (!download.isByUser && Check(download, download.url) != PictureDecision::Allow) {
            active_.erase(download.url);
            Block(download.url, download.context);
            continue;
        }
        ++running_;
        threads_.Start("Picture", [this, download, alive = std::weak_ptr(alive_)](std::stop_token stop) {
            bool wasRedirectBlocked = false;
            const Result<std::string> file = Fetch(download, wasRedirectBlocked, stop);
            mainQueue_.Post([=, this] {
                if (!alive.expired()) Finish(download, file, wasRedirectBlocked);
            });
        });
    }
}

Result<std::string> TDLManager::Fetch(const Download& download, bool& wasRedirectBlocked,
                                      std::stop_token stop) {
    net::THttpRequest request{.url = download.url,
                              .headers = {"User-Agent: " + ToLowerAscii(kProductName) + "dwnloadmnger"},
                              .maxBodySize = kMaxPictureSize,
                              .timeLimit = kTimeLimit,
                              .maxRedirects = kMaxRedirects};
    request.mayRedirect = [&](const net::HttpUrl& next) {
        const auto decision =
            mainQueue_.Call([this, url = next.ToText(), download] { return Check(download, url); }, stop);
        wasRedirectBlocked = decision == PictureDecision::Undecided;
        return decision == PictureDecision::Allow;
    };
    std::string bytes;
    StringOutput output(bytes);
    if (Status fetched = net::RunHttpRequest(request, access_, output, stop); !fetched)
        return fetched.error();
    if (!IsPicture(bytes)) return Error(ErrorKind::Invalid, GetLng(NamedText::NotAPicture));
    return cache_.WriteFile(bytes);
}

void TDLManager::Finish(const Download& download, const Result<std::string>& file, bool wasRedirectBlocked) {
    --running_;
    active_.erase(download.url);
    std::erase_if(retryAt_, [&](const auto& entry) { return entry.second <= clock_.Steady(); });
    if (file)
        cache_.Add(download.url, *file, CachedKind::Picture);
    else
        retryAt_[download.url] = clock_.Steady() + kRetryDelay;
    if (wasRedirectBlocked) Block(download.url, download.context);
    StartQueued();
    if (running_ == 0) cache_.Save();
    if (file && onArrived) onArrived();
}

void TDLManager::BlockedChanged() const {
    if (onBlockedChanged) onBlockedChanged();
}

}
