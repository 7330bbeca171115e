#include "engine/model/tracks/TrackMeasureZone.h"

#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"

#include <algorithm>

namespace NE {
PERSISTENT_CLASS(CTrackMeasureZone, CTrackPosition, 513)

CTrackMeasureZone::CTrackMeasureZone(CUndoManager* undo, CTrackMeasure* measure,
                                     const CSlice& start, int voiceKind, int tupletKind)
    : CTrackPosition(undo, measure), m_start(start), m_voiceKind(voiceKind),
      m_tupletKind(tupletKind)
{
    if (measure)
        measure->AddChild(undo, this);
}

void CTrackMeasureZone::SetStart(CUndoManager* undo, const CSlice& start)
{
    RecordChange(undo);
    m_start = start;
}

void CTrackMeasureZone::SetVoiceKind(CUndoManager* undo, int voiceKind)
{
    RecordChange(undo);
    m_voiceKind = voiceKind;
}

void CTrackMeasureZone::SetTupletKind(CUndoManager* undo, int tupletKind)
{
    RecordChange(undo);
    m_tupletKind = tupletKind;
}

// ---- Where it reaches ---------------------------------------------------------------------------

// A zone for both voices ends the others, and every other ends it; upper and lower do not meet.
CSlice CTrackMeasureZone::GetEnd() const
{
    for (CTrackMeasureZone* zone = m_next; zone; zone = zone->m_next)
        if (m_voiceKind == SingleVoice || zone->m_voiceKind == SingleVoice ||
            zone->m_voiceKind == m_voiceKind)
            return zone->m_start;
    return GetTrackMeasure()->GetLength();
}

CSlice CTrackMeasureZone::GetSplitEnd() const
{
    for (CTrackMeasureZone* zone = m_next; zone; zone = zone->m_next)
        if ((zone->m_voiceKind == SingleVoice) != (m_voiceKind == SingleVoice))
            return zone->m_start;
    return GetTrackMeasure()->GetLength();
}

bool CTrackMeasureZone::Contains(const CSlice& position) const
{
    return m_start <= position && position < GetEnd();
}

CTrackMeasureSlice* CTrackMeasureZone::FindStartSlice() const
{
    return GetTrackMeasure()->FindFirstSliceAtOrAfter(m_start);
}

CTrackMeasureZone* CTrackMeasureZone::GetNextOfSameKind(bool stopWhereVoicesSplit) const
{
    for (CTrackMeasureZone* zone = m_next; zone; zone = zone->m_next) {
        if (zone->m_voiceKind == m_voiceKind)
            return zone;
        if (stopWhereVoicesSplit &&
            (m_voiceKind == SingleVoice || zone->m_voiceKind == SingleVoice))
            return nullptr;
    }
    return nullptr;
}

CTrackMeasureZone* CTrackMeasureZone::GetPrevAffecting() const
{
    CTrackMeasureZone* zone = m_previous;
    while (zone && m_voiceKind != SingleVoice && zone->m_voiceKind != SingleVoice &&
           zone->m_voiceKind != m_voiceKind)
        zone = zone->m_previous;
    return zone;
}

// ---- Edits of one zone --------------------------------------------------------------------------

void CTrackMeasureZone::SplitAt(CUndoManager* undo, const CSlice& position)
{
    if (position == m_start)
        return;
    auto* second =
        new CTrackMeasureZone(undo, GetTrackMeasure(), position, m_voiceKind, m_tupletKind);
    if (!IsTuplet())
        return;
    for (CTrackMeasureZone* part : { second, this })
        if (!part->CheckNotesFitTuplet(true, false) && !part->DissolveTuplet(undo, false))
            part->SetTupletKind(undo, 0);
}

void CTrackMeasureZone::SplitIntoVoices(CUndoManager* undo, bool tidy)
{
    CTrackMeasure* measure = GetTrackMeasure();
    SetVoiceKind(undo, UpperVoice);
    new CTrackMeasureZone(undo, measure, m_start, LowerVoice, m_tupletKind);
    if (tidy)
        measure->RemoveRedundantZones(undo);
}

bool CTrackMeasureZone::UpdateNoAttackFlag(CUndoManager* undo)
{
    bool noAttack = true;
    const CSlice end = GetEnd();
    for (auto* slice = FindStartSlice(); noAttack && slice && slice->GetPosition() < end;
         slice = slice->GetNext())
        noAttack = !slice->HasNoteInVoice(m_voiceKind, true);
    if (noAttack != m_noAttack) {
        RecordChange(undo);
        m_noAttack = noAttack;
    }
    return noAttack;
}

// Voices that always begin together need no splitting. Where grace notes lead into a slice they do
// not, and only there.
bool CTrackMeasureZone::VoicesDifferOnlyByGraceNotes() const
{
    const CTrackMeasure* measure = GetTrackMeasure();
    const CSlice end = GetEnd();
    bool graceNotes = false;
    for (auto* slice = measure->FindLastSliceAtOrBefore(m_start);
         slice && slice->GetPosition() < end; slice = slice->GetNext()) {
        const CEngraveOrnament* group =
            measure->FindOrnamentAt(slice->GetPosition(), false, &CEngraveGraceNoteGroup::Class);
        if (group && group->GetEndLocation() == slice->GetLocation()) {
            graceNotes = true;
            continue;
        }
        const auto [notes, attacks] = slice->CountNotes();
        if (attacks != 0 && attacks != notes)
            return false;
    }
    return graceNotes;
}

void CTrackMeasureZone::ScaleMeasurePositions(CUndoManager* undo, int a, int b)
{
    RecordChange(undo);
    m_start.Set(m_start.numerator * b, m_start.denominator * a, m_start.offset);
    // Two eighths that become two thirds as long are two members of a triplet.
    const int members = (m_tupletKind ? m_tupletKind : 2) * a;
    m_tupletKind = members % b == 0 && members / b == 3 ? 3 : 0;
}

void CTrackMeasureZone::Serialize(CArchive& ar)
{
    CTrackPosition::Serialize(ar);
    m_start.Serialize(ar);
    int voiceKind = m_voiceKind;
    ar.UInt16(voiceKind);
    ar.Int16(m_tupletKind);
    if (ar.From(475))
        ar.UInt8(m_idle);
    if (ar.From(476))
        ar.UInt8(m_noAttack);
    if (ar.IsStoring())
        return;
    m_voiceKind = voiceKind <= LowerVoice ? voiceKind : SingleVoice;
    if (m_tupletKind != 3 && m_tupletKind != 5)
        m_tupletKind = 0;
}

// ---- The zones of a measure ---------------------------------------------------------------------

void CTrackMeasure::InsertZone(CUndoManager* undo, CTrackMeasureZone* zone)
{
    CTrackMeasureZone* previous = nullptr;
    CTrackMeasureZone* next = m_firstZone;
    while (next && (next->GetStart() < zone->GetStart() ||
                    (next->GetStart() == zone->GetStart() && next->GetVoiceKind() != LowerVoice))) {
        previous = next;
        next = next->GetNext();
    }
    zone->RecordChange(undo);
    zone->SetPrevious(previous);
    zone->SetNext(next);
    if (previous) {
        previous->RecordChange(undo);
        previous->SetNext(zone);
    } else {
        RecordChange(undo);
        m_firstZone = zone;
    }
    if (next) {
        next->RecordChange(undo);
        next->SetPrevious(zone);
    }
}

void CTrackMeasure::UnlinkZone(CUndoManager* undo, CTrackMeasureZone* zone)
{
    zone->RecordChange(undo);
    if (CTrackMeasureZone* previous = zone->GetPrevious()) {
        previous->RecordChange(undo);
        previous->SetNext(zone->GetNext());
    } else {
        ENGINE_ASSERT(m_firstZone == zone, "Trckmeas");
        RecordChange(undo);
        m_firstZone = zone->GetNext();
    }
    if (CTrackMeasureZone* next = zone->GetNext()) {
        next->RecordChange(undo);
        next->SetPrevious(zone->GetPrevious());
    }
    zone->SetNext(nullptr);
    zone->SetPrevious(nullptr);
}

CTrackMeasureZone* CTrackMeasure::FindZone(int voiceKind, const CSlice& position) const
{
    CTrackMeasureZone* last = nullptr;
    for (CTrackMeasureZone* zone = m_firstZone; zone; zone = zone->GetNext()) {
        last = zone;
        if ((voiceKind == AnyVoice || zone->GetVoiceKind() == voiceKind) &&
            zone->Contains(position))
            return zone;
    }
    return last && position == GetLength() ? last : nullptr;
}

CZonesAt CTrackMeasure::FindZonesAt(const CSlice& position) const
{
    CZonesAt found;
    CTrackMeasureZone** const kinds[] = { &found.both, &found.upper, &found.lower };
    for (CTrackMeasureZone* zone = m_firstZone; zone && zone->GetStart() <= position;
         zone = zone->GetNext())
        if (CTrackMeasureZone*& kind = *kinds[zone->GetVoiceKind()];
            !kind && zone->Contains(position))
            kind = zone;
    return found;
}

bool CTrackMeasure::IsVoiceSplitAt(const CSlice& position) const
{
    bool split = false;
    for (CTrackMeasureZone* zone = m_firstZone; zone && zone->GetStart() <= position;
         zone = zone->GetNext())
        split = zone->GetVoiceKind() != SingleVoice;
    return split;
}

std::pair<CSlice, CSlice> CTrackMeasure::GetVoiceSplitAt(const CSlice& position) const
{
    const CTrackMeasureZone* first = nullptr;
    for (const CTrackMeasureZone* zone = m_firstZone; zone && zone->GetStart() <= position;
         zone = zone->GetNext()) {
        if (zone->GetVoiceKind() == SingleVoice)
            first = nullptr;
        else if (!first)
            first = zone;
    }
    return first ? std::pair(first->GetStart(), first->GetSplitEnd())
                 : std::pair(position, position);
}

CTrackMeasureZone* CTrackMeasure::ChooseVoiceZoneForPitch(int pitch, const CSlice& position,
                                                          bool forward) const
{
    const CZonesAt zones = FindZonesAt(position);
    if (!zones.upper || !zones.lower)
        return nullptr;
    CTrackMeasureSlice* const nearest[] = { FindFirstSliceAtOrAfter(position),
                                            FindLastSliceAtOrBefore(position) };
    for (CTrackMeasureSlice* slice : { nearest[forward ? 0 : 1], nearest[forward ? 1 : 0] })
        if (slice && zones.upper->Contains(slice->GetPosition()))
            return slice->GetSplitPitch(true, true) < pitch ? zones.upper : zones.lower;
    return zones.upper;
}

// A zone says nothing new when the last one of its kind still holds and neither is a tuplet.
void CTrackMeasure::RemoveRedundantZones(CUndoManager* undo)
{
    CTrackMeasureZone* kept[3] = {};
    for (CTrackMeasureZone* zone = m_firstZone; zone;) {
        CTrackMeasureZone* next = zone->GetNext();
        const int kind = zone->GetVoiceKind();
        const CTrackMeasureZone* same = kept[kind];
        const CTrackMeasureZone* other = kept[kind == SingleVoice ? 1 : 0];
        const bool interrupted = same && other && other->GetStart() >= same->GetStart();
        if (same && !same->IsTuplet() && !zone->IsTuplet() && !interrupted)
            zone->DeletePosition(undo);
        else
            kept[kind] = zone;
        zone = next;
    }
}

void CTrackMeasure::CombineVoicesInRange(CUndoManager* undo, const CSlice& start, const CSlice& end,
                                         bool resetVoices, bool)
{
    using Zone = CTrackMeasureZone;
    EnsureZones(undo);
    for (const CSlice& edge : { start, end })
        for (int kind : { UpperVoice, LowerVoice })
            if (Zone* zone = edge < GetLength() ? FindZone(kind, edge) : nullptr)
                zone->SplitAt(undo, edge);

    Zone* combined = nullptr;     // the last zone made for both voices
    bool fromLowerTuplet = false; // which only the lower voice's next zone ends
    for (Zone* zone = m_firstZone; zone && zone->GetStart() < end;) {
        Zone* next = zone->GetNext();
        const bool sameStart = combined && combined->GetStart() == zone->GetStart();
        if (zone->GetStart() < start || zone->GetVoiceKind() == SingleVoice) {
        } else if (zone->GetVoiceKind() == UpperVoice) {
            zone->SetVoiceKind(undo, SingleVoice);
            combined = zone;
            fromLowerTuplet = false;
        } else if (sameStart || (!zone->IsTuplet() && !fromLowerTuplet)) {
            if (sameStart && !combined->IsTuplet() && zone->IsTuplet()) {
                combined->SetTupletKind(undo, zone->GetTupletKind());
                fromLowerTuplet = true;
            }
            zone->DeletePosition(undo);
        } else {
            zone->SetVoiceKind(undo, SingleVoice);
            combined = zone;
            fromLowerTuplet = zone->IsTuplet();
        }
        zone = next;
    }
    RemoveRedundantZones(undo);
    RefreshZoneBoundarySlices(undo, false, start, end);
    if (resetVoices)
        for (auto* slice = FindFirstSliceAtOrAfter(start); slice && slice->GetPosition() < end;
             slice = slice->GetNext())
            slice->SetVoiceOfAllNotes(undo, SingleVoice), slice->MoveArticulationsToNotes(undo);
    SetNeedsEngraving(undo);
}

namespace {

// From the highest note down: the upper voice, until a note lies at the split pitch or below.
void AssignVoices(CUndoManager* undo, CTrackMeasureSlice& slice, const VoiceSplit& split)
{
    int voice = UpperVoice;
    for (CEngraveNote* note = slice.GetFirstNote(); note; note = note->GetNextInSlice()) {
        if (note->GetPitch() < split.pitch + (split.upperGetsPitch ? 0 : 1))
            voice = LowerVoice;
        if (note->GetVoice() == SingleVoice)
            note->SetVoice(undo, voice);
    }
}
}

void CTrackMeasure::SplitVoicesInRange(CUndoManager* undo, const CSlice& start, const CSlice& end,
                                       std::optional<VoiceSplit> split)
{
    using Zone = CTrackMeasureZone;
    if (!m_firstZone) // others stay: a tuplet whose notes have their new voices looks empty
        EnsureZones(undo);
    CSlice from = start;
    for (Zone* zone = m_firstZone; zone && zone->GetStart() < end;) {
        Zone* next = zone->GetNext();
        const CSlice zoneStart = zone->GetStart();
        const CSlice zoneEnd = zone->GetEnd();
        const int tuplet = zone->GetTupletKind();
        if (zone->GetVoiceKind() != SingleVoice || zoneEnd <= from) {
            zone = next;
            continue;
        }
        // What lies before and after the range stays as it is.
        if (zoneStart >= from) {
            from = zoneStart;
            if (zoneEnd > end)
                zone->SetStart(undo, end);
            else
                zone->DeletePosition(undo);
        } else if (zoneEnd > end)
            new Zone(undo, this, end, SingleVoice, 0);
        new Zone(undo, this, from, UpperVoice, tuplet);
        new Zone(undo, this, from, LowerVoice, tuplet);
        if (zoneEnd > end)
            break;
        from = zoneEnd;
        zone = next;
    }
    if (split)
        for (auto* slice = FindFirstSliceAtOrAfter(start); slice && slice->GetPosition() < end;
             slice = slice->GetNext())
            AssignVoices(undo, *slice, *split), slice->MoveArticulationsToNotes(undo);
    DeleteRedundantTiePieces(undo);
    EnsureZones(undo);
    RemoveRedundantZones(undo);
    SetNeedsEngraving(undo);
}
}
