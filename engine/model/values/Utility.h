#pragma once
#include "engine/model/values/MusicDefinitions.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Small services that several parts of the engine share: names of pitches, instruments and drums,
// bytes and numbers as text, lines of texts.

namespace NE {

bool EqualsIgnoringCase(std::string_view a, std::string_view b); // letters without accents

// "C5" for MIDI pitch 60; with the number "C5 (60)".
std::string FormatPitchName(int pitch, bool withNumber = false);
// The octave is one digit: "Eb4", "D#4". None when the text is no pitch.
std::optional<int> ParsePitchName(std::string_view text);
// Reads a cell that shows "60 (C5)": the name counts when it was changed, else the number. None when
// the text is no pitch from 0 to 127; the error then says so.
std::optional<int> ParsePitchText(int currentPitch, bool hexadecimal, std::string_view text,
                                  std::string& error);

// "60", or "3Ch" in hexadecimal. A closing h is understood when reading, too.
std::string FormatNumber(int value, bool hexadecimal);
// The number that a text begins with, after blanks; one that begins with 0x is hexadecimal anyway.
std::optional<int> ParseInteger(std::string_view text, bool hexadecimal = false);
// Two numbers with the separator between them.
struct IntegerPair
{
    int first, second;
};
std::optional<IntegerPair> ParseIntegerPair(std::string_view text, char separator,
                                            bool hexadecimal);

std::string FormatHexBytes(const std::uint8_t* bytes, std::size_t count); // "F0 0A "
struct HexBytes
{
    std::vector<std::uint8_t> bytes;
    std::string error;                        // empty: all went well
    std::size_t tokenStart = 0, tokenEnd = 0; // what could not be read
};
HexBytes ParseHexBytes(std::string_view text);

struct ProgramNames
{
    std::string longName, shortName;
};
ProgramNames GetGMProgramNames(int program);
inline constexpr int LowestGMDrum = 35;
inline constexpr int HighestGMDrum = 81;
std::string GetGMDrumName(int key); // " " outside of that range

// 50 percent leaves the velocity, 0 is silent, 100 the loudest.
int ScaleVelocity(int velocity, int percentage);

enum class MeasurementUnit { Centimetres = 0, Inches = 1 };
// Hundredths or thousandths alike: rounded, so that there and back gives the same.
int ConvertMeasurementUnits(MeasurementUnit from, int value, MeasurementUnit to);

// Clamps a distance read from a file. A damaged file may hold one that is larger than any paper,
// and would overflow positions, which are computed in 32 bits.
int LimitToPaper(int distance);

std::int64_t GreatestCommonDivisor(std::int64_t a, std::int64_t b);

bool IsBlankText(std::string_view text);         // nothing but blanks and line ends
void IncrementTrailingNumber(std::string& text); // "Piano" to "Piano 1", "Take9" to "Take10"
// Lines end at a line feed. Verses of a lyric are stored so.
// No command uses these two.
std::string GetTextLine(std::string_view text, std::size_t line);
void ReplaceTextLine(std::string& text, std::size_t line, std::string_view newLine);
void TrimTrailingLineBreaks(std::string& text);

// The span of the tuplet that a new note asks for. No length: the one that suits the position.
CMeterDef::Span GetTupletSpanForNote(const CMeterDef& meter, int position, int length,
                                     int tupletKind, int tupletUnit);
}
