#pragma once

#include <memory>

#include "message/content/MsgContent.h"
#include "pgp/Gpg.h"

namespace mailer::pgp {

// Opens PGP/MIME parts (RFC 3156), armoured blocks in texts, and attached keys.
class PgpDecoder final : public SecurePartDecoder {
public:
    explicit PgpDecoder(std::shared_ptr<Gpg> gpg) : gpg_(std::move(gpg)) {}

    std::optional<Answer> Open(const Request& request) override;
    // A block that is all of a plain text belongs to that part. Any other belongs to the message alone, and
    // so covers nothing.
    void ScanInline(TMsgContent& content, bool mayDecrypt) override;

private:
    void ScanText(TMsgContent& content, TAttach& part, std::size_t& budget);

    const std::shared_ptr<Gpg> gpg_;
};

}
