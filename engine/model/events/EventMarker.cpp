#include "engine/model/events/EventMarker.h"

#include "engine/model/events/MidiFile.h"
#include "platform/core/Archive.h"

namespace NE {

PERSISTENT_CLASS(CEventMarker, CEvent, 513)

CEventMarker::CEventMarker(CUndoManager* undo, CEventStream* stream, int tick, std::string text,
                           InsertHint hint)
    : CEvent(undo, tick), m_text(std::move(text))
{
    Insert(undo, stream, hint);
}

void CEventMarker::Serialize(CArchive& ar)
{
    CEvent::Serialize(ar);
    ar.Text(m_text);
    for (std::uint8_t& value : m_values)
        ar.UInt8(value);
}

CEvent* CEventMarker::CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const
{
    auto* copy = new CEventMarker(undo, stream, GetTick() + offset, m_text);
    copy->m_values = m_values;
    return copy;
}

void CEventMarker::WriteToMidiFile(CMidiFile& file, int) { file.WriteText(GetTick(), 6, m_text); }
}
