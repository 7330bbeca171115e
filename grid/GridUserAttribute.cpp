#include "grid/GridUserAttribute.h"

#include "grid/GridFormat.h"
#include "platform/core/Archive.h"

#include <QString>

#include <bit>
#include <cmath>
#include <cstdlib>
#include <tuple>
#include <vector>

static std::string Print(double number) { return QString::asprintf("%.13g", number).toStdString(); }

CGridUserAttribute::CGridUserAttribute(const std::string& text)
{
    const auto number = ReadStoredNumber(text);
    if (number && Print(*number) == text)
        m_value = *number;
    else if (!text.empty())
        m_value = text;
}

std::string CGridUserAttribute::ValueText() const
{
    if (const auto* text = std::get_if<std::string>(&m_value))
        return *text;
    if (const auto* words = std::get_if<CWords>(&m_value))
        return QString::asprintf("%08x%08x", words->first, words->second).toStdString();
    return std::holds_alternative<std::monostate>(m_value) ? "" : Print(ValueAsDouble());
}

double CGridUserAttribute::ValueAsDouble() const
{
    if (const auto* number = std::get_if<double>(&m_value))
        return *number;
    if (const auto* number = std::get_if<std::int32_t>(&m_value))
        return *number;
    if (const auto* number = std::get_if<std::uint32_t>(&m_value))
        return *number;
    const auto* text = std::get_if<std::string>(&m_value);
    return text ? std::atof(text->c_str()) : 0;
}

std::uint32_t CGridUserAttribute::ValueAsDWord() const
{
    return std::uint32_t(std::llround(std::trunc(ValueAsDouble())));
}

// One byte tells the kind. A text follows, or else eight bytes.
void CGridUserAttribute::Serialize(CArchive& ar)
{
    enum { Empty, Unsigned, Signed, ShortText, LongText, Double, Words };
    static constexpr int Kinds[] = { Empty, Unsigned, Signed, ShortText, Double, Words };
    constexpr std::size_t LongestShortText = 8;
    int kind = Kinds[m_value.index()];
    std::string text = ValueText();
    if (kind == ShortText && text.size() > LongestShortText)
        kind = LongText;
    std::uint32_t low = ValueAsDWord(), high = 0;
    if (kind == Double) {
        const auto bits = std::bit_cast<std::uint64_t>(ValueAsDouble());
        low = std::uint32_t(bits);
        high = std::uint32_t(bits >> 32);
    } else if (kind == Words) {
        std::tie(low, high) = std::get<CWords>(m_value);
    }

    ar.UInt8(kind);
    if (kind == ShortText || kind == LongText) {
        ar.Text(text);
        m_value = text;
        return;
    }
    ar.UInt32(low);
    ar.UInt32(high);
    switch (kind) {
    case Empty: m_value = std::monostate(); break;
    case Unsigned: m_value = low; break;
    case Signed: m_value = std::int32_t(low); break;
    case Double: m_value = std::bit_cast<double>(std::uint64_t(high) << 32 | low); break;
    case Words: m_value = CWords(low, high); break;
    default: throw CArchiveException(CArchiveException::BadData, "unknown kind of attribute");
    }
}

void CGridUserAttributeMap::Serialize(CArchive& ar)
{
    int count = int(size());
    ar.UInt16(count);
    std::vector<std::pair<int, CGridUserAttribute>> attributes(begin(), end());
    attributes.resize(std::size_t(count));
    for (auto& [id, attribute] : attributes) {
        attribute.Serialize(ar);
        ar.UInt16(id);
    }
    *this = CGridUserAttributeMap(attributes.begin(), attributes.end());
}
