#include "engine/engrave/marks/EngraveFreeText.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngraveSpanningObject.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/tracks/TrackMeasure.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/tracks/TrackMidMeasureClef.h"
#include "engine/model/values/Error.h"

#include <algorithm>
#include <array>
#include <optional>
#include <utility>
#include <vector>

// Edits of a track's measure: what keeps notes, tied pieces, zones and voices consistent.

namespace NE {

namespace {

template <class Visit>
void ForEachNote(const CTrackMeasure& measure, Visit visit)
{
    for (auto* slice = measure.GetFirstSlice(); slice; slice = slice->GetNext())
        for (auto* note = slice->GetFirstNote(); note;) {
            CEngraveNote* const next = note->GetNextInSlice();
            visit(*note);
            note = next;
        }
}

}

// ---- Validation ---------------------------------------------------------------------------------

namespace {

// Two different notes of one pitch and voice may not sound together. A held note may change its voice.
void CheckOverlaps(const CTrackMeasure& measure)
{
    const CLocation end(measure.GetMeasureIndex() + 1);
    std::array<std::array<const CEngraveNote*, 128>, 3> latest{}; // of each voice and pitch
    for (auto* slice = measure.GetFirstSlice(); slice; slice = slice->GetNext()) {
        const CLocation here = slice->GetLocation();
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice()) {
            const CEngraveNote*& other = latest[note->GetVoice()][note->GetPitch()];
            if (other && other->GetEvent() != note->GetEvent() &&
                other->GetEndInSameVoice(end) > here)
                ThrowNotationWarning(10050, "Cannot add note overlapping  another with the "
                                            "same pitch, voice, and track");
            other = note;
        }
    }
}

void CheckNotesCarriedOver(const CTrackMeasure& measure)
{
    const CLocation start = measure.GetLocation();
    if (const CTrackMeasure* before = measure.GetPreviousMeasure())
        ForEachNote(*before, [&](const CEngraveNote& note) {
            const CEngraveNote* next = note.GetNextPiece();
            if (note.GetNotatedEnd() > start && (!next || next->GetLocation() > start))
                ThrowNotationWarning(10002);
        });
}

void CheckGraceNotes(const CTrackMeasure& measure)
{
    std::vector<const CEngraveGraceNoteGroup*> groups;
    for (auto* slice = measure.GetFirstSlice(); slice; slice = slice->GetNext())
        if (const auto* group = slice->FindGraceNoteGroup())
            groups.push_back(group);
    const CTrackMeasure* next = measure.GetNextMeasure();
    const CTrackMeasureSlice* downbeat = next ? next->FindDownbeatSlice() : nullptr;
    if (const auto* group = downbeat ? downbeat->FindGraceNoteGroup() : nullptr)
        groups.push_back(group);

    const auto collide = [](const CEngraveGraceNoteGroup& a, const CEngraveGraceNoteGroup& b) {
        return (a.GetEndLocation() == b.GetStartLocation() && a.SpanIncludesEnd()) ||
               (b.GetEndLocation() > a.GetStartLocation() &&
                b.GetStartLocation() < a.GetEndLocation());
    };
    for (std::size_t i = 0; i < groups.size(); ++i)
        for (std::size_t j = i + 1; j < groups.size(); ++j)
            if (collide(*groups[i], *groups[j]) || collide(*groups[j], *groups[i]))
                ThrowNotationWarning(10091, "Invalid attempt to overlap grace notes");
}

}

void CTrackMeasure::ValidateNotes(bool checkZones, bool checkChain)
{
    CheckOverlaps(*this);
    CheckNotesCarriedOver(*this);
    if (checkZones && !CheckAllZones(true, checkChain))
        ThrowNotationException();
    CheckGraceNotes(*this);
}

// ---- Clearing -----------------------------------------------------------------------------------

void CTrackMeasure::DeleteSlicesInRange(CUndoManager* undo, const CSlice& from, const CSlice& to)
{
    for (auto* slice = FindFirstSliceAtOrAfter(from); slice && slice->GetPosition() < to;) {
        CTrackMeasureSlice* const next = slice->GetNext();
        slice->DeletePosition(undo);
        slice = next;
    }
}

void CTrackMeasure::DeleteClefsAndTextsInRange(CUndoManager* undo, const CSlice& from,
                                               const CSlice& to)
{
    for (auto* text = m_firstFreeText; text;) {
        CEngraveFreeText* const next = text->GetNext();
        if (text->GetPosition() >= from && text->GetPosition() < to)
            text->Delete(undo);
        text = next;
    }
    // A clef sorts before its own instant: it belongs to what begins there.
    const auto instant = [](CSlice position) {
        position.offset = 0;
        return position;
    };
    for (auto* clef = m_firstClef; clef;) {
        CTrackMidMeasureClef* const next = clef->GetNext();
        if (instant(clef->GetPosition()) >= from && instant(clef->GetPosition()) < to)
            clef->DeletePosition(undo);
        clef = next;
    }
}

void CTrackMeasure::ClearRange(CUndoManager* undo, const CSlice& from, const CSlice& to)
{
    if (to <= from)
        return;
    DeleteSlicesInRange(undo, from, to);
    EnsureZones(undo);
    for (auto* zone = m_firstZone; zone; zone = zone->GetNext())
        if (zone->IsTuplet() && zone->GetStart() < GetLength())
            MakeSlice(undo, zone->GetStart());
    CombineVoicesInRange(undo, from, std::min(to, GetLength()), true);
    DeleteClefsAndTextsInRange(undo, from, to);
    SetNeedsEngraving(undo);
}

// ---- Refreshing ---------------------------------------------------------------------------------

void CTrackMeasure::RefreshRange(CUndoManager* undo, const CSlice& from, const CSlice& to)
{
    ContinueNotesFromBefore(undo);
    RefreshZoneBoundarySlices(undo, false, from, to);
    SetUpSlicesInRange(undo, true, from, to);
    MarkVoiceOccupancy(undo, from, to);
    PruneVoiceEngravesInRange(undo, from, to);
}

void CTrackMeasure::PutInOrder(CUndoManager* undo)
{
    if (!m_firstSlice)
        return;
    if (std::exchange(lostGraceNoteGroup, false))
        PutStrayGraceNotesOnGrid(undo, *this);
    const CSlice from = CSlice::BeforeAll(0), to = CSlice::AfterAll(0);
    // Only where a note still ends does a rest keep its tuplet. What is held into one has a piece there.
    for (const auto* zone = m_firstZone; zone; zone = zone->GetNext())
        if (zone->IsTuplet()) {
            ContinueNotesFromBefore(undo);
            RefreshZoneBoundarySlices(undo, true, from, to);
            MarkVoiceOccupancy(undo, from, to);
            break;
        }
    EnsureZones(undo);
    RefreshRange(undo, from, to);
    DeleteEmptySlices(undo);
}

void CTrackMeasure::DeleteEmptySlices(CUndoManager* undo)
{
    for (CTrackMeasureSlice *slice = m_firstSlice, *next; slice; slice = next) {
        next = slice->GetNext();
        if (slice->IsEmpty())
            slice->DeletePosition(undo);
    }
}

// Every note of the measure before that sounds on has a piece at this measure's start, unless
// another note of its pitch begins there.
void CTrackMeasure::ContinueNotesFromBefore(CUndoManager* undo)
{
    const CTrackMeasure* before = GetPreviousMeasure();
    if (!before)
        return;
    const CLocation here = GetLocation();
    ForEachNote(*before, [&](CEngraveNote& note) {
        const CEngraveNote* next = note.GetNextPiece();
        if (!note.HasNotatedEnd() || note.GetNotatedEnd() <= here ||
            (next && next->GetLocation() <= here))
            return;
        const int pitch = note.GetPitch();
        CTrackMeasureSlice* const start = MakeSlice(undo, CSlice(), SoundingNotes::LeaveAlone);
        if (start->FindNote(pitch, AnyVoice)) {
            note.SetNotatedEnd(undo, here, false);
            return;
        }
        note.ContinueInSlice(undo, start, start->ChooseVoice(note));
    });
}

void CTrackMeasure::RefreshZoneBoundarySlices(CUndoManager* undo, bool tupletsOnly,
                                              const CSlice& from, const CSlice& to)
{
    for (auto* zone = m_firstZone; zone && zone->GetStart() <= to; zone = zone->GetNext())
        if (zone->GetEnd() >= from && (!tupletsOnly || zone->IsTuplet()))
            EnsureZoneSlices(undo, *zone);
}

void CTrackMeasure::EnsureZoneSlices(CUndoManager* undo, const CTrackMeasureZone& zone)
{
    if (!zone.GetStart().IsZero())
        SetUpSliceForZone(undo, zone.GetStart(), zone.GetVoiceKind());
    if (zone.GetEnd() < GetLength())
        SetUpSliceForZone(undo, zone.GetEnd(), zone.GetVoiceKind());
}

void CTrackMeasure::SetUpSliceForZone(CUndoManager* undo, const CSlice& position, int voiceKind)
{
    MakeSlice(undo, position, SoundingNotes::LeaveAlone)->ContinueSoundingNotes(undo, voiceKind);
}

void CTrackMeasure::SetUpSlicesInRange(CUndoManager* undo, bool skipStart, const CSlice& from,
                                       const CSlice& to)
{
    for (auto* slice = FindFirstSliceAtOrAfter(from); slice && slice->GetPosition() <= to;
         slice = slice->GetNext())
        if (!skipStart || !slice->GetPosition().IsZero())
            slice->ContinueSoundingNotes(undo);
}

// A voice stays in use where its last note ends: a rest follows there.
void CTrackMeasure::MarkVoiceOccupancy(CUndoManager* undo, const CSlice& from, const CSlice& to)
{
    std::vector<const CTrackMeasureSliceVoice*> occupied; // where notes end
    for (auto* slice = FindFirstSliceAtOrAfter(from); slice && slice->GetPosition() < to;
         slice = slice->GetNext())
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice()) {
            const CLocation end = note->GetNotatedEnd();
            if (note->GetNextPiece() || end.measure != m_index || end.slice >= to ||
                end.slice <= slice->GetPosition() || end.slice >= GetLength())
                continue;
            CTrackMeasureSlice& next = *MakeSlice(undo, end.slice);
            const int voice = note->GetVoice();
            // Where voices part or meet, the record there may hold the accents of other notes.
            const auto* other =
                voice == LowerVoice
                    ? nullptr
                    : next.GetVoice(voice == SingleVoice ? UpperVoice : SingleVoice);
            if (!other || !other->HasContent())
                occupied.push_back(next.MakeVoice(undo, voice));
        }

    for (auto* slice = FindFirstSliceAtOrAfter(from); slice && slice->GetPosition() <= to;
         slice = slice->GetNext())
        for (const int voice : AllVoices)
            if (auto* record = slice->GetVoice(voice))
                record->SetOccupied(undo, std::count(occupied.begin(), occupied.end(), record) > 0);
}

namespace {

// Does a note of the slice need the tied pieces that the zone's voice has there?
bool ProtectsPieces(const CEngraveNote& note, int zoneVoice)
{
    const CEngraveNote* before = note.GetPreviousPiece();
    if (note.GetVoice() == zoneVoice)
        return !before || note.HasTieMark() || before->GetVoice() != zoneVoice;
    return zoneVoice != SingleVoice && note.GetVoice() == GetOppositeVoice(zoneVoice) && before &&
           before->GetVoice() == zoneVoice;
}

bool IsProtected(const CTrackMeasureSlice& slice, int zoneVoice)
{
    for (auto* note = slice.GetFirstNote(); note; note = note->GetNextInSlice())
        if (ProtectsPieces(*note, zoneVoice))
            return true;
    return false;
}

}

// Tied pieces are only wanted where something happens in their voice.
void CTrackMeasure::PruneVoiceEngravesInRange(CUndoManager* undo, const CSlice& from,
                                              const CSlice& to)
{
    for (auto* zone = m_firstZone; zone && zone->GetStart() < to; zone = zone->GetNext()) {
        const CSlice end = zone->GetEnd();
        const int voice = zone->GetVoiceKind();
        if (end <= from)
            continue;
        for (auto* slice = FindFirstSliceAtOrAfter(zone->GetStart());
             slice && slice->GetPosition() < end; slice = slice->GetNext()) {
            const auto* record = slice->GetVoice(voice);
            if (slice->GetPosition() == zone->GetStart() || (record && record->GetOccupied()) ||
                IsProtected(*slice, voice))
                continue;
            for (auto* note = slice->GetFirstNote(); note;) {
                CEngraveNote* const next = note->GetNextInSlice();
                if (note->GetVoice() == voice)
                    note->Delete(undo);
                note = next;
            }
        }
    }
}

// ---- Voices and lengths -------------------------------------------------------------------------

void CTrackMeasure::SetVoiceOccupiedInRange(CUndoManager* undo, const CSlice& from,
                                            const CSlice& to, int voice)
{
    for (auto* slice = FindFirstSliceAtOrAfter(from); slice && slice->GetPosition() <= to;
         slice = slice->GetNext())
        slice->SetVoiceOccupied(undo, voice, 0);
    for (auto* slice = MakeSlice(undo, from); slice && slice->GetPosition() < to;
         slice = slice->GetNext())
        slice->SetVoiceOccupied(undo, voice, 1);
    if (to < GetLength())
        MakeSlice(undo, to)->SetVoiceOccupied(undo, voice, 1);
}

void CTrackMeasure::MoveEndsAtMeasureEndToNext(CUndoManager* undo)
{
    const CLocation end = GetLocation(GetLength());
    ForEachNote(*this, [&](CEngraveNote& note) {
        if (note.GetNotatedEnd() == end)
            note.SetNotatedEnd(undo, CLocation(m_index + 1), false);
    });
}

// A note that fills its tuplet up to the end is one value there, not a chain of ties.
void CTrackMeasure::DeleteRedundantTiePieces(CUndoManager* undo)
{
    std::vector<CEngraveNote*> redundant;
    ForEachNote(*this, [&](const CEngraveNote& note) {
        const CTrackMeasureZone* zone =
            note.IsAttack() && note.GetNextPiece() ? note.GetZone() : nullptr;
        if (!zone || zone->GetTupletKind() <= 1)
            return;
        const CLocation end = GetLocation(zone->GetEnd());
        const bool fills =
            note.GetNotatedEnd() == end ||
            (end.slice == GetLength() && note.GetNotatedEnd() == CLocation(m_index + 1));
        for (auto* piece = fills ? note.GetNextPiece() : nullptr; piece;
             piece = piece->GetNextPiece())
            if (piece->GetVoice() == note.GetVoice())
                redundant.push_back(piece);
    });
    for (CEngraveNote* piece : redundant)
        piece->Delete(undo);
}

namespace {

// Where a note may last to: the next attack of its voice, or of its pitch, or the range's end.
CSlice FindLengthLimit(const CTrackMeasureSlice& slice, const CEngraveNote& note,
                       const CSlice& rangeEnd)
{
    for (auto* next = slice.GetNext(); next && next->GetPosition() < rangeEnd;
         next = next->GetNext())
        if (next->HasNoteInVoice(note.GetVoice(), true) ||
            next->FindNote(note.GetPitch(), AnyVoice))
            return next->GetPosition();
    return rangeEnd;
}

// A gap that is too long for the whole way is closed up to a strong position.
std::optional<CSlice> ChooseLongerEnd(const CMeterDef& meter, const CSlice& end,
                                      const CSlice& limit, int maximumGap)
{
    const int from = end.ToUnits();
    int bound = limit.ToUnits();
    if (bound - from < maximumGap)
        return limit;
    int position = bound;
    for (int tries = 0; tries < 4; ++tries) {
        position = meter.GetStrongestPositionBetween(from - 1, bound);
        if (bound - position <= maximumGap)
            break;
        bound = position;
    }
    return position > from && position - from < maximumGap ? std::optional(CSlice(position))
                                                           : std::nullopt;
}

// Where a tuplet of the other voice has its notes, this voice may have none.
bool CanEndAt(const CTrackMeasure& measure, const CSlice& position, int voice)
{
    const CTrackMeasureZone* zone = measure.FindZone(voice, position);
    return zone && zone->IsTuplet() ? zone->IsOnTupletGrid(position) : position.IsOn128thNoteGrid();
}

}

void CTrackMeasure::AdjustNotatedLengths(CUndoManager* undo, const CSlice& from, const CSlice& to,
                                         int voice, const LengthAdjustment& how)
{
    const CSlice rangeEnd = std::min(to, GetLength());
    for (auto* slice = FindFirstSliceAtOrAfter(from); slice && slice->GetPosition() < rangeEnd;
         slice = slice->GetNext()) {
        if (how.cutOverlaps && slice->HasNoteInVoice(voice, true))
            EndContinuedNotes(undo, *slice, voice);
        if (how.closeGaps)
            for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
                if (note->IsAttack() && note->GetVoice() == voice)
                    CloseGapAfter(undo, *note, rangeEnd, how.maximumGap);
    }
}

void CTrackMeasure::EndContinuedNotes(CUndoManager* undo, const CTrackMeasureSlice& slice,
                                      int voice)
{
    for (auto* note = slice.GetFirstNote(); note;) {
        CEngraveNote* const next = note->GetNextInSlice();
        if (!note->IsAttack() && note->GetVoice() == voice)
            note->GetPreviousPiece()->SetNotatedEnd(undo, slice.GetLocation(), false);
        note = next;
    }
}

void CTrackMeasure::CloseGapAfter(CUndoManager* undo, CEngraveNote& note, const CSlice& rangeEnd,
                                  int maximumGap)
{
    const CLocation end = note.GetNotatedEnd();
    const CSlice limit = FindLengthLimit(*note.GetSlice(), note, rangeEnd);
    if (end.measure != m_index || end.slice >= limit)
        return;
    const CTrackMeasureZone* zone = note.GetZone();
    if (zone && zone->IsTuplet() && end.slice <= zone->GetEnd() && limit > zone->GetEnd())
        return;
    const auto longer = ChooseLongerEnd(GetMeter(), end.slice, limit, maximumGap);
    if (longer && CanEndAt(*this, *longer, note.GetVoice()))
        note.SetNotatedEnd(
            undo, *longer == GetLength() ? CLocation(m_index + 1) : GetLocation(*longer), false);
}

// ---- Zones --------------------------------------------------------------------------------------

CTrackMeasureZone* CTrackMeasure::EnsureZones(CUndoManager* undo)
{
    for (auto* zone = m_firstZone; zone;) {
        zone->UpdateNoAttackFlag(undo);
        const bool reverted = zone->IsTuplet() && zone->CheckTupletZone(undo);
        zone = reverted ? m_firstZone : zone->GetNext();
    }
    if (!m_firstZone)
        new CTrackMeasureZone(undo, this, CSlice(), SingleVoice, 0);
    return m_firstZone;
}

void CTrackMeasure::FindZoneBoundsForTuplets(CSlice& from, CSlice& to) const
{
    const auto tupletsAt = [this](const CSlice& position) {
        const CZonesAt zones = FindZonesAt(position);
        std::array<const CTrackMeasureZone*, 2> found{ zones.both ? zones.both : zones.upper,
                                                       zones.both ? nullptr : zones.lower };
        for (auto*& zone : found)
            if (zone && !zone->IsTuplet())
                zone = nullptr;
        return found;
    };
    const CSlice wantedFrom = from, wantedTo = to;
    for (const auto* zone : tupletsAt(wantedFrom))
        if (zone)
            from = std::min(from, zone->GetStart());
    for (const auto* zone : tupletsAt(wantedTo))
        if (zone && wantedTo > zone->GetStart())
            to = std::max(to, zone->GetEnd());
}

void CTrackMeasure::ScaleMeasurePositions(CUndoManager* undo, int a, int b)
{
    RecordChange(undo);
    EnsureZones(undo);
    for (auto* slice = m_firstSlice; slice;) {
        CTrackMeasureSlice* const next = slice->GetNext();
        if (slice->IsEmpty())
            slice->DeletePosition(undo);
        else
            slice->ScaleMeasurePositions(undo, a, b);
        slice = next;
    }
    for (auto* zone = m_firstZone; zone; zone = zone->GetNext())
        zone->ScaleMeasurePositions(undo, a, b);
    for (auto* clef = m_firstClef; clef; clef = clef->GetNext())
        clef->ScaleMeasurePositions(undo, a, b);
    for (auto* text = m_firstFreeText; text; text = text->GetNext())
        text->ScaleMeasurePosition(undo, a, b);
    SetNeedsEngraving(undo);
}

// ---- Copying a range ----------------------------------------------------------------------------

namespace {

const char* FormatTupletKindName(int kind)
{
    return kind == 0 ? "non-tuplet" : kind == 3 ? "triplet" : kind == 5 ? "quintuplet" : "tuplet";
}

// A zone as it goes on behind the copied music.
struct ZoneBehind
{
    int voiceKind, tupletKind;
};

std::vector<ZoneBehind> FindZonesBehind(const CTrackMeasure& measure, const CSlice& end)
{
    std::vector<ZoneBehind> behind;
    if (end < measure.GetLength()) {
        const CZonesAt zones = measure.FindZonesAt(end);
        for (const CTrackMeasureZone* zone : { zones.both, zones.upper, zones.lower })
            if (zone)
                behind.push_back({ zone->GetVoiceKind(), zone->GetTupletKind() });
    }
    return behind;
}

struct CopiedZone
{
    CSlice start, end;
    int voiceKind, tupletKind;
};

std::vector<CopiedZone> FindZonesIn(const CTrackMeasure& source,
                                    const CTrackMeasure::RangeCopy& range)
{
    std::vector<CopiedZone> zones;
    for (auto* zone = source.GetFirstZone(); zone; zone = zone->GetNext())
        if (zone->GetStart() < range.sourceEnd && zone->GetEnd() > range.sourceStart)
            zones.push_back(
                { zone->GetStart(), zone->GetEnd(), zone->GetVoiceKind(), zone->GetTupletKind() });
    return zones;
}

}

void CTrackMeasure::RefuseCutTuplet(int kind, int measureNumber)
{
    ThrowNotationWarning(16222, "The " + std::string(FormatTupletKindName(kind)) + " at measure " +
                                    std::to_string(measureNumber) +
                                    " would be divided by a barline.");
}

void CTrackMeasure::CopyZonesFrom(CUndoManager* undo, const CTrackMeasure& source,
                                  const RangeCopy& range)
{
    const std::vector<ZoneBehind> behind = FindZonesBehind(*this, range.end);
    const std::vector<CopiedZone> copied = FindZonesIn(source, range); // it may be this measure
    for (auto* zone = m_firstZone; zone;) {
        CTrackMeasureZone* const next = zone->GetNext();
        if (zone->GetStart() >= range.start && zone->GetStart() < range.end)
            zone->DeletePosition(undo);
        zone = next;
    }

    const CSlice length = GetLength();
    for (const CopiedZone& zone : copied) {
        CSlice start = range.start + zone.start - range.sourceStart;
        CSlice end = range.start + zone.end - range.sourceStart;
        if (start >= length)
            break;
        if (end > length) {
            if (zone.tupletKind)
                RefuseCutTuplet(zone.tupletKind, source.m_index + range.measureNumber);
            end = length;
        }
        start = std::max(start, range.start);
        if (start >= end)
            continue;
        // Voices may part among grace notes, which stand between the places in the source as well.
        if (!start.IsOn128thNoteGrid() && zone.start.IsOn128thNoteGrid())
            ThrowNotationWarning(21444, "Action would result in misalignment of tuplet members");
        new CTrackMeasureZone(undo, this, start, zone.voiceKind, zone.tupletKind);
    }

    // What follows keeps its voices and tuplets.
    for (const ZoneBehind& zone : behind) {
        const CTrackMeasureZone* there = FindZone(zone.voiceKind, range.end);
        if (!there || there->GetStart() != range.end)
            new CTrackMeasureZone(undo, this, range.end, zone.voiceKind, zone.tupletKind);
    }
}

// Other zones came under what sounds here: a note that is held over from before, or music that was
// not cleared first.
void CTrackMeasure::FitVoicesToZones(CUndoManager* undo, const CSlice& from, const CSlice& to)
{
    for (auto* slice = FindFirstSliceAtOrAfter(from); slice && slice->GetPosition() < to;
         slice = slice->GetNext())
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice()) {
            const CEngraveNote* before = note->GetPreviousPiece();
            if ((note->GetVoice() != SingleVoice) != slice->HasSplitVoices())
                note->SetVoice(undo, slice->ChooseVoice(before ? *before : *note));
        }
}

void CTrackMeasure::CopyRangeFrom(CUndoManager* undo, const CTrackMeasure& source,
                                  const RangeCopy& range, EventCopyMap& copies)
{
    SetNeedsEngraving(undo);
    SetChangedFlags();
    const auto isCopied = [&](CSlice position) {
        position.offset = 0;
        return position >= range.sourceStart && position < range.sourceEnd;
    };
    const auto mapped = [&](const CSlice& position) {
        CSlice there = range.start + position - range.sourceStart;
        there.offset = position.offset;
        return there;
    };

    for (auto* text = source.m_firstFreeText; text; text = text->GetNext())
        if (isCopied(text->GetPosition()))
            new CEngraveFreeText(undo, *text, this, mapped(text->GetPosition()));
    for (auto* clef = source.m_firstClef; clef; clef = clef->GetNext())
        if (isCopied(clef->GetPosition()))
            new CTrackMidMeasureClef(undo, mapped(clef->GetPosition()), clef->GetClef(), this);
    CopyZonesFrom(undo, source, range);
    FitVoicesToZones(undo, range.start, range.end);
    for (auto* slice = source.m_firstSlice; slice; slice = slice->GetNext())
        if (isCopied(slice->GetPosition()))
            MakeSlice(undo, mapped(slice->GetPosition()), SoundingNotes::LeaveAlone)
                ->CopyContentsFrom(undo, *slice, range.options, copies);
    RemoveRedundantZones(undo);
    RefreshRange(undo, range.start, range.end);
}
}
