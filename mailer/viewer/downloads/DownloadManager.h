#pragma once

#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <set>

#include "core/platform/Clock.h"
#include "core/platform/RequestQueue.h"
#include "core/platform/ThreadGroup.h"
#include "net/options/NetworkAccess.h"
#include "viewer/downloads/FileStorage.h"
#include "viewer/downloads/PictureRules.h"

namespace mailer::viewer {

// Returns the http or https address that a reference in a document means, or an empty text.
std::string ResolveUrl(std::string_view reference, std::string_view base = {});

// The only place that fetches remote pictures. Every request is first allowed by the rules or by the user.
// Addresses are those of ResolveUrl. Main thread only.
class TDLManager {
public:
    TDLManager(StoredFiles& files, const std::filesystem::path& dataFolder, const platform::Clock& clock,
               platform::RequestQueue& mainQueue, NetworkAccess access);

    TImgRulesMngr& Rules() { return rules_; }
    TFileStorage& Cache() { return cache_; }

    // Returns the picture if it is cached. Otherwise it is downloaded or listed as blocked.
    std::optional<std::string> Request(const std::string& url, const PictureContext& context);

    // The pictures that were not fetched, each with the messages that refer to it.
    using BlockedList = std::map<std::string, std::set<PictureContext>>;
    const BlockedList& Blocked() const { return blocked_; }
    std::vector<std::string> BlockedOf(const PictureContext& context) const;

    // These download on the user's command, whatever the rules say.
    void AllowAndDownload(const std::vector<std::string>& urls);
    void AllowAll();

    void ForgetWaiting(const std::vector<std::string>& urls);
    void ClearBlocked();
    // Applies changed rules to the blocked pictures: allowed ones are downloaded, forbidden ones dropped.
    void RecheckWaiting();
    // Applies one rule to the blocked pictures, whatever the mode and the other rules say.
    void ApplyRule(const TImgDlRule& rule);

    void StopThreads() { threads_.Stop(); }

    // Both may be unset. `onBlockedChanged` may be called from within Request.
    std::function<void()> onArrived, onBlockedChanged;

private:
    struct Download {
        std::string url;
        PictureContext context;
        bool isByUser = false;
        std::optional<TImgDlRule> rule = {}; // The rule that decides alone. If unset, all of them do.
    };

    PictureDecision Check(const Download& download, const std::string& url);
    void Block(const std::string& url, const PictureContext& context);
    void Enqueue(Download download);
    void StartQueued();
    Result<std::string> Fetch(const Download& download, bool& wasRedirectBlocked, std::stop_token stop);
    void Finish(const Download& download, const Result<std::string>& file, bool wasRedirectBlocked);
    void BlockedChanged() const;

    const platform::Clock& clock_;
    platform::RequestQueue& mainQueue_;
    const NetworkAccess access_;
    TImgRulesMngr rules_;
    TFileStorage cache_;
    BlockedList blocked_;
    std::deque<std::string> blockedOrder_; // oldest first
    std::deque<Download> queue_;
    std::set<std::string> active_; // queued or running
    int running_ = 0;
    std::map<std::string, platform::SteadyTime> retryAt_;
    const std::shared_ptr<bool> alive_ = std::make_shared<bool>();
    platform::ThreadGroup threads_;
};

}
