#include "pgp/Gpg.h"

#include <algorithm>
#include <map>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "core/platform/Process.h"
#include "crypto/TemporaryFile.h"
#include "message/rfc822/AddressList.h"
#include "pgp/Armour.h"
#include "pgp/TextNames.h"
#include "store/config/Settings.h"

namespace mailer::pgp {

namespace {

using namespace std::chrono_literals;
using secure::Signature;
using secure::Verdict;
using Words = std::vector<std::string>;

constexpr int kPassphraseAttempts = 3;
constexpr std::uint64_t kMaxText = 64 << 20;
constexpr auto kVerifyPatience = 10s, kKeyPatience = 120s;

// The sound hash algorithms, by their numbers in RFC 4880.
constexpr struct Hash {
    std::string_view number, name;
} kHashes[] = {{"8", "sha256"}, {"9", "sha384"}, {"10", "sha512"}, {"12", "sha3-256"}, {"14", "sha3-512"}};

std::string SoundHashName(std::string_view number) {
    const auto found = std::ranges::find(kHashes, number, &Hash::number);
    return found == std::end(kHashes) ? "" : std::string(found->name);
}

Words operator+(Words first, const Words& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

Error Failure(TextId text, const GpgReport& report) {
    std::vector<std::string_view> lines = SplitLines(report.log);
    // Only decrypting logs a secret, in a translated line.
    if (report.Find("SESSION_KEY")) lines.clear();
    return {ErrorKind::Other, GetLng(text), CleanUtf8(Join(lines, "\n"))};
}

// Returns the status line that names the key which the last question is about; null for a message that was
// encrypted with a passphrase alone.
const StatusLine* WantedKey(const GpgReport& report, std::string_view keyword) {
    for (auto line = report.lines.rbegin() + 1; line != report.lines.rend(); ++line) {
        if (line->Is(keyword)) return &*line;
        if (line->Is("GET_HIDDEN")) break;
    }
    return nullptr;
}

bool HasUnlocked(const GpgReport& report) {
    return report.exitCode == 0 || report.Find("DECRYPTION_KEY") || report.Find("PLAINTEXT");
}

// Plain text before or after the encrypted packet must not pass for part of it.
bool IsOneEncryptedText(const GpgReport& report) {
    const StatusLine *begin = report.Find("BEGIN_DECRYPTION"), *text = report.Find("PLAINTEXT"),
                     *okay = report.Find("DECRYPTION_OKAY");
    return begin && text && okay && begin < text && text < okay && report.Count("PLAINTEXT") == 1 &&
           report.Count("BEGIN_DECRYPTION") == 1 && !report.Find("DECRYPTION_FAILED") &&
           !report.Find("BADMDC");
}

bool PredatesIntegrityChecks(const GpgReport& report) {
    return std::ranges::any_of(report.lines, [](const StatusLine& line) {
        return line.Is("ERROR") && line[1] == "nomdc_with_legacy_cipher";
    });
}

std::vector<Signature> ParseSignatures(const GpgReport& report) {
    constexpr struct Result {
        std::string_view keyword;
        Verdict verdict;
    } kResults[] = {{"GOODSIG", Verdict::Valid},     {"EXPSIG", Verdict::Expired},
                    {"EXPKEYSIG", Verdict::Expired}, {"REVKEYSIG", Verdict::Revoked},
                    {"BADSIG", Verdict::Bad},        {"ERRSIG", Verdict::Unchecked}};
    constexpr std::string_view kMissingKey = "9";
    std::vector<Signature> signatures;
    for (const StatusLine& line : report.lines) {
        const auto result = std::ranges::find(kResults, line[0], &Result::keyword);
        if (result != std::end(kResults)) {
            if (signatures.size() == kMaxSignatures) break;
            Signature& added =
                signatures.emplace_back(Signature{.check = result->verdict, .fingerprint = line[1]});
            if (!line.Is("ERRSIG"))
                added.signer = line.TextFrom(2);
            else if (line[6] == kMissingKey)
                added.check = Verdict::NoKey;
            else if (SoundHashName(line[3]).empty())
                added.check = Verdict::WeakHash;
        } else if (line.Is("VALIDSIG") && !signatures.empty()) {
            Signature& last = signatures.back();
            last.fingerprint = line[10];
            last.time = std::chrono::sys_seconds(
                std::chrono::seconds(ParseInteger<std::uint32_t>(line[3]).value_or(0)));
            if (last.check == Verdict::Valid && SoundHashName(line[8]).empty())
                last.check = Verdict::WeakHash;
            // Other classes sign keys or nothing at all.
            if (line[9] != "00" && line[9] != "01") last.check = Verdict::Bad;
        }
    }
    return signatures;
}

}

// ---- Running

Result<Gpg::Outcome> Gpg::RunUnlocked(GpgCall call, Use use) {
    const Settings& settings = context_.settings;
    const bool caches = use == Use::Decrypting ? settings.Get<"PGP/Cache Dec">()
                                               : use == Use::Signing && settings.Get<"PGP/Cache Sig">();
    const int minutes =
        use == Use::Signing ? settings.Get<"PGP/Minutes Sig">() : settings.Get<"PGP/Minutes Dec">();
    const std::string prefix = use == Use::Signing ? "sign " : "decrypt ";

    int attempt = 0;
    Words keyIds, declined;
    std::string lastKey;
    std::optional<std::string> given; // in this attempt
    bool wasCached = false;
    call.askPassphrase = [&](const GpgReport& report, std::stop_token stop) {
        const StatusLine *need = WantedKey(report, "NEED_PASSPHRASE"),
                         *hint = WantedKey(report, "USERID_HINT");
        lastKey = need ? (*need)[1] : "";
        keyIds.push_back(lastKey);
        if (given) Wipe(*given);
        given.reset();
        const std::string nextKey; // An empty passphrase makes gpg go on with the next recipient.
        if (std::ranges::count(declined, lastKey)) return std::optional(nextKey);
        given = caches && attempt == 0 ? passphrases_.Find(prefix + lastKey) : std::nullopt;
        wasCached = given.has_value();
        if (wasCached) return given;
        std::string text = !need ? GetLng(NamedText::PgpAskMessagePassphrase)
                                 : FormatText(NamedText::PgpAskPassphrase,
                                              secure::CleanName(hint ? hint->TextFrom(2) : ""), (*need)[2]);
        if (attempt > 0) text = GetLng(NamedText::PgpWrongPassphrase) + "\n\n" + text;
        given = context_.prompts.AskPassphrase(text, stop);
        if (given || !need || use != Use::Decrypting || stop.stop_requested()) return given;
        declined.push_back(lastKey);
        return std::optional(nextKey);
    };

    Result<GpgReport> report = GpgReport();
    Result<std::shared_ptr<ByteFile>> output = std::shared_ptr<ByteFile>();
    bool isWrong = true, wasGiven = false;
    for (; isWrong && attempt < kPassphraseAttempts; ++attempt) {
        output = crypto::WriteTemporaryFile(
            [&](OutputStream& file) { return StatusOf(report = runner_.Run(call, file)); });
        wasGiven |= given.has_value();
        isWrong = output && given && !HasUnlocked(*report);
        if (output && given && !isWrong && caches && !wasCached && !lastKey.empty())
            passphrases_.Put(prefix + lastKey, *given, minutes);
        if (given) Wipe(*given);
        given.reset();
    }
    if (wasGiven || keyIds.size() > 1) ForgetInAgent(keyIds);
    if (!output) return output.error();
    if (isWrong) return Error(ErrorKind::WrongKey, GetLng(NamedText::PgpWrongPassphrase));
    if (!declined.empty() && !HasUnlocked(*report)) return Error(ErrorKind::Cancelled, {});
    return Outcome{std::move(*report), std::move(*output)};
}

// The agent would keep a passphrase by its own rules, whatever the user has set here.
void Gpg::ForgetInAgent(const Words& keyIds) {
    const Result<std::filesystem::path> program = GpgRunner::FindProgram();
    if (keyIds.empty() || !program) return;
    Words commands{"--no-autostart"};
    for (const Key& key : ListOwnKeys().ValueOr({}))
        for (const Key::Subkey& subkey : key.subkeys)
            if (std::ranges::count(keyIds, subkey.id))
                commands.push_back("CLEAR_PASSPHRASE --mode=normal " + subkey.grip);
    platform::ProcessOptions options;
    options.limit = kVerifyPatience;
    (void)platform::RunProcess(program->parent_path() / "gpg-connect-agent", commands + Words{"/bye"},
                               options);
}

Result<std::string> Gpg::RunForText(GpgCall call, TextId failure) {
    call.maxOutput = kMaxText;
    const Result<Outcome> outcome = RunUnlocked(std::move(call), Use::Other);
    if (!outcome) return outcome.error();
    return outcome->report.exitCode == 0 ? outcome->output->ReadWhole() : Failure(failure, outcome->report);
}

Result<std::string> Gpg::GetVersion(std::stop_token stop) {
    const Result<std::string> text =
        RunForText({.arguments = {"--version"}, .stop = stop}, NamedText::PgpCannotStart);
    return text ? Result<std::string>(CleanUtf8(text->substr(0, text->find('\n')))) : text;
}

// ---- Keys

// The exit code is not 0 if one of several patterns finds nothing.
Result<std::vector<Key>> Gpg::List(GpgCall call) {
    call.arguments = Words{"--with-colons", "--with-fingerprint"} + call.arguments;
    call.maxOutput = kMaxText;
    std::string listing;
    StringOutput output(listing);
    const Result<GpgReport> report = runner_.Run(call, output);
    if (!report) return report.error();
    if (report->exitCode != 0 && report->lines.empty() && listing.empty())
        return Failure(NamedText::PgpCannotList, *report);
    return ParseKeyList(listing);
}

Result<std::vector<Key>> Gpg::ListKeys(const Words& patterns, std::stop_token stop) {
    return List({.arguments = Words{"--with-secret", "--list-keys", "--"} + patterns, .stop = stop});
}

Result<std::vector<Key>> Gpg::ListOwnKeys(std::stop_token stop) {
    return List({.arguments = {"--with-keygrip", "--list-secret-keys"}, .stop = stop});
}

Result<std::vector<Key>> Gpg::Inspect(const BodyRef& data, std::stop_token stop) {
    // With --dry-run, gpg would fail until it has a folder of its own.
    Result<std::vector<Key>> keys =
        List({.arguments = {"--import-options=show-only", "--import"}, .input = data, .stop = stop});
    if (keys && keys->empty()) return Error(ErrorKind::Invalid, GetLng(NamedText::PgpNoKeysInData));
    return keys;
}

Status Gpg::Import(const BodyRef& data, std::stop_token stop) {
    return StatusOf(RunForText({.arguments = {"--import-options=no-restore,no-import-local-sigs", "--import"},
                                .input = data,
                                .patience = kKeyPatience,
                                .stop = stop},
                               NamedText::PgpCannotImport));
}

Result<std::string> Gpg::Generate(const std::string& userId, const std::string& passphrase, int years,
                                  std::stop_token stop) {
    std::string ignored;
    StringOutput output(ignored);
    const Result<GpgReport> report =
        runner_.Run({.arguments = {"--yes", "--quick-generate-key", "--", userId, "future-default", "default",
                                   years > 0 ? std::to_string(years) + "y" : "never"},
                     .patience = kKeyPatience,
                     .askPassphrase = [&](const GpgReport&, std::stop_token) { return passphrase; },
                     .stop = stop},
                    output);
    if (!report) return report.error();
    const StatusLine* created = report->Find("KEY_CREATED");
    if (!created || report->exitCode != 0) return Failure(NamedText::PgpCannotGenerate, *report);
    return (*created)[2];
}

Result<std::string> Gpg::Export(const Words& fingerprints, bool withSecret, std::stop_token stop) {
    if (fingerprints.empty()) return std::string(); // gpg would export all keys.
    return RunForText(
        {.arguments = Words{"--armor", "--output=-", withSecret ? "--export-secret-keys" : "--export", "--"} +
                      fingerprints,
         .stop = stop},
        NamedText::PgpCannotExport);
}

Result<std::string> Gpg::ExportPublicKeyArmored(std::string_view userId, std::stop_token stop) {
    userId = Trim(userId);
    const std::string address = userId.find('@') == userId.npos ? "" : ExtractAddress(userId);
    const std::string_view digits = StartsWithNoCase(userId, "0x") ? userId.substr(2) : userId;
    if (userId.empty()) return std::string();
    Result<std::vector<Key>> found =
        ListKeys({address.empty() ? std::string(userId) : "<" + address + ">"}, stop);
    if (!found) return found.error();
    std::vector<Key>& keys = *found;
    std::erase_if(keys, [&](const Key& key) {
        constexpr std::size_t kShortestId = 8;
        return !key.IsUsable() ||
               !(key.Names(address) || std::ranges::count(key.userIds, userId, &UserId::text) ||
                 (digits.size() >= kShortestId && EndsWithNoCase(key.fingerprint, digits)));
    });
    if (keys.empty()) return std::string();
    // A stranger's key with the user's address must not be sent out as the user's.
    const Key& best = *std::ranges::max_element(
        keys, {}, [](const Key& key) { return std::tuple(key.hasSecret, key.IsCertified(), key.created); });
    return RunForText({.arguments = {"--armor", "--output=-", "--export-options=export-minimal", "--export",
                                     best.fingerprint},
                       .stop = stop},
                      NamedText::PgpCannotExport);
}

Status Gpg::CertifyLocally(const Key& key, std::stop_token stop) {
    constexpr TextId kFailure = NamedText::PgpCannotCertify;
    if (key.hasSecret)
        return StatusOf(RunForText({.arguments = {"--import-ownertrust"},
                                    .input = BodyOfBytes(key.fingerprint + ":6:\n"),
                                    .stop = stop},
                                   kFailure));
    Result<std::vector<Key>> own = ListOwnKeys(stop);
    if (!own) return own.error();
    std::erase_if(*own, [](const Key& each) { return !each.IsUsable() || !each.IsCertified(); });
    if (own->empty()) return Error(GetLng(NamedText::PgpNoKeyToCertify));
    const std::string preferred = GetDefaultKeyId(context_.settings);
    const Key& signer =
        *std::ranges::max_element(*own, {}, [&](const Key& each) { return each.subkeys[0].id == preferred; });
    return StatusOf(RunForText(
        {.arguments = {"--yes", "--local-user", signer.fingerprint, "--quick-lsign-key", key.fingerprint},
         .stop = stop},
        kFailure));
}

Status Gpg::Delete(const Key& key, std::stop_token stop) {
    return StatusOf(
        RunForText({.arguments = {"--yes", key.hasSecret ? "--delete-secret-and-public-key" : "--delete-keys",
                                  key.fingerprint},
                    .stop = stop},
                   NamedText::PgpCannotDelete));
}

// ---- Messages

Result<Gpg::Armoured> Gpg::Protect(const BodyRef& data, const Order& order, std::stop_token stop) {
    const bool signs = !order.signer.empty(),
               encrypts = !order.recipients.empty() || !order.hiddenRecipients.empty();
    Words arguments{"--armor", "--output=-", "--no-textmode", "--no-comments", "--no-emit-version"};
    if (const std::string comment = secure::CleanName(context_.settings.Get<"PGP/Comment BlockW">());
        !comment.empty())
        arguments.push_back("--comment=" + comment);
    if (signs) arguments = arguments + Words{"--digest-algo=SHA512", "--local-user=" + order.signer};
    if (encrypts) {
        arguments.push_back("--trust-model=always");
        if (!context_.settings.Get<"PGP/Compress">()) arguments.push_back("--compress-algo=none");
        for (const std::string& key : order.recipients) arguments.push_back("--recipient=" + key);
        for (const std::string& key : order.hiddenRecipients)
            arguments.push_back("--hidden-recipient=" + key);
        arguments.push_back("--encrypt");
    }
    if (signs) arguments.push_back(encrypts ? "--sign" : order.isDetached ? "--detach-sign" : "--clearsign");

    const Result<Outcome> outcome =
        RunUnlocked({.arguments = arguments, .input = data, .stop = stop}, Use::Signing);
    if (!outcome) return outcome.error();
    const GpgReport& report = outcome->report;
    const StatusLine* signature = report.Find("SIG_CREATED");
    const std::string hash = signature ? SoundHashName((*signature)[3]) : "";
    if (report.exitCode != 0 || (signs && hash.empty()) || (encrypts && !report.Find("END_ENCRYPTION")))
        return Failure(encrypts ? NamedText::PgpCannotEncrypt : NamedText::PgpCannotSign, report);
    return Armoured{outcome->output, hash};
}

Result<secure::Plaintext> Gpg::Decrypt(const BodyRef& data, std::stop_token stop) {
    const Words decrypt{"--output=-", "--decrypt"};
    Result<Outcome> outcome = RunUnlocked(
        {.arguments = Words{"--show-session-key"} + decrypt, .input = data, .stop = stop}, Use::Decrypting);
    if (!outcome) return outcome.error();
    const GpgReport first = outcome->report;

    // gpg also fails for an unknown signer and for a hidden recipient who is somebody else. The session key
    // repeats the decryption alone, so that success can still be demanded in full.
    const StatusLine* sessionKey = first.Find("SESSION_KEY");
    const bool isOld = PredatesIntegrityChecks(first);
    if (first.exitCode != 0 && sessionKey && (isOld || IsOneEncryptedText(first))) {
        Words again{"--skip-verify", std::string("--override-session-key-fd=") + GpgCall::kSecondInput};
        if (isOld) again.push_back("--ignore-mdc-error");
        outcome = RunUnlocked({.arguments = again + decrypt,
                               .input = data,
                               .second = BodyOfBytes((*sessionKey)[1] + "\n"),
                               .stop = stop},
                              Use::Other);
        if (!outcome) return outcome.error();
    }

    const GpgReport& report = outcome->report;
    if (report.exitCode != 0 || !IsOneEncryptedText(report))
        return Failure(sessionKey                ? NamedText::PgpAltered
                       : first.Find("NO_SECKEY") ? NamedText::PgpNoSecretKey
                       : first.Find("PLAINTEXT") ? NamedText::PgpNeverEncrypted
                                                 : NamedText::PgpCannotDecrypt,
                       first);
    const StatusLine* info = report.Find("DECRYPTION_INFO");
    const bool isChecked =
        !isOld && info && ((*info)[1] != "0" || ParseInteger<int>((*info)[3]).value_or(0) != 0);
    return secure::Plaintext{outcome->output, isChecked ? Integrity::Checked : Integrity::Missing,
                             SignaturesOf(first)};
}

std::vector<Signature> Gpg::SignaturesOf(const Result<GpgReport>& report) {
    if (!report) return {{.problem = report.error().text}};
    std::vector<Signature> signatures = ParseSignatures(*report);
    for (Signature& signature : signatures) {
        if (signature.check != Verdict::Valid) continue;
        const std::vector<Key> keys = signature.time
                                          ? List({.arguments = {"--list-keys", "--", signature.fingerprint},
                                                  .patience = kVerifyPatience})
                                                .ValueOr({})
                                          : std::vector<Key>();
        const auto key = std::ranges::find(keys, signature.fingerprint, &Key::fingerprint);
        if (key == keys.end()) {
            signature.check = Verdict::Unchecked;
            continue;
        }
        // The user id that gpg has named may not be certified.
        const auto certified = std::ranges::find(key->userIds, true, &UserId::isCertified);
        if (certified != key->userIds.end()) signature.signer = certified->text;
        for (const UserId& id : key->userIds) {
            if (id.address.empty()) continue;
            signature.addresses.push_back(id.address);
            if (id.isCertified && key->IsUsable()) signature.certified.push_back(id.address);
        }
    }
    return signatures;
}

std::vector<Signature> Gpg::VerifyDetached(const BodyRef& data, std::string_view signature) {
    std::optional<std::string> clean = CleanSignature(signature);
    if (!clean) return {};
    std::string ignored;
    StringOutput output(ignored);
    const Result<GpgReport> report =
        runner_.Run({.arguments = {"--verify", "--", std::string("-&") + GpgCall::kSecondInput, "-"},
                     .input = data,
                     .second = BodyOfBytes(std::move(*clean)),
                     .maxOutput = kMaxText,
                     .patience = kVerifyPatience},
                    output);
    return SignaturesOf(report);
}

std::vector<Signature> Gpg::VerifyClearSigned(std::string_view block, std::optional<std::string>& text) {
    std::optional<std::string> clean = CleanSignedBlock(block);
    if (!clean) return {};
    std::string covered;
    StringOutput output(covered);
    const Result<GpgReport> report = runner_.Run({.arguments = {"--output=-", "--verify"},
                                                  .input = BodyOfBytes(std::move(*clean)),
                                                  .maxOutput = kMaxText,
                                                  .patience = kVerifyPatience},
                                                 output);
    if (report && report->Count("PLAINTEXT") != 1) return {};
    if (report) text = std::move(covered);
    return SignaturesOf(report);
}

}
