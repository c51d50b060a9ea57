#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "smime/Cms.h"

struct CMS_SignerInfo_st;

namespace mailer::smime {

// Sends a query to a time-stamp server and returns its answer.
using AskTimeStampServer = std::function<Result<std::string>(std::string query)>;

// Adds a time stamp (RFC 3161) of the first signature to signed data. The server learns only the signature's
// hash. Its answer must belong to the query; whether to trust the server is up to the recipient.
Result<std::string> AddTimeStamp(std::string_view signedDer, const Algorithm& hash,
                                 const AskTimeStampServer& ask);

// Returns the time stamp that a signature carries, unless it is damaged or belongs to another signature. Its
// server is not trusted yet.
std::optional<secure::TimeStamp> ReadTimeStamp(CMS_SignerInfo_st* signer);

}
