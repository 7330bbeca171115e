#include "engine/model/values/Utility.h"

#include "engine/model/values/Error.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <limits>
#include <numeric>

namespace NE {
namespace {

constexpr char Source[] = "Utility";

// The long and the short name of each program, as General MIDI numbers them.
constexpr const char* ProgramTexts[128] = {
    "Acoustic Grand Piano;Pno",
    "Bright Acoustic Piano;Pno",
    "Electric Grand Piano;E Pno",
    "Honky-tonk Piano;H Pno",
    "Electric Piano 1;E Pno",
    "Electric Piano 2;E Pno",
    "Harpsichord;Hpchrd",
    "Clavinet;Clvnt",
    "Celesta;Clsta",
    "Glockenspiel;Gspl",
    "Music Box;M Box",
    "Vibraphone;Vibs",
    "Marimba;Mrmba",
    "Xylophone;Xphn.",
    "Tubular Bells;Bells",
    "Dulcimer;Dulcmr",
    "Drawbar Organ;Orgn",
    "Percussive Organ;Orgn",
    "Rock Organ;Orgn",
    "Church Organ;Orgn",
    "Reed Organ;Orgn",
    "Accordion;Acrdn",
    "Harmonica;Hrmca",
    "Tango Accordion;Acrdn",
    "Acoustic Guitar (nylon);Gtr",
    "Acoustic Guitar (steel);Gtr",
    "Electric Guitar (jazz);Gtr",
    "Electric Guitar (clean);Gtr",
    "Electric Guitar (muted);Gtr",
    "Overdriven Guitar;Gtr",
    "Distortion Guitar;Gtr",
    "Guitar Harmonics;Gtr",
    "Acoustic Bass;Bass",
    "Electric Bass (finger);Bass",
    "Electric Bass (pick);Bass",
    "Fretless Bass;Bass",
    "Slap Bass 1;Bass",
    "Slap Bass 2;Bass",
    "Synth Bass 1;Bass",
    "Synth Bass 2;Bass",
    "Violin;Vln",
    "Viola;Vla",
    "Cello;Vc.",
    "Contrabass;Db.",
    "Tremolo Strings;Tremolo Strings",
    "Pizzicato Strings;Pizz. Strings",
    "Orchestral Harp;Hp",
    "Timpani;Timp.",
    "String Ensemble 1;Strngs",
    "String Ensemble 2;Strngs",
    "SynthStrings 1;Strngs",
    "SynthStrings 2;Strngs",
    "Choir Aahs;Choir",
    "Voice Oohs;Choir",
    "Synth Voice;Synth Voice",
    "Orchestra Hit;Orch. Hit",
    "Trumpet;Tpt",
    "Trombone;Tbn.",
    "Tuba;Tba",
    "Muted Trumpet;Tpt",
    "French Horn;F Hn",
    "Brass Section;Brass",
    "Synth Brass 1;Brass",
    "Synth Brass 2;Brass",
    "Soprano Sax;S Sax.",
    "Alto Sax;A Sax.",
    "Tenor Sax;T Sax.",
    "Baritone Sax;B Sax.",
    "Oboe;Ob.",
    "English Horn;E Hn.",
    "Bassoon;Bsn",
    "Clarinet;Cl.",
    "Piccolo;Picc.",
    "Flute;Fl.",
    "Recorder;Rcdr",
    "Pan Flute;Pan Fl.",
    "Bottle Blow;Bottle",
    "Shakuhachi;Shakuhachi",
    "Whistle;Whistle",
    "Ocarina;Ocarina",
    "Lead 1 (square);Square",
    "Lead 2 (sawtooth);Sawtooth",
    "Lead 3 (calliope lead);Calliope Lead",
    "Lead 4 (chiff lead);Chiff Lead",
    "Lead 5 (charang);Charang",
    "Lead 6 (voice);Voice",
    "Lead 7 (fifths);Fifths",
    "Lead 8 (bass + lead);Bass + Lead",
    "Pad 1 (new age);New Age",
    "Pad 2 (warm);Warm",
    "Pad 3 (polysynth);PolySynth",
    "Pad 4 (choir);Choir",
    "Pad 5 (bowed);Bowed",
    "Pad 6 (metallic);Metallic",
    "Pad 7 (halo);Halo",
    "Pad 8 (sweep);Sweep",
    "FX 1 (rain);Rain",
    "FX 2 (soundtrack);Soundtrack",
    "FX 3 (crystal);Crystal",
    "FX 4 (atmosphere);Atmosphere",
    "FX 5 (brightness);Brightness",
    "FX 6 (goblins);Goblins",
    "FX 7 (echoes);Echoes",
    "FX 8 (sci-fi);Sci-fi",
    "Sitar;Sitar",
    "Banjo;Banjo",
    "Shamisen;Shamisen",
    "Koto;Koto",
    "Kalimba;Kalimba",
    "Bagpipe;Bagpipe",
    "Fiddle;Fiddle",
    "Shanai;Shanai",
    "Tinkle Bell;Tinkle Bell",
    "Agogo;Agogo",
    "Steel Drums;Steel Drum",
    "Woodblock;Woodblock",
    "Taiko Drum;Taiko Drum",
    "Melodic Tom;Tom",
    "Synth Drum;Synth Drum",
    "Reverse Cymbal;Reverse Cymbal",
    "Guitar Fret Noise;Guitar Fret Noise",
    "Breath Noise;Breath",
    "Seashore;Seashore",
    "Bird Tweet;Bird Tweet",
    "Telephone Ring;Telephone",
    "Helicopter;Helicopter",
    "Applause;Applause",
    "Gunshot;Gunshot",
};

// From key 35 on.
constexpr const char* DrumTexts[HighestGMDrum - LowestGMDrum + 1] = {
    "Acoustic Bass Drum",
    "Bass Drum 1",
    "Side Stick",
    "Acoustic Snare",
    "Hand Clap",
    "Electric Snare",
    "Low Floor Tom",
    "Closed Hi Hat",
    "High Floor Tom",
    "Pedal Hi Hat",
    "Low Tom",
    "Open Hi Hat",
    "Low Mid Tom",
    "Hi Mid Tom",
    "Crash Cymbal 1",
    "High Tom",
    "Ride Cymbal 1",
    "Chinese Cymbal",
    "Ride Bell",
    "Tambourine",
    "Splash Cymbal",
    "Cowbell",
    "Splash Cymbal 2",
    "Vibraslap",
    "Ride Cymbal 2",
    "Hi Bongo",
    "Low Bongo",
    "Mute Hi Conga",
    "Open Hi Conga",
    "Low Conga",
    "High Timbale",
    "Low Timbale",
    "High Agogo",
    "Low Agogo",
    "Cabasa",
    "Maracas",
    "Short Whistle",
    "Long Whistle",
    "Short Guiro",
    "Long Guiro",
    "Claves",
    "Hi Wood Block",
    "Low Wood Block",
    "Mute Cuica",
    "Open Cuica",
    "Mute Triangle",
    "Open Triangle",
};

bool IsDigit(char c) { return c >= '0' && c <= '9'; }

}

// ---- Pitches ------------------------------------------------------------------------------------
bool EqualsIgnoringCase(std::string_view a, std::string_view b)
{
    const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; };
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [lower](char x, char y) { return lower(x) == lower(y); });
}

std::string FormatPitchName(int pitch, bool withNumber)
{
    static constexpr const char* names[12] = { "C",  "C#", "D",  "Eb", "E",  "F",
                                               "F#", "G",  "Ab", "A",  "Bb", "B" };
    pitch &= 0xFF;
    std::string text = names[pitch % 12] + std::to_string(pitch / 12);
    return withNumber ? text + " (" + std::to_string(pitch) + ')' : text;
}

std::optional<int> ParsePitchName(std::string_view text)
{
    static constexpr std::string_view names[2][12] = {
        { "C", "C#", "D", "EB", "E", "F", "F#", "G", "AB", "A", "BB", "B" },
        { "C", "DB", "D", "D#", "E", "F", "GB", "G", "G#", "A", "A#", "B" },
    };
    const std::size_t digits = text.find_first_of("0123456789");
    if (digits == std::string_view::npos || digits == 0 || text.size() - digits > 2)
        return {};
    std::string name(text.substr(0, digits));
    std::transform(name.begin(), name.end(), name.begin(),
                   [](char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; });
    int octave = 0;
    for (char c : text.substr(digits)) {
        if (!IsDigit(c))
            return {};
        octave = octave * 10 + c - '0';
    }
    for (const auto& table : names) {
        const auto* found = std::find(std::begin(table), std::end(table), name);
        const int pitch = octave * 12 + static_cast<int>(found - std::begin(table));
        if (found != std::end(table) && pitch <= 127)
            return pitch;
    }
    return {};
}

std::optional<int> ParsePitchText(int currentPitch, bool hexadecimal, std::string_view text,
                                  std::string& error)
{
    const std::size_t open = text.find('('), close = text.find(')', open);
    if (open != std::string_view::npos && close != std::string_view::npos) {
        const std::optional<int> named = ParsePitchName(text.substr(open + 1, close - open - 1));
        if (named && *named != currentPitch)
            return named;
    }
    const std::optional<int> number = ParseInteger(text.substr(0, open), hexadecimal);
    if (!number)
        error = "Expecting pitch in hexidecimal.";
    else if (*number < 0 || *number > 127)
        error = "Pitch must be 0 to 127";
    else
        return number;
    return {};
}

// ---- Numbers ------------------------------------------------------------------------------------
namespace {

// Reads the number at the beginning and takes it off the text.
std::optional<int> TakeInteger(std::string_view& text, bool hexadecimal)
{
    std::size_t at = text.find_first_not_of(" \t\r\n");
    if (at == std::string_view::npos)
        return {};
    const bool negative = text[at] == '-';
    if (negative || text[at] == '+')
        ++at;
    if (text.size() - at > 2 && text[at] == '0' && (text[at + 1] | 32) == 'x') {
        hexadecimal = true;
        at += 2;
    }

    const std::size_t start = at;
    std::int64_t value = 0;
    for (; at < text.size(); ++at) {
        const char c = text[at], letter = static_cast<char>(c | 32);
        const int digit = IsDigit(c)                       ? c - '0'
                          : letter >= 'a' && letter <= 'f' ? letter - 'a' + 10
                                                           : 99;
        if (digit >= (hexadecimal ? 16 : 10))
            break;
        value = value * (hexadecimal ? 16 : 10) + digit;
        if (value > std::numeric_limits<int>::max())
            return {};
    }
    if (at == start)
        return {};
    if (hexadecimal && at < text.size() && (text[at] | 32) == 'h')
        ++at;
    text.remove_prefix(at);
    return static_cast<int>(negative ? -value : value);
}

}

std::string FormatNumber(int value, bool hexadecimal)
{
    char text[16];
    std::snprintf(text, sizeof text, hexadecimal ? "%Xh" : "%i", static_cast<unsigned>(value));
    return text;
}

std::optional<int> ParseInteger(std::string_view text, bool hexadecimal)
{
    return TakeInteger(text, hexadecimal);
}

std::optional<IntegerPair> ParseIntegerPair(std::string_view text, char separator, bool hexadecimal)
{
    const std::optional<int> first = TakeInteger(text, hexadecimal);
    const std::size_t at = text.find_first_not_of(' ');
    if (!first || at == std::string_view::npos || text[at] != separator)
        return {};
    const std::optional<int> second = ParseInteger(text.substr(at + 1), hexadecimal);
    if (!second)
        return {};
    return IntegerPair{ *first, *second };
}

std::string FormatHexBytes(const std::uint8_t* bytes, std::size_t count)
{
    constexpr char digits[] = "0123456789ABCDEF";
    std::string text;
    for (std::size_t i = 0; i < count; ++i)
        text += { digits[bytes[i] >> 4], digits[bytes[i] & 15], ' ' };
    return text;
}

HexBytes ParseHexBytes(std::string_view text)
{
    constexpr std::string_view blanks = " \r\n", digits = "0123456789ABCDEF";
    HexBytes result;
    for (std::size_t at = 0; (at = text.find_first_not_of(blanks, at)) != std::string_view::npos;) {
        const std::size_t end = std::min(text.find_first_of(blanks, at), text.size());
        const std::string_view token = text.substr(at, end - at);
        if (token.size() > 2 || token.find_first_not_of(digits) != std::string_view::npos)
            return { {}, "Expecting hexidecimal byte value between 00 (or 0) and FF.", at, end };
        result.bytes.push_back(static_cast<std::uint8_t>(*ParseInteger(token, true)));
        at = end;
    }
    return result;
}

int ScaleVelocity(int velocity, int percentage)
{
    if (percentage > 50)
        velocity = 127 - (127 - velocity) * (100 - percentage) / 50;
    else if (percentage < 50)
        velocity = velocity * percentage / 50;
    return std::clamp(velocity, 0, 127);
}

int ConvertMeasurementUnits(MeasurementUnit from, int value, MeasurementUnit to)
{
    if (from == to)
        return value;
    return static_cast<int>(
        std::lround(from == MeasurementUnit::Inches ? value * 2.54 : value / 2.54));
}

int LimitToPaper(int distance)
{
    constexpr int Furthest = 100000;
    return std::clamp(distance, -Furthest, Furthest);
}

std::int64_t GreatestCommonDivisor(std::int64_t a, std::int64_t b)
{
    ENGINE_ASSERT(b != 0, Source);
    return std::gcd(a, b);
}

// ---- General MIDI -------------------------------------------------------------------------------
ProgramNames GetGMProgramNames(int program)
{
    const std::string text = ProgramTexts[std::clamp(program, 0, 127)];
    const std::size_t semicolon = text.find(';');
    if (semicolon == std::string::npos)
        return { text, text };
    return { text.substr(0, semicolon), text.substr(semicolon + 1) };
}

std::string GetGMDrumName(int key)
{
    return key < LowestGMDrum || key > HighestGMDrum ? " " : DrumTexts[key - LowestGMDrum];
}

// ---- Texts --------------------------------------------------------------------------------------
bool IsBlankText(std::string_view text)
{
    return text.find_first_not_of(" \r\n") == std::string_view::npos;
}

void IncrementTrailingNumber(std::string& text)
{
    if (text.empty() || !IsDigit(text.back())) {
        text += text.empty() ? "1" : " 1";
        return;
    }
    std::size_t at = text.size();
    while (at > 0 && text[at - 1] == '9')
        text[--at] = '0';
    if (at > 0 && IsDigit(text[at - 1]))
        ++text[at - 1];
    else
        text.insert(at, 1, '1');
}

std::string GetTextLine(std::string_view text, std::size_t line)
{
    for (; line > 0; --line) {
        const std::size_t end = text.find('\n');
        if (end == std::string_view::npos)
            return {};
        text.remove_prefix(end + 1);
    }
    return std::string(text.substr(0, text.find('\n')));
}

void ReplaceTextLine(std::string& text, std::size_t line, std::string_view newLine)
{
    std::vector<std::string> lines; // each with its end
    for (std::string_view rest = text; !rest.empty();) {
        std::size_t end = std::min(rest.find('\n'), rest.size() - 1) + 1;
        if (end < rest.size() && rest[end] == '\r')
            ++end;
        lines.emplace_back(rest.substr(0, end));
        rest.remove_prefix(end);
    }

    const std::size_t existing = lines.size();
    lines.resize(std::max(existing, line + 1));
    lines[line] = newLine;
    if (line + 1 < existing)
        lines[line] += '\n';
    text.clear();
    for (std::size_t i = 0; i < lines.size(); ++i) {
        text += lines[i];
        const bool ended = !lines[i].empty() && lines[i].find('\n') != std::string::npos;
        if (i + 1 < lines.size() && i + 1 >= existing && !ended)
            text += '\n';
    }
}

void TrimTrailingLineBreaks(std::string& text)
{
    while (text.size() > 1 && (text.back() == '\r' || text.back() == '\n'))
        text.pop_back();
}

// ---- Tuplets ------------------------------------------------------------------------------------
CMeterDef::Span GetTupletSpanForNote(const CMeterDef& meter, int position, int length,
                                     int tupletKind, int tupletUnit)
{
    const int measureLength = meter.GetMeasureLength();
    if (length == 0)
        length = std::min(meter.GetMetricUnitAt(position), meter.GetPulseLength());
    if (tupletKind && tupletUnit) {
        length = tupletUnit;
    } else if ((tupletKind == 3 || tupletKind == 5) && length % 15 != 0 &&
               meter.IsOnBeatOrBinarySubdivision(position)) {
        const int longer = length * (tupletKind == 3 ? 2 : 4);
        if (position + longer <= measureLength)
            length = longer;
    }

    CMeterDef::Span span = meter.GetEnclosingMetricSpan({ position, position + length });
    const int size = span.end - span.start, before = position - span.start;
    // The note fills two of three, or of five, parts of something twice as long as the span.
    if (length % 3 != 0 && 3 * length == 2 * size && 2 * before == length) {
        span.start -= size;
    } else if (length % 3 == 0 && length % 5 != 0 && 5 * length == 2 * size) {
        if (before == length && span.end + size <= measureLength)
            span.end += size;
        else if (before != length && 2 * before == length && span.start >= size)
            span.start -= size;
    }
    span.start = std::max(span.start, 0);
    return span;
}

}
