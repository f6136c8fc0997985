// Written by tools/import_code_pages.cpp from ICU 72.1. Do not edit.
// clang-format off
#include "codepages/data/imported_segments.h"
#include "codepages/table_entries.h"

using namespace std::string_view_literals;

namespace {

// US-ASCII
constexpr MappingRun kASCII[] = {
{"\x20"sv, U" !\"#$%&'()*+,-./0123456789:;<=>?@ABCDEFGHIJKLMNOPQRSTUVWXYZ[\\]^_`abcdefghijklmnopqrstuvwxyz{|}~"sv},
};

// ISO-8859-1
constexpr MappingRun kISO1[] = {
{"\xA0"sv, U"\u00A0¡¢£¤¥¦§¨©ª«¬\u00AD®¯°±²³´µ¶·¸¹º»¼½¾¿ÀÁÂÃÄÅÆÇÈÉÊËÌÍÎÏÐÑÒÓÔÕÖ×ØÙÚÛÜÝÞßàáâãäåæçèéêëìíîïðñòóôõö÷øùúûüýþÿ"sv},
};

// ISO-8859-2
constexpr MappingRun kISO2[] = {
{"\xA0"sv, U"\u00A0Ą˘Ł¤ĽŚ§¨ŠŞŤŹ\u00ADŽŻ°ą˛ł´ľśˇ¸šşťź˝žżŔÁÂĂÄĹĆÇČÉĘËĚÍÎĎĐŃŇÓÔŐÖ×ŘŮÚŰÜÝŢßŕáâăäĺćçčéęëěíîďđńňóôőö÷řůúűüýţ˙"sv},
};

// ISO-8859-4
constexpr MappingRun kISO4[] = {
{"\xA0"sv, U"\u00A0ĄĸŖ¤ĨĻ§¨ŠĒĢŦ\u00ADŽ¯°ą˛ŗ´ĩļˇ¸šēģŧŊžŋĀÁÂÃÄÅÆĮČÉĘËĖÍÎĪĐŅŌĶÔÕÖ×ØŲÚÛÜŨŪßāáâãäåæįčéęëėíîīđņōķôõö÷øųúûüũū˙"sv},
};

// ISO-8859-5
constexpr MappingRun kISO5[] = {
{"\xA0"sv, U"\u00A0ЁЂЃЄЅІЇЈЉЊЋЌ\u00ADЎЏАБВГДЕЖЗИЙКЛМНОПРСТУФХЦЧШЩЪЫЬЭЮЯабвгдежзийклмнопрстуфхцчшщъыьэюя№ёђѓєѕіїјљњћќ§ўџ"sv},
};

// ISO-8859-6
constexpr MappingRun kISO6[] = {
{"\xA0"sv, U"\u00A0"sv},
{"\xA4"sv, U"¤"sv},
{"\xAC"sv, U"،\u00AD"sv},
{"\xBB"sv, U"\u061B"sv},
{"\xBF"sv, U"\u061F"sv},
{"\xC1"sv, U"\u0621\u0622\u0623\u0624\u0625\u0626\u0627\u0628\u0629\u062A\u062B\u062C\u062D\u062E\u062F\u0630\u0631\u0632\u0633\u0634\u0635\u0636\u0637\u0638\u0639\u063A"sv},
{"\xE0"sv, U"\u0640\u0641\u0642\u0643\u0644\u0645\u0646\u0647\u0648\u0649\u064A\u064B\u064C\u064D\u064E\u064F\u0650\u0651\u0652"sv},
};

// ISO-8859-7
constexpr MappingRun kISO7[] = {
{"\xA0"sv, U"\u00A0‘’£€₯¦§¨©ͺ«¬\u00AD"sv},
{"\xAF"sv, U"―°±²³΄΅Ά·ΈΉΊ»Ό½ΎΏΐΑΒΓΔΕΖΗΘΙΚΛΜΝΞΟΠΡ"sv},
{"\xD3"sv, U"ΣΤΥΦΧΨΩΪΫάέήίΰαβγδεζηθικλμνξοπρςστυφχψωϊϋόύώ"sv},
};

// ISO-8859-8
constexpr MappingRun kISO8[] = {
{"\xA0"sv, U"\u00A0"sv},
{"\xA2"sv, U"¢£¤¥¦§¨©×«¬\u00AD®¯°±²³´µ¶·¸¹÷»¼½¾"sv},
{"\xDF"sv, U"‗\u05D0\u05D1\u05D2\u05D3\u05D4\u05D5\u05D6\u05D7\u05D8\u05D9\u05DA\u05DB\u05DC\u05DD\u05DE\u05DF\u05E0\u05E1\u05E2\u05E3\u05E4\u05E5\u05E6\u05E7\u05E8\u05E9\u05EA"sv},
{"\xFD"sv, U"\u200E\u200F"sv},
};

// ISO-8859-9
constexpr MappingRun kISO9[] = {
{"\xA0"sv, U"\u00A0¡¢£¤¥¦§¨©ª«¬\u00AD®¯°±²³´µ¶·¸¹º»¼½¾¿ÀÁÂÃÄÅÆÇÈÉÊËÌÍÎÏĞÑÒÓÔÕÖ×ØÙÚÛÜİŞßàáâãäåæçèéêëìíîïğñòóôõö÷øùúûüışÿ"sv},
};

// windows-1250
constexpr MappingRun kW1250[] = {
{"\x80"sv, U"€"sv},
{"\x82"sv, U"‚"sv},
{"\x84"sv, U"„…†‡"sv},
{"\x89"sv, U"‰Š‹ŚŤŽŹ"sv},
{"\x91"sv, U"‘’“”•–—"sv},
{"\x99"sv, U"™š›śťžź\u00A0ˇ˘Ł¤Ą¦§¨©Ş«¬\u00AD®Ż°±˛ł´µ¶·¸ąş»Ľ˝ľżŔÁÂĂÄĹĆÇČÉĘËĚÍÎĎĐŃŇÓÔŐÖ×ŘŮÚŰÜÝŢßŕáâăäĺćçčéęëěíîďđńňóôőö÷řůúűüýţ˙"sv},
};

// windows-1251
constexpr MappingRun kW1251[] = {
{"\x80"sv, U"ЂЃ‚ѓ„…†‡€‰Љ‹ЊЌЋЏђ‘’“”•–—"sv},
{"\x99"sv, U"™љ›њќћџ\u00A0ЎўЈ¤Ґ¦§Ё©Є«¬\u00AD®Ї°±Ііґµ¶·ё№є»јЅѕїАБВГДЕЖЗИЙКЛМНОПРСТУФХЦЧШЩЪЫЬЭЮЯабвгдежзийклмнопрстуфхцчшщъыьэюя"sv},
};

// windows-1252
constexpr MappingRun kW1252[] = {
{"\x80"sv, U"€"sv},
{"\x82"sv, U"‚ƒ„…†‡ˆ‰Š‹Œ"sv},
{"\x8E"sv, U"Ž"sv},
{"\x91"sv, U"‘’“”•–—˜™š›œ"sv},
{"\x9E"sv, U"žŸ\u00A0¡¢£¤¥¦§¨©ª«¬\u00AD®¯°±²³´µ¶·¸¹º»¼½¾¿ÀÁÂÃÄÅÆÇÈÉÊËÌÍÎÏÐÑÒÓÔÕÖ×ØÙÚÛÜÝÞßàáâãäåæçèéêëìíîïðñòóôõö÷øùúûüýþÿ"sv},
};

// windows-1253
constexpr MappingRun kW1253[] = {
{"\x80"sv, U"€"sv},
{"\x82"sv, U"‚ƒ„…†‡"sv},
{"\x89"sv, U"‰"sv},
{"\x8B"sv, U"‹"sv},
{"\x91"sv, U"‘’“”•–—"sv},
{"\x99"sv, U"™"sv},
{"\x9B"sv, U"›"sv},
{"\xA0"sv, U"\u00A0΅Ά£¤¥¦§¨©ª«¬\u00AD®―°±²³΄µ¶·ΈΉΊ»Ό½ΎΏΐΑΒΓΔΕΖΗΘΙΚΛΜΝΞΟΠΡ"sv},
{"\xD3"sv, U"ΣΤΥΦΧΨΩΪΫάέήίΰαβγδεζηθικλμνξοπρςστυφχψωϊϋόύώ"sv},
};

// windows-1254
constexpr MappingRun kW1254[] = {
{"\x80"sv, U"€"sv},
{"\x82"sv, U"‚ƒ„…†‡ˆ‰Š‹Œ"sv},
{"\x91"sv, U"‘’“”•–—˜™š›œ"sv},
{"\x9F"sv, U"Ÿ\u00A0¡¢£¤¥¦§¨©ª«¬\u00AD®¯°±²³´µ¶·¸¹º»¼½¾¿ÀÁÂÃÄÅÆÇÈÉÊËÌÍÎÏĞÑÒÓÔÕÖ×ØÙÚÛÜİŞßàáâãäåæçèéêëìíîïğñòóôõö÷øùúûüışÿ"sv},
};

// windows-1255
constexpr MappingRun kW1255[] = {
{"\x80"sv, U"€"sv},
{"\x82"sv, U"‚ƒ„…†‡ˆ‰"sv},
{"\x8B"sv, U"‹"sv},
{"\x91"sv, U"‘’“”•–—˜™"sv},
{"\x9B"sv, U"›"sv},
{"\xA0"sv, U"\u00A0¡¢£₪¥¦§¨©×«¬\u00AD®¯°±²³´µ¶·¸¹÷»¼½¾¿\u05B0\u05B1\u05B2\u05B3\u05B4\u05B5\u05B6\u05B7\u05B8\u05B9"sv},
{"\xCB"sv, U"\u05BB\u05BC\u05BD\u05BE\u05BF\u05C0\u05C1\u05C2\u05C3\u05F0\u05F1\u05F2\u05F3\u05F4"sv},
{"\xE0"sv, U"\u05D0\u05D1\u05D2\u05D3\u05D4\u05D5\u05D6\u05D7\u05D8\u05D9\u05DA\u05DB\u05DC\u05DD\u05DE\u05DF\u05E0\u05E1\u05E2\u05E3\u05E4\u05E5\u05E6\u05E7\u05E8\u05E9\u05EA"sv},
{"\xFD"sv, U"\u200E\u200F"sv},
};

// windows-1256
constexpr MappingRun kW1256[] = {
{"\x80"sv, U"€\u067E‚ƒ„…†‡ˆ‰\u0679‹Œ\u0686\u0698\u0688\u06AF‘’“”•–—\u06A9™\u0691›œ\u200C\u200D\u06BA\u00A0،¢£¤¥¦§¨©\u06BE«¬\u00AD®¯°±²³´µ¶·¸¹\u061B»¼½¾\u061F\u06C1\u0621\u0622\u0623\u0624\u0625\u0626\u0627\u0628\u0629\u062A\u062B\u062C\u062D\u062E\u062F\u0630\u0631\u0632\u0633\u0634\u0635\u0636×\u0637\u0638\u0639\u063A\u0640\u0641\u0642\u0643à\u0644â\u0645\u0646\u0647\u0648çèéêë\u0649\u064Aîï\u064B\u064C\u064D\u064Eô\u064F\u0650÷\u0651ù\u0652ûü\u200E\u200F\u06D2"sv},
};

// windows-1257
constexpr MappingRun kW1257[] = {
{"\x80"sv, U"€"sv},
{"\x82"sv, U"‚"sv},
{"\x84"sv, U"„…†‡"sv},
{"\x89"sv, U"‰"sv},
{"\x8B"sv, U"‹"sv},
{"\x8D"sv, U"¨ˇ¸"sv},
{"\x91"sv, U"‘’“”•–—"sv},
{"\x99"sv, U"™"sv},
{"\x9B"sv, U"›"sv},
{"\x9D"sv, U"¯˛"sv},
{"\xA0"sv, U"\u00A0"sv},
{"\xA2"sv, U"¢£¤"sv},
{"\xA6"sv, U"¦§Ø©Ŗ«¬\u00AD®Æ°±²³´µ¶·ø¹ŗ»¼½¾æĄĮĀĆÄÅĘĒČÉŹĖĢĶĪĻŠŃŅÓŌÕÖ×ŲŁŚŪÜŻŽßąįāćäåęēčéźėģķīļšńņóōõö÷ųłśūüżž˙"sv},
};

// windows-874
constexpr MappingRun kW874[] = {
{"\x80"sv, U"€"sv},
{"\x85"sv, U"…"sv},
{"\x91"sv, U"‘’“”•–—"sv},
{"\xA0"sv, U"\u00A0กขฃคฅฆงจฉชซฌญฎฏฐฑฒณดตถทธนบปผฝพฟภมยรฤลฦวศษสหฬอฮฯะ\u0E31าำ\u0E34\u0E35\u0E36\u0E37\u0E38\u0E39\u0E3A"sv},
{"\xDF"sv, U"฿เแโใไๅๆ\u0E47\u0E48\u0E49\u0E4A\u0E4B\u0E4C\u0E4D\u0E4E๏๐๑๒๓๔๕๖๗๘๙๚๛"sv},
};

// ibm-850
constexpr MappingRun kPC850[] = {
{"\x80"sv, U"ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00AD±‗¾¶§÷¸°¨·¹³²■\u00A0"sv},
};

// ibm-852
constexpr MappingRun kPC852[] = {
{"\x80"sv, U"ÇüéâäůćçłëŐőîŹÄĆÉĹĺôöĽľŚśÖÜŤťŁ×čáíóúĄąŽžĘę"sv},
{"\xAB"sv, U"źČş«»░▒▓│┤ÁÂĚŞ╣║╗╝Żż┐└┴┬├─┼Ăă╚╔╩╦╠═╬¤đĐĎËďŇÍÎě┘┌█▄ŢŮ▀ÓßÔŃńňŠšŔÚŕŰýÝţ´\u00AD˝˛ˇ˘§÷¸°¨˙űŘř■\u00A0"sv},
};

// ibm-855
constexpr MappingRun kPC855[] = {
{"\x80"sv, U"ђЂѓЃёЁєЄѕЅіІїЇјЈљЉњЊћЋќЌўЎџЏюЮъЪаАбБцЦдДеЕфФгГ«»░▒▓│┤хХиИ╣║╗╝йЙ┐└┴┬├─┼кК╚╔╩╦╠═╬¤лЛмМнНоОп┘┌█▄Пя▀ЯрРсСтТуУжЖвВьЬ№\u00ADыЫзЗшШэЭщЩчЧ§■\u00A0"sv},
};

// ibm-869
constexpr MappingRun kPC869[] = {
{"\x86"sv, U"Ά"sv},
{"\x88"sv, U"\u0387¬¦‘’Έ―ΉΊΪΌ"sv},
{"\x95"sv, U"ΎΫ©Ώ²³ά£έήίϊΐόύΑΒΓΔΕΖΗ½ΘΙ«»░▒▓│┤ΚΛΜΝ╣║╗╝ΞΟ┐└┴┬├─┼ΠΡ╚╔╩╦╠═╬ΣΤΥΦΧΨΩαβγ┘┌█▄δε▀ζηθικλμνξοπρσςτ´\u00AD±υφχ§ψ΅°¨ωϋΰώ■\u00A0"sv},
};

// macintosh
constexpr MappingRun kMAC[] = {
{"\x80"sv, U"ÄÅÇÉÑÖÜáàâäãåçéèêëíìîïñóòôöõúùûü†°¢£§•¶ß®©™´¨≠ÆØ∞±≤≥¥µ∂∑∏π∫ªºΩæø¿¡¬√ƒ≈∆«»…\u00A0ÀÃÕŒœ–—“”‘’÷◊ÿŸ⁄€‹›ﬁﬂ‡·‚„‰ÂÊÁËÈÍÎÏÌÓÔ"sv},
{"\xF1"sv, U"ÒÚÛÙıˆ˜¯˘˙˚¸˝˛ˇ"sv},
};

// x-mac-ce
constexpr MappingRun kMACCE[] = {
{"\x80"sv, U"ÄĀāÉĄÖÜáąČäčĆćéŹźĎíďĒēĖóėôöõúĚěü†°Ę£§•¶ß®©™ę¨≠ģĮįĪ≤≥īĶ∂∑łĻļĽľĹĺŅņŃ¬√ńŇ∆«»…\u00A0ňŐÕőŌ–—“”‘’÷◊ōŔŕŘ‹›řŖŗŠ‚„šŚśÁŤťÍŽžŪÓÔūŮÚůŰűŲųÝýķŻŁżĢˇ"sv},
};

// x-mac-greek
constexpr MappingRun kMACGR[] = {
{"\x80"sv, U"Ä¹²É³ÖÜ΅àâä΄¨çéèêë£™îï•½‰ôö¦€ùûü†ΓΔΘΛΞΠß®©ΣΪ§≠°·Α±≤≥¥ΒΕΖΗΙΚΜΦΫΨΩάΝ¬ΟΡ≈Τ«»…\u00A0ΥΧΆΈœ–―“”‘’÷ΉΊΌΎέήίόΏύαβψδεφγηιξκλμνοπώρστθωςχυζϊϋΐΰ\u00AD"sv},
};

// TIS-620
constexpr MappingRun kTHAI[] = {
{"\xA1"sv, U"กขฃคฅฆงจฉชซฌญฎฏฐฑฒณดตถทธนบปผฝพฟภมยรฤลฦวศษสหฬอฮฯะ\u0E31าำ\u0E34\u0E35\u0E36\u0E37\u0E38\u0E39\u0E3A"sv},
{"\xDF"sv, U"฿เแโใไๅๆ\u0E47\u0E48\u0E49\u0E4A\u0E4B\u0E4C\u0E4D\u0E4E๏๐๑๒๓๔๕๖๗๘๙๚๛"sv},
};

// ibm-273
constexpr MappingRun kE273[] = {
{"\x40"sv, U" \u00A0â{àáãåçñÄ.<(+!&éêëèíîïì~Ü$*);^-/Â[ÀÁÃÅÇÑö,%_>?øÉÊËÈÍÎÏÌ`:#§'=\"Øabcdefghi«»ðýþ±°jklmnopqrªºæ¸Æ¤µßstuvwxyz¡¿ÐÝÞ®¢£¥·©@¶¼½¾¬|¯¨´×äABCDEFGHI\u00ADô¦òóõüJKLMNOPQR¹û}ùúÿÖ÷STUVWXYZ²Ô\\ÒÓÕ0123456789³Û]ÙÚ"sv},
};

// ibm-424
constexpr MappingRun kE424[] = {
{"\x40"sv, U" \u05D0\u05D1\u05D2\u05D3\u05D4\u05D5\u05D6\u05D7\u05D8¢.<(+|&\u05D9\u05DA\u05DB\u05DC\u05DD\u05DE\u05DF\u05E0\u05E1!$*);¬-/\u05E2\u05E3\u05E4\u05E5\u05E6\u05E7\u05E8\u05E9¦,%_>?"sv},
{"\x71"sv, U"\u05EA"sv},
{"\x74"sv, U"\u00A0"sv},
{"\x78"sv, U"‗`:#@'=\""sv},
{"\x81"sv, U"abcdefghi«»"sv},
{"\x8F"sv, U"±°jklmnopqr"sv},
{"\x9D"sv, U"¸"sv},
{"\x9F"sv, U"¤µ~stuvwxyz"sv},
{"\xAF"sv, U"®^£¥•©§¶¼½¾[]‾¨´×{ABCDEFGHI\u00AD"sv},
{"\xD0"sv, U"}JKLMNOPQR¹"sv},
{"\xE0"sv, U"\\÷STUVWXYZ²"sv},
{"\xF0"sv, U"0123456789³"sv},
};

// ibm-500
constexpr MappingRun kE500[] = {
{"\x40"sv, U" \u00A0âäàáãåçñ[.<(+!&éêëèíîïìß]$*);^-/ÂÄÀÁÃÅÇÑ¦,%_>?øÉÊËÈÍÎÏÌ`:#@'=\"Øabcdefghi«»ðýþ±°jklmnopqrªºæ¸Æ¤µ~stuvwxyz¡¿ÐÝÞ®¢£¥·©§¶¼½¾¬|¯¨´×{ABCDEFGHI\u00ADôöòóõ}JKLMNOPQR¹ûüùúÿ\\÷STUVWXYZ²ÔÖÒÓÕ0123456789³ÛÜÙÚ"sv},
};

// ibm-838
constexpr MappingRun kE838[] = {
{"\x40"sv, U" \u00A0กขฃคฅฆง[¢.<(+|&"sv},
{"\x52"sv, U"จฉชซฌญฎ]!$*);¬-/ฏฐฑฒณดต^¦,%_>?฿\u0E4Eถทธนบปผ`:#@'=\"๏abcdefghiฝพฟภมย๚jklmnopqrรฤลฦวศ๛~stuvwxyzษสหฬอฮ๐๑๒๓๔๕๖๗๘๙ฯะ\u0E31าำ\u0E34{ABCDEFGHI"sv},
{"\xCB"sv, U"\u0E35\u0E36\u0E37\u0E38\u0E39}JKLMNOPQR\u0E3Aเแโใไ\\"sv},
{"\xE2"sv, U"STUVWXYZๅๆ\u0E47\u0E48\u0E49\u0E4A0123456789\u0E4B\u0E4C\u0E4D"sv},
{"\x51"sv, U"\u0E48"sv},
{"\xCA"sv, U"\u0E49"sv},
{"\xE1"sv, U"\u0E4A"sv},
{"\xFD"sv, U"\u0E4B\u0E4C"sv},
};

// ibm-870
constexpr MappingRun kE870[] = {
{"\x40"sv, U" \u00A0âäţáăčçć[.<(+!&éęëůíîľĺß]$*);^-/ÂÄ˝ÁĂČÇĆ|,%_>?ˇÉĘËŮÍÎĽĹ`:#@'=\"˘abcdefghiśňđýřş°jklmnopqrłńš¸˛¤ą~stuvwxyzŚŇĐÝŘŞ˙ĄżŢŻ§žźŽŹŁŃŠ¨´×{ABCDEFGHI\u00ADôöŕóő}JKLMNOPQRĚűüťúě\\÷STUVWXYZďÔÖŔÓŐ0123456789ĎŰÜŤÚ"sv},
};

// ibm-875
constexpr MappingRun kE875[] = {
{"\x40"sv, U" ΑΒΓΔΕΖΗΘΙ[.<(+!&ΚΛΜΝΞΟΠΡΣ]$*);^-/ΤΥΦΧΨΩΪΫ|,%_>?¨ΆΈΉ\u00A0ΊΌΎΏ`:#@'=\"΅abcdefghiαβγδεζ°jklmnopqrηθικλμ´~stuvwxyzνξοπρσ£άέήϊίόύϋώςτυφχψ{ABCDEFGHI\u00ADωΐΰ‘―}JKLMNOPQR±½"sv},
{"\xDD"sv, U"\u0387’¦\\"sv},
{"\xE2"sv, U"STUVWXYZ²§"sv},
{"\xEE"sv, U"«¬0123456789³©"sv},
{"\xFE"sv, U"»"sv},
};

// ibm-1025
constexpr MappingRun kE1025[] = {
{"\x40"sv, U" \u00A0ђѓёєѕіїј[.<(+!&љњћќўџЪ№Ђ]$*);^-/ЃЁЄЅІЇЈЉ|,%_>?ЊЋЌ\u00ADЎЏюаб`:#@'=\"цabcdefghiдефгхийjklmnopqrклмнопя~stuvwxyzрстужвьызшэщчъЮАБЦДЕФГ{ABCDEFGHIХИЙКЛМ}JKLMNOPQRНОПЯРС\\§STUVWXYZТУЖВЬЫ0123456789ЗШЭЩЧ"sv},
};

// ibm-1026
constexpr MappingRun kE1026[] = {
{"\x40"sv, U" \u00A0âäàáãå{ñÇ.<(+!&éêëèíîïìßĞİ*);^-/ÂÄÀÁÃÅ[Ñş,%_>?øÉÊËÈÍÎÏÌı:ÖŞ'=ÜØabcdefghi«»}`¦±°jklmnopqr₺ºæ¸Æ¤µöstuvwxyz¡¿]$@®¢£¥·©§¶¼½¾¬|¯¨´×çABCDEFGHI\u00ADô~òóõğJKLMNOPQR¹û\\ùúÿü÷STUVWXYZ²Ô#ÒÓÕ0123456789³Û\"ÙÚ"sv},
};

// The ASCII characters of ibm-500
constexpr MappingRun kE500A[] = {
{"\x40"sv, U" "sv},
{"\x4A"sv, U"[.<(+!&"sv},
{"\x5A"sv, U"]$*);^-/"sv},
{"\x6B"sv, U",%_>?"sv},
{"\x79"sv, U"`:#@'=\""sv},
{"\x81"sv, U"abcdefghi"sv},
{"\x91"sv, U"jklmnopqr"sv},
{"\xA1"sv, U"~stuvwxyz"sv},
{"\xBB"sv, U"|"sv},
{"\xC0"sv, U"{ABCDEFGHI"sv},
{"\xD0"sv, U"}JKLMNOPQR"sv},
{"\xE0"sv, U"\\"sv},
{"\xE2"sv, U"STUVWXYZ"sv},
{"\xF0"sv, U"0123456789"sv},
};

// ASCII without the escapes of devices
constexpr MappingRun kDEVA[] = {
{"\x20"sv, U" !\""sv},
{"\x24"sv, U"$%&'()*+,-./0123456789:;<=>?"sv},
{"\x41"sv, U"ABCDEFGHIJKLMNOPQRSTUVWXYZ[\\]"sv},
{"\x5F"sv, U"_`abcdefghijklmnopqrstuvwxyz{|}~"sv},
};

// The same characters in ibm-273
constexpr MappingRun kDEVE[] = {
{"\x40"sv, U" "sv},
{"\x43"sv, U"{"sv},
{"\x4B"sv, U".<(+!&"sv},
{"\x59"sv, U"~"sv},
{"\x5B"sv, U"$*);"sv},
{"\x60"sv, U"-/"sv},
{"\x63"sv, U"["sv},
{"\x6B"sv, U",%_>?"sv},
{"\x79"sv, U"`:"sv},
{"\x7D"sv, U"'=\""sv},
{"\x81"sv, U"abcdefghi"sv},
{"\x91"sv, U"jklmnopqr"sv},
{"\xA2"sv, U"stuvwxyz"sv},
{"\xBB"sv, U"|"sv},
{"\xC1"sv, U"ABCDEFGHI"sv},
{"\xD1"sv, U"JKLMNOPQR"sv},
{"\xDC"sv, U"}"sv},
{"\xE2"sv, U"STUVWXYZ"sv},
{"\xEC"sv, U"\\"sv},
{"\xF0"sv, U"0123456789"sv},
{"\xFC"sv, U"]"sv},
};

constexpr Segment kSegments[] = {
{"ASCII", SegmentKind::kMapping, kASCII},
{"ISO1", SegmentKind::kMapping, kISO1},
{"ISO2", SegmentKind::kMapping, kISO2},
{"ISO4", SegmentKind::kMapping, kISO4},
{"ISO5", SegmentKind::kMapping, kISO5},
{"ISO6", SegmentKind::kMapping, kISO6},
{"ISO7", SegmentKind::kMapping, kISO7},
{"ISO8", SegmentKind::kMapping, kISO8},
{"ISO9", SegmentKind::kMapping, kISO9},
{"W1250", SegmentKind::kMapping, kW1250},
{"W1251", SegmentKind::kMapping, kW1251},
{"W1252", SegmentKind::kMapping, kW1252},
{"W1253", SegmentKind::kMapping, kW1253},
{"W1254", SegmentKind::kMapping, kW1254},
{"W1255", SegmentKind::kMapping, kW1255},
{"W1256", SegmentKind::kMapping, kW1256},
{"W1257", SegmentKind::kMapping, kW1257},
{"W874", SegmentKind::kMapping, kW874},
{"PC850", SegmentKind::kMapping, kPC850},
{"PC852", SegmentKind::kMapping, kPC852},
{"PC855", SegmentKind::kMapping, kPC855},
{"PC869", SegmentKind::kMapping, kPC869},
{"MAC", SegmentKind::kMapping, kMAC},
{"MACCE", SegmentKind::kMapping, kMACCE},
{"MACGR", SegmentKind::kMapping, kMACGR},
{"THAI", SegmentKind::kMapping, kTHAI},
{"E273", SegmentKind::kMapping, kE273},
{"E424", SegmentKind::kMapping, kE424},
{"E500", SegmentKind::kMapping, kE500},
{"E838", SegmentKind::kMapping, kE838},
{"E870", SegmentKind::kMapping, kE870},
{"E875", SegmentKind::kMapping, kE875},
{"E1025", SegmentKind::kMapping, kE1025},
{"E1026", SegmentKind::kMapping, kE1026},
{"E500A", SegmentKind::kMapping, kE500A},
{"DEVA", SegmentKind::kMapping, kDEVA},
{"DEVE", SegmentKind::kMapping, kDEVE},
};

}  // namespace

std::span<const Segment> single_byte_segments() { return kSegments; }
