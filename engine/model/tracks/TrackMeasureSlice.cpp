#include "engine/model/tracks/TrackMeasureSlice.h"

#include "engine/engrave/marks/EngraveArticulation.h"
#include "engine/engrave/marks/EngraveBeamGroup.h"
#include "engine/engrave/marks/EngraveGraceNoteGroup.h"
#include "engine/engrave/marks/EngraveInstrumentSoundChange.h"
#include "engine/engrave/marks/EngraveLyric.h"
#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/LoadedParts.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventInstrumentSoundChange.h"
#include "engine/model/events/EventNote.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/tracks/TieReConnect.h"
#include "engine/model/tracks/TrackMeasureZone.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"

#include <algorithm>
#include <utility>

namespace NE {
PERSISTENT_CLASS(CTrackMeasureSlice, CTrackPosition, 513)

static_assert(sizeof(CTrackMeasureSlice) == sizeof(CUndoObj) + sizeof(CTrackMeasureSlice::State),
              "a new member belongs into State too");

namespace {

bool IsInVoice(const CEngraveNote& note, int voice)
{
    return voice == AnyVoice || note.GetVoice() == voice;
}

}

CTrackMeasureSlice::CTrackMeasureSlice(CUndoManager* undo, const CSlice& position,
                                       CTrackMeasure* measure)
    : CTrackPosition(undo, measure), m_position(position)
{
    measure->AddChild(undo, this);
}

// Without those that stand behind the song (AddedMarks.h).
void CTrackMeasureSlice::StoreMarks(CArchive& ar) const
{
    CUndoableObList known;
    for (CTrackMeasureSliceEngrave* mark : GetMarks())
        if (!mark->GetRuntimeClass().IsAddition())
            known.Add(nullptr, mark);
    if (!m_marks || known.Size() == m_marks->Size())
        return ar.WriteObject(m_marks);
    ar.WriteObject(known.IsEmpty() ? nullptr : &known);
    ar.Forget(&known);
}

void CTrackMeasureSlice::Serialize(CArchive& ar)
{
    CTrackPosition::Serialize(ar);
    if (ar.From(424))
        ar.IsStoring() ? StoreMarks(ar) : ar.Ref(m_marks);
    else {
        auto fresh = m_marks ? nullptr : std::make_unique<CUndoableObList>();
        (m_marks ? m_marks : fresh.get())->Serialize(ar);
        if (fresh && !fresh->IsEmpty())
            m_marks = ar.Adopt(fresh.release());
    }
    m_position.Serialize(ar);
    ar.Ref(m_voice);
    ar.Ref(m_lowerVoice);
    ar.Ref(m_firstNote);
    ar.Ref(m_lastNote);
    for (CEngraveNote* note = m_firstNote; note; note = note->GetNextInSlice()) {
        CEngraveNote* previous = note->GetPreviousInSlice();
        CEngraveNote* next = note->GetNextInSlice();
        ar.Ref(previous);
        ar.Ref(next);
        note->SetPreviousInSlice(previous);
        note->SetNextInSlice(next);
    }
    if (ar.From(474))
        ar.Ref(m_ornaments);
}

void CTrackMeasureSlice::CheckLoaded(CLoadedParts& parts) const
{
    const auto require = [](bool condition) {
        if (!condition)
            throw CArchiveException(CArchiveException::BadData, "a slice's content is broken");
    };
    const CEngraveNote* before = nullptr;
    for (CEngraveNote* note = m_firstNote; note; note = note->GetNextInSlice()) {
        require(note->GetParent() == this && note->GetPreviousInSlice() == before);
        note->CheckLoaded();
        if (note->GetNoteHead())
            parts.Add(note->GetNoteHead());
        before = note;
    }
    require(before == m_lastNote);
    static const CUndoableObList noMarks;
    if (m_marks)
        parts.Add(m_marks);
    for (CObject* element : (m_marks ? *m_marks : noMarks).GetElements()) {
        const auto* mark = As<CTrackMeasureSliceEngrave>(element);
        parts.Add(mark, mark && mark->GetParent() == this);
        if (const auto* sound = As<CEngraveInstrumentSoundChange>(mark))
            require(!sound->GetEvent() || sound->GetEvent()->GetEngrave() == sound);
    }
    for (const auto* voice : { m_voice, m_lowerVoice }) {
        if (!voice)
            continue;
        require(voice->GetParent() == this &&
                (voice->GetVoice() == LowerVoice) == (voice == m_lowerVoice));
        const CEngraveArticulation* articulation = voice->GetArticulation();
        require(!articulation || articulation->GetParent() == voice);
        if (CEngraveBeamGroup* beams = voice->GetBeamGroup()) {
            require(beams->GetParent() == voice);
            beams->FinishLoading();
            for (const CTrack* track :
                 { beams->GetFirstChord().track, beams->GetSecondChord().track })
                require(!track || parts.HasTrack(track));
        }
    }
    for (CEngraveOrnament* ornament = m_ornaments; ornament; ornament = ornament->GetNext()) {
        parts.Add(ornament, ornament->GetParent() == this);
        ornament->FinishLoading();
    }
}

CTrackMeasure* CTrackMeasureSlice::FindTrackMeasure() const
{
    // Only measures take slices.
    return static_cast<CTrackMeasure*>(m_parent);
}

void CTrackMeasureSlice::RecordChange(CUndoManager* undo)
{
    if (undo && (!m_parent || !FindTrackMeasure()->IsBeingFilled()))
        CTrackPosition::RecordChange(undo);
}

CLocation CTrackMeasureSlice::GetLocation() const
{
    CLocation location;
    location.measure = GetTrackMeasure()->GetMeasureIndex();
    location.slice = m_position;
    return location;
}

bool CTrackMeasureSlice::IsEmpty() const
{
    return !m_firstNote && !m_ornaments && (!m_marks || m_marks->IsEmpty()) &&
           (!m_voice || m_voice->IsEmpty()) && (!m_lowerVoice || m_lowerVoice->IsEmpty());
}

// ---- Taking and giving up -----------------------------------------------------------------------

void CTrackMeasureSlice::AddChild(CUndoManager* undo, CTrackPosition* child)
{
    auto* voice = As<CTrackMeasureSliceVoice>(child);
    ENGINE_ASSERT(voice && voice->GetVoice() <= LowerVoice, "Trmsslic");
    CTrackMeasureSliceVoice*& slot = voice->GetVoice() == LowerVoice ? m_lowerVoice : m_voice;
    ENGINE_ASSERT(!slot, "Trmsslic");
    RecordChange(undo);
    slot = voice;
}

void CTrackMeasureSlice::RemoveChild(CUndoManager* undo, CTrackPosition* child)
{
    RecordChange(undo);
    if (child && child == m_voice)
        m_voice = nullptr;
    else if (child && child == m_lowerVoice)
        m_lowerVoice = nullptr;
    else
        ENGINE_FAIL("Trmsslic");
}

void CTrackMeasureSlice::LinkEngrave(CUndoManager* undo, CEngrave* engrave, bool checkOverlap)
{
    if (auto* note = As<CEngraveNote>(engrave))
        return LinkNote(undo, note, checkOverlap);

    if (engrave->GetParent() != this)
        engrave->SetParentPointer(undo, this);
    RecordChange(undo);
    if (auto* mark = As<CTrackMeasureSliceEngrave>(engrave)) {
        if (!m_marks)
            m_marks = new CUndoableObList(undo);
        m_marks->Add(undo, mark);
    } else {
        auto* ornament = As<CEngraveOrnament>(engrave);
        ENGINE_ASSERT(ornament, "Trmsslic");
        ornament->RecordChange(undo);
        ornament->SetNext(m_ornaments);
        m_ornaments = ornament;
        if (CTrackMeasure* measure = FindTrackMeasure())
            measure->NoteOrnaments();
    }
}

// Notes stand from the highest down; of equal ones the newest comes last.
void CTrackMeasureSlice::LinkNote(CUndoManager* undo, CEngraveNote* note, bool checkOverlap)
{
    ENGINE_ASSERT(!note->GetParent() || note->GetParent() == this, "Trmsslic");
    const int pitch = note->GetPitch();
    CEngraveNote* before = nullptr;
    CEngraveNote* after = m_firstNote;
    for (; after && after->GetPitch() >= pitch; after = after->GetNextInSlice()) {
        if (checkOverlap && after->GetPitch() == pitch && after->GetVoice() == note->GetVoice())
            ThrowNotationWarning(
                10700,
                "Cannot add note overlapping  another with the same pitch, voice, and track");
        before = after;
    }

    RecordChange(undo);
    note->SetParentPointer(undo, this);
    note->SetPreviousInSlice(before);
    note->SetNextInSlice(after);
    if (before) {
        before->RecordChange(undo);
        before->SetNextInSlice(note);
    } else
        m_firstNote = note;
    if (after) {
        after->RecordChange(undo);
        after->SetPreviousInSlice(note);
    } else
        m_lastNote = note;
}

bool CTrackMeasureSlice::RemoveEngrave(CUndoManager* undo, CEngrave* engrave)
{
    RecordChange(undo);
    if (auto* note = As<CEngraveNote>(engrave))
        UnlinkNote(undo, note);
    else if (auto* mark = As<CTrackMeasureSliceEngrave>(engrave)) {
        ENGINE_ASSERT(m_marks && m_marks->Remove(undo, mark), "Trmsslic");
    } else {
        auto* ornament = As<CEngraveOrnament>(engrave);
        ENGINE_ASSERT(ornament, "Trmsslic");
        UnlinkOrnament(undo, ornament);
    }
    return true;
}

void CTrackMeasureSlice::UnlinkNote(CUndoManager* undo, CEngraveNote* note)
{
    note->RecordChange(undo);
    CEngraveNote* const before = note->GetPreviousInSlice();
    CEngraveNote* const after = note->GetNextInSlice();
    ENGINE_ASSERT(before ? before->GetNextInSlice() == note : m_firstNote == note, "Trmsslic");
    ENGINE_ASSERT(after ? after->GetPreviousInSlice() == note : m_lastNote == note, "Trmsslic");
    if (before) {
        before->RecordChange(undo);
        before->SetNextInSlice(after);
    } else
        m_firstNote = after;
    if (after) {
        after->RecordChange(undo);
        after->SetPreviousInSlice(before);
    } else
        m_lastNote = before;
    note->SetPreviousInSlice(nullptr);
    note->SetNextInSlice(nullptr);
}

void CTrackMeasureSlice::UnlinkOrnament(CUndoManager* undo, CEngraveOrnament* ornament)
{
    if (m_ornaments == ornament) {
        m_ornaments = ornament->GetNext();
        return;
    }
    CEngraveOrnament* before = m_ornaments;
    while (before && before->GetNext() != ornament)
        before = before->GetNext();
    if (before) {
        before->RecordChange(undo);
        before->SetNext(ornament->GetNext());
    }
}

void CTrackMeasureSlice::DeleteContents(CUndoManager* undo)
{
    RecordChange(undo);
    for (auto** voice : { &m_voice, &m_lowerVoice })
        if (*voice)
            std::exchange(*voice, nullptr)->DeletePosition(undo, false);
    m_lastNote = nullptr;
    for (auto* note = std::exchange(m_firstNote, nullptr); note;) {
        CEngraveNote* const next = note->GetNextInSlice();
        note->DetachFromEvent(undo, false);
        note->Delete(undo, false);
        note = next;
    }
    if (CUndoableObList* marks = std::exchange(m_marks, nullptr)) {
        for (CObject* mark : std::vector<CObject*>(marks->GetElements()))
            static_cast<CTrackMeasureSliceEngrave*>(mark)->Delete(undo, false);
        marks->DeleteUndoable(undo);
    }
    for (auto* ornament = std::exchange(m_ornaments, nullptr); ornament;) {
        CEngraveOrnament* const next = ornament->GetNext();
        ornament->Delete(undo, false);
        ornament = next;
    }
}

void CTrackMeasureSlice::ScaleMeasurePositions(CUndoManager* undo, int a, int b)
{
    RecordChange(undo);
    m_position.Set(m_position.numerator * b, m_position.denominator * a, m_position.offset);
    for (auto* voice : { m_voice, m_lowerVoice })
        if (voice)
            voice->ScaleMeasurePositions(undo, a, b);
    for (auto* note = m_firstNote; note; note = note->GetNextInSlice())
        note->ScaleMeasurePosition(undo, a, b);
    for (auto* mark : GetMarks())
        mark->ScaleMeasurePosition(undo, a, b);
}

void CTrackMeasureSlice::MoveToMeasure(CUndoManager* undo, CTrackMeasure* measure,
                                       const CSlice& position)
{
    RecordChange(undo);
    if (m_parent)
        m_parent->RemoveChild(undo, this);
    m_parent = measure;
    m_position = position;
    if (measure)
        measure->AddChild(undo, this);
}

// ---- Notes --------------------------------------------------------------------------------------

CEngraveNote* CTrackMeasureSlice::AddNewNote(CUndoManager* undo, const CLocation& notatedEnd,
                                             int voice, int pitch, int attackTick, int velocity,
                                             int releaseTick, int releaseVelocity)
{
    ENGINE_ASSERT(!notatedEnd.slice.IsSet() || notatedEnd >= GetLocation(), "Conductr");
    return new CEngraveNote(undo, this, notatedEnd, voice,
                            { pitch, attackTick, velocity, releaseTick, releaseVelocity });
}

CEngraveNote* CTrackMeasureSlice::FindNote(int pitch, int voice) const
{
    for (auto* note = m_firstNote; note; note = note->GetNextInSlice()) {
        const int present = note->GetPitch();
        if (present < pitch)
            break;
        if (present == pitch && IsInVoice(*note, voice))
            return note;
    }
    return nullptr;
}

bool CTrackMeasureSlice::HasNoteInVoice(int voice, bool attacksOnly) const
{
    for (auto* note = m_firstNote; note; note = note->GetNextInSlice())
        if (IsInVoice(*note, voice) && (!attacksOnly || note->IsAttack()))
            return true;
    return false;
}

bool CTrackMeasureSlice::HasNoteInVoices(VoiceSet voices, bool attacksOnly) const
{
    for (auto* note = m_firstNote; note; note = note->GetNextInSlice())
        if (voices.Contains(note->GetVoice()) && (!attacksOnly || note->IsAttack()))
            return true;
    return false;
}

CTrackMeasureSlice::NoteCount CTrackMeasureSlice::CountNotes() const
{
    NoteCount count{};
    for (auto* note = m_firstNote; note; note = note->GetNextInSlice()) {
        ++count.notes;
        count.attacks += note->IsAttack();
    }
    return count;
}

CSlice CTrackMeasureSlice::GetAverageAttackSlice() const
{
    std::int64_t sum = 0;
    int count = 0;
    for (auto* note = m_firstNote; note; note = note->GetNextInSlice())
        if (!note->GetTieFlag()) {
            sum += note->GetAttackTick();
            ++count;
        }
    if (!count)
        return m_position;
    const int measureStart = GetTrackMeasure()->GetConductorMeasure()->GetStartTick();
    return CSlice(static_cast<int>((sum - std::int64_t{ measureStart } * count) / count));
}

CLocation CTrackMeasureSlice::GetLatestNoteEnd() const
{
    CLocation latest = GetLocation();
    for (auto* note = m_firstNote; note; note = note->GetNextInSlice())
        latest = std::max(latest, note->GetNotatedEnd());
    return latest;
}

bool CTrackMeasureSlice::IsVoiceSounding(int voice) const
{
    const CLocation here = GetLocation();
    for (auto* slice = this; slice; slice = slice->m_previous)
        for (auto* note = slice->m_firstNote; note; note = note->GetNextInSlice())
            if (IsInVoice(*note, voice) && note->GetNotatedEnd() > here)
                return true;
    return false;
}

CEngraveNote* CTrackMeasureSlice::FindSoundingNote(int pitch, int voice) const
{
    const CLocation here = GetLocation();
    for (auto* slice = this; slice; slice = slice->m_previous)
        for (auto* note = slice->m_firstNote; note; note = note->GetNextInSlice())
            if (note->GetPitch() == pitch && IsInVoice(*note, voice) &&
                note->GetNotatedEnd() > here)
                return note;
    return nullptr;
}

CTrackMeasureSlice* CTrackMeasureSlice::FindNextSliceWithNote(int pitch, int voice) const
{
    for (auto* slice = m_next; slice; slice = slice->m_next)
        for (auto* note = slice->FindNote(pitch, voice); note; note = note->GetNextInSlice())
            if (note->GetPitch() == pitch && IsInVoice(*note, voice) && note->IsAttack())
                return slice;
    return nullptr;
}

void CTrackMeasureSlice::SetVoiceOfAllNotes(CUndoManager* undo, int voice)
{
    for (auto* note = m_firstNote; note; note = note->GetNextInSlice())
        note->SetVoice(undo, voice);
}

void CTrackMeasureSlice::AssignVoicesAroundNote(CUndoManager* undo, bool noteIsUpper,
                                                const CEngraveNote& middle)
{
    bool above = true;
    for (auto* note = m_firstNote; note; note = note->GetNextInSlice()) {
        if (note == &middle)
            above = false;
        note->SetVoice(undo, above || (note == &middle && noteIsUpper) ? UpperVoice : LowerVoice);
    }
}

void CTrackMeasureSlice::RestartContinuedNotes(CUndoManager* undo, NotePairs* pairs,
                                               CListTieReConnect* ties)
{
    if (!m_firstNote)
        return;
    CTrack* const track = GetTrack();
    const int tick = track->GetConductor()->LocationToTicks(GetLocation());
    for (auto* note = m_firstNote; note; note = note->GetNextInSlice()) {
        if (note->IsAttack())
            continue;
        if (pairs)
            pairs->push_back({ note->GetPreviousPiece(), note, note->GetReleaseTick() });
        if (ties)
            ties->AddEntry(tick, track, note->GetVoice(), note->GetPitch());
        note->SplitEventBeforePiece(undo, tick, tick);
    }
}

// Looks back to the start of the measure, where every note that came from before has a piece. Only
// the first slice of a measure looks into the measure before.
void CTrackMeasureSlice::ContinueSoundingNotes(CUndoManager* undo, int voice)
{
    CTrackMeasure* const measure = GetTrackMeasure();
    if (m_position >= measure->GetLength() || m_position.offset)
        return; // marks beside a chord cut no notes
    CTrackMeasureSlice* from = m_previous;
    if (!from)
        if (const CTrackMeasure* before = measure->GetPreviousMeasure())
            from = before->GetLastSlice();
    for (; from; from = from->m_previous)
        for (auto* note = from->m_firstNote; note; note = note->GetNextInSlice())
            ContinueNote(undo, *note, *from, voice);
}

void CTrackMeasureSlice::ContinueNote(CUndoManager* undo, CEngraveNote& note,
                                      const CTrackMeasureSlice& from, int wanted)
{
    const CLocation here = GetLocation();
    if (!note.HasNotatedEnd() || note.GetNotatedEnd() <= here)
        return;
    if (const CEngraveNote* next = note.GetNextPiece(); next && next->GetLocation() <= here)
        return; // a later piece goes on, or is here

    const int voice = ChooseVoice(note);
    if (wanted != AnyVoice && wanted != voice)
        return;
    // Where voices meet or part, another note of that pitch may have the place already.
    if ((note.GetVoice() == SingleVoice) != (voice == SingleVoice)) {
        const CEngraveNote* other = from.FindSoundingNote(note.GetPitch(), UpperVoice);
        if (other && other->GetEvent() != note.GetEvent()) {
            const CTrackMeasureZone* zone = FindZoneOfVoice(voice);
            note.SetNotatedEnd(
                undo, GetTrackMeasure()->GetLocation(zone ? zone->GetStart() : m_position), false);
            return;
        }
    }
    note.ContinueInSlice(undo, this, voice);
}

// ---- Voices -------------------------------------------------------------------------------------

CTrackMeasureSliceVoice* CTrackMeasureSlice::GetVoice(int voice) const
{
    ENGINE_ASSERT(voice >= SingleVoice && voice <= LowerVoice, "Trmsslic");
    CTrackMeasureSliceVoice* record = voice == LowerVoice ? m_lowerVoice : m_voice;
    return record && record->GetVoice() == voice ? record : nullptr;
}

CTrackMeasureSliceVoice* CTrackMeasureSlice::MakeVoice(CUndoManager* undo, int voice)
{
    if (CTrackMeasureSliceVoice* record = GetVoice(voice))
        return record;
    if (voice != LowerVoice && m_voice)
        m_voice->DeletePosition(undo);
    return new CTrackMeasureSliceVoice(undo, voice, this);
}

void CTrackMeasureSlice::MoveArticulationsToNotes(CUndoManager* undo)
{
    for (CTrackMeasureSliceVoice* record : { m_voice, m_lowerVoice }) {
        CEngraveArticulation* left = record ? record->GetArticulation() : nullptr;
        if (!left || !m_firstNote || HasNoteInVoice(record->GetVoice(), false))
            continue;
        const int voice = m_firstNote->GetVoice();
        if (voice != LowerVoice && record == m_voice) {
            record->SetVoice(undo, voice);
            continue;
        }
        CTrackMeasureSliceVoice* target = MakeVoice(undo, voice);
        if (!target->GetArticulation())
            new CEngraveArticulation(undo, *left, target);
        left->Delete(undo);
    }
}

bool CTrackMeasureSlice::HasSplitVoices() const
{
    const CTrackMeasureZone* zone = GetTrackMeasure()->FindZone(AnyVoice, m_position);
    return zone && zone->GetVoiceKind() != SingleVoice;
}

CTrackMeasureZone* CTrackMeasureSlice::FindZoneOfVoice(int voiceKind) const
{
    return GetTrackMeasure()->FindZone(voiceKind, m_position);
}

int CTrackMeasureSlice::ChooseVoice(const CEngraveNote& note) const
{
    if (!HasSplitVoices())
        return 0;
    if (note.GetVoice() != SingleVoice)
        return note.GetVoice();
    return note.GetPitch() < GetSplitPitch(true, true) ? LowerVoice : UpperVoice;
}

int CTrackMeasureSlice::GetSplitPitch(bool upper, bool lower) const
{
    ENGINE_ASSERT(HasSplitVoices(), "Trmsslic");
    if (!m_firstNote)
        return 71;
    const CEngraveNote* lowestUpper = nullptr;
    const CEngraveNote* note = m_firstNote;
    for (; note && note->GetVoice() == UpperVoice; note = note->GetNextInSlice())
        lowestUpper = note;
    if (!note)
        return lower ? 0 : m_firstNote->GetPitch();
    if (!lowestUpper || (lower && !upper))
        return note->GetPitch();
    if (upper && !lower)
        return lowestUpper->GetPitch();
    return (note->GetPitch() + lowestUpper->GetPitch()) / 2;
}

int CTrackMeasureSlice::GetVoiceOccupied(int voice) const
{
    if (voice != LowerVoice && voice != (HasSplitVoices() ? UpperVoice : SingleVoice))
        return 0;
    const CTrackMeasureSliceVoice* record = voice == LowerVoice ? m_lowerVoice : m_voice;
    return record && record->GetVoice() == voice ? record->GetOccupied() : 0;
}

void CTrackMeasureSlice::SetVoiceOccupied(CUndoManager* undo, int voice, int occupied)
{
    if (voice != LowerVoice && voice != (HasSplitVoices() ? UpperVoice : SingleVoice))
        return;
    if (auto* record = occupied ? MakeVoice(undo, voice) : GetVoice(voice))
        record->SetOccupied(undo, occupied);
}

// ---- Marks and ornaments ------------------------------------------------------------------------

CTrackMeasureSliceEngrave*
CTrackMeasureSlice::FindEngraveOfClass(const CRuntimeClass& markClass) const
{
    for (auto* mark : GetMarks())
        if (mark->IsExactly(markClass))
            return mark;
    return nullptr;
}

void CTrackMeasureSlice::MoveLyricTo(CUndoManager* undo, CTrackMeasureSlice& destination)
{
    auto* lyric = FindMark<CEngraveLyric>();
    if (!lyric)
        return;
    destination.MakeMark<CEngraveLyric>(undo)->SetText(undo, lyric->GetText());
    lyric->Delete(undo);
}

CEngraveOrnament* CTrackMeasureSlice::FindOrnamentOfClass(const CRuntimeClass& ornamentClass) const
{
    auto* ornament = m_ornaments;
    while (ornament && !ornament->IsKindOf(ornamentClass))
        ornament = ornament->GetNext();
    return ornament;
}

CEngraveGraceNoteGroup* CTrackMeasureSlice::FindGraceNoteGroup() const
{
    return static_cast<CEngraveGraceNoteGroup*>(FindOrnamentOfClass(CEngraveGraceNoteGroup::Class));
}

// ---- Copying ------------------------------------------------------------------------------------

namespace {

// The text that a copied lyric gets; empty: none is made.
std::string LyricToCopy(const CEngraveLyric& lyric, const CTrackMeasureSlice::CopyOptions& options)
{
    if (options.verse < 0)
        return lyric.GetText();
    std::string text = lyric.GetVerseText(options.verse);
    if (text.empty() && options.fallbackVerses > 0)
        text = lyric.GetVerseText(options.fallbackVerses - 1);
    if (text.empty() && lyric.GetVerseCount() == 1)
        text = lyric.GetVerseText(0);
    return text;
}

// Returns the note-on in the other stream, which gets the unwritten notes of the source. It is made with
// its note-off when the copy of the events left it out.
CEventNoteOn* CopyNoteEvents(CUndoManager* undo, CEventNoteOn& source, CEventStream* stream,
                             int tickOffset, EventCopyMap& copies)
{
    const auto copyOnce = [&](CEvent* event) {
        CEvent*& copy = copies[event];
        if (!copy)
            copy = event->CopyTo(undo, stream, tickOffset);
        return copy;
    };
    auto* noteOn = As<CEventNoteOn>(copyOnce(&source));
    ENGINE_ASSERT(noteOn, "Trmsslic");
    if (source.GetNoteOff() && !noteOn->GetNoteOff()) {
        auto* noteOff = As<CEventNoteOff>(copyOnce(source.GetNoteOff()));
        ENGINE_ASSERT(noteOff && !noteOff->GetNoteOn(), "Trmsslic");
        noteOn->RecordChange(undo);
        noteOff->RecordChange(undo);
        noteOn->LinkNoteOff(noteOff);
        if (noteOn->GetDuration() < 0) // the attack stopped at the start of the song
            noteOn->SetNoteOffTime(undo, noteOn->GetTick());
    }
    if (noteOn->GetUnwrittenNotes().empty())
        noteOn->Adopt(undo, source.CopyUnwrittenNotes(undo, stream, tickOffset));
    return noteOn;
}

}

void CTrackMeasureSlice::CopyContentsFrom(CUndoManager* undo, const CTrackMeasureSlice& source,
                                          const CopyOptions& options, EventCopyMap& copies)
{
    if (&source == this)
        return;
    GetTrackMeasure()->SetNeedsEngraving(undo);

    const auto copyVoice = [&](const CTrackMeasureSliceVoice* from,
                               CTrackMeasureSliceVoice*& slot) {
        if (!from)
            return;
        if (slot)
            slot->DeletePosition(undo);
        new CTrackMeasureSliceVoice(undo, *from, this);
    };
    if (options.voice != LowerVoice)
        copyVoice(source.m_voice, m_voice);
    if (options.voice == LowerVoice || options.voice == AnyVoice)
        copyVoice(source.m_lowerVoice, m_lowerVoice);

    std::vector<CTrackMeasureSliceEngrave*> former;
    for (auto* mark : GetMarks())
        former.push_back(mark);
    for (auto* mark : source.GetMarks()) {
        const auto* lyric = As<CEngraveLyric>(mark);
        const std::string text = lyric ? LyricToCopy(*lyric, options) : std::string();
        if (lyric && text.empty())
            continue;
        // A slice has one mark of a kind: the copy takes the place of what was there.
        std::erase_if(former, [&](auto* own) {
            const bool replaced = own->IsExactly(mark->GetRuntimeClass());
            if (replaced)
                own->Delete(undo);
            return replaced;
        });
        auto* copy = mark->CloneToSlice(undo, this);
        if (lyric && text != lyric->GetText())
            static_cast<CEngraveLyric*>(copy)->SetText(undo, text);
    }

    const auto hasPieceOf = [this](const CEventNoteOn* event) {
        const CEngraveNote* piece = m_firstNote;
        while (piece && piece->GetEventNoteOn() != event)
            piece = piece->GetNextInSlice();
        return piece != nullptr;
    };
    CEventStream* const stream = GetTrack()->GetEventStream();
    for (auto* note = source.m_firstNote; note; note = note->GetNextInSlice()) {
        if (!IsInVoice(*note, options.voice) || (options.skipContinuations && note->GetTieFlag()))
            continue;
        CEventNoteOn* event =
            CopyNoteEvents(undo, *note->GetEventNoteOn(), stream, options.tickOffset, copies);
        // A copied note that lasts on from the measure before may have a piece here, in another voice.
        if (!FindNote(event->GetPitch(), note->GetVoice()) && !hasPieceOf(event))
            new CEngraveNote(
                undo, *note, this,
                options.keepNotatedEnds ? std::nullopt : std::optional(options.tickOffset), event);
    }
}
}
