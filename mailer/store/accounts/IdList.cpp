#include "store/accounts/IdList.h"

#include <algorithm>

#include "core/Ascii.h"

namespace mailer {

// On first use: most runs never need it.
Status IdList::Load() const {
    if (loaded_) return {};
    auto text = files_.ReadOrRecover(path_(), [](std::string_view) { return true; });
    if (!text) return text.error();
    std::string_view rest = *text;
    ids_.clear();
    end_ = 0;
    // A line without its end was being written when the program ended.
    for (std::size_t next; (next = rest.find("\r\n")) != rest.npos; rest.remove_prefix(next + 2)) {
        const std::string_view line = rest.substr(0, next);
        if (!line.empty() && line.find('\0') == line.npos) ids_.emplace(line);
        end_ += next + 2;
    }
    loaded_ = true;
    return {};
}

bool IdList::Contains(std::string_view id) const {
    const std::lock_guard lock(mutex_);
    return Load() && ids_.contains(id);
}

std::vector<std::string> IdList::All() const {
    const std::lock_guard lock(mutex_);
    if (!Load()) return {};
    return {ids_.begin(), ids_.end()};
}

Status IdList::Add(const std::vector<std::string>& ids) {
    const std::lock_guard lock(mutex_);
    if (auto loaded = Load(); !loaded) return loaded;
    std::string lines;
    std::vector<std::string> fresh;
    for (const std::string& id : ids) {
        if (id.empty() || id.find_first_of(std::string_view("\r\n\0", 3)) != id.npos || ids_.contains(id))
            continue;
        lines += id + "\r\n";
        fresh.push_back(id);
    }
    if (fresh.empty()) return {};
    auto file = files_.Open(path_(), platform::OpenMode::Create);
    if (!file) return file.error();
    if (auto cut = (*file)->Resize(end_); !cut) return cut;
    if (auto written = (*file)->WriteAt(end_, lines); !written) return written;
    if (auto synced = (*file)->Sync(); !synced) return synced;
    end_ += lines.size();
    ids_.insert(fresh.begin(), fresh.end());
    return {};
}

Status IdList::Keep(const std::function<bool(const std::string&)>& keep) {
    const std::lock_guard lock(mutex_);
    if (auto loaded = Load(); !loaded) return loaded;
    auto kept = ids_;
    if (std::erase_if(kept, [&](const std::string& id) { return !keep(id); }) == 0) return {};
    std::string text;
    for (const std::string& id : kept) text += id + "\r\n";
    if (auto written = files_.Replace(path_(), text, platform::Previous::Drop); !written) return written;
    ids_ = std::move(kept);
    end_ = text.size();
    return {};
}

}
