#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <variant>

class CArchive;

// A value that a table keeps with its cells for its own purposes: a text or a number.
class CGridUserAttribute
{
public:
    using CWords = std::pair<std::uint32_t, std::uint32_t>;

    CGridUserAttribute() = default;
    // A text that is exactly how a number prints is kept as that number.
    CGridUserAttribute(const std::string& text);
    CGridUserAttribute(const char* text) : CGridUserAttribute(std::string(text)) {}
    CGridUserAttribute(std::uint32_t number) : m_value(number) {}
    CGridUserAttribute(std::int32_t number) : m_value(number) {}
    CGridUserAttribute(double number) : m_value(number) {}
    CGridUserAttribute(CWords words) : m_value(words) {}

    // No command uses these two.
    std::string ValueText() const;
    double ValueAsDouble() const;
    std::int32_t ValueAsLong() const { return std::int32_t(ValueAsDWord()); }
    std::uint32_t ValueAsDWord() const; // No command uses this.

    void Serialize(CArchive& ar); // No command uses this.
    bool operator==(const CGridUserAttribute&) const = default;

private:
    std::variant<std::monostate, std::uint32_t, std::int32_t, std::string, double, CWords> m_value;
};

// The attributes of a style, by their ids.
struct CGridUserAttributeMap : std::map<int, CGridUserAttribute>
{
    using map::map;
    void Serialize(CArchive& ar); // No command uses this.
};
