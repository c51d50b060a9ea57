/*
 * Feeds arbitrary bytes to the dot filter, whole and in two pieces, and aborts if text, bytes used
 * or end state differ. The same bytes then go through the list, history and header parsers, whose
 * results are dropped.
 */
#include <cstdint>
#include <cstdlib>

#include "net/pop3/DotText.h"
#include "net/pop3/PopMessage.h"

using namespace mailer;
using namespace mailer::net;

// Cut in two or whole, a text must read the same.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view bytes(reinterpret_cast<const char*>(data), size);
    std::string whole, pieces;
    StringOutput wholeOutput(whole), piecesOutput(pieces);
    DotFilter one(&wholeOutput), other(&piecesOutput);
    const std::size_t used = *one.Feed(bytes);
    // The first byte picks the cut, so it varies with the input; empty input would divide by zero.
    const std::size_t cut = size ? data[0] % size : 0;
    std::size_t usedInPieces = *other.Feed(bytes.substr(0, cut));
    if (!other.Ended()) usedInPieces += *other.Feed(bytes.substr(cut));
    if (whole != pieces || used != usedInPieces || one.Ended() != other.Ended()) std::abort();

    TPopMsgList list;
    list.Reset(20);
    list.ParseList(bytes);
    list.ParseUidl(bytes);
    RetrievalHistory history = RetrievalHistory::Parse(bytes);
    list.ApplyHistory(history, {20000, false, 10});
    list.records[0].header = bytes;
    TPopMessage(1, list.records[0]);
    MakeOldUidl(bytes);
    MakeUidl(bytes);
    DigestHeader(bytes);
    list.NumberEqualIds(list.FindSharedIds(history));
    return 0;
}
