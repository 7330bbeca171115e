#include "engine/engrave/Stages.h"
#include "engine/model/values/Error.h"
#include "engine/notation/Chord.h"
#include "engine/notation/VerticalMeasure.h"

#include <utility>

namespace NE {
namespace {

// The chords that have begun and not ended yet, by voice.
class COpenChords
{
public:
    void Begin(CChord& chord, int position)
    {
        const int voice = chord.GetVoice();
        if (voice == SingleVoice) { // takes the place of both others
            Close(SingleVoice, position);
            Close(UpperVoice, position);
            Close(LowerVoice, position);
        } else {
            Close(SingleVoice, position);
            Close(voice, position);
        }
        m_open[voice] = { &chord, position };
    }
    void Close(int voice, int position)
    {
        if (CChord* chord = std::exchange(m_open[voice].chord, nullptr))
            chord->duration = position - m_open[voice].start;
    }

private:
    struct
    {
        CChord* chord = nullptr;
        int start = 0;
    } m_open[3];
};
}

namespace {

// Grace notes before the beat take no time from the chord before them, on paper; those on the beat
// stand where their main note would.
void PassGraceNote(COpenChords& open, CChord& chord, int position)
{
    constexpr int GraceNoteLength = 30;
    if (chord.kind == CChord::LeadingGrace)
        open.Close(chord.GetVoice(), position);
    chord.duration = GraceNoteLength;
}
}

void SetChordDurations(CMeasure& measure)
{
    COpenChords open;
    for (CChordCell* cell : ChordCells(measure)) {
        auto& chords = cell->GetChords();
        ENGINE_ASSERT(!chords[SingleVoice] || (!chords[UpperVoice] && !chords[LowerVoice]),
                      "CHORDDUR");
        for (CChord* chord : chords) {
            const int position = cell->GetSlicePosition().ToUnits();
            if (chord && chord->IsGrace())
                PassGraceNote(open, *chord, position);
            else if (chord)
                open.Begin(*chord, position);
        }
    }
    for (const int voice : AllVoices)
        open.Close(voice, measure.GetVerticalMeasure().length.ToUnits());
}
}
