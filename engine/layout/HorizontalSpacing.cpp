#include "engine/layout/HorizontalSpacing.h"

#include "engine/layout/BlockRegion.h"
#include "engine/layout/SpaceObject.h"
#include "engine/layout/System.h"
#include "engine/layout/VerticalSlice.h"
#include "engine/layout/drawing/NotateDC.h"
#include "engine/model/conductor/ConductorMeasure.h"
#include "engine/model/values/Error.h"
#include "engine/notation/Chord.h"
#include "engine/notation/ChordCell.h"
#include "engine/notation/Measure.h"
#include "engine/notation/NotationWalk.h"
#include "engine/notation/Score.h"

#include <algorithm>
#include <cmath>

namespace NE {
namespace {

// A note of twice the length gets less than twice the room. That keeps long notes from floating and
// short ones legible.
struct DurationSpace
{
    int ticks, space;
};
constexpr DurationSpace DurationSpaces[] = {
    { 0, 0 },     { 60, 86 },   { 90, 100 },  { 120, 115 }, { 180, 129 },  { 240, 144 },
    { 360, 172 }, { 480, 201 }, { 720, 244 }, { 960, 273 }, { 1440, 345 }, { 100000, 417 },
};

// What stands before the notes of a measure.
struct StandardSpace
{
    CSlice position;
    int space;
};
constexpr StandardSpace StandardSpaces[] = {
    { SliceSystemStart, 0 },
    { SliceSpacerBeforeClef, 28 },
    { SliceClef, 21 },
    { SliceKeySignature, 43 },
    { SliceMeter, 21 },
    { SliceStartRepeat, 86 },
    { SliceClefAtEnd, 21 },
    { SliceMeasureEnd, 0 },
    { SliceSpacerAfterSignatures, 57 },
};
constexpr int GraceSpace = 96;

int GetStandardSpace(const CSlice& position, int percent)
{
    for (const StandardSpace& standard : StandardSpaces)
        if (standard.position == position)
            return standard.space * percent / 100;
    ENGINE_FAIL("STDSPACE");
}

bool IsGracePosition(const CSlice& position)
{
    return position.IsRealPosition() && position.offset != 0 && std::abs(position.offset) < 10000;
}

// A rest for a whole measure stands in its middle, wherever the others have their notes.
bool FloatsInMeasure(const CVerticalObject& object)
{
    const auto* cell = As<CChordCell>(&object);
    const auto* rest = cell ? As<CRest>(cell->GetChords()[SingleVoice]) : nullptr;
    return rest && rest->wholeMeasure;
}

bool IsShownIn(const CSystem& system, const CVerticalObject& object)
{
    if (!object.IsCell())
        return true;
    const CMeasure* measure = object.GetMeasure();
    return system.GetStaff(measure->GetRow().GetIndex())->IsShown();
}

bool ShowsAnything(const CSystem& system, const CVerticalSlice& slice)
{
    return std::any_of(slice.GetObjects().begin(), slice.GetObjects().end(),
                       [&](const CVerticalObject* object) { return IsShownIn(system, *object); });
}

// ---- Room for the time --------------------------------------------------------------------------

// The time from a chord to the next one of its staff asks for room, which all slices in between
// share by their time.
class CDurationSpaces
{
public:
    CDurationSpaces(const CVerticalMeasure& column, const CSpacingOptions& options)
        : m_column(column), m_options(options), m_spaces(column.GetSlices().Size())
    {
        for (const CVerticalSlice* slice : column.GetSlices())
            m_times.push_back(GetTime(slice->GetPosition()));
    }

    void AddStaff(const CMeasure& measure)
    {
        const auto cells = measure.GetCells(CCell::StaffBody);
        const CVerticalObject* from = nullptr;
        for (const CCell* cell : cells) {
            if (!cell->IsExactly(CChordCell::Class) || IsGracePosition(cell->GetSlicePosition()) ||
                FloatsInMeasure(*cell))
                continue;
            if (from)
                Add(from->GetSlicePosition(), GetTime(cell->GetSlicePosition()));
            from = cell;
        }
        if (from)
            Add(from->GetSlicePosition(), m_column.length.ToUnits());
    }
    // Nobody plays: there is room for a rest.
    void AddRestOfMeasure() { Add(SliceZero, m_column.length.ToUnits()); }

    int GetSpace(int slice) const { return m_spaces[slice]; }

private:
    int GetTime(const CSlice& position) const
    {
        if (position.IsRealPosition())
            return position.ToUnits();
        return position.IsBeforeAll() ? 0 : m_column.length.ToUnits();
    }

    void Add(const CSlice& start, int to)
    {
        const int from = GetTime(start);
        if (to <= from)
            return;
        int space = GetSpaceForDuration(to - from, m_options);
        if (m_column.IsInMultiRest())
            space += space / 2; // the long bar of a collapsed rest
        const auto& slices = m_column.GetSlices();
        int i = static_cast<int>(std::lower_bound(m_times.begin(), m_times.end(), from) -
                                 m_times.begin());
        for (; i < slices.Size() && m_times[i] < to; ++i) {
            const int end = i + 1 < slices.Size() ? std::min(m_times[i + 1], to) : to;
            if (slices[i]->IsRealPosition())
                m_spaces[i] = std::max(m_spaces[i], space * (end - m_times[i]) / (to - from));
        }
    }

    const CVerticalMeasure& m_column;
    const CSpacingOptions& m_options;
    std::vector<int> m_times;
    std::vector<int> m_spaces;
};

// ---- Room for what stands there -----------------------------------------------------------------

// How far right the measure is taken: on each staff by itself, and on all of them by barlines.
class CSpacingProfile
{
public:
    explicit CSpacingProfile(const CSystem& system)
        : m_system(system), m_staves(system.GetStaves().size())
    {
    }

    // What stands in a slice, measured once.
    struct Part
    {
        const CVerticalObject* object;
        CVerticalObject::Sides sides;
    };
    std::vector<Part> Measure(CNotateDC& dc, const CVerticalSlice& slice) const
    {
        std::vector<Part> parts;
        for (const CVerticalObject* object : slice.GetObjects())
            if (IsShownIn(m_system, *object) && !FloatsInMeasure(*object))
                parts.push_back({ object, object->GetSides(dc) });
        return parts;
    }

    void Add(const std::vector<Part>& slice, int x)
    {
        for (const auto& [object, sides] : slice) {
            CBlockRegion right = sides.right;
            right.OffsetHeights(x);
            if (object->IsCell()) {
                CBlockRegion& staff = StaffOf(*object);
                staff.MergeMax(right);
                m_greatest = std::max(m_greatest, staff.GetMaxHeight());
            } else {
                m_wall = std::max(m_wall, right.GetMaxHeight());
                m_greatest = std::max(m_greatest, m_wall);
            }
        }
    }

    // The first x at which the slice runs into nothing.
    int GetRoom(const std::vector<Part>& slice) const
    {
        int room = m_wall;
        for (const auto& [object, sides] : slice) {
            if (object->IsCell()) {
                room = std::max(room, StaffOf(*object).GetStackHeight(sides.left));
                if (m_wall > 0)
                    room = std::max(room, Everywhere(m_wall).GetStackHeight(sides.left));
            } else {
                room = std::max(room, Everywhere(m_greatest).GetStackHeight(sides.left));
            }
        }
        return room;
    }

    int GetGreatest() const { return m_greatest; }

private:
    static CBlockRegion Everywhere(int height) { return { INT_MIN / 2, INT_MAX / 2, height }; }
    CBlockRegion& StaffOf(const CVerticalObject& object)
    {
        return m_staves[object.GetMeasure()->GetRow().GetIndex()];
    }
    const CBlockRegion& StaffOf(const CVerticalObject& object) const
    {
        return const_cast<CSpacingProfile*>(this)->StaffOf(object);
    }

    const CSystem& m_system;
    std::vector<CBlockRegion> m_staves;
    int m_wall = 0;     // of barlines and spacers
    int m_greatest = 0; // of all
};
}

int GetSpaceForDuration(int ticks, const CSpacingOptions& options)
{
    const DurationSpace* entry = std::begin(DurationSpaces);
    while (entry + 1 != std::end(DurationSpaces) && entry->ticks < ticks)
        ++entry;
    return std::max(entry->space * options.percent / 100,
                    ticks * options.rulerSpacing / CSlice::Whole);
}

int SpaceMeasure(CVerticalMeasure& column, const CSystem& system, CNotateDC& dc,
                 const CSpacingOptions& asked)
{
    const CEngravingGuard guard(*column.GetScore()); // or its notes may go meanwhile
    const CConductorMeasure& source = *column.GetConductorMeasure();
    CSpacingOptions options = asked;
    options.percent =
        options.percent * source.GetStretchPercent(column.GetScore()->GetStaffArrangement()) / 100;

    CDurationSpaces durations(column, options);
    for (const auto& staff : system.GetStaves())
        if (const CMeasure* measure =
                staff->IsShown() ? staff->GetRow().FindMeasure(column.GetNumber()) : nullptr)
            durations.AddStaff(*measure);
    if (!column.hasNotes)
        durations.AddRestOfMeasure();

    CSpacingProfile profile(system);
    const auto* userSpace = source.GetFirstHorizontalSpace();
    const auto& slices = column.GetSlices();
    int x = 0;
    column.durationSpace = 0;
    std::vector<CSpacingProfile::Part> parts;
    if (slices.Size() > 0)
        parts = profile.Measure(dc, *slices[0]);
    for (int i = 0; i < slices.Size(); ++i) {
        CVerticalSlice& slice = *slices[i];
        const CVerticalSlice* next = i + 1 < slices.Size() ? slices[i + 1] : nullptr;
        const CSlice& position = slice.GetPosition();
        profile.Add(parts, x);
        int room = profile.GetGreatest();
        if (next) {
            parts = profile.Measure(dc, *next);
            room = profile.GetRoom(parts) + (next->IsRealPosition() ? dc.SliceSpaceBias : 0);
        }
        slice.durationSpace =
            !position.IsRealPosition()
                ? ShowsAnything(system, slice) ? GetStandardSpace(position, options.percent) : 0
            : IsGracePosition(position) ? GraceSpace
                                        : durations.GetSpace(i);
        const int added = CConductorMeasure::GetHorizontalSpaceBetween(
            position, next ? next->GetPosition() : column.length, userSpace);
        slice.x = x;
        slice.width = std::max(slice.durationSpace, room + added - x);
        if (position.IsRealPosition())
            column.durationSpace += slice.durationSpace;
        x += slice.width;
    }
    column.naturalWidth = x;
    return x;
}

// ---- Justification ------------------------------------------------------------------------------
namespace {

// Slices grow until all have room by their time; those that need more anyway stay as they are.
class CSpring
{
public:
    void Add(const CVerticalSlice& slice)
    {
        m_natural += slice.width;
        m_notes += slice.IsRealPosition() ? slice.width : 0;
        if (slice.IsRealPosition() && slice.durationSpace > 0)
            m_slices.push_back({ slice.durationSpace, slice.width });
    }

    int GetNaturalWidth() const { return m_natural; }

    // How much closer the notes must stand. Signatures keep their room, unless that is all there is.
    struct Squeeze
    {
        double notes = 1, signs = 1;
    };
    Squeeze FindSqueeze(int width) const
    {
        const int signs = m_natural - m_notes;
        if (width >= m_natural || m_natural <= 0)
            return {};
        if (signs > width / 2)
            return { static_cast<double>(width) / m_natural,
                     static_cast<double>(width) / m_natural };
        return { static_cast<double>(width - signs) / m_notes, 1 };
    }

    // The stretch at which the slices take the width.
    double FindStretch(int width)
    {
        // In the order in which they begin to grow.
        std::sort(m_slices.begin(), m_slices.end(), [](const Part& a, const Part& b) {
            return std::int64_t{ a.width } * b.duration < std::int64_t{ b.width } * a.duration;
        });
        double growing = 0, rest = m_natural;
        double stretch = 0;
        for (std::size_t i = 0; i < m_slices.size(); ++i) {
            growing += m_slices[i].duration;
            rest -= m_slices[i].width;
            stretch = (width - rest) / growing;
            if (i + 1 == m_slices.size() ||
                stretch * m_slices[i + 1].duration <= m_slices[i + 1].width)
                break;
        }
        return stretch;
    }

private:
    struct Part
    {
        int duration, width;
    };
    std::vector<Part> m_slices;
    int m_natural = 0;
    int m_notes = 0; // of it
};
}

void JustifyMeasures(CSystem& system, int width, bool isLast)
{
    std::vector<CVerticalMeasure*> columns;
    CSpring spring;
    for (int n = system.GetFirstMeasureNumber(); n <= system.GetLastMeasureNumber(); ++n) {
        CVerticalMeasure* column = system.GetVerticalMeasure(n);
        if (!column->IsDrawn())
            continue;
        columns.push_back(column);
        for (const CVerticalSlice* slice : column->GetSlices())
            spring.Add(*slice);
    }

    const int natural = spring.GetNaturalWidth();
    int spare = width - natural;
    // Few notes torn over a whole line are hard to read: the end of a piece may stay short.
    if (isLast && spare > natural / 2)
        width = natural + (spare = natural / 4);
    system.spareWidth = spare;
    const double stretch = spare > 0 ? spring.FindStretch(width) : 0;
    const CSpring::Squeeze squeeze = spring.FindSqueeze(width);

    double x = 0;
    int done = system.GetFirstMeasureNumber();
    for (CVerticalMeasure* column : columns) {
        const double start = x;
        const int left = static_cast<int>(std::lround(start));
        for (CVerticalSlice* slice : column->GetSlices()) {
            slice->x = static_cast<int>(std::lround(x)) - left;
            slice->extents.reset();
            x += slice->IsRealPosition() ? std::max<double>(slice->width * squeeze.notes,
                                                            slice->durationSpace * stretch)
                                         : slice->width * squeeze.signs;
        }
        for (; done <= column->GetNumber(); ++done) {
            CVerticalMeasure* member = system.GetVerticalMeasure(done);
            member->left = left;
            member->right = static_cast<int>(std::lround(x));
        }
    }
    system.measuresWidth = columns.empty() ? 0 : columns.back()->right;
    if (!columns.empty())
        if (CVerticalSlice* end = columns.back()->FindSlice(SliceMeasureEnd))
            end->x = columns.back()->right - columns.back()->left;
}
}
