#pragma once

// The codes by which the fields of contacts and groups are read, written and stored.
namespace mailer::addrbook {

namespace Field {
enum : int {
    // A code below Email names the address with the index `Email - code`: -101 is the second one.
    Email = -100,       // the default address
    Addresses = -99,    // all addresses, each followed by CR LF
    HasTemplates = -93, // "1" or empty; read only
    Certificate = -92,  // the blob id as "$00001000", or empty
    Photo = -91,        // the blob id in the same form
    Modified = -32,     // as written by FormatDTZ
    EmailHost = -31,    // the default address from its last "@" on; read only
    DisplayStyle = -12,
    Option = -11,          // "+" or a space
    TemplateOptions = -10, // "+" or "-" for each of: new, reply, forward, charset; then "-"
    Gender = -9,           // "0" none, "1" male, "2" female
    DefaultIndex = -8,
    Handle = -7,
    Favourite = -6, // "+" or a space
    Groups = -5,    // group handles joined with "+"; only the book knows them (Contact::GetField)
    MiddleName = -4,
    LastName = -3,
    FirstName = -2,
    DisplayName = -1,
    HomeStreet = 0,
    HomeCity = 1,
    HomeState = 2,
    HomeZip = 3,
    HomeCountry = 4,
    HomePhone = 5,
    HomeFax = 6,
    Mobile = 7,
    HomePage = 8,
    Company = 9,
    WorkStreet = 10,
    WorkCity = 11,
    WorkState = 12,
    WorkZip = 13,
    WorkCountry = 14,
    JobTitle = 15,
    Department = 16,
    Office = 17,
    WorkPhone = 18,
    WorkFax = 19,
    Pager = 20,
    WorkPage = 21,
    Notes = 22,
    NewTemplate = 23,
    ReplyTemplate = 24,
    ForwardTemplate = 25,
    Birthday = 26,
    NamePrefix = 27,
    NameSuffix = 28,
    Charset = 29,
    // Fields 30, 32 and 34 describe the certificate store, with one line for each certificate.
    CertificateSubjects = 30,
    CertificateEmails = 31, // lower case, each between two CRs
    CertificateIssuers = 32,
    CertificateSerials = 34,
    NewTemplateUtf7 = 35,
    ReplyTemplateUtf7 = 36,
    ForwardTemplateUtf7 = 37,
    PhotoLink = 38,
    RegistrationCode = 39,
    ImportedCard = 40, // marks of the cards that the contact was last imported from

    FirstStored = DisplayStyle,
    LastStored = 42,
};
}

namespace GroupField {
enum : int {
    DisplayName = 0,
    Handle = 1,
    NewTemplate = 2,
    ReplyTemplate = 3,
    ForwardTemplate = 4,
    Notes = 5,
    Options = 6, // "+" or a space for each GroupFlag
    Charset = 7,
    NewTemplateUtf7 = 8,
    ReplyTemplateUtf7 = 9,
    ForwardTemplateUtf7 = 10,
    Parent = 11, // the parent's id in decimal, "-1" for none

    LastStored = 14,
};
}

namespace ContactFlag {
enum : unsigned {
    Favourite = 0x0001,
    Male = 0x0010,
    Female = 0x0020,
    OwnNewTemplate = 0x0040,
    OwnReplyTemplate = 0x0080,
    OwnForwardTemplate = 0x0100,
    OwnCharset = 0x0200,
    Option = 0x0400,
    NoNameSplitting = 0x0800, // not stored

    OwnTemplates = OwnNewTemplate | OwnReplyTemplate | OwnForwardTemplate,
};
}

namespace GroupFlag {
enum : unsigned {
    Favourite = 0x01,
    MarksMembers = 0x02, // set on new groups; has no effect here
    OwnNewTemplate = 0x04,
    OwnReplyTemplate = 0x08,
    OwnForwardTemplate = 0x10,
    OwnCharset = 0x20,

    OwnTemplates = OwnNewTemplate | OwnReplyTemplate | OwnForwardTemplate,
};
}

// The three templates of a contact or group, in the order of their fields and flags.
enum class TemplateKind { New = 0, Reply = 1, Forward = 2 };

enum class Gender { None = 0, Male = 1, Female = 2 };

}
