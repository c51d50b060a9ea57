#pragma once

#include <vector>

namespace mailer {

// While it exists, its thread can read many messages one by one at little cost: each message base is checked
// only once for changes by another instance. Writing always checks.
class ReadBatch {
public:
    ReadBatch();
    ~ReadBatch();
    ReadBatch(const ReadBatch&) = delete;
    ReadBatch& operator=(const ReadBatch&) = delete;

private:
    friend class SharedBase;
    ReadBatch* const before_;
    std::vector<int> checked_; // SharedBase::opening_ of each base
};

}
