#include "engine/model/events/EventTempo.h"

#include "engine/model/Song.h"
#include "engine/model/conductor/Conductor.h"
#include "engine/model/events/EventListFilter.h"
#include "engine/model/events/EventStream.h"
#include "engine/model/events/MidiFile.h"
#include "engine/model/values/Error.h"
#include "engine/model/values/Utility.h"
#include "platform/core/Archive.h"

#include <algorithm>
#include <limits>

namespace NE {

PERSISTENT_CLASS(CEventTempo, CEventContinuous, 513)

namespace {

constexpr int LongestInFiles = 0xFFFFFF; // tempos of MIDI files have 24 bits

int LimitTempo(double tempo)
{
    return static_cast<int>(std::clamp<double>(tempo, 1, std::numeric_limits<int>::max()));
}

bool IsTempoValue(int quartersPerMinute)
{
    return quartersPerMinute > 0 && quartersPerMinute <= CEventTempo::MicrosecondsPerMinute;
}

}

CEventTempo::CEventTempo(CUndoManager* undo, CEventStream* stream, int tick, int tempo,
                         InsertHint hint)
    : CEventContinuous(undo, tick), m_tempo(tempo)
{
    ENGINE_ASSERT(tempo >= 1, "EVNTTMPO");
    Insert(undo, stream, hint);
}

void CEventTempo::Serialize(CArchive& ar)
{
    CEventContinuous::Serialize(ar);
    ar.Int32(m_tempo);
    if (ar.IsLoading())
        m_tempo = std::max(m_tempo, 1);
}

CEvent* CEventTempo::CopyTo(CUndoManager* undo, CEventStream* stream, int offset) const
{
    return new CEventTempo(undo, stream, GetTick() + offset, m_tempo);
}

void CEventTempo::SetTempo(CUndoManager* undo, int tempo)
{
    RecordChange(undo);
    m_tempo = std::max(tempo, 1);
}

void CEventTempo::SetValue(CUndoManager* undo, int quartersPerMinute)
{
    SetTempo(undo, MicrosecondsPerMinute / std::max(quartersPerMinute, 1));
}

bool CEventTempo::IsDuplicateOf(const CEvent& other) const
{
    return other.IsTempo() && static_cast<const CEventTempo&>(other).m_tempo == m_tempo;
}

void CEventTempo::ScaleTime(CUndoManager* undo, int divisor, int multiplier)
{
    CEventContinuous::ScaleTime(undo, divisor, multiplier);
    m_tempo = LimitTempo(static_cast<double>(std::int64_t{ m_tempo } * divisor / multiplier));
}

void CEventTempo::WriteToMidiFile(CMidiFile& file, int)
{
    file.WriteTempo(GetTick(), std::min(m_tempo, LongestInFiles));
}

bool CEventTempo::PassesFilter(const CEventListFilter& filter) const { return filter.tempo; }

bool CEventTempo::ValidateContinuousEventValue(int value, std::string& error) const
{
    if (IsTempoValue(value))
        return true;
    error = "Tempo value must be more than 0 (qtr notes per minuteond).";
    return false;
}

std::optional<std::string> CEventTempo::GetListCellText(int column, NumberMode mode) const
{
    switch (column) {
    case 4: return "Tempo";
    case 5: return "qtr notes per minute ";
    case 6: return std::to_string(GetValue());
    default: return CEventContinuous::GetListCellText(column, mode);
    }
}

bool CEventTempo::EditListCell(CSong& song, CUndoManager* undo, int column, NumberMode mode,
                               const std::string& text, std::string& error)
{
    if (column != 6)
        return CEventContinuous::EditListCell(song, undo, column, mode, text, error);
    const std::optional<int> value = ParseInteger(text);
    if (!value || !IsTempoValue(*value)) {
        error = "Expecting tempo value (qtr notes per minuteond) > 0.";
        return false;
    }
    return EditSong(song, "Set Tempo", error, [&] {
        SetValue(undo, *value);
        return true;
    });
}

// Played at 1.25 times the speed, a quarter note lasts 0.8 times as long.
void CConductor::ScaleTempo(CUndoManager* undo, double factor)
{
    auto* tempo = GetEventStream()->GetFirstOf<CEventTempo>();
    if (!tempo && factor != 1.0)
        new CEventTempo(undo, GetEventStream(), 0, LimitTempo(CEventTempo::DefaultTempo / factor),
                        SearchFromFirst);
    for (; tempo; tempo = tempo->GetNextOf<CEventTempo>())
        tempo->SetTempo(undo, LimitTempo(tempo->GetTempo() / factor));
}

}
