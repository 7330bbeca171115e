#include "engine/engrave/marks/EngraveNote.h"

#include "engine/engrave/marks/EngraveOrnament.h"
#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/tracks/Track.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/values/Error.h"
#include "engine/model/values/NoteDurationAdjustmentTable.h"
#include "platform/core/Archive.h"

#include <algorithm>

namespace NE {
PERSISTENT_CLASS(CEngraveNote, CEngraveManyToOneEvent, 513)

// ---- Making notes -------------------------------------------------------------------------------

CEngraveNote::CEngraveNote(CUndoManager* undo, CTrackMeasureSlice* slice,
                           const CLocation& notatedEnd, CEventNoteOn* event, int voice)
    : CEngraveManyToOneEvent(undo), m_voice(voice)
{
    m_event = event; // the slice orders notes by pitch
    JoinSlice(undo, slice, false);
    NoteEnd(notatedEnd);
    CEngraveNote::AttachToEvent(undo, event);
}

CEngraveNote::CEngraveNote(CUndoManager* undo, CTrackMeasureSlice* slice,
                           const CLocation& notatedEnd, int voice, const Performance& played)
    : CEngraveManyToOneEvent(undo), m_voice(voice)
{
    CTrack* track = slice->GetTrack();
    auto* noteOn = new CEventNoteOn(undo, track->GetEventStream(), this, track, played.pitch,
                                    played.attackTick, played.velocity);
    new CEventNoteOff(undo, noteOn, track->GetEventStream(), played.releaseTick, SearchFromLast,
                      played.releaseVelocity);
    m_event = noteOn;
    try {
        JoinSlice(undo, slice, true);
    } catch (const CNotationException&) {
        noteOn->SetFirstEngrave(nullptr);
        noteOn->Delete(undo);
        throw;
    }
    NoteEnd(notatedEnd);
}

CEngraveNote::CEngraveNote(CUndoManager* undo, const CEngraveNote& source,
                           CTrackMeasureSlice* slice, std::optional<int> tickOffset,
                           CEventNoteOn* event)
    : CEngraveManyToOneEvent(undo), m_voice(source.m_voice), m_asPerformed(source.m_asPerformed)
{
    if (!event)
        event = &source.GetRequiredEvent();
    ENGINE_ASSERT(slice->GetPosition().GetDisplacement() != 0 ||
                      !slice->FindNote(event->GetPitch(), m_voice),
                  "Ennote");
    CLocation end = source.GetNotatedEnd();
    if (tickOffset && source.HasNotatedEnd())
        end = slice->GetTrack()->GetConductor()->TicksToLocation(
            source.GetConductor()->LocationToTicks(end) + *tickOffset);
    if (source.m_noteHead)
        m_noteHead = new CEngraveNoteHead(undo, *source.m_noteHead);
    m_event = event;
    JoinSlice(undo, slice, false);
    NoteEnd(end);
    CEngraveNote::AttachToEvent(undo, event);
    m_tied = !IsAttack();
}

void CEngraveNote::JoinSlice(CUndoManager* undo, CTrackMeasureSlice* slice, bool checkOverlap)
{
    slice->LinkEngrave(undo, this, checkOverlap);
    InvalidateTrackMeasure(undo);
}

void CEngraveNote::AttachToEvent(CUndoManager* undo, CEventOneToManyEngrave* event)
{
    const CLocation location = GetLocation();
    CEngraveNote* previous = nullptr;
    auto* next = static_cast<CEngraveNote*>(event->GetFirstEngrave());
    while (next && next->GetLocation() < location) {
        previous = next;
        next = next->GetNextPiece();
    }
    LinkBetween(undo, event, previous, next);
    GetEventNoteOn()->SetOwner(undo, nullptr);
    FollowSpellingOfPreviousPiece(undo);
}

void CEngraveNote::FollowSpellingOfPreviousPiece(CUndoManager* undo)
{
    if (!m_previousPiece)
        return;
    if (auto spelling = GetPreviousPiece()->GetSpellingChoice(); spelling && spelling->byUser)
        SetSpellingChoice(undo, spelling->choice, false);
}

void CEngraveNote::OnUndoableDelete(CUndoManager* undo)
{
    if (m_noteHead)
        m_noteHead->DeleteUndoable(undo);
}

// ---- The performance ----------------------------------------------------------------------------

CEventNoteOn* CEngraveNote::GetEventNoteOn() const { return static_cast<CEventNoteOn*>(m_event); }

CEventNoteOn& CEngraveNote::GetRequiredEvent() const
{
    ENGINE_ASSERT(m_event, "Ennote");
    return *GetEventNoteOn();
}

int CEngraveNote::GetPitch() const { return GetRequiredEvent().GetPitch(); }
int CEngraveNote::GetAttackTick() const { return GetRequiredEvent().GetTick(); }
int CEngraveNote::GetReleaseTick() const { return GetRequiredEvent().GetEndTime(); }
int CEngraveNote::GetPerformedDuration() const { return GetRequiredEvent().GetDurationOrZero(); }
int CEngraveNote::GetVelocity() const { return GetRequiredEvent().GetVelocity(); }
int CEngraveNote::GetReleaseVelocity() const { return GetRequiredEvent().GetReleaseVelocity(); }
CTrack* CEngraveNote::GetTrack() const { return GetRequiredEvent().GetTrack(); }

void CEngraveNote::SetAttackTick(CUndoManager* undo, int tick, bool reorder)
{
    GetRequiredEvent().SetStartTime(undo, tick, reorder);
}

void CEngraveNote::SetReleaseTick(CUndoManager* undo, int tick)
{
    GetRequiredEvent().SetNoteOffTime(undo, tick);
}

void CEngraveNote::SetPitch(CUndoManager* undo, int pitch)
{
    CEventNoteOn& event = GetRequiredEvent();
    if (event.GetPitch() == pitch)
        return;
    PrepareToModify(undo);
    for (CEventNoteOn* unwritten : event.GetUnwrittenNotes())
        unwritten->SetPitch(undo,
                            std::clamp(unwritten->GetPitch() + pitch - event.GetPitch(), 0, 127));
    event.SetPitch(undo, pitch);
    for (CEngraveNote* piece = GetFirstPieceOfEvent(); piece; piece = piece->GetNextPiece()) {
        piece->GetTrackMeasure()->SetChangedFlags();
        piece->ClearSpellingChoice(undo, false);
        piece->KeepSliceOrder(undo);
    }
}

void CEngraveNote::KeepSliceOrder(CUndoManager* undo)
{
    const int pitch = GetPitch();
    if ((m_previousInSlice && m_previousInSlice->GetPitch() < pitch) ||
        (m_nextInSlice && m_nextInSlice->GetPitch() > pitch))
        MoveToSlice(undo, GetSlice(), false);
}

void CEngraveNote::SetAsPerformedFlag(CUndoManager* undo, bool asPerformed)
{
    RecordChange(undo);
    m_asPerformed = asPerformed;
}

// ---- Where it stands ----------------------------------------------------------------------------

CTrackMeasureSlice* CEngraveNote::GetSlice() const
{
    // Only slices take notes: see JoinSlice and Serialize.
    return static_cast<CTrackMeasureSlice*>(m_parent);
}

CLocation CEngraveNote::GetLocation() const
{
    ENGINE_ASSERT(m_parent, "Ennote");
    return GetSlice()->GetLocation();
}

void CEngraveNote::SetVoice(CUndoManager* undo, int voice)
{
    if (m_voice == voice)
        return;
    RecordChange(undo);
    // The ties before and after it show the voice too; other pieces of a long note do not.
    for (CEngraveNote* piece : { GetPreviousPiece(), this, GetNextPiece() })
        if (piece)
            piece->InvalidateTrackMeasure(undo);
    m_voice = voice;
}

void CEngraveNote::SetVoiceInZone(CUndoManager* undo, int voice)
{
    SetVoice(undo, voice);
    CTrackMeasureZone* zone = GetZone();
    if (!zone)
        zone = GetSlice()->FindZoneOfVoice(voice == SingleVoice ? UpperVoice : SingleVoice);
    ENGINE_ASSERT(zone, "Ennote");

    const int measure = GetLocation().measure;
    const CLocation start(measure, zone->GetStart());
    const CLocation end(measure, zone->GetSplitEnd());
    for (CEngraveNote* piece = GetPreviousPiece(); piece && piece->GetLocation() >= start;
         piece = piece->GetPreviousPiece())
        piece->SetVoice(undo, voice);
    for (CEngraveNote* piece = GetNextPiece(); piece && piece->GetLocation() < end;
         piece = piece->GetNextPiece())
        piece->SetVoice(undo, voice);
}

CTrackMeasureZone* CEngraveNote::GetZone() const { return GetSlice()->FindZoneOfVoice(m_voice); }

void CEngraveNote::MoveToSlice(CUndoManager* undo, CTrackMeasureSlice* slice, bool checkOverlap)
{
    RecordChange(undo);
    InvalidateTrackMeasure(undo);
    const CLocation end = GetNotatedEnd();
    if (m_parent)
        m_parent->RemoveEngrave(undo, this);
    m_parent = nullptr;
    JoinSlice(undo, slice, checkOverlap);
    NoteEnd(end);
}

void CEngraveNote::ScaleMeasurePosition(CUndoManager* undo, int a, int b)
{
    if (!HasNotatedEnd())
        return;
    RecordChange(undo);
    CSlice& end = m_end.slice;
    end.Set(end.numerator * b, end.denominator * a, end.offset);
}

// ---- Its pieces ---------------------------------------------------------------------------------

CEngraveNote* CEngraveNote::GetNextPiece() const { return static_cast<CEngraveNote*>(m_nextPiece); }

CEngraveNote* CEngraveNote::GetPreviousPiece() const
{
    return static_cast<CEngraveNote*>(m_previousPiece);
}

CEngraveNote* CEngraveNote::GetFirstPieceOfEvent() const
{
    return m_event ? static_cast<CEngraveNote*>(m_event->GetFirstEngrave())
                   : const_cast<CEngraveNote*>(this);
}

CEngraveNote* CEngraveNote::GetLastPieceOfEvent() const
{
    auto* piece = const_cast<CEngraveNote*>(this);
    while (CEngraveNote* next = piece->GetNextPiece())
        piece = next;
    return piece;
}

CEngraveNote* CEngraveNote::FindPieceAt(const CLocation& location) const
{
    auto* piece = const_cast<CEngraveNote*>(this);
    if (location < GetLocation())
        while (piece && piece->GetLocation() > location)
            piece = piece->GetPreviousPiece();
    else
        while (piece && piece->GetLocation() < location)
            piece = piece->GetNextPiece();
    return piece && piece->GetLocation() == location ? piece : nullptr;
}

CNotation* CEngraveNote::GetFirstNoteHead() const { return GetFirstPieceOfEvent()->GetNotation(); }

CNotation* CEngraveNote::GetLastNoteHead() const
{
    for (CEngraveNote* piece = GetLastPieceOfEvent(); piece; piece = piece->GetPreviousPiece())
        if (piece->GetNotation())
            return piece->GetNotation();
    return nullptr;
}

CTrackMeasureSlice* CEngraveNote::FindLaterAttackOfSamePitch() const
{
    const int pitch = GetPitch();
    for (auto* slice = GetSlice()->GetNext(); slice; slice = slice->GetNext())
        for (auto* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
            if (note->m_event != m_event && note->GetPitch() == pitch)
                return slice;
    return nullptr;
}

void CEngraveNote::SetTieFlag(CUndoManager* undo, bool tied)
{
    if (m_tied == tied)
        return;
    PrepareToModify(undo);
    m_tied = tied;
}

void CEngraveNote::PrepareToModify(CUndoManager* undo)
{
    RecordChange(undo);
    const CTrackMeasure* marked = nullptr;
    for (CEngraveNote* piece = GetFirstPieceOfEvent(); piece; piece = piece->GetNextPiece()) {
        const CTrackMeasure* measure = piece->m_parent ? piece->GetTrackMeasure() : nullptr;
        if (measure != marked)
            piece->InvalidateTrackMeasure(undo);
        marked = measure;
    }
}

CEngraveNote* CEngraveNote::ContinueInSlice(CUndoManager* undo, CTrackMeasureSlice* slice,
                                            int voice, bool checkOverlap)
{
    const CLocation location = slice->GetLocation();
    CEngraveNote* previous = this;
    while (previous->m_nextPiece && previous->GetNextPiece()->GetLocation() < location)
        previous = previous->GetNextPiece();
    if (CEngraveNote* next = previous->GetNextPiece(); next && next->GetLocation() == location)
        return next;

    auto* piece = new CEngraveNote(undo);
    piece->m_event = m_event;
    piece->m_voice = voice;
    piece->m_asPerformed = m_asPerformed;
    piece->m_tied = true;
    try {
        piece->JoinSlice(undo, slice, checkOverlap);
    } catch (const CNotationException&) {
        piece->m_event = nullptr;
        piece->DeleteUndoable(undo);
        throw;
    }
    piece->NoteEnd(GetNotatedEnd());
    piece->LinkBetween(undo, m_event, previous, previous->GetNextPiece());
    piece->FollowSpellingOfPreviousPiece(undo);
    return piece;
}

// ---- Written length -----------------------------------------------------------------------------

void CEngraveNote::NoteEnd(const CLocation& end)
{
    m_end = end;
    m_end.measure -= GetMeasureIndex();
}

CLocation CEngraveNote::GetNotatedEnd() const
{
    CLocation end = m_end;
    end.measure += GetMeasureIndex();
    return end;
}

// The note goes through its measure, and the next, and the next: no recursion, since a drone may
// last for thousands of measures.
void CEngraveNote::SplitAtSlices(CUndoManager* undo)
{
    for (CEngraveNote* piece = this; piece;)
        piece = piece->ContinueThroughMeasure(undo);
}

// Ties a piece to each later slice of the measure, and returns the one at the next measure's start
// if the note goes on there. A note that ends with its measure is not cut: it is one value.
CEngraveNote* CEngraveNote::ContinueThroughMeasure(CUndoManager* undo)
{
    ENGINE_ASSERT(m_parent, "Ennote2");
    CTrackMeasure* measure = GetTrackMeasure();
    const int index = measure->GetMeasureIndex();
    const CLocation noteEnd = GetNotatedEnd();
    if (!HasNotatedEnd() || noteEnd == CLocation(index + 1))
        return nullptr;
    ENGINE_ASSERT(noteEnd.measure >= index, "Ennote2");

    const CSlice length = measure->GetLength();
    const CSlice end = noteEnd.measure == index ? std::min(noteEnd.slice, length) : length;
    CEngraveNote* last = this;
    for (auto* slice = GetSlice()->GetNext(); slice && slice->GetPosition() < end;
         slice = slice->GetNext())
        last = last->ContinueInSlice(undo, slice, slice->ChooseVoice(*last));
    return noteEnd.measure == index ? nullptr : last->ContinueAtMeasureStart(undo, index + 1);
}

CEngraveNote* CEngraveNote::ContinueAtMeasureStart(CUndoManager* undo, int index)
{
    CTrackMeasure* measure = GetTrack()->GetTrackMeasure(index, undo, true);
    // A slice that is made here continues all notes that sound, this one too.
    CTrackMeasureSlice* slice = measure->MakeSlice(undo, CSlice());
    return ContinueInSlice(undo, slice, slice->ChooseVoice(*this));
}

void CEngraveNote::SetNotatedEndOfPiece(CUndoManager* undo, const CLocation& end)
{
    RecordChange(undo);
    NoteEnd(end);
}

void CEngraveNote::SetNotatedEnd(CUndoManager* undo, const CLocation& wantedEnd, bool create,
                                 std::vector<CEngraveNote*>* deleted)
{
    CLocation end = wantedEnd;
    if (end <= GetLocation()) {
        end = GetLocation();
        end.AddUnits(15, GetTrackMeasure()->GetMeter());
    }
    PrepareToModify(undo);
    if (create)
        ExtendTo(undo, end);
    for (CEngraveNote* piece = GetLastPieceOfEvent(); piece;) {
        CEngraveNote* previous = piece->GetPreviousPiece();
        if (piece->GetLocation() >= end) {
            if (deleted)
                std::erase(*deleted, piece);
            piece->Delete(undo);
        } else
            piece->SetNotatedEndOfPiece(undo, end);
        piece = previous;
    }
}

// A piece at the start of each measure that the note now reaches. Those inside the measures come
// with RefreshRange.
void CEngraveNote::ExtendTo(CUndoManager* undo, const CLocation& end)
{
    CEngraveNote* last = GetLastPieceOfEvent();
    const CLocation from =
        last->HasNotatedEnd() ? last->GetNotatedEnd() : CLocation(last->GetLocation().measure, 1);
    if (from >= end)
        return;
    const int firstMeasure = from.slice.IsZero() ? from.measure : from.measure + 1;
    const int lastMeasure = end.slice.IsZero() ? end.measure - 1 : end.measure;
    for (int index = firstMeasure; index <= lastMeasure; ++index) {
        CTrackMeasure* measure = GetTrack()->GetTrackMeasure(index, undo, true);
        CTrackMeasureSlice* slice = measure->MakeSlice(undo, CSlice());
        last = last->ContinueInSlice(undo, slice, slice->ChooseVoice(*last), true);
    }
}

CLocation CEngraveNote::GetEndInSameVoice(const CLocation& limit) const
{
    for (CEngraveNote* piece = GetNextPiece(); piece; piece = piece->GetNextPiece()) {
        const CLocation location = piece->GetLocation();
        if (piece->m_voice != m_voice || location >= limit)
            return location;
    }
    return GetNotatedEnd();
}

int CEngraveNote::GetNotatedDurationTicks(bool fromThisPiece) const
{
    const CConductor* conductor = GetConductor();
    const CEngraveNote* from = fromThisPiece ? this : GetFirstPieceOfEvent();
    return conductor->LocationToTicks(GetNotatedEnd()) -
           conductor->LocationToTicks(from->GetLocation());
}

int CEngraveNote::GetPieceLength() const
{
    const CLocation start = GetLocation();
    const CLocation end = m_nextPiece ? GetNextPiece()->GetLocation() : GetNotatedEnd();
    const CSlice endInMeasure =
        end.measure == start.measure ? end.slice : GetTrackMeasure()->GetLength();
    return endInMeasure.ToUnits() - start.slice.ToUnits();
}

void CEngraveNote::SetNotatedDuration(CUndoManager* undo, int ticks, Release release)
{
    ENGINE_ASSERT(IsAttack(), "Ennote");
    InvalidateTrackMeasure(undo);
    const int before = GetNotatedDurationTicks(false);
    const CConductor* conductor = GetConductor();
    const CLocation start = GetLocation();
    const int startTick = conductor->LocationToTicks(start);
    SetNotatedEnd(undo, conductor->TicksToLocation(startTick + ticks), true);

    const bool moveRelease = release == Release::Follow ||
                             (release == Release::FollowUnlessAsPerformed && !m_asPerformed);
    SetAsPerformedFlag(undo, m_asPerformed && release != Release::Follow);
    if (ticks > before)
        for (int index = start.measure; index <= GetNotatedEnd().measure; ++index)
            if (CTrackMeasure* measure = GetTrack()->FindTrackMeasure(index))
                measure->RefreshRange(undo, CSlice(), measure->GetLength());
    if (moveRelease) {
        const auto& table = GetSong()->GetNoteDurationAdjustmentTable();
        SetReleaseTick(undo, startTick + ticks + table.Lookup(ticks));
    }
}

// ---- Joining and cutting ------------------------------------------------------------------------

// This piece and all later ones show another event.
void CEngraveNote::MovePiecesTo(CUndoManager* undo, CEventNoteOn* event, CEngraveNote* after)
{
    for (CEngraveNote* piece = this; piece;) {
        CEngraveNote* next = piece->GetNextPiece();
        piece->InvalidateTrackMeasure(undo);
        piece->DetachFromEvent(undo, false);
        piece->LinkBetween(undo, event, after, nullptr);
        after = piece;
        piece = next;
    }
}

void CEngraveNote::TieToPreviousNote(CUndoManager* undo, CEngraveNote* before, bool markTie)
{
    if (before->GetNotatedEnd() != GetLocation() || before->GetPitch() != GetPitch() ||
        before->GetTrack() != GetTrack() || m_previousPiece || before->m_nextPiece)
        return;
    SetTieFlag(undo, true);
    if (markTie)
        SetTieMark(undo);

    CEventNoteOn* earlier = before->GetEventNoteOn();
    CEventNoteOn* later = GetEventNoteOn();
    const int release = later->GetEndTime();
    MovePiecesTo(undo, earlier, before);
    earlier->Adopt(undo, later->GetUnwrittenNotes());
    later->Delete(undo);
    earlier->SetNoteOffTime(undo, release);
    for (CEngraveNote* piece = before; piece; piece = piece->GetPreviousPiece()) {
        piece->InvalidateTrackMeasure(undo);
        piece->SetNotatedEndOfPiece(undo, GetNotatedEnd());
    }
}

// Returns the event for the part of this note that is cut off. That part takes over the release, and
// the part that stays gets an earlier one. Where the key was let go before the cut, the part that
// stays sounds as before, and the other one as it is written.
CEventNoteOn* CEngraveNote::CreateLaterNote(CUndoManager* undo, int attackTick,
                                            int releaseTickBefore)
{
    CEventNoteOn& event = GetRequiredEvent();
    auto* later = new CEventNoteOn(undo, event.GetStream(), nullptr, event.GetTrack(),
                                   event.GetPitch(), attackTick, event.GetVelocity());
    const bool soundsOn = event.GetEndTime() > attackTick;
    const int release =
        soundsOn ? event.GetEndTime() : GetConductor()->LocationToTicks(GetNotatedEnd());
    new CEventNoteOff(undo, later, event.GetStream(), release, SearchFromLast,
                      event.GetReleaseVelocity());
    if (releaseTickBefore < event.GetEndTime())
        event.SetNoteOffTime(undo, releaseTickBefore);
    for (CEventNoteOn* unwritten : event.GetUnwrittenNotes())
        if (unwritten->GetTick() >= attackTick)
            unwritten->SetOwner(undo, later);
    return later;
}

void CEngraveNote::SplitEventBeforePiece(CUndoManager* undo, int attackTick, int releaseTickBefore)
{
    ENGINE_ASSERT(m_previousPiece, "Ennote");
    CEngraveNote* before = GetPreviousPiece();
    CEventNoteOn* later = CreateLaterNote(undo, attackTick, releaseTickBefore);
    MovePiecesTo(undo, later, nullptr);
    SetTieFlag(undo, false);
    for (CEngraveNote* piece = before; piece; piece = piece->GetPreviousPiece()) {
        piece->InvalidateTrackMeasure(undo);
        piece->SetNotatedEndOfPiece(undo, GetLocation());
    }
}

bool CEngraveNote::SplitAtLocation(CUndoManager* undo, const CLocation& location, int attackTick,
                                   int releaseTickBefore)
{
    if (location >= GetNotatedEnd() || location < GetLocation())
        return false;
    CEngraveNote* next = GetNextPiece();
    ENGINE_ASSERT(!next || next->GetLocation() >= location, "Ennote");
    if (CEngraveNote* piece = FindPieceAt(location)) {
        if (!piece->m_previousPiece)
            return false; // the note begins there: nothing to cut
        piece->SplitEventBeforePiece(undo, attackTick, releaseTickBefore);
        return true;
    }

    const CLocation end = GetNotatedEnd();
    PrepareToModify(undo);
    CEventNoteOn* later = CreateLaterNote(undo, attackTick, releaseTickBefore);
    if (next)
        next->MovePiecesTo(undo, later, nullptr);
    for (CEngraveNote* piece = this; piece; piece = piece->GetPreviousPiece())
        piece->SetNotatedEndOfPiece(undo, location);
    CTrackMeasureSlice* slice = GetTrack()->MakeSlice(undo, location);
    new CEngraveNote(undo, slice, end, later, m_voice);
    return true;
}

void CEngraveNote::AbsorbFollowingNote(CUndoManager* undo, CEngraveNote* following)
{
    RecordChange(undo);
    const CLocation end = following->GetNotatedEnd();
    SetReleaseTick(undo, following->GetReleaseTick());
    GetRequiredEvent().Adopt(undo, following->GetRequiredEvent().GetUnwrittenNotes());
    following->DeleteNote(undo);
    SetNotatedEnd(undo, end, false);
}

void CEngraveNote::DeleteNote(CUndoManager* undo)
{
    if (m_event)
        m_event->Delete(undo);
    else
        Delete(undo);
}

// ---- The note head ------------------------------------------------------------------------------

CEngraveNoteHead& CEngraveNote::EnsureNoteHead(CUndoManager* undo)
{
    PrepareToModify(undo);
    if (!m_noteHead)
        m_noteHead = new CEngraveNoteHead(undo);
    return *m_noteHead;
}

void CEngraveNote::DeleteNoteHeadIfEmpty(CUndoManager* undo)
{
    if (!m_noteHead || !m_noteHead->IsEmpty())
        return;
    RecordChange(undo);
    m_noteHead->DeleteUndoable(undo);
    m_noteHead = nullptr;
}

std::optional<CEngraveNoteHead::Spelling> CEngraveNote::GetSpellingChoice() const
{
    return m_noteHead ? m_noteHead->GetSpellingChoice() : std::nullopt;
}

void CEngraveNote::SetSpellingChoice(CUndoManager* undo, int choice, bool allPieces)
{
    if (!allPieces)
        return EnsureNoteHead(undo).SetSpellingChoice(undo, choice);
    for (CEngraveNote* piece = GetFirstPieceOfEvent(); piece; piece = piece->GetNextPiece()) {
        piece->SetSpellingChoice(undo, choice, false);
        for (auto* ornament = piece->GetSlice()->GetFirstOrnament(); ornament;
             ornament = ornament->GetNext())
            ornament->ForgetChosenAccidentals(undo); // it names the neighbours after this note
    }
}

void CEngraveNote::ClearSpellingChoice(CUndoManager* undo, bool allPieces)
{
    if (allPieces) {
        for (CEngraveNote* piece = GetFirstPieceOfEvent(); piece; piece = piece->GetNextPiece())
            piece->ClearSpellingChoice(undo, false);
    } else if (GetSpellingChoice()) {
        EnsureNoteHead(undo).ClearSpellingChoice(undo);
        DeleteNoteHeadIfEmpty(undo);
    }
}

bool CEngraveNote::HasCourtesyAccidental() const
{
    return m_noteHead && m_noteHead->HasCourtesyAccidental();
}

void CEngraveNote::SetCourtesyAccidental(CUndoManager* undo, bool on)
{
    EnsureNoteHead(undo).SetCourtesyAccidental(undo, on);
}

std::optional<CEngraveNoteHead::FingerPosition> CEngraveNote::GetFingerPosition() const
{
    return m_noteHead ? m_noteHead->GetFingerPosition() : std::nullopt;
}

void CEngraveNote::SetFingerPosition(CUndoManager* undo, CEngraveNoteHead::FingerPosition position)
{
    EnsureNoteHead(undo).SetFingerPosition(undo, position);
}

bool CEngraveNote::HasTieMark() const { return m_noteHead && m_noteHead->HasTieMark(); }

void CEngraveNote::SetTieMark(CUndoManager* undo) { EnsureNoteHead(undo).SetTieMark(undo); }

void CEngraveNote::ClearTieMark(CUndoManager* undo)
{
    if (!HasTieMark())
        return;
    InvalidateTrackMeasure(undo);
    m_noteHead->ClearTieMark(undo);
}

int CEngraveNote::GetNoteHeadShape() const
{
    return m_noteHead ? m_noteHead->GetShape() : CEngraveNoteHead::NoShape;
}

void CEngraveNote::SetNoteHeadShape(CUndoManager* undo, int shape)
{
    for (CEngraveNote* piece = GetFirstPieceOfEvent(); piece; piece = piece->GetNextPiece())
        piece->EnsureNoteHead(undo).SetShape(undo, shape);
}

// ---- The file -----------------------------------------------------------------------------------

namespace {

void RequireLoaded(bool condition)
{
    if (!condition)
        throw CArchiveException(CArchiveException::BadData, "The pieces of a note do not fit");
}
}

void CEngraveNote::CheckLoaded()
{
    RequireLoaded(m_event && m_event->GetStream() && m_event->GetTrack() == GetSlice()->GetTrack());
    const CEngraveNote* previous = GetPreviousPiece();
    RequireLoaded(previous ? previous->m_nextPiece == this : m_event->GetFirstEngrave() == this);
    NoteEnd(m_end);
}

// Each piece names the one before it and the first names none, so no chain is a loop.
void CEngraveNote::CheckLoadedPieces(const CEventNoteOn& event)
{
    const CEngraveNote* before = nullptr;
    for (const CEngraveNote* piece = event.GetEngraveNote(); piece; piece = piece->GetNextPiece()) {
        RequireLoaded(piece->m_event == &event && piece->m_previousPiece == before &&
                      As<CTrackMeasure>(piece->m_parent ? piece->m_parent->GetParent() : nullptr));
        before = piece;
    }
}

void CEngraveNote::DeletePiecesOutOfOrder(CUndoManager* undo)
{
    for (CEngraveNote* piece = this; CEngraveNote* next = piece->GetNextPiece();) {
        if (next->GetLocation() > piece->GetLocation())
            piece = next;
        else
            next->Delete(undo);
    }
}

void CEngraveNote::Serialize(CArchive& ar)
{
    CEngraveManyToOneEvent::Serialize(ar);
    int voice = m_voice;
    ar.UInt16(voice);
    if (ar.IsStoring())
        GetNotatedEnd().Serialize(ar);
    else
        m_end.Serialize(ar); // until CheckLoaded knows the measure
    ar.UInt8(m_tied);
    if (ar.From(495))
        ar.UInt8(m_asPerformed);
    ar.Ref(m_noteHead);
    if (ar.IsStoring())
        return;

    m_voice = voice <= LowerVoice ? voice : SingleVoice;
    const auto isNote = [](const CObject* o) { return !o || o->IsKindOf(CEngraveNote::Class); };
    if ((m_parent && !m_parent->IsKindOf(CTrackMeasureSlice::Class)) ||
        (m_event && !m_event->IsKindOf(CEventNoteOn::Class)) || !isNote(m_nextPiece) ||
        !isNote(m_previousPiece))
        throw CArchiveException(CArchiveException::BadClass, "A note is tied to something else");
}
}
