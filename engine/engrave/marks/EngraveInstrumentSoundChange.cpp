#include "engine/engrave/marks/EngraveInstrumentSoundChange.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/engrave/marks/EngravingFilter.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventInstrumentSoundChange.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/values/Error.h"
#include "platform/core/Archive.h"

#include <algorithm>
#include <climits>

namespace NE {
PERSISTENT_CLASS(CEngraveInstrumentSoundChange, CEngraveTextCell, 513)

CEngraveInstrumentSoundChange::CEngraveInstrumentSoundChange(CUndoManager* undo,
                                                             CTrackMeasureSlice* slice,
                                                             CEventInstrumentSoundChange* event)
    : CEngraveTextCell(undo, slice)
{
    LinkEvent(undo, event);
}

void CEngraveInstrumentSoundChange::LinkEvent(CUndoManager* undo,
                                              CEventInstrumentSoundChange* event)
{
    RecordChange(undo);
    if (event) {
        event->SetEngrave(undo, this);
        m_event = event;
    } else
        m_event = new CEventInstrumentSoundChange(undo, GetTrack()->GetEventStream(),
                                                  GetConductor()->LocationToTicks(GetLocation()),
                                                  BankAndProgram, 0, 0, this);
}

void CEngraveInstrumentSoundChange::DetachEvent(CUndoManager* undo)
{
    RecordChange(undo);
    m_event = nullptr;
}

void CEngraveInstrumentSoundChange::Delete(CUndoManager* undo, bool removeFromOwner)
{
    if (CEventInstrumentSoundChange* event = m_event) {
        DetachEvent(undo);
        event->SetEngrave(undo, nullptr);
        event->Delete(undo);
    }
    CEngraveTextCell::Delete(undo, removeFromOwner);
}

CLocation CEngraveInstrumentSoundChange::GetLocation() const
{
    ENGINE_ASSERT(GetSlice(), "EnSnd");
    return GetSlice()->GetLocation();
}

CEventInstrumentSoundChange& CEngraveInstrumentSoundChange::GetRequiredEvent() const
{
    ENGINE_ASSERT(m_event, "EnSnd");
    return *m_event;
}

int CEngraveInstrumentSoundChange::GetChangeKind() const { return GetRequiredEvent().GetKind(); }
int CEngraveInstrumentSoundChange::GetBankOrChannel() const
{
    return GetRequiredEvent().GetValue();
}
int CEngraveInstrumentSoundChange::GetKeySwitchKey() const { return GetRequiredEvent().GetKey(); }

CEngraveInstrumentSoundChange::Sound CEngraveInstrumentSoundChange::GetBankAndProgram() const
{
    return { GetRequiredEvent().GetBank(), GetRequiredEvent().GetProgram() };
}

const std::string& CEngraveInstrumentSoundChange::GetEventText() const
{
    return GetRequiredEvent().GetText();
}

void CEngraveInstrumentSoundChange::SetChangeKind(CUndoManager* undo, int kind)
{
    GetRequiredEvent().SetKind(undo, kind);
    InvalidateTrackMeasure(undo);
}

void CEngraveInstrumentSoundChange::SetBankAndProgram(CUndoManager* undo, int bank, int program)
{
    GetRequiredEvent().SetBankProgram(undo, bank, program);
    InvalidateTrackMeasure(undo);
}

void CEngraveInstrumentSoundChange::SetKeySwitchKey(CUndoManager* undo, int key)
{
    GetRequiredEvent().SetKeySwitch(undo, key);
    InvalidateTrackMeasure(undo);
}

void CEngraveInstrumentSoundChange::SetChannelSwitch(CUndoManager* undo, int channel)
{
    GetRequiredEvent().SetChannelSwitch(undo, channel);
    InvalidateTrackMeasure(undo);
}

void CEngraveInstrumentSoundChange::SetEventText(CUndoManager* undo, const std::string& text)
{
    GetRequiredEvent().SetText(undo, text);
    InvalidateTrackMeasure(undo);
}

CEngraveInstrumentSoundChange*
CEngraveInstrumentSoundChange::CloneToSlice(CUndoManager* undo, CTrackMeasureSlice* slice)
{
    CEventInstrumentSoundChange* event = nullptr;
    if (m_event) {
        CTrack* const track = slice->GetTrack();
        const int tick = track->GetConductor()->LocationToTicks(slice->GetLocation());
        event = static_cast<CEventInstrumentSoundChange*>(
            m_event->CopyTo(undo, track->GetEventStream(), tick - m_event->GetTick()));
    }
    auto* clone = new CEngraveInstrumentSoundChange(undo, slice, event);
    clone->m_text = m_text;
    clone->m_fontIndex = clone->TranslateFontIndex(*this, m_fontIndex);
    return clone;
}

bool CEngraveInstrumentSoundChange::IsHidden(const CStaffDescription&,
                                             const CEngravingFilter& filter) const
{
    return filter.soundChangesHidden && m_text.empty();
}

void CEngraveInstrumentSoundChange::Serialize(CArchive& ar)
{
    CEngraveTextCell::Serialize(ar);
    ar.Ref(m_event);
}

// ---- The sound changes of a track ---------------------------------------------------------------

void CreateInstrumentSoundChangeEngraves(CTrack& track, CUndoManager* undo)
{
    using Event = CEventInstrumentSoundChange;
    for (auto* event = track.GetEventStream()->GetFirstOf<Event>(); event;
         event = event->GetNextOf<Event>()) {
        if (event->GetEngrave())
            continue;
        const CLocation location = track.GetConductor()->TicksToLocation(event->GetTick());
        new CEngraveInstrumentSoundChange(undo, track.MakeSlice(undo, location), event);
    }
}

namespace {

// One tick before the first note that begins where the change stands; without one, its own tick.
int GetExportTick(const CEventInstrumentSoundChange& change)
{
    const CTrackMeasureSlice* slice =
        change.GetEngrave() ? change.GetEngrave()->GetSlice() : nullptr;
    int attack = INT_MAX;
    if (slice)
        for (const CEngraveNote* note = slice->GetFirstNote(); note; note = note->GetNextInSlice())
            if (note->IsAttack())
                attack = std::min(attack, note->GetAttackTick());
    return attack == INT_MAX ? change.GetTick() : std::max(attack, 1) - 1;
}
}

void PrepareSoundChangesForExport(CTrack& track, CUndoManager* undo)
{
    using Event = CEventInstrumentSoundChange;
    for (auto* change = track.GetEventStream()->GetFirstOf<Event>(); change;) {
        auto* next = change->GetNextOf<Event>();
        const int tick = GetExportTick(*change);
        if (tick != change->GetTick())
            change->SetTime(undo, tick);
        if (change->GetKind() == Event::KeySwitch)
            track.AddNoteEvents(undo, change->GetKey(), tick, 64, tick + 1, 64);
        change = next;
    }
}
}
