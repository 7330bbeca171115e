#include "platform/core/Encoding.h"

#include <iconv.h>

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <utility>

namespace {

// What the code page 1252 has at 80 to 9F; the five places without a character stay themselves.
constexpr char16_t k_western[32] = {
    0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, //
    0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0x008D, 0x017D, 0x008F, //
    0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014, //
    0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178,
};

// The code pages of languages, by the start of a locale's name. All others have the Western one.
constexpr std::pair<std::string_view, const char*> k_codePages[] = {
    { "bs_", "CP1250" }, { "cs_", "CP1250" },  { "hr_", "CP1250" },  { "hu_", "CP1250" },
    { "pl_", "CP1250" }, { "ro_", "CP1250" },  { "sk_", "CP1250" },  { "sl_", "CP1250" },
    { "sq_", "CP1250" }, { "be_", "CP1251" },  { "bg_", "CP1251" },  { "sr_RS@latin", "CP1250" },
    { "mk_", "CP1251" }, { "ru_", "CP1251" },  { "sr_", "CP1251" },  { "uk_", "CP1251" },
    { "el_", "CP1253" }, { "tr_", "CP1254" },  { "he_", "CP1255" },  { "ar_", "CP1256" },
    { "fa_", "CP1256" }, { "et_", "CP1257" },  { "lt_", "CP1257" },  { "lv_", "CP1257" },
    { "vi_", "CP1258" }, { "th_", "CP874" },   { "ja_", "CP932" },   { "zh_HK", "CP950" },
    { "ko_", "CP949" },  { "zh_CN", "CP936" }, { "zh_SG", "CP936" }, { "zh_TW", "CP950" },
};

constexpr char32_t k_invalid = 0xFFFFFFFF;
constexpr char32_t k_replacement = 0xFFFD;

bool IsContinuation(char c) { return (c & 0xC0) == 0x80; }

// The character that starts at a position, which moves behind it; k_invalid (one byte further)
// where the bytes are not UTF-8.
char32_t Decode(std::string_view text, std::size_t& position)
{
    const auto first = static_cast<unsigned char>(text[position++]);
    if (first < 0x80)
        return first;
    const int more = first >= 0xF0 ? 3 : first >= 0xE0 ? 2 : 1;
    if (first < 0xC2 || first > 0xF4 || text.size() - position < static_cast<std::size_t>(more))
        return k_invalid;
    char32_t c = first & (0x3F >> more);
    for (int i = 0; i < more; ++i) {
        if (!IsContinuation(text[position + i]))
            return k_invalid;
        c = c << 6 | (text[position + i] & 0x3F);
    }
    constexpr char32_t smallest[] = { 0, 0x80, 0x800, 0x10000 };
    if (c < smallest[more] || c > 0x10FFFF || (c >= 0xD800 && c < 0xE000))
        return k_invalid;
    position += more;
    return c;
}

void Append(std::string& text, char32_t c)
{
    if (c < 0x80) {
        text += static_cast<char>(c);
        return;
    }
    const int more = c < 0x800 ? 1 : c < 0x10000 ? 2 : 3;
    constexpr unsigned char lead[] = { 0, 0xC0, 0xE0, 0xF0 };
    text += static_cast<char>(lead[more] | c >> (6 * more));
    for (int i = more; i-- > 0;)
        text += static_cast<char>(0x80 | (c >> (6 * i) & 0x3F));
}

bool IsAscii(std::string_view text)
{
    return std::all_of(text.begin(), text.end(), [](char c) { return (c & 0x80) == 0; });
}

// Such as "© 1997". Japanese and Thai have a letter in place of that sign, but nobody writes that one
// among Latin letters and digits.
bool IsLatin(std::string_view bytes)
{
    return std::ranges::all_of(bytes, [](char c) { return (c & 0x80) == 0 || c == '\xA9'; }) &&
           std::ranges::any_of(bytes, [](unsigned char c) { return std::isalnum(c); });
}

// Null for the Western one.
const char* GetCodePageOfLanguage()
{
    for (const char* variable : { "LC_ALL", "LC_CTYPE", "LANG" }) {
        const char* const locale = std::getenv(variable);
        if (!locale || !*locale)
            continue;
        for (const auto& [start, codePage] : k_codePages) {
            if (std::string_view(locale).starts_with(start))
                return codePage;
        }
        break;
    }
    return nullptr;
}

// None when the text has something that the other encoding lacks.
std::optional<std::string> Convert(std::string_view text, const char* from, const char* to)
{
    const iconv_t conversion = iconv_open(to, from);
    if (conversion == reinterpret_cast<iconv_t>(-1))
        return std::nullopt;
    constexpr auto failed = static_cast<std::size_t>(-1);
    std::string result(3 * text.size(), '\0');
    char *in = const_cast<char*>(text.data()), *out = result.data();
    std::size_t left = text.size(), room = result.size();
    const bool converted = iconv(conversion, &in, &left, &out, &room) != failed &&
                           iconv(conversion, nullptr, nullptr, &out, &room) != failed;
    iconv_close(conversion);
    result.resize(result.size() - room);
    return converted ? std::optional(result) : std::nullopt;
}

} // namespace

bool IsUtf8(std::string_view bytes)
{
    for (std::size_t i = 0; i < bytes.size();) {
        if (Decode(bytes, i) == k_invalid)
            return false;
    }
    return true;
}

std::string FromWestern(std::string_view bytes)
{
    std::string text;
    text.reserve(bytes.size());
    for (const char byte : bytes) {
        const auto c = static_cast<unsigned char>(byte);
        Append(text, c >= 0x80 && c < 0xA0 ? k_western[c - 0x80] : c);
    }
    return text;
}

std::optional<std::string> ToWestern(std::string_view text)
{
    std::string bytes;
    bytes.reserve(text.size());
    for (std::size_t i = 0; i < text.size();) {
        const char32_t c = Decode(text, i);
        if (c < 0x80 || (c >= 0xA0 && c < 0x100)) {
            bytes += static_cast<char>(c);
            continue;
        }
        const auto* found = std::find(std::begin(k_western), std::end(k_western), c);
        if (found == std::end(k_western))
            return std::nullopt;
        bytes += static_cast<char>(0x80 + (found - k_western));
    }
    return bytes;
}

std::string FromUtf16(std::u16string_view text)
{
    std::string result;
    result.reserve(text.size());
    for (std::size_t i = 0; i < text.size(); ++i) {
        char32_t c = text[i];
        if (c >= 0xD800 && c < 0xE000) {
            const bool pair =
                c < 0xDC00 && i + 1 < text.size() && text[i + 1] >= 0xDC00 && text[i + 1] < 0xE000;
            c = pair ? 0x10000 + ((c - 0xD800) << 10) + (text[++i] - 0xDC00) : k_replacement;
        }
        Append(result, c);
    }
    return result;
}

std::u16string ToUtf16(std::string_view text)
{
    std::u16string result;
    result.reserve(text.size());
    for (std::size_t i = 0; i < text.size();) {
        char32_t c = Decode(text, i);
        if (c == k_invalid)
            c = k_replacement;
        if (c < 0x10000) {
            result += static_cast<char16_t>(c);
        } else {
            result += static_cast<char16_t>(0xD800 + ((c - 0x10000) >> 10));
            result += static_cast<char16_t>(0xDC00 + ((c - 0x10000) & 0x3FF));
        }
    }
    return result;
}

std::string FromBytes(std::string_view bytes)
{
    return IsUtf8(bytes) ? std::string(bytes) : FromWestern(bytes);
}

std::string ToBytes(std::string_view text)
{
    // A few code page texts, such as "Ã©", look like UTF-8 and would be read as another text.
    const auto western = ToWestern(text);
    return western && (IsAscii(*western) || !IsUtf8(*western)) ? *western : std::string(text);
}

std::string FromMidiBytes(std::string_view bytes, bool inUtf8File)
{
    const char* const codePage = inUtf8File || IsLatin(bytes) ? nullptr : GetCodePageOfLanguage();
    const auto text = codePage ? Convert(bytes, codePage, "UTF-8") : std::nullopt;
    return text ? *text : FromBytes(bytes);
}

std::optional<std::string> ToMidiBytes(std::string_view text)
{
    const char* const codePage = GetCodePageOfLanguage();
    if (!codePage)
        return ToBytes(text);
    for (const auto& bytes : { Convert(text, "UTF-8", codePage), ToWestern(text) }) {
        if (bytes && FromMidiBytes(*bytes, false) == text)
            return bytes;
    }
    return std::nullopt;
}

std::size_t NextCharacter(std::string_view text, std::size_t position)
{
    if (position >= text.size())
        return text.size();
    ++position;
    while (position < text.size() && IsContinuation(text[position]))
        ++position;
    return position;
}

std::size_t CharacterCount(std::string_view text)
{
    return text.size() - std::count_if(text.begin(), text.end(), IsContinuation);
}

std::string_view FirstCharacters(std::string_view text, std::size_t count)
{
    std::size_t end = 0;
    while (count-- > 0 && end < text.size())
        end = NextCharacter(text, end);
    return text.substr(0, end);
}
