#include "engine/notation/Notehead.h"

#include "engine/engrave/Ennote.h"
#include "engine/model/Evntnote.h"
#include "engine/model/Track.h"
#include "engine/notation/Chord.h"
#include "engine/notation/Score.h"
#include "engine/notation/Tie.h"

#include <algorithm>

namespace NE {

TRANSIENT_CLASS(CNoteHead, CNotationLinkedToEngrave)

// Heads stand from the highest to the lowest; of equal pitches the newer is the later.
CNoteHead::CNoteHead(CChord& chord, int step, int pitch, CEngraveNote* note)
    : step(static_cast<std::int16_t>(step)), m_pitch(static_cast<std::uint8_t>(pitch)),
      m_chord(chord)
{
    CNoteHead** place = &chord.m_firstHead;
    while (*place && (*place)->m_pitch >= pitch)
        place = &(*place)->m_next;
    m_next = *place;
    *place = this;
    LinkToEngrave(note);
}

CNoteHead::~CNoteHead()
{
    delete m_outgoing;
    delete m_incoming;
    CNoteHead** place = &m_chord.m_firstHead;
    while (*place != this)
        place = &(*place)->m_next;
    *place = m_next;
}

CNotation* CNoteHead::GetParent() const { return &m_chord; }
int CNoteHead::GetVoice() const { return m_chord.GetVoice(); }
CLocation CNoteHead::GetLocation() const { return m_chord.GetLocation(); }
bool CNoteHead::IsLeftOfStem() const { return m_chord.IsStemUp() != flipped; }

// ---- Ties --------------------------------------------------------------------------------------

CNoteHead* CNoteHead::GetPreviousTiedNoteHead() const
{
    return m_incoming ? &m_incoming->GetFrom() : nullptr;
}

CNoteHead* CNoteHead::GetNextTiedNoteHead() const
{
    return m_outgoing ? &m_outgoing->GetTo() : nullptr;
}

CNoteHead* CNoteHead::GetFirstTiedNoteHead() const
{
    auto* head = const_cast<CNoteHead*>(this);
    while (CNoteHead* previous = head->GetPreviousTiedNoteHead())
        head = previous;
    return head;
}

CNoteHead* CNoteHead::GetLastTiedNoteHead() const
{
    auto* head = const_cast<CNoteHead*>(this);
    while (CNoteHead* next = head->GetNextTiedNoteHead())
        head = next;
    return head;
}

// ---- The note of the song ----------------------------------------------------------------------

CEngrave* CNoteHead::GetEngrave() const
{
    for (const CNoteHead* head = this; head; head = head->GetPreviousTiedNoteHead())
        if (CEngrave* engrave = head->CNotationLinkedToEngrave::GetEngrave())
            return engrave;
    return nullptr;
}

CEngraveNote* CNoteHead::GetEngraveNote() const { return static_cast<CEngraveNote*>(GetEngrave()); }

CEvent* CNoteHead::GetEvent() const
{
    const CEngraveNote* note = GetEngraveNote();
    return note ? note->GetEventNoteOn() : nullptr;
}

int CNoteHead::GetHeadKind() const
{
    const CEngraveNote* note = GetEngraveNote();
    const int shape = note ? note->GetNoteHeadShape() : CEngraveNoteHead::NoShape;
    return shape == CEngraveNoteHead::NoShape ? m_chord.headKind : shape;
}

int CNoteHead::GetDisplayedPitch() const
{
    const int written = m_pitch + displayPitchOffset;
    const CTrack* track = GetScore()->ShowsTransposedPitches() ? GetTrack() : nullptr;
    return std::clamp(written - (track ? track->GetTransposition() : 0), 0, 127);
}
}
