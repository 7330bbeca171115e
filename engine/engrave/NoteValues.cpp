#include "engine/engrave/NoteValues.h"

#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/values/Error.h"

#include <algorithm>
#include <bit>
#include <optional>

namespace NE {
namespace {

struct Entry
{
    signed char left, right, dots;
    short remainder;
};

// clang-format off
// Columns of all tables: where the value starts. The rows are its length; the longest comes first.

// Whole groups of beats.
constexpr Entry SimpleGroups[4][4] = {
    { { -2, -2, 0, 0 }, { -1, -1, 1, 64 }, { -1, -1, 0, 128 }, { 0, 0, 0, 192 } }, // 4
    { { 0, 0, 0, 0 }, { 0, 0, 0, 0 }, { 0, 0, 0, 0 }, { 0, 0, 0, 0 } }, // 1
    { { -1, -1, 0, 0 }, { -1, -1, 0, 0 }, { -1, -1, 0, 0 }, { 0, 0, 0, 64 } }, // 2
    { { -1, -1, 1, 0 }, { -1, -1, 1, 0 }, { -1, -1, 0, 64 }, { 0, 0, 0, 128 } }, // 3
};

// Groups of dotted beats.
constexpr Entry CompoundGroups[4][4] = {
    { { -2, -2, 1, 0 }, { 0, 0, 1, 288 }, { -1, -1, 1, 192 }, { 0, 0, 1, 288 } }, // 4
    { { 0, 0, 1, 0 }, { 0, 0, 1, 0 }, { 0, 0, 1, 0 }, { 0, 0, 1, 0 } }, // 1
    { { -1, -1, 1, 0 }, { 0, 0, 1, 96 }, { -1, -1, 1, 0 }, { 0, 0, 1, 96 } }, // 2
    { { -1, -1, 1, 96 }, { 0, 0, 1, 192 }, { -1, -1, 1, 96 }, { 0, 0, 1, 192 } }, // 3
};

// Sixths of a group of dotted beats. Each half of it may be one note.
constexpr Entry NoteSixths[6][6] = {
    { { 0, 0, 1, 0 }, { 2, 0, 0, 80 }, { 0, 0, 0, 32 }, { 2, 1, 0, 80 }, { 1, 0, 0, 64 }, { 2, 0, 0, 80 } }, // 6
    { { 0, 2, 0, 0 }, { 2, 1, 0, 0 }, { 1, 2, 0, 0 }, { 2, 1, 0, 0 }, { 1, 2, 0, 0 }, { 2, 0, 0, 0 } }, // 1
    { { 0, 1, 0, 0 }, { 2, 1, 0, 16 }, { 1, 1, 0, 0 }, { 2, 1, 0, 16 }, { 1, 1, 0, 0 }, { 2, 0, 0, 16 } }, // 2
    { { 0, 1, 1, 0 }, { 2, 1, 0, 32 }, { 1, 1, 0, 16 }, { 1, 0, 1, 0 }, { 1, 0, 0, 16 }, { 2, 0, 0, 32 } }, // 3
    { { 0, 0, 0, 0 }, { 2, 1, 0, 48 }, { 0, 0, 0, 0 }, { 2, 1, 0, 48 }, { 1, 0, 0, 32 }, { 2, 0, 0, 48 } }, // 4
    { { 0, 0, 0, 16 }, { 2, 0, 0, 64 }, { 0, 0, 0, 16 }, { 2, 1, 0, 64 }, { 1, 0, 0, 48 }, { 2, 0, 0, 64 } }, // 5
};
constexpr Entry RestSixths[6][6] = {
    { { 0, 0, 1, 0 }, { 2, 0, 0, 80 }, { 0, 0, 0, 32 }, { 2, 1, 0, 80 }, { 1, 0, 0, 64 }, { 2, 0, 0, 80 } }, // 6
    { { 0, 2, 0, 0 }, { 2, 1, 0, 0 }, { 1, 2, 0, 0 }, { 2, 1, 0, 0 }, { 1, 2, 0, 0 }, { 2, 0, 0, 0 } }, // 1
    { { 0, 1, 0, 0 }, { 1, 1, 0, 0 }, { 1, 1, 0, 0 }, { 2, 1, 0, 16 }, { 1, 0, 0, 0 }, { 2, 0, 0, 16 } }, // 2
    { { 0, 1, 1, 0 }, { 2, 1, 0, 32 }, { 1, 1, 0, 16 }, { 2, 1, 0, 32 }, { 1, 0, 0, 16 }, { 2, 0, 0, 32 } }, // 3
    { { 0, 0, 0, 0 }, { 2, 1, 0, 48 }, { 1, 1, 0, 32 }, { 2, 1, 0, 48 }, { 1, 0, 0, 32 }, { 2, 0, 0, 48 } }, // 4
    { { 0, 0, 0, 16 }, { 2, 0, 0, 64 }, { 0, 0, 0, 16 }, { 2, 1, 0, 64 }, { 1, 0, 0, 48 }, { 2, 0, 0, 64 } }, // 5
};

// Eighths of a beat, a half or a whole note, as far as the value has been halved.
constexpr Entry NoteEighths[8][8] = {
    { { 0, 0, 0, 0 }, { 1, 1, 2, 1 }, { 1, 1, 1, 2 }, { 3, 1, 0, 7 }, { 1, 0, 0, 4 }, { 2, 2, 1, 5 }, { 2, 0, 0, 6 }, { 3, 0, 0, 7 } }, // 8
    { { 0, 3, 0, 0 }, { 3, 2, 0, 0 }, { 2, 3, 0, 0 }, { 3, 1, 0, 0 }, { 1, 3, 0, 0 }, { 3, 2, 0, 0 }, { 2, 3, 0, 0 }, { 3, 0, 0, 0 } }, // 1
    { { 0, 2, 0, 0 }, { 2, 2, 0, 0 }, { 2, 1, 0, 0 }, { 3, 1, 0, 1 }, { 1, 2, 0, 0 }, { 2, 2, 0, 0 }, { 2, 0, 0, 0 }, { 3, 0, 0, 1 } }, // 2
    { { 0, 2, 1, 0 }, { 2, 2, 1, 0 }, { 2, 1, 0, 1 }, { 3, 1, 0, 2 }, { 1, 2, 1, 0 }, { 2, 2, 1, 0 }, { 2, 0, 0, 1 }, { 3, 0, 0, 2 } }, // 3
    { { 0, 1, 0, 0 }, { 2, 2, 1, 1 }, { 1, 1, 0, 0 }, { 3, 1, 0, 3 }, { 1, 0, 0, 0 }, { 2, 2, 1, 1 }, { 2, 0, 0, 2 }, { 3, 0, 0, 3 } }, // 4
    { { 0, 1, 0, 1 }, { 2, 2, 1, 2 }, { 2, 1, 0, 3 }, { 3, 1, 0, 4 }, { 1, 0, 0, 1 }, { 2, 2, 1, 2 }, { 2, 0, 0, 3 }, { 3, 0, 0, 4 } }, // 5
    { { 0, 1, 1, 0 }, { 2, 2, 1, 3 }, { 1, 1, 1, 0 }, { 3, 1, 0, 5 }, { 1, 0, 0, 2 }, { 2, 2, 1, 3 }, { 2, 0, 0, 4 }, { 3, 0, 0, 5 } }, // 6
    { { 0, 1, 2, 0 }, { 1, 1, 2, 0 }, { 1, 1, 1, 1 }, { 3, 1, 0, 6 }, { 1, 0, 0, 3 }, { 2, 2, 1, 4 }, { 2, 0, 0, 5 }, { 3, 0, 0, 6 } }, // 7
};
constexpr Entry ShortRestEighths[8][8] = {
    { { 0, 0, 0, 0 }, { 1, 1, 2, 1 }, { 1, 1, 1, 2 }, { 3, 3, 0, 7 }, { 1, 1, 0, 4 }, { 2, 2, 1, 5 }, { 2, 2, 0, 6 }, { 3, 3, 0, 7 } }, // 8
    { { 3, 3, 0, 0 }, { 3, 3, 0, 0 }, { 3, 3, 0, 0 }, { 3, 3, 0, 0 }, { 3, 3, 0, 0 }, { 3, 3, 0, 0 }, { 3, 3, 0, 0 }, { 3, 3, 0, 0 } }, // 1
    { { 2, 2, 0, 0 }, { 2, 2, 0, 0 }, { 2, 2, 0, 0 }, { 3, 3, 0, 1 }, { 2, 2, 0, 0 }, { 2, 2, 0, 0 }, { 2, 2, 0, 0 }, { 3, 3, 0, 1 } }, // 2
    { { 2, 2, 1, 0 }, { 2, 2, 1, 0 }, { 2, 2, 0, 1 }, { 3, 3, 0, 2 }, { 2, 2, 1, 0 }, { 2, 2, 1, 0 }, { 2, 2, 0, 1 }, { 3, 3, 0, 2 } }, // 3
    { { 1, 1, 0, 0 }, { 2, 2, 1, 1 }, { 1, 1, 0, 0 }, { 3, 3, 0, 3 }, { 1, 1, 0, 0 }, { 2, 2, 1, 1 }, { 2, 2, 0, 2 }, { 3, 3, 0, 3 } }, // 4
    { { 1, 1, 0, 1 }, { 2, 2, 1, 2 }, { 2, 2, 0, 3 }, { 3, 3, 0, 4 }, { 1, 1, 0, 1 }, { 2, 2, 1, 2 }, { 2, 2, 0, 3 }, { 3, 3, 0, 4 } }, // 5
    { { 1, 1, 1, 0 }, { 2, 2, 1, 3 }, { 1, 1, 1, 0 }, { 2, 2, 1, 3 }, { 1, 1, 0, 2 }, { 2, 2, 1, 3 }, { 2, 2, 0, 4 }, { 3, 3, 0, 5 } }, // 6
    { { 1, 1, 2, 0 }, { 1, 1, 2, 0 }, { 1, 1, 1, 1 }, { 3, 3, 0, 6 }, { 1, 1, 0, 3 }, { 2, 2, 1, 4 }, { 2, 2, 0, 5 }, { 3, 3, 0, 6 } }, // 7
};
constexpr Entry LongRestEighths[8][8] = {
    { { 0, 0, 0, 0 }, { 3, 2, 0, 7 }, { 2, 1, 0, 6 }, { 3, 1, 0, 7 }, { 1, 0, 0, 4 }, { 3, 2, 0, 7 }, { 2, 0, 0, 6 }, { 3, 0, 0, 7 } }, // 8
    { { 0, 3, 0, 0 }, { 3, 2, 0, 0 }, { 2, 3, 0, 0 }, { 3, 1, 0, 0 }, { 1, 3, 0, 0 }, { 3, 2, 0, 0 }, { 2, 3, 0, 0 }, { 3, 0, 0, 0 } }, // 1
    { { 0, 2, 0, 0 }, { 2, 2, 0, 0 }, { 2, 1, 0, 0 }, { 3, 1, 0, 1 }, { 1, 2, 0, 0 }, { 2, 2, 0, 0 }, { 2, 0, 0, 0 }, { 3, 0, 0, 1 } }, // 2
    { { 0, 2, 0, 1 }, { 3, 2, 0, 2 }, { 2, 1, 0, 1 }, { 3, 1, 0, 2 }, { 1, 2, 0, 1 }, { 3, 2, 0, 2 }, { 2, 0, 0, 1 }, { 3, 0, 0, 2 } }, // 3
    { { 0, 1, 0, 0 }, { 3, 2, 0, 3 }, { 1, 1, 0, 0 }, { 3, 1, 0, 3 }, { 1, 0, 0, 0 }, { 3, 2, 0, 3 }, { 2, 0, 0, 2 }, { 3, 0, 0, 3 } }, // 4
    { { 0, 1, 0, 1 }, { 3, 2, 0, 4 }, { 2, 1, 0, 3 }, { 3, 1, 0, 4 }, { 1, 0, 0, 1 }, { 3, 2, 0, 4 }, { 2, 0, 0, 3 }, { 3, 0, 0, 4 } }, // 5
    { { 0, 1, 0, 2 }, { 3, 2, 0, 5 }, { 2, 1, 0, 4 }, { 3, 1, 0, 5 }, { 1, 0, 0, 2 }, { 2, 3, 0, 5 }, { 2, 0, 0, 4 }, { 3, 0, 0, 5 } }, // 6
    { { 0, 1, 0, 3 }, { 3, 2, 0, 6 }, { 2, 1, 0, 5 }, { 3, 1, 0, 6 }, { 1, 0, 0, 3 }, { 3, 2, 0, 6 }, { 2, 0, 0, 5 }, { 3, 0, 0, 6 } }, // 7
};
// clang-format on

int Log2(int value) { return std::bit_width(static_cast<unsigned>(std::max(value, 1))) - 1; }

// value * 2 ^ exponent
int Scale(int value, int exponent)
{
    return exponent >= 0 ? value << exponent : value >> -exponent;
}

// The group of beats in which a position lies.
struct Group
{
    int index = 0;
    int beats = 0;
    int length = 0;
    int position = 0; // of the note in the group
};

Group FindGroup(const CMeterDef& meter, int beat, int position)
{
    Group group;
    for (int index = 0; index < 4 && meter.numeratorParts[index]; ++index) {
        const int length = beat * meter.numeratorParts[index];
        group = { index, meter.numeratorParts[index], length, position };
        if (position < length)
            break;
        position -= length;
    }
    return group;
}

bool HasEqualGroups(const CMeterDef& meter) { return meter.GetEqualPartCount() > 0; }

// Rests do not show the groups that only beams need.
CMeterDef MergeGroupsForRest(const CMeterDef& meter)
{
    const int parts = meter.GetEqualPartCount();
    const int beats = meter.numeratorParts[0];
    if ((beats == 2 && (parts == 2 || parts == 4)) || (beats == 4 && (parts == 2 || parts == 4)))
        return CMeterDef(beats * parts, meter.denominator, meter.style);
    return meter;
}

// ---- Halving down to eighths --------------------------------------------------------------------

NotatedValue Subdivide(bool isRest, int position, int length)
{
    const auto& table = !isRest ? NoteEighths : length < 64 ? ShortRestEighths : LongRestEighths;
    const int whole = length;
    int level = 3;
    while (position % 2 == 0 && level > -3 && !(length <= 7 && (length % 2 || level <= 0))) {
        position /= 2;
        length /= 2;
        --level;
    }

    NotatedValue value;
    value.remainder = whole - (length << (3 - level)); // lost in halving
    int row = length;
    if (length > 7) {
        row = length % 8;
        value.remainder += (1 << (6 - level)) * (row ? length / 8 : length / 8 - 1);
    }
    ENGINE_ASSERT(row >= 0 && row <= 7 && position >= 0, "Beamtie");

    const Entry& entry = table[row][position % 8];
    value.left = level + entry.left;
    value.right = level + entry.right;
    if (level >= 1) {
        // The column does not tell how strong the beat is that the value touches.
        const auto lower = [&](int& side, bool untilSet) {
            int beats = position / 8;
            do {
                --side;
                const bool set = beats & 1;
                beats /= 2;
                if (set == untilSet)
                    break;
            } while (side > 0);
        };
        if (!entry.left && !(position & 8))
            lower(value.left, true);
        if (!entry.right && position & 8)
            lower(value.right, false);
    }
    value.remainder += entry.remainder << (3 - level);
    value.dots = entry.dots;
    return value;
}

// ---- Groups of dotted beats ---------------------------------------------------------------------

NotatedValue NotateInSixths(bool isRest, int group, int position, int length)
{
    const int sixth = group / 6;
    NotatedValue value;
    if (position % sixth || length < sixth) {
        const int room = sixth - position % sixth;
        const int overshoot = std::max(length - room, 0);
        value = Subdivide(isRest, position, length - overshoot);
        value.remainder += overshoot;
        if (group > 64 && position + length - overshoot == 64 && value.right == 0)
            value.right = 1;
        if (group > 64 && position == 64 && value.left == 0)
            value.left = 1;
        return value;
    }
    const int exponent = Log2(group / 3);
    const int row = 6 * length / group % 6;
    const auto& table = isRest ? RestSixths : NoteSixths;
    const Entry& entry = table[row][6 * position / group];
    value.left = entry.left + 5 - exponent;
    value.right = entry.right + 5 - exponent;
    value.dots = entry.dots;
    value.remainder = length % sixth + Scale(entry.remainder, exponent - 5);
    return value;
}

// ---- Whole groups -------------------------------------------------------------------------------

int GetWrittenLength(const NotatedValue& value)
{
    const int plain = Scale(64, -std::max(value.left, value.right));
    return 2 * plain - (plain >> value.dots);
}

NotatedValue NotateWholeGroups(const CMeterDef& meter, const Group& group, int position, int length)
{
    if (length == 96 && (position == 0 || position == 128) && meter == CMeterDef("2+2+2+2", 8))
        return { 0, 0, 1, 0 };
    const int count = std::min(length / group.length, 4 - group.index);
    const bool compound = group.length % 3 == 0;
    const auto& table = compound ? CompoundGroups : SimpleGroups;
    const Entry& entry = table[count % 4][group.index];
    // The tables are for groups of a dotted and of a plain quarter.
    const int shorter =
        compound ? Log2(meter.denominator) - 3 - Log2(group.beats / 3) : 6 - Log2(group.length);
    NotatedValue value{ entry.left + shorter, entry.right + shorter, entry.dots };
    value.remainder = length - GetWrittenLength(value);
    return value;
}

// ---- Syncopation --------------------------------------------------------------------------------

// May a note of up to a half pass the end of its group of a quarter? Yes within a half note's place
// that two such groups make up, counted from one end of the measure.
bool FitsHalfNotePlace(const std::vector<int>& groups, int position, int length)
{
    int start = 0, paired = 0;
    for (std::size_t i = 0; i < groups.size(); ++i) {
        const int group = groups[i];
        if (group != 64 && group != 128)
            return false;
        paired += group;
        const bool holds = position < start + group;
        if (holds) {
            const bool nextIsQuarter = i + 1 < groups.size() && groups[i + 1] == 64;
            return group == 128 ||
                   (position % 128 + length <= 128 && (paired == 128 || nextIsQuarter));
        }
        if (paired >= 128)
            paired = 0;
        start += group;
    }
    return false;
}

bool MayPassGroupEnd(const CMeterDef& meter, int beat, int position, int length)
{
    std::vector<int> groups;
    int measure = 0;
    for (int i = 0; i < 4 && meter.numeratorParts[i]; ++i) {
        groups.push_back(beat * meter.numeratorParts[i]);
        measure += groups.back();
    }
    if (FitsHalfNotePlace(groups, position, length))
        return true;

    // From the measure's end: the places of half notes are counted back from there.
    int paired = 0, start = measure;
    for (std::size_t i = groups.size(); i-- > 0;) {
        if (groups[i] != 64 && groups[i] != 128)
            return false;
        start -= groups[i];
        paired += groups[i];
        if (position >= start) {
            const int shifted = (position + 128 - measure % 128) % 128;
            const bool previousIsQuarter = i > 0 && groups[i - 1] == 64;
            return groups[i] == 128 ||
                   (shifted + length <= 128 && (paired == 128 || previousIsQuarter));
        }
        if (paired >= 128)
            paired = 0;
    }
    return false;
}
}

NotatedValue NotateDuration(bool isRest, int position, int length, const CMeterDef& givenMeter)
{
    const CMeterDef meter = isRest ? MergeGroupsForRest(givenMeter) : givenMeter;
    ENGINE_ASSERT(std::has_single_bit(unsigned(meter.denominator)), "Beamtie");
    const int beat = 256 / meter.denominator;
    const bool equal = HasEqualGroups(meter);
    // A half note on the second quarter of four.
    if (!isRest && length == 128 && position % 128 == 64 && equal &&
        beat * meter.numeratorParts[0] % 128 == 0)
        return { -1, -1, 0, 0 };

    const Group group = FindGroup(meter, beat, position);
    if (group.position == 0 && length >= group.length && equal)
        return NotateWholeGroups(meter, group, position, length);

    int cut = 0;
    const int overshoot = group.position + length - group.length;
    if (overshoot > 0) {
        const bool syncopated =
            length <= 128 && group.length == 64 && MayPassGroupEnd(meter, beat, position, length);
        if (!syncopated && (group.length % length || !equal)) {
            cut = overshoot;
            length -= overshoot;
        }
    }
    // Not nine or fifteen, as the long measures of cadenzas have them.
    const bool isDotted = group.length >= 6 && group.beats == 3;
    if (isDotted && group.length / group.beats < 64) {
        NotatedValue value = NotateInSixths(isRest, group.length, group.position, length);
        value.remainder += cut;
        return value;
    }
    NotatedValue value = Subdivide(isRest, group.position, length);
    if (!isRest) {
        // A beam goes on inside the group.
        if (value.left < 1 && length < 64 && group.position > 0)
            value.left = 1;
        if (value.right < 1 && length - value.remainder < 64 &&
            group.position + length < group.length)
            value.right = 1;
    }
    value.remainder += cut;
    return value;
}

namespace {
constexpr int Beat = 64; // a quarter

// Writes only the first part of the length, up to the room there is.
NotatedValue NotateUpTo(int room, bool isRest, int position, int length, const CMeterDef& meter)
{
    const int beyond = std::max(length - room, 0);
    NotatedValue value = NotateDuration(isRest, position, length - beyond, meter);
    value.remainder += beyond;
    return value;
}

// Rests are never syncopated: off the beat they end with it. None crosses the middle of four beats,
// and of three each has its own.
NotatedValue NotateRest(int position, int length, const CMeterDef& meter)
{
    const int measure = meter.GetMeasureLength() * 2 / 15;
    int room = length;
    if (position % Beat)
        room = Beat - position % Beat;
    else if (measure == 4 * Beat && position == Beat)
        room = Beat;
    else if (measure == 3 * Beat && length < measure)
        room = Beat;
    return NotateUpTo(room, true, position, length, meter);
}
}

namespace {

struct PlainValue
{
    int base; // without its dot
    int dots;
};
std::optional<PlainValue> FindPlainValue(int length)
{
    if (std::has_single_bit(unsigned(length)))
        return PlainValue{ length, 0 };
    if (length % 3 == 0 && std::has_single_bit(unsigned(length / 3)))
        return PlainValue{ length / 3 * 2, 1 };
    return {};
}

NotatedValue ToNotatedValue(const PlainValue& plain, int remainder)
{
    const int beams = Log2(Beat) - Log2(plain.base);
    return { beams, beams, plain.dots, remainder };
}

// From the start of a group of beats on: as many whole groups as one value can hold.
std::optional<NotatedValue> KeepGroupsInOneValue(int position, int length,
                                                 const CMeterDef& grouping)
{
    std::optional<NotatedValue> longest;
    int start = 0, end = 0;
    for (int i = 0; i < grouping.GetNumeratorPartCount(); ++i) {
        end += grouping.numeratorParts[i] * 256 / grouping.denominator;
        if (start < position)
            start = end;
        else if (start == position && end - start <= length)
            if (const auto value = FindPlainValue(end - start))
                longest = ToNotatedValue(*value, length - (end - start));
    }
    return longest;
}

// Notes that are one value although they pass a beat, or stand between the beats.
std::optional<NotatedValue> KeepInOneValue(int position, int length, const CMeterDef& meter)
{
    const auto value = FindPlainValue(length);
    if (meter.denominator > 4) {
        const int beat = 3 * 256 / meter.denominator;
        if (meter.numeratorParts[0] % 3)
            return {};
        // Inside a dotted beat any value that begins on its own grid, also the part of a longer note.
        if (position % beat || length < beat) {
            const int written = std::min(length, beat - position % beat);
            const auto inside = FindPlainValue(written);
            return inside && position % beat % std::max(inside->base / 2, 1) == 0
                       ? std::optional(ToNotatedValue(*inside, length - written))
                       : std::nullopt;
        }
        for (const int beats : { 4, 2 })
            if (length >= beats * beat && position % (beats == 4 ? 4 * beat : beat) == 0)
                return ToNotatedValue(*FindPlainValue(beats * beat), length - beats * beat);
        return {};
    }
    if (!value || value->base < Beat)
        return {};
    const bool onBeat = position % Beat == 0;
    if (value->dots)
        return onBeat && value->base == 2 * Beat ? std::optional(ToNotatedValue(*value, 0))
                                                 : std::nullopt;
    // Off the beat a quarter, on the weak one a half: players know these syncopations. Only the
    // middle of four quarters is not passed from between the beats.
    const bool hidesMiddle = meter == CMeterDef(4, 4, meter.style) && position == 3 * Beat / 2;
    if (hidesMiddle)
        return {};
    return position % (value->base / 2) == 0 && value->base <= 4 * Beat
               ? std::optional(ToNotatedValue(*value, 0))
               : std::nullopt;
}
}

NotatedValue NotateInMeasure(bool isRest, int position, int length, const CMeterDef& meter,
                             const CMeterDef& grouping)
{
    const bool plainGroups = grouping.GetEqualPartCount() && grouping.numeratorParts[0] % 3;
    if (!isRest && meter.HasSinglePart())
        if (const auto value = grouping.GetEqualPartCount()
                                   ? KeepInOneValue(position, length, meter)
                                   : KeepGroupsInOneValue(position, length, grouping))
            return *value;
    if (!meter.HasSinglePart() || !plainGroups)
        return NotateDuration(isRest, position, length, grouping);
    if (meter.denominator > 4)
        return NotateDuration(isRest, position, length, meter);
    if (isRest)
        return NotateRest(position, length, meter);

    const int measure = meter.GetMeasureLength() * 2 / 15;
    if (position % Beat == 0) {
        const bool dottedQuarter = length == Beat * 3 / 2;
        const bool hidesMiddle = measure == 4 * Beat && position == Beat;
        return dottedQuarter && !hidesMiddle ? NotatedValue{ 0, 0, 1, 0 }
                                             : NotateDuration(false, position, length, grouping);
    }
    if (position % (Beat / 2) == 0) {
        const NotatedValue byGroups = NotateDuration(false, position, length, grouping);
        const bool threeBeats = measure == 3 * Beat;
        const NotatedValue value = threeBeats && byGroups.remainder == 0
                                       ? byGroups
                                       : NotateDuration(false, position, length, meter);
        if (value.dots < 2)
            return value;
    }
    return NotateUpTo(Beat - position % Beat, false, position, length, grouping);
}

NotatedValue NotateTupletDuration(bool isRest, int position, int length, int kind, int unit)
{
    const int overshoot = std::max(position + length - kind * unit, 0);
    length -= overshoot;
    const int half = std::max(unit / 2, 1);

    struct Known
    {
        bool found = true;
        int left, right, dots = 0;
    };
    const auto find = [&]() -> Known {
        if (position % unit == 0) {
            if (length == unit)
                return { true, 1, 1 };
            if (length == half)
                return { true, 1, 2 };
            if (length == 2 * unit)
                return { true, 0, 0 };
            if (!isRest && kind == 3 && position == 0 && length == 3 * half)
                return { true, 0, 1, 1 };
            if (length == 4 * unit)
                return { true, -1, -1 };
        } else if (position % half == 0) {
            if (length == unit)
                return isRest ? Known{ true, 2, 2 } : Known{ true, 1, 1 };
            if (length == half)
                return { true, 2, 1 };
            if (length == 2 * unit)
                return { true, 0, 0 };
        }
        return { false, 0, 0 };
    };
    if (const Known known = find(); known.found) {
        const int shorter = 5 - Log2(unit);
        return { known.left + shorter, known.right + shorter, known.dots, overshoot };
    }

    const int beyondMember = std::max(position % unit + length - unit, 0);
    NotatedValue value = Subdivide(isRest, position % unit, length - beyondMember);
    value.left = std::max(value.left, 6 - Log2(unit));
    value.right = std::max(value.right, 6 - Log2(unit));
    value.remainder += beyondMember + overshoot;
    return value;
}

// ---- For edits ----------------------------------------------------------------------------------
namespace {

struct TupletPlace
{
    const CTrackMeasureZone* zone = nullptr;
    CSlice passed; // tuplets before this position lie wholly inside the span
};

TupletPlace FindTupletAtEnd(const CTrackMeasure& measure, const CSlice& start, const CSlice& end,
                            bool singleVoice)
{
    TupletPlace place{ nullptr, start };
    const CTrackMeasureZone* before = nullptr;
    while (place.passed < measure.GetLength()) {
        const CZonesAt zones = measure.FindZonesAt(place.passed);
        const CTrackMeasureZone* zone = singleVoice && zones.both ? zones.both : zones.lower;
        if (!zone || !zone->IsTuplet() ||
            (before && before->GetVoiceKind() != zone->GetVoiceKind()))
            break;
        if (end < zone->GetEnd()) {
            place.zone = zone;
            break;
        }
        place.passed = zone->GetEnd();
        before = zone;
    }
    return place;
}
}

CLocation CTrack::RoundToNotatableEnd(const CLocation& start, const CLocation& wantedEnd,
                                      bool singleVoice, bool rest) const
{
    const CTrackMeasure* measure = FindTrackMeasure(start.measure);
    if (!measure)
        return wantedEnd;
    CLocation end = std::min(wantedEnd, measure->GetLocation(measure->GetLength()));
    TupletPlace place = FindTupletAtEnd(*measure, start.slice, end.slice, singleVoice);
    if (place.passed > start.slice && (place.zone || end.slice < place.passed)) {
        end.slice = place.passed; // what reaches into a later tuplet ends before it
        place.zone = nullptr;
    }

    const int startTick = GetConductor()->LocationToTicks(start);
    const int ticks = GetConductor()->LocationToTicks(end) - startTick;
    const auto to256ths = [](int units) { return units * 2 / 15; };
    int remainder;
    if (place.zone) {
        const int kind = place.zone->GetTupletKind();
        const int normal = GetTupletNormalCount(kind);
        const auto written = [&](int units) { return to256ths(units * kind / normal); };
        const int offset = start.slice.ToUnits() - place.zone->GetStart().ToUnits();
        const int length = place.zone->GetEnd().ToUnits() - place.zone->GetStart().ToUnits();
        remainder = NotateTupletDuration(rest, written(offset), written(ticks), kind,
                                         to256ths(length) / normal)
                        .remainder *
                    normal / kind;
    } else
        remainder = NotateInMeasure(rest, to256ths(start.slice.ToUnits()), to256ths(ticks),
                                    measure->GetMeter(), measure->GetBeamGrouping())
                        .remainder;
    return GetConductor()->TicksToLocation(startTick + ticks - remainder * 15 / 2);
}
}
