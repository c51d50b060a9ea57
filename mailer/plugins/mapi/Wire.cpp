/*
 * Turns the bytes of a Simple MAPI request into a Request, and writes strings, recipients and
 * messages in the same form. The readers share one ByteReader and take the fields strictly in
 * order, so even a field whose value is dropped must be read, or those after it would shift. The
 * writers mirror the readers, and a change to one side needs the same change to the other.
 */
#include "plugins/mapi/Wire.h"

#include "core/Unicode.h"

namespace mailer::plugins::mapi {

namespace {

constexpr std::uint32_t kNoPosition = 0xFFFFFFFF;

// For names, subjects and other text; paths and ids go through ReadString, which keeps the bytes
// as they came.
std::string ReadText(ByteReader& in) { return TextOfBytes(ReadString(in)); }

// A count that the data does not bear out allocates nothing.
template <class ReadOne>
auto ReadArray(ByteReader& in, ReadOne readOne) {
    std::vector<decltype(readOne())> items;
    // The count and the remaining bytes both limit the loop: a count of 1000 with data for two
    // items ends when that data is used up.
    for (std::uint32_t left = in.U32(); left > 0 && in.Remaining() > 0; --left) items.push_back(readOne());
    return items;
}

}

std::string ReadString(ByteReader& in) { return std::string(in.Bytes(in.U32())); }

std::vector<Recipient> ReadRecipients(ByteReader& in) {
    return ReadArray(in, [&] {
        in.U32(); // reserved
        // Braces evaluate the three reads from left to right; a call with parentheses would leave
        // their order open.
        Recipient recipient{in.U32(), ReadText(in), ReadText(in)};
        const std::uint32_t size = in.U32();
        // The size comes twice, as a field and as the string's own length, and the smaller wins:
        // size 4 with a string of 6 bytes keeps 4.
        recipient.entryId = ReadString(in).substr(0, size);
        return recipient;
    });
}

Message ReadMessage(ByteReader& in) {
    in.U32(); // reserved
    Message message{ReadText(in), ReadText(in)};
    ReadString(in); // the message type
    message.received = ReadString(in);
    ReadString(in); // the conversation
    message.flags = in.U32();
    message.originator = ReadRecipients(in);
    message.recipients = ReadRecipients(in);
    message.files = ReadArray(in, [&] {
        in.Skip(12); // reserved, flags and position
        return File{ReadString(in), ReadText(in)};
    });
    return message;
}

Request ReadRequest(std::string_view payload) {
    ByteReader in(payload);
    in.U32(); // The caller's event; on a socket, the answer itself wakes the caller.
    // An unknown number is kept as it is and reaches the default case below.
    Request request{Call(in.U32())};
    if (request.call != Call::SendDocuments && request.call != Call::Logon) request.session = in.U32();
    in.U32(); // the caller's window
    switch (request.call) {
        case Call::ResolveName:
            request.name = ReadText(in);
            break;
        case Call::Address:
            ReadString(in); // the caption
            in.U32();       // the number of fields
            ReadString(in); // their labels
            [[fallthrough]];
        case Call::Details:
            request.recipients = ReadRecipients(in);
            break;
        case Call::FindNext:
            ReadString(in); // the message type
            [[fallthrough]];
        case Call::DeleteMail:
        case Call::ReadMail:
            request.messageId = ReadString(in);
            break;
        case Call::SaveMail:
        case Call::SendMail:
            request.message = ReadMessage(in);
            break;
        case Call::SendDocuments:
            request.delimiter = char(in.U8());
            request.paths = ReadString(in);
            request.name = ReadText(in);
            break;
        case Call::Logon:
            request.name = ReadText(in);
            request.password = ReadText(in);
            break;
        default:
            break;
    }
    // The flags follow the fields of the call, so this stays after the switch. SaveMail has its
    // message id after the flags, which is why its case does not read it.
    request.flags = in.U32();
    if (request.call == Call::SaveMail) {
        in.U32(); // reserved
        request.messageId = ReadString(in);
    }
    return request;
}

void WriteString(ByteWriter& out, std::string_view text) {
    out.U32(std::uint32_t(text.size()));
    out.Bytes(text);
}

void WriteRecipients(ByteWriter& out, const std::vector<Recipient>& recipients) {
    out.U32(std::uint32_t(recipients.size()));
    for (const Recipient& recipient : recipients) {
        out.U32(0);
        out.U32(recipient.kind);
        WriteString(out, recipient.name);
        WriteString(out, recipient.address);
        // ReadRecipients expects this size before the string, which brings its own length.
        out.U32(std::uint32_t(recipient.entryId.size()));
        WriteString(out, recipient.entryId);
    }
}

void WriteMessage(ByteWriter& out, const Message& message) {
    out.U32(0);
    WriteString(out, message.subject);
    WriteString(out, message.text);
    WriteString(out, {});
    WriteString(out, message.received);
    WriteString(out, {});
    out.U32(message.flags);
    WriteRecipients(out, message.originator);
    WriteRecipients(out, message.recipients);
    out.U32(std::uint32_t(message.files.size()));
    for (const File& file : message.files) {
        // Together with the position, these make up the 12 bytes that ReadMessage skips.
        out.Zeros(8);
        out.U32(kNoPosition);
        WriteString(out, file.path);
        WriteString(out, file.name);
    }
}

}
