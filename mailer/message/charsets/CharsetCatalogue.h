/*
 * Lists the built-in charsets as constant rows that tie a name to its menu text, its Windows code
 * page, its converters and its aliases. Charset.cpp builds a sorted index from the names and
 * aliases, searches the code pages from the top, and hands a row's converters to MakeCharset when
 * the charset is first asked for. Decoding and encoding are set separately, so a row can read
 * generously and write strictly. The order of the rows matters: AllCharsets returns them in it,
 * and it settles which row gets a shared alias. The array's length is deduced, so a new row needs
 * no count updated.
 */
#pragma once

#include <cstdint>
#include <string_view>

#include "core/Texts.h"
#include "message/charsets/TextNames.h"

// The built-in list of character sets. Other modules use Charset.h.
namespace mailer::detail {

// The rows below fill the fields by position, so the order of the fields must match the table. The
// two converter fields have the same type, and swapping them would still compile. For example,
// gb2312 is read as gb18030 but written as EUC-CN: a sender's text may go beyond the old set,
// while text sent under this name stays within it. The strings are literals or constants that live
// as long as the program, which lets the name index in Charset.cpp keep views of them without
// copying.
struct CharsetRow {
    // Goes to MakeCharset as the charset's name, spelled as it stands here. It is found without
    // regard to case and comes before an equal alias: "iso-8859-9" is the name of one row and an
    // alias of windows-1254, and it finds the former. CharsetKey makes keys from the spelling of a
    // name, so a row that is renamed needs its old name as an alias; otherwise FindCharsetByKey no
    // longer gets from an old key to the row. NamesEncoding compares with "us-ascii" and "ascii"
    // in exactly this spelling.
    std::string_view name;
    // Identifies the text for menus and goes to MakeCharset with the rest of the row. Charsets
    // that are made from an ICU name outside the catalogue have no such text, and MakeCharset gets
    // nullopt for them. The field plays no part in finding a charset; it lets menus tell apart
    // rows that share their converters, as EUC-CN and gb2312 do.
    TextId display;
    // 0 if there is none, as for us-ascii. The other numbers occur once each; a second row with
    // the same number could not be reached by it, because FindCharsetByCodePage returns the first
    // match from the top. The type holds up to 65535, and utf-8 comes closest with 65001. A stored
    // key that belongs to no catalogue name is tried as a code page too, so 1251 can stand for
    // windows-1251. CharsetNameToCodePage returns this number unless its own table has another:
    // iso-8859-8 has 28598 here but gives 1255 there.
    std::uint16_t codePage;
    // The ICU converters for decoding and encoding. `reads` may also be one of the special values below, or
    // be empty if there is no converter. `writes` is empty if it equals `reads`.
    const char* reads;
    // Must not be null, because WrittenAs looks at the first character to see whether the string
    // is empty. It is filled where text is read more widely than the name allows: euc-kr is read
    // as windows-949 and iso-8859-9 as windows-1254, yet both are written under their own names,
    // so that the text sent keeps to what its label promises. The row windows-1250 leaves it
    // empty, and WrittenAs returns the converter for decoding instead. OfIcu compares the result
    // of WrittenAs, too, when it looks for the row that belongs to an ICU converter.
    const char* writes;
    // Separated by spaces. If two rows share an alias, the later row wins.
    std::string_view aliases;
};

// Senders use the name for any text.
inline constexpr std::string_view kReadsUnlabelled = "default";
// The name of one of the system's converters follows. It may be missing on another system.
inline constexpr std::string_view kReadsIconv = "iconv:";
// The name of a table in CharsetTables.h follows.
inline constexpr std::string_view kReadsTable = "table:";
// Used whole by the row maciceland, with neither the "iconv:" nor the "table:" prefix. It is a
// plain pointer, unlike the constants above, because the row puts it straight into a field of type
// const char*, and a string_view does not convert to that; rows with the other special values
// spell out the text. The row names no converter for encoding, so WrittenAs hands this same value
// to MakeCharset for both directions.
inline constexpr const char* kReadsMacIceland = "mac-iceland";

// clang-format off
inline constexpr CharsetRow kCharsetRows[] = {
    {"us-ascii", NamedText::CSet_usascii, 0, "default", "US-ASCII", ""},
    {"ASMO-708", NamedText::CSet_ASMO708, 708, "ASMO-708", "", ""},
    {"DOS-720", NamedText::CSet_DOS720, 720, "ibm-720", "", ""},
    {"iso-8859-6", NamedText::CSet_iso88596, 28596, "iso-8859-6", "", "arabic csISOLatinArabic ECMA-114 ISO_8859-6 ISO_8859-6:1987 iso-ir-127"},
    {"macarabic", NamedText::CSet_macarabic, 10004, "table:MacArabic", "", "x-mac-arabic mac-arabic"},
    {"windows-1256", NamedText::CSet_windows1256, 1256, "windows-1256", "", "cp1256 cp-1256"},
    {"ibm775", NamedText::CSet_ibm775, 775, "ibm-775", "", "CP500"},
    {"iso-8859-4", NamedText::CSet_iso88594, 28594, "iso-8859-4", "", "csISOLatin4 ISO_8859-4 ISO_8859-4:1988 iso-ir-110 l4 latin4"},
    {"iso-8859-13", NamedText::CSet_iso885913, 28603, "iso-8859-13", "", "ISO_8859-13 ISO_8859-13:1998"},
    {"windows-1257", NamedText::CSet_windows1257, 1257, "windows-1257", "", "CP1257 cp-1257 windows1257 baltic"},
    {"ibm852", NamedText::CSet_ibm852, 852, "ibm-852", "", "cp852"},
    {"iso-8859-2", NamedText::CSet_iso88592, 28592, "iso-8859-2", "", "csISOLatin2 iso_8859-2 iso_8859-2:1987 iso8859-2 iso-ir-101 l2 latin2"},
    {"maccentraleurope", NamedText::CSet_maccentraleurope, 10029, "x-mac-ce", "", "x-mac-ce"},
    {"windows-1250", NamedText::CSet_windows1250, 1250, "windows-1250", "", "x-cp1250 cp1250 cp-1250 windows1250 win1250"},
    {"EUC-CN", NamedText::CSet_EUCCN, 51936, "gb18030", "EUC-CN", "x-euc-cn"},
    {"gb2312", NamedText::CSet_gb2312, 936, "gb18030", "EUC-CN", "chinese CN-GB csGB2312 csGB231280 csISO58GB231280 GB_2312-80 GB231280 GB2312-80 GBK x-gbk iso-ir-58"},
    {"hz-gb-2312", NamedText::CSet_hzgb2312, 52936, "HZ", "", ""},
    {"x-mac-chinesesimp", NamedText::CSet_xmacchinesesimp, 10008, "table:MacChineseSimp", "", ""},
    {"big5", NamedText::CSet_big5, 950, "windows-950", "", "cn-big5 csbig5 x-x-big5 chinbig5"},
    {"x-Chinese-CNS", NamedText::CSet_xChineseCNS, 20000, "iconv:EUC-TW", "", ""},
    {"x-Chinese-Eten", NamedText::CSet_xChineseEten, 20002, "table:Big5-ETen", "", ""},
    {"x-mac-chinesetrad", NamedText::CSet_xmacchinesetrad, 10002, "table:MacChineseTrad", "", ""},
    {"cp866", NamedText::CSet_cp866, 866, "ibm-866", "", "ibm866 rus866 ibm-866"},
    {"iso-8859-5", NamedText::CSet_iso88595, 28595, "iso-8859-5", "", "csISOLatin5 csISOLatinCyrillic cyrillic ISO_8859-5 ISO_8859-5:1988 iso-ir-144 l5"},
    {"koi8-r", NamedText::CSet_koi8r, 20866, "koi8-r", "", "csKOI8R koi koi8 koi8r koi8_r"},
    {"koi8-u", NamedText::CSet_koi8u, 21866, "koi8-u", "", "koi8-ru koi8u"},
    {"maccyrillic", NamedText::CSet_maccyrillic, 10007, "x-mac-cyrillic", "", "x-mac-cyrillic mac-cyrillic"},
    {"windows-1251", NamedText::CSet_windows1251, 1251, "windows-1251", "", "x-cp1251 cp1251 cp-1251 win1251 win-1251"},
    {"x-Europa", NamedText::CSet_xEuropa, 29001, "", "", "Europa"},
    {"x-IA5-German", NamedText::CSet_xIA5German, 20106, "iconv:DIN_66003", "", ""},
    {"ibm737", NamedText::CSet_ibm737, 737, "ibm-737", "", ""},
    {"iso-8859-7", NamedText::CSet_iso88597, 28597, "iso-8859-7", "", "csISOLatinGreek ECMA-118 ELOT_928 greek greek8 ISO_8859-7 ISO_8859-7:1987 iso-ir-126"},
    {"macgreek", NamedText::CSet_macgreek, 10006, "x-mac-greek", "", "x-mac-greek mac-greek"},
    {"windows-1253", NamedText::CSet_windows1253, 1253, "windows-1253", "", "cp1253 cp-1253"},
    {"ibm869", NamedText::CSet_ibm869, 869, "ibm-869", "", ""},
    {"cp862", NamedText::CSet_cp862, 862, "ibm-862", "", "DOS-862"},
    {"iso-8859-8-i", NamedText::CSet_iso88598i, 38598, "iso-8859-8", "", "logical"},
    {"iso-8859-8", NamedText::CSet_iso88598, 28598, "iso-8859-8", "", "csISOLatinHebrew hebrew ISO_8859-8 ISO_8859-8:1988 iso-ir-138 visual"},
    {"machebrew", NamedText::CSet_machebrew, 10005, "table:MacHebrew", "", "x-mac-hebrew mac-hebrew"},
    {"windows-1255", NamedText::CSet_windows1255, 1255, "windows-1255", "", "cp1255 cp-1255"},
    {"x-EBCDIC-Arabic", NamedText::CSet_xEBCDICArabic, 20420, "ibm-420", "", "EBCDIC-Arabic"},
    {"x-EBCDIC-CyrillicRussian", NamedText::CSet_xEBCDICCyrillicRussian, 20880, "iconv:IBM880", "", "EBCDIC-CyrillicRussian"},
    {"x-EBCDIC-CyrillicSerbianBulgarian", NamedText::CSet_xEBCDICCyrillicSerbianBulgarian, 21025, "ibm-1025", "", "EBCDIC-CyrillicSerbianBulgarian"},
    {"x-EBCDIC-DenmarkNorway", NamedText::CSet_xEBCDICDenmarkNorway, 20277, "ibm-277", "", "EBCDIC-DenmarkNorway"},
    {"x-ebcdic-denmarknorway-euro", NamedText::CSet_xebcdicdenmarknorwayeuro, 1142, "ibm-1142", "", "ebcdic-denmarknorway-euro"},
    {"x-EBCDIC-FinlandSweden", NamedText::CSet_xEBCDICFinlandSweden, 20278, "ibm-278", "", "EBCDIC-FinlandSweden"},
    {"x-ebcdic-finlandsweden-euro", NamedText::CSet_xebcdicfinlandswedeneuro, 1143, "ibm-1143", "", "ebcdic-finlandsweden-euro"},
    {"x-ebcdic-france-euro", NamedText::CSet_xebcdicfranceeuro, 1147, "ibm-1147", "", ""},
    {"x-EBCDIC-Germany", NamedText::CSet_xEBCDICGermany, 20273, "ibm-273", "", "EBCDIC-Germany"},
    {"x-ebcdic-germany-euro", NamedText::CSet_xebcdicgermanyeuro, 1141, "ibm-1141", "", "ebcdic-germany-euro"},
    {"x-EBCDIC-GreekModern", NamedText::CSet_xEBCDICGreekModern, 875, "ibm-875", "", "EBCDIC-GreekModern"},
    {"x-EBCDIC-Greek", NamedText::CSet_xEBCDICGreek, 20423, "iconv:IBM423", "", ""},
    {"x-EBCDIC-Hebrew", NamedText::CSet_xEBCDICHebrew, 20424, "ibm-424", "", "EBCDIC-Hebrew"},
    {"x-EBCDIC-Icelandic", NamedText::CSet_xEBCDICIcelandic, 20871, "ibm-871", "", "EBCDIC-Icelandic"},
    {"x-ebcdic-icelandic-euro", NamedText::CSet_xebcdicicelandiceuro, 1149, "ibm-1149", "", "ebcdic-icelandic-euro"},
    {"x-ebcdic-international-euro", NamedText::CSet_xebcdicinternationaleuro, 1148, "ibm-1148", "", "ebcdic-international-euro"},
    {"x-EBCDIC-Italy", NamedText::CSet_xEBCDICItaly, 20280, "ibm-280", "", "EBCDIC-Italy"},
    {"x-ebcdic-italy-euro", NamedText::CSet_xebcdicitalyeuro, 1144, "ibm-1144", "", "ebcdic-italy-euro"},
    {"x-EBCDIC-JapaneseAndKana", NamedText::CSet_xEBCDICJapaneseAndKana, 50930, "ibm-930", "", "EBCDIC-JapaneseAndKana"},
    {"x-EBCDIC-JapaneseAndJapaneseLatin", NamedText::CSet_xEBCDICJapaneseAndJapaneseLatin, 50939, "ibm-939", "", "EBCDIC-JapaneseAndJapaneseLatin"},
    {"x-EBCDIC-JapaneseAndUSCanada", NamedText::CSet_xEBCDICJapaneseAndUSCanada, 50931, "ibm-931", "", "EBCDIC-JapaneseAndUSCanada"},
    {"x-EBCDIC-JapaneseKatakana", NamedText::CSet_xEBCDICJapaneseKatakana, 20290, "ibm-290", "", ""},
    {"x-EBCDIC-KoreanAndKoreanExtended", NamedText::CSet_xEBCDICKoreanAndKoreanExtended, 50933, "ibm-933", "", ""},
    {"x-EBCDIC-KoreanExtended", NamedText::CSet_xEBCDICKoreanExtended, 20833, "iconv:IBM933", "", ""},
    {"CP870", NamedText::CSet_CP870, 870, "ibm-870", "", ""},
    {"x-EBCDIC-SimplifiedChinese", NamedText::CSet_xEBCDICSimplifiedChinese, 50935, "ibm-935", "", "EBCDIC-SimplifiedChinese"},
    {"X-EBCDIC-Spain", NamedText::CSet_XEBCDICSpain, 20284, "ibm-284", "", "EBCDIC-Spain"},
    {"x-ebcdic-spain-euro", NamedText::CSet_xebcdicspaineuro, 1145, "ibm-1145", "", "ebcdic-spain-euro"},
    {"x-EBCDIC-Thai", NamedText::CSet_xEBCDICThai, 20838, "ibm-838", "", ""},
    {"x-EBCDIC-TraditionalChinese", NamedText::CSet_xEBCDICTraditionalChinese, 50937, "ibm-937", "", "EBCDIC-TraditionalChinese"},
    {"CP1026", NamedText::CSet_CP1026, 1026, "ibm-1026", "", ""},
    {"x-EBCDIC-Turkish", NamedText::CSet_xEBCDICTurkish, 20905, "iconv:IBM905", "", "EBCDIC-Turkish"},
    {"x-EBCDIC-UK", NamedText::CSet_xEBCDICUK, 20285, "ibm-285", "", "EBCDIC-UK"},
    {"x-ebcdic-uk-euro", NamedText::CSet_xebcdicukeuro, 1146, "ibm-1146", "", "ebcdic-uk-euro"},
    {"ebcdic-cp-us", NamedText::CSet_ebcdiccpus, 37, "ibm-37", "", ""},
    {"x-ebcdic-cp-us-euro", NamedText::CSet_xebcdiccpuseuro, 1140, "ibm-1140", "", "ebcdic-cp-us-euro"},
    {"ibm861", NamedText::CSet_ibm861, 861, "ibm-861", "", ""},
    {"maciceland", NamedText::CSet_maciceland, 10079, kReadsMacIceland, "", "x-mac-icelandic mac-icelandic"},
    {"x-iscii-as", NamedText::CSet_xisciias, 57006, "x-iscii-as", "", "iscii-as"},
    {"x-iscii-be", NamedText::CSet_xisciibe, 57003, "x-iscii-be", "", "iscii-be"},
    {"x-iscii-de", NamedText::CSet_xisciide, 57002, "x-iscii-de", "", "iscii-de"},
    {"x-iscii-gu", NamedText::CSet_xisciigu, 57010, "x-iscii-gu", "", "iscii-gu"},
    {"x-iscii-ka", NamedText::CSet_xisciika, 57008, "x-iscii-ka", "", "iscii-ka"},
    {"x-iscii-ma", NamedText::CSet_xisciima, 57009, "x-iscii-ma", "", "iscii-ma"},
    {"x-iscii-or", NamedText::CSet_xisciior, 57007, "x-iscii-or", "", "iscii-or"},
    {"x-iscii-pa", NamedText::CSet_xisciipa, 57011, "x-iscii-pa", "", "iscii-pa"},
    {"x-iscii-ta", NamedText::CSet_xisciita, 57004, "x-iscii-ta", "", "iscii-ta"},
    {"x-iscii-te", NamedText::CSet_xisciite, 57005, "x-iscii-te", "", "iscii-te"},
    {"euc-jp", NamedText::CSet_eucjp, 51932, "euc-jp", "", "csEUCPkdFmtJapanese Extended_UNIX_Code_Packed_Format_for_Japanese x-euc x-euc-jp"},
    {"iso-2022-jp", NamedText::CSet_iso2022jp, 50220, "iso-2022-jp-2", "iso-2022-jp", "_iso-2022-jp$SIO iso-2022-jp-1 iso-2022-jp-2 csISO2022JP _iso-2022-jp"},
    {"x-mac-japanese", NamedText::CSet_xmacjapanese, 10001, "table:MacJapanese", "", "mac-japanese"},
    {"shift_jis", NamedText::CSet_shiftjis, 932, "windows-31j", "", "csShiftJIS csWindows31J ms_Kanji shift-jis x-ms-cp932 x-sjis"},
    {"ks_c_5601-1987", NamedText::CSet_ksc56011987, 949, "windows-949", "", "csKSC56011987 euc-kr iso-ir-149 korean ks_c_5601 ks_c_5601_1987 ks_c_5601-1989 KSC_5601 KSC5601"},
    {"euc-kr", NamedText::CSet_euckr, 51949, "windows-949", "euc-kr", "csEUCKR"},
    {"iso-2022-kr", NamedText::CSet_iso2022kr, 50225, "iso-2022-kr", "", "csISO2022KR"},
    {"Johab", NamedText::CSet_Johab, 1361, "iconv:JOHAB", "", ""},
    {"x-mac-korean", NamedText::CSet_xmackorean, 10003, "table:MacKorean", "", ""},
    {"iso-8859-3", NamedText::CSet_iso88593, 28593, "iso-8859-3", "", "csISO Latin3 ISO_8859-3 ISO_8859-3:1988 iso-ir-109 l3"},
    {"iso-8859-15", NamedText::CSet_iso885915, 28605, "iso-8859-15", "", "csISO Latin9 ISO_8859-15 l9 latin-9"},
    {"x-IA5-Norwegian", NamedText::CSet_xIA5Norwegian, 20108, "iconv:NS_4551-1", "", ""},
    {"IBM437", NamedText::CSet_IBM437, 437, "ibm-437", "", "437 cp437 csPC8 CodePage437"},
    {"x-IA5-Swedish", NamedText::CSet_xIA5Swedish, 20107, "iconv:SEN_850200_B", "", ""},
    {"windows-874", NamedText::CSet_windows874, 874, "windows-874", "", "DOS-874 iso-8859-11 TIS-620 cp874 cp-874"},
    {"ibm857", NamedText::CSet_ibm857, 857, "ibm-857", "", ""},
    {"iso-8859-9", NamedText::CSet_iso88599, 28599, "windows-1254", "iso-8859-9", "csISO Latin5 ISO_8859-9 ISO_8859-9:1989 iso-ir-148 l5"},
    {"x-mac-turkish", NamedText::CSet_xmacturkish, 10081, "x-mac-turkish", "", ""},
    {"windows-1254", NamedText::CSet_windows1254, 1254, "windows-1254", "", "ISO_8859-9 ISO_8859-9:1989 iso-8859-9 iso-ir-148 latin5 cp1254 cp-1254 winows-1254"},
    {"unicode", NamedText::CSet_unicode, 1200, "utf-16le", "", "utf-16 cp-1200 cp1200"},
    {"unicodeFFFE", NamedText::CSet_unicodeFFFE, 1201, "utf-16be", "", ""},
    {"utf-7", NamedText::CSet_utf7, 65000, "utf-7", "", "csUnicode11UTF7 unicode-1-1-utf-7 x-unicode-2-0-utf-7 utf7"},
    {"utf-8", NamedText::CSet_utf8, 65001, "utf-8", "", "unicode-1-1-utf-8 unicode-2-0-utf-8 x-unicode-2-0-utf-8 utf8"},
    {"ascii", NamedText::CSet_ascii, 20127, "default", "US-ASCII", "ANSI_X3.4-1968 ANSI_X3.4-1986 cp367 csASCII IBM367 ISO_646.irv:1991 ISO646-US iso-ir-6us iso-ir-6 us"},
    {"windows-1258", NamedText::CSet_windows1258, 1258, "windows-1258", "", "cp1258 cp-1258"},
    {"ibm850", NamedText::CSet_ibm850, 850, "ibm-850", "", ""},
    {"windows-1252", NamedText::CSet_windows1252, 1252, "windows-1252", "", "win1252 windows1252 cp1252 cp-1252"},
    {"x-IA5", NamedText::CSet_xIA5, 20105, "US-ASCII", "", ""},
    {"iso-8859-1", NamedText::CSet_iso88591, 28591, "windows-1252", "iso-8859-1", "cp819 csISO Latin1 ibm819 iso_8859-1 iso_8859-1:1987 iso8859-1 iso-ir-100 l1 x-ansi"},
    {"macintosh", NamedText::CSet_macintosh, 10000, "macintosh", "", ""},
};
// clang-format on

}
