#include "engine/engrave/Tuplets.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackAttacks.h"
#include "engine/model/tracks/TrackMarks.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/values/Error.h"

#include <algorithm>
#include <bit>
#include <set>

// Tuplets: zones whose length is divided into three or five. Their notes begin, and normally end,
// on quarters of a division; all other notes stand on multiples of 15 units, a 128th note.
// Only grace notes may stand between these places: a cadenza can have more notes than there are places.

namespace NE {
namespace {

template <class Function>
void ForEachSlice(const CTrackMeasureZone& zone, Function function)
{
    const CSlice end = zone.GetEnd();
    for (CTrackMeasureSlice* slice = zone.FindStartSlice(); slice && slice->GetPosition() < end;) {
        CTrackMeasureSlice* next = slice->GetNext();
        function(*slice);
        slice = next;
    }
}

template <class Function>
void ForEachNote(const CTrackMeasureZone& zone, Function function)
{
    ForEachSlice(zone, [&](CTrackMeasureSlice& slice) {
        for (CEngraveNote* note = slice.GetFirstNote(); note; note = note->GetNextInSlice())
            if (note->GetVoice() == zone.GetVoiceKind())
                function(*note);
    });
}

bool Warn(int number, std::string text)
{
    SetLastWarning(number, std::move(text));
    return false;
}

bool IsAmongGraceNotes(const CTrackMeasure& measure, const CSlice& position)
{
    const CLocation location = measure.GetLocation(position);
    const CEngraveGraceNoteGroup* group = CGraceNoteGroups(measure).Find(location);
    return group && location < group->GetEndLocation();
}

// A note may end where the next one of its pitch begins, but not later.
CSlice LimitByNextNote(const CEngraveNote& note, const CSlice& end)
{
    const auto* next = note.GetSlice()->FindNextSliceWithNote(note.GetPitch(), note.GetVoice());
    return next && next->GetPosition() < end ? next->GetPosition() : end;
}

// Gives an end on the grid to a note that ends off the grid in its own measure.
void FitEnd(CUndoManager* undo, CEngraveNote& note, const CSlice& fitted)
{
    const CTrackMeasure& measure = *note.GetTrackMeasure();
    const CLocation end = note.GetNotatedEnd();
    if (!IsAmongGraceNotes(measure, end.slice))
        note.SetNotatedEnd(
            undo, CLocation(end.measure, LimitByNextNote(note, fitted), measure.GetMeter()), false);
}
}

// ---- The grid -----------------------------------------------------------------------------------

int CTrackMeasureZone::GetTupletDivision() const
{
    return IsTuplet() ? (GetEnd().ToUnits() - m_start.ToUnits()) / m_tupletKind : 0;
}

bool CTrackMeasureZone::IsOnTupletGrid(const CSlice& position, int subdivision) const
{
    ENGINE_ASSERT(IsTuplet(), "Zone");
    if (position.denominator != CSlice::Whole)
        return false;
    const int division = GetTupletDivision();
    const int step = division / subdivision;
    const int offset = position.numerator - m_start.ToUnits();
    return division > 0 && offset % division % std::max(step, 1) == 0;
}

bool CEngraveNote::CheckFitsZone(const CTrackMeasureZone* zone, const CSlice& position,
                                 const CLocation& zoneEnd, bool checkEnd, bool checkChain) const
{
    ENGINE_ASSERT(m_voice == (zone ? zone->GetVoiceKind() : SingleVoice), "Zone");
    const auto isFree = [&](const CSlice& at) { return IsAmongGraceNotes(*GetTrackMeasure(), at); };
    if (zone && zone->IsTuplet()) {
        if (!zone->IsOnTupletGrid(position) && !isFree(position))
            return Warn(11001, "Note does not lie within proper division of tuplet.");
        const CLocation end = GetConductor()->MoveMeasureStartToPreviousEnd(GetNotatedEnd());
        if (end > zoneEnd) {
            const CLocation next(zoneEnd.measure, zoneEnd.slice, GetTrackMeasure()->GetMeter());
            ENGINE_ASSERT(!checkChain || FindPieceAt(next), "Zone");
        } else if (checkEnd && !zone->IsOnTupletGrid(end.slice) && !isFree(end.slice))
            return Warn(11002, "End of note does not lie within proper division of tuplet.");
        return true;
    }
    if (!position.IsOn128thNoteGrid() && !isFree(position))
        return Warn(11003, "Attempt to add tuplet note without enclosing tuplet.");
    if (checkEnd && !m_nextPiece && GetNotatedEnd() < zoneEnd &&
        !GetNotatedEnd().slice.IsOn128thNoteGrid() && !isFree(GetNotatedEnd().slice))
        return Warn(11004, "Action would result in misalignment of tuplet at " +
                               GetNotatedEnd().Format(true) +
                               " in track: " + GetTrack()->GetName());
    return true;
}

bool CTrackMeasureZone::CheckNotesFitTuplet(bool checkEnd, bool checkChain) const
{
    const CTrackMeasure* measure = GetTrackMeasure();
    const CSlice end = GetEnd();
    if (IsTuplet() && measure->GetMeter().IsIrregularSpan(m_start, end))
        return Warn(11005, "Tuplet note would extend beyond end of tuplet.");
    bool fits = true;
    ForEachNote(*this, [&](const CEngraveNote& note) {
        fits = fits && note.CheckFitsZone(this, note.GetSlice()->GetPosition(),
                                          measure->GetLocation(end), checkEnd, checkChain);
    });
    return fits;
}

bool CTrackMeasure::CheckAllZones(bool checkEnd, bool checkChain)
{
    for (CTrackMeasureZone* zone = m_firstZone; zone; zone = zone->GetNext())
        if (!zone->CheckNotesFitTuplet(checkEnd, checkChain))
            return false;
    return true;
}

// ---- Fitting notes to the grid ------------------------------------------------------------------

void CTrackMeasureZone::FitNotesToTuplet(CUndoManager* undo, int subdivision)
{
    const CTrackMeasure* measure = GetTrackMeasure();
    const CSlice zoneEnd = GetEnd();
    const int division = GetTupletDivision();
    ForEachNote(*this, [&](CEngraveNote& note) {
        const CLocation end = note.GetNotatedEnd();
        if (note.GetNextPiece() || !note.HasNotatedEnd() || end >= measure->GetLocation(zoneEnd))
            return;
        CSlice fitted = zoneEnd;
        if (division > 0) {
            if (IsOnTupletGrid(end.slice, subdivision))
                return;
            // The nearest division.
            const int start = m_start.ToUnits();
            fitted = CSlice(start +
                            (end.slice.ToUnits() - start + division / 2 - 1) / division * division);
            if (fitted <= note.GetSlice()->GetPosition())
                fitted = fitted.AddUnits(division);
        } else if (end.slice.IsOn128thNoteGrid())
            return;
        FitEnd(undo, note, fitted);
    });
}

void CTrackMeasureZone::FitNotesToTupletInRange(CUndoManager* undo, const CSlice& first,
                                                const CSlice& last)
{
    const CTrackMeasure* measure = GetTrackMeasure();
    const CSlice rangeStart = std::max(first, m_start);
    const CSlice rangeEnd = std::min(last, GetEnd());
    const int division = GetTupletDivision();
    ForEachNote(*this, [&](CEngraveNote& note) {
        const CSlice position = note.GetSlice()->GetPosition();
        const CLocation end = note.GetNotatedEnd();
        if (position < rangeStart || position >= rangeEnd || note.GetNextPiece() ||
            !note.HasNotatedEnd() || end >= measure->GetLocation(rangeEnd))
            return;
        CSlice fitted;
        if (division > 0) {
            if (IsOnTupletGrid(end.slice))
                return;
            // The next division.
            const int start = m_start.ToUnits();
            fitted =
                CSlice(start + (end.slice.ToUnits() - start + division - 1) / division * division);
        } else {
            if (end.slice.IsOn128thNoteGrid())
                return;
            // The shortest plain value that lasts to the old end.
            const int from = rangeStart.ToUnits();
            const auto span = measure->GetMeter().GetEnclosingMetricSpan(
                { position.ToUnits() - from, end.slice.ToUnits() - from });
            int length = (span.end - span.start) / 8;
            while (length < span.end - span.start && position.AddUnits(length) < end.slice)
                length *= 2;
            fitted = std::min(position.AddUnits(std::max(length, 15)), rangeEnd);
        }
        FitEnd(undo, note, fitted);
    });
}

void CTrackMeasure::FitAllNotesToTuplets(CUndoManager* undo)
{
    for (CTrackMeasureZone* zone = m_firstZone; zone; zone = zone->GetNext())
        zone->FitNotesToTuplet(undo);
}

void CTrackMeasure::FitNotesToTupletZones(CUndoManager* undo, const CSlice& first,
                                          const CSlice& last, int voiceKind)
{
    for (CTrackMeasureZone* zone = m_firstZone; zone && zone->GetStart() < last;
         zone = zone->GetNext())
        if ((voiceKind == AnyVoice || zone->GetVoiceKind() == voiceKind) && zone->GetEnd() > first)
            zone->FitNotesToTupletInRange(undo, first, last);
}

// ---- Making and changing tuplets ----------------------------------------------------------------

CTrackMeasureZone* CTrackMeasure::SetZoneTuplet(CUndoManager* undo, int voiceKind, int tupletKind,
                                                const CSlice& start, const CSlice& end, bool tidy,
                                                bool refitAll)
{
    for (const CSlice& edge : { start, end })
        if (CTrackMeasureZone* zone = edge < GetLength() ? FindZone(voiceKind, edge) : nullptr)
            zone->SplitAt(undo, edge);
    CTrackMeasureZone* zone = FindZone(voiceKind, start);
    ENGINE_ASSERT(zone && zone->GetStart() == start, "Zone");
    zone->SetTupletKind(undo, tupletKind);
    for (CTrackMeasureZone* later = zone->GetNext(); later && later->GetStart() < end;) {
        CTrackMeasureZone* next = later->GetNext();
        if (later->GetVoiceKind() == voiceKind)
            later->DeletePosition(undo);
        later = next;
    }
    if (refitAll)
        FitAllNotesToTuplets(undo);
    if (tidy)
        EnsureZoneSlices(undo, *zone);
    SetNeedsEngraving(undo);
    return zone;
}

void CTrackMeasureZone::DivideTuplet(CUndoManager* undo)
{
    if (!IsTuplet())
        return;
    CTrackMeasure* measure = GetTrackMeasure();
    const CSlice end = GetEnd();
    const int half = (end.ToUnits() - m_start.ToUnits()) / 2;
    const CLocation middle = measure->GetLocation(m_start.AddUnits(half));
    const CTrack& track = *measure->GetTrack();
    const auto* ornament = FindEngraveOrnamentAt(track, middle, false, nullptr, m_voiceKind);
    if (ornament && ornament->GetStartLocation() < middle && middle < ornament->GetEndLocation())
        Refuse("An ornament of the tuplet lasts across its middle.");
    constexpr int Shortest = 60;
    if (half < Shortest)
        Refuse("The notes of the tuplet are too short to be divided.");
    new CTrackMeasureZone(undo, measure, middle.slice, m_voiceKind, m_tupletKind);
    // What lasts across the middle is tied there.
    measure->RefreshRange(undo, m_start, end);
    measure->SetNeedsEngraving(undo);
}

void CTrackMeasure::CombineTuplets(CUndoManager* undo, CTrackMeasureZone* first,
                                   CTrackMeasureZone* second)
{
    const auto length = [](const CTrackMeasureZone& z) {
        return z.GetEnd().ToUnits() - z.GetStart().ToUnits();
    };
    if (!first || !second || !first->IsTuplet() ||
        first->GetTupletKind() != second->GetTupletKind() ||
        first->GetVoiceKind() != second->GetVoiceKind() || first->GetEnd() != second->GetStart() ||
        length(*first) != length(*second))
        ThrowNotationWarning(
            10220, "Cannot combine tuplets that are not adjacent, or of same voice, or of "
                   "different lengths.");
    if (!first->GetStart().FitsMetricGrid(2 * length(*first), GetMeter()))
        ThrowNotationWarning(10221,
                             "Cannot combine tuplet because it would be misaligned in measure.");
    second->DeletePosition(undo);
    SetNeedsEngraving(undo);
}

// ---- Dissolving a tuplet ------------------------------------------------------------------------
namespace {

// A chord of a tuplet on its way to a plain position.
struct Member
{
    CTrackMeasureSlice* slice;
    int offset; // from the zone's start
    std::vector<CEngraveNote*> notes;
    int target = -1;
};

std::vector<Member> CollectMembers(CUndoManager* undo, const CTrackMeasureZone& zone,
                                   bool useAverageAttack)
{
    std::vector<Member> members;
    ForEachSlice(zone, [&](CTrackMeasureSlice& slice) {
        Member member{ &slice, 0, {} };
        for (CEngraveNote* note = slice.GetFirstNote(); note; note = note->GetNextInSlice())
            if (note->GetVoice() == zone.GetVoiceKind())
                member.notes.push_back(note);
        if (!member.notes.empty()) {
            const CSlice at =
                useAverageAttack ? slice.GetAverageAttackSlice() : slice.GetPosition();
            member.offset = at.ToUnits() - zone.GetStart().ToUnits();
            members.push_back(std::move(member));
        } else if (!slice.GetPosition().IsOn128thNoteGrid() && slice.IsEmpty())
            slice.DeletePosition(undo);
    });
    return members;
}

// Half the tuplet's length for a triplet, a quarter of it for a quintuplet: chords take the nearest
// free place on that grid, and those left over one on a finer grid.
void ChooseTargets(std::vector<Member>& members, int length, int tupletKind)
{
    std::set<int> taken;
    for (int grid = length >> (std::bit_width(unsigned(tupletKind)) - 1); grid >= 15; grid /= 2)
        for (Member& member : members) {
            if (member.target >= 0)
                continue;
            const int nearest = (std::max(member.offset, 0) + (grid - 1) / 2) / grid * grid;
            const int target = nearest >= length ? length - grid : nearest;
            if (taken.insert(target).second)
                member.target = target;
        }
    // Chords that found no place stay; all others keep their order.
    auto target = taken.begin();
    for (Member& member : members)
        if (member.target >= 0)
            member.target = *target++;
}

// Puts each chord at its target, with its lyrics and the like. Notes that end with the attack of
// another go on doing so.
void MoveToTargets(CUndoManager* undo, CTrackMeasure& measure, const CSlice& start,
                   const std::vector<Member>& members)
{
    struct End
    {
        CEngraveNote* note;
        CSlice end;
    };
    std::vector<End> ends;
    for (const Member& ending : members)
        for (CEngraveNote* note : ending.notes)
            for (const Member& next : members)
                if (next.target >= 0 && note->GetNotatedEnd() == next.slice->GetLocation())
                    ends.push_back({ note, start.AddUnits(next.target) });

    auto move = [&](const Member& member) {
        CTrackMeasureSlice* slice =
            measure.MakeSlice(undo, start.AddUnits(member.target), SoundingNotes::LeaveAlone);
        for (CEngraveNote* note : member.notes)
            note->MoveToSlice(undo, slice, false);
        if (!member.slice->GetFirstNote()) {
            MoveMarks(undo, *member.slice, *slice);
            if (member.slice->IsEmpty())
                member.slice->DeletePosition(undo);
        }
    };
    // A chord moves only after the one that stands in its way.
    std::vector<Member> later, earlier;
    for (const Member& member : members) {
        const int distance =
            start.ToUnits() + member.target - member.slice->GetPosition().ToUnits();
        if (member.target >= 0 && distance != 0)
            (distance > 0 ? later : earlier).push_back(member);
    }
    std::for_each(later.rbegin(), later.rend(), move);
    std::for_each(earlier.begin(), earlier.end(), move);
    for (const End& e : ends)
        e.note->SetNotatedEnd(undo, measure.GetLocation(e.end), false);
}
}

bool CTrackMeasureZone::DissolveTuplet(CUndoManager* undo, bool useAverageAttack)
{
    CTrackMeasure* measure = GetTrackMeasure();
    const CSlice end = GetEnd();
    std::vector<Member> members = CollectMembers(undo, *this, useAverageAttack);
    if (members.empty())
        return false;
    ChooseTargets(members, end.ToUnits() - m_start.ToUnits(), m_tupletKind);
    SetTupletKind(undo, 0);

    MoveToTargets(undo, *measure, m_start, members);
    measure->FitNotesToTupletZones(undo, m_start, end, m_voiceKind);
    measure->RefreshRange(undo, m_start, end);
    measure->SetNeedsEngraving(undo);
    return true;
}

void CTrackMeasureZone::RemoveTuplet(CUndoManager* undo, bool useAverageAttack)
{
    CTrackMeasure* measure = GetTrackMeasure();
    if (IsTuplet() && DissolveTuplet(undo, useAverageAttack))
        measure->RemoveRedundantZones(undo);
}

// ---- Making a tuplet of plain notes -------------------------------------------------------------
namespace {

// The chords of the voice that begin in the range. Tied pieces inside it go: the tuplet has other
// places for them.
std::vector<Member> CollectAttacks(CUndoManager* undo, CTrackMeasure& measure, const CSlice& start,
                                   const CSlice& end, const TupletRequest& request)
{
    std::vector<Member> members;
    CTrackMeasureSlice* next = nullptr;
    for (CTrackMeasureSlice* slice = measure.FindFirstSliceAtOrAfter(start);
         slice && slice->GetPosition() < end; slice = next) {
        next = slice->GetNext();
        Member member{ slice, 0, {} };
        std::vector<CEngraveNote*> tied;
        for (CEngraveNote* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
            if (note->GetVoice() == request.voice)
                (note->IsAttack() ? member.notes : tied).push_back(note);
        if (slice->GetPosition() > start)
            for (CEngraveNote* note : tied)
                note->Delete(undo);
        if (!member.notes.empty()) {
            const CSlice at =
                request.useAverageAttack ? slice->GetAverageAttackSlice() : slice->GetPosition();
            member.offset = at.ToUnits() - start.ToUnits();
            members.push_back(std::move(member));
        } else if (slice->GetPosition() > start && slice->IsEmpty()) {
            slice->DeletePosition(undo);
        }
    }
    return members;
}

// The members of the tuplet first, then their halves and so on: on each grid the chords that lie
// nearest to their places choose first. Those that find none stay together with a neighbour.
void ChooseMembers(std::vector<Member>& members, int length, int count)
{
    std::set<int> taken;
    auto placeOf = [length](const Member& member, int grid) {
        return std::clamp((member.offset + grid / 2) / grid * grid, 0, length - grid);
    };
    int finest = length / count;
    for (int grid = finest; grid >= 120 / count; grid /= 2) {
        finest = grid;
        std::vector<Member*> waiting;
        for (Member& member : members)
            if (member.target < 0)
                waiting.push_back(&member);
        auto error = [&](const Member* m) { return std::abs(m->offset - placeOf(*m, grid)); };
        std::stable_sort(waiting.begin(), waiting.end(),
                         [&](auto* a, auto* b) { return error(a) < error(b); });
        for (Member* member : waiting) {
            int place = placeOf(*member, grid);
            // Half way between two places the free one is as good.
            if (place - member->offset == grid - grid / 2 && taken.contains(place))
                place -= grid;
            if (error(member) * 2 <= grid && taken.insert(place).second)
                member->target = place;
        }
    }
    for (Member& member : members)
        if (member.target < 0)
            member.target = placeOf(member, finest);
}

void CheckNoNoteIsDoubled(const std::vector<Member>& members)
{
    std::set<std::pair<int, int>> taken;
    for (const Member& member : members)
        for (const CEngraveNote* note : member.notes)
            if (!taken.insert({ member.target, note->GetPitch() }).second)
                ThrowNotationWarning(
                    10700,
                    "This would incorrectly move two notes with same pitch to same location.");
}
}

void ConvertToTuplet(CTrack& track, CUndoManager* undo, const TupletRequest& request)
{
    CTrackMeasure& measure = *track.GetTrackMeasure(request.measure);
    const CSlice start = request.start.slice;
    CSlice end = request.end.slice;
    if (request.end.measure != request.measure) {
        if (request.end != CLocation(request.measure + 1))
            ThrowNotationWarning(1200, "Cannot convert notes to tuplet across barline.");
        end = measure.GetLength();
    }
    const int length = end.ToUnits() - start.ToUnits();
    if (length <= 0 || !start.FitsMetricGrid(length, measure.GetMeter()))
        ThrowNotationWarning(
            1201, "Cannot convert notes to tuplet not properly aligned on beats in measure.");
    std::vector<Member> members = CollectAttacks(undo, measure, start, end, request);
    if (members.empty())
        ThrowNotationWarning(1202, "There are no notes in selected voice to convert to tuplet.");

    ChooseMembers(members, length, request.count);
    CheckNoNoteIsDoubled(members);
    measure.SetZoneTuplet(undo, request.voice, request.count, start, end, false, false);
    MoveToTargets(undo, measure, start, members);
    measure.FitNotesToTupletZones(undo, start, end, request.voice);
    measure.AdjustNotatedLengths(undo, start, end, request.voice,
                                 { request.adjustLengths, false, 1920 });
    measure.RefreshRange(undo, start, end);
    measure.SetNeedsEngraving(undo);
}

// ---- Which tuplets there are --------------------------------------------------------------------
static std::vector<const CTrackMeasureZone*> CollectZonesOfVoice(const CTrack& track,
                                                                 const CLocation& from,
                                                                 const CLocation& to,
                                                                 bool lowerVoice)
{
    const int other = lowerVoice ? UpperVoice : LowerVoice;
    std::vector<const CTrackMeasureZone*> zones;
    for (int i = from.measure; i <= to.measure; ++i) {
        const CTrackMeasure* measure = track.FindTrackMeasure(i);
        for (auto* zone = measure ? measure->GetFirstZone() : nullptr; zone; zone = zone->GetNext())
            if (zone->GetVoiceKind() != other && measure->GetLocation(zone->GetStart()) < to &&
                measure->GetLocation(zone->GetEnd()) > from)
                zones.push_back(zone);
    }
    return zones;
}

std::optional<int> HasUniformTupletsInRange(const CTrack& track, const CLocation& from,
                                            const CLocation& to, bool lowerVoice)
{
    std::optional<int> common;
    for (const CTrackMeasureZone* zone : CollectZonesOfVoice(track, from, to, lowerVoice)) {
        if (common && *common != zone->GetTupletKind())
            return {};
        common = zone->GetTupletKind();
    }
    return common.value_or(0);
}

std::optional<int> FindShortestTupletInRange(const CTrack& track, const CLocation& from,
                                             const CLocation& to, bool lowerVoice)
{
    std::optional<int> shortest;
    for (const CTrackMeasureZone* zone : CollectZonesOfVoice(track, from, to, lowerVoice))
        if (zone->IsTuplet())
            shortest = std::min(shortest.value_or(1920),
                                zone->GetEnd().ToUnits() - zone->GetStart().ToUnits());
    return shortest;
}

// ---- Tuplets that nothing uses ------------------------------------------------------------------
namespace {

// The note that is written with the sign needs the tuplet itself.
bool IsOnNoteOfTuplet(const CEngraveOrnament& ornament)
{
    return !As<CEngraveGraceNoteGroup>(&ornament) &&
           !(ornament.GetStartLocation().slice.IsOn128thNoteGrid() &&
             ornament.GetEndLocation().slice.IsOn128thNoteGrid());
}

bool BeginsInVoice(const CEngraveNote& note)
{
    return note.IsAttack() || note.GetPreviousPiece()->GetVoice() != note.GetVoice();
}
}

bool CTrackMeasureZone::CheckTupletZone(CUndoManager* undo)
{
    if (RevertIfIdle(undo))
        return true;
    UpdateIdleFlag(undo);
    return false;
}

bool CTrackMeasureZone::RevertIfIdle(CUndoManager* undo)
{
    CTrackMeasure* measure = GetTrackMeasure();
    const CLocation zoneEnd = measure->GetLocation(GetEnd());
    bool used = false;
    ForEachSlice(*this, [&](CTrackMeasureSlice& slice) {
        used |= slice.GetVoiceOccupied(m_voiceKind) && !slice.GetPosition().IsOn128thNoteGrid();
    });
    ForEachNote(*this, [&](const CEngraveNote& note) {
        used |= BeginsInVoice(note) && note.GetSlice()->GetPosition() > m_start;
        const CLocation end = note.GetEndInSameVoice(zoneEnd);
        used |= end < zoneEnd && end > measure->GetLocation(m_start);
    });
    if (used)
        return false;
    SetTupletKind(undo, 0);
    m_idle = false;
    measure->RemoveRedundantZones(undo); // may delete this zone
    return true;
}

void CTrackMeasureZone::UpdateIdleFlag(CUndoManager* undo)
{
    const CTrack* track = GetTrack();
    const CTrackMeasure* measure = GetTrackMeasure();
    const CLocation start = measure->GetLocation(m_start);
    const CLocation zoneEnd = measure->GetLocation(GetEnd());
    const auto findOrnament = [&](const CLocation& location) {
        return FindEngraveOrnamentAt(*track, location, false, nullptr, m_voiceKind);
    };
    bool used = false;
    ForEachSlice(*this, [&](CTrackMeasureSlice& slice) {
        const bool isRest =
            slice.GetPosition() > m_start || !slice.HasNoteInVoice(m_voiceKind, false);
        used |= isRest && slice.GetVoiceOccupied(m_voiceKind) && !findOrnament(slice.GetLocation());
    });
    ForEachNote(*this, [&](const CEngraveNote& note) {
        CLocation end = note.GetEndInSameVoice(zoneEnd);
        // Where grace notes take its time, it is written up to their main note.
        if (end < zoneEnd && measure->HasNoteOfVoiceAt(end.slice, m_voiceKind, true))
            if (const auto* group = As<CEngraveGraceNoteGroup>(findOrnament(end));
                group && !group->IsOnBeat())
                end = group->GetEndLocation();
        const bool beginsInside = BeginsInVoice(note) && note.GetLocation() > start;
        if (used || (!beginsInside && (end >= zoneEnd || end <= start)))
            return;
        const CEngraveOrnament* ornament = findOrnament(note.GetLocation());
        used = !ornament || !ornament->OwnsNote(note) || IsOnNoteOfTuplet(*ornament) ||
               note.GetLocation() == ornament->GetEndLocation(); // the main note of grace notes
    });
    if (m_idle == used) {
        RecordChange(undo);
        m_idle = !used;
    }
}
}
