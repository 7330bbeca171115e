#pragma once

namespace NE {
class CMeterDef;

// Chooses the written value of a note or rest by the beats of the meter: a note that would hide a
// beat is cut there and tied. Lengths and positions are in 256ths of a whole note (1920ths * 2 /
// 15).
//
// Classes count beams: -2 whole, -1 half, 0 quarter, 1 eighth, 2 sixteenth. They differ on the two
// sides where a beam to the neighbour would hide the beat between.
struct NotatedValue
{
    int left = 0, right = 0;
    int dots = 0;
    int remainder = 0; // the length that is left over for a tied note

    friend bool operator==(const NotatedValue&, const NotatedValue&) = default;
};

NotatedValue NotateDuration(bool isRest, int position, int length, const CMeterDef& meter);

// The same by both meters of a measure. Beats of a plain meter show where that helps to read, and
// not where a plain value is as clear: in 4/4 a dotted quarter on the first beat and a quarter
// between two beats are whole, but nothing hides the middle of the measure that does not begin on a
// beat.
NotatedValue NotateInMeasure(bool isRest, int position, int length, const CMeterDef& meter,
                             const CMeterDef& grouping);

// In a tuplet of that kind: position, length and the unit, one member, are as written, so a triplet
// of eighths has a unit of 32.
NotatedValue NotateTupletDuration(bool isRest, int position, int length, int kind, int unit);

// A triplet is written in the time of two, a quintuplet in the time of four.
constexpr int GetTupletNormalCount(int kind)
{
    int count = 1;
    while (count * 2 < kind)
        count *= 2;
    return count;
}
}
