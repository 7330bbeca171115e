#include "engine/transcribe/Transcribe.h"

#include "engine/engrave/marks/EngraveNote.h"
#include "engine/model/Track.h"
#include "engine/model/TrackMeasureSlice.h"

#include <algorithm>
#include <cctype>
#include <string>
#include <vector>

namespace NE {

namespace {

// What a change of clef costs the reader, counted like ledger lines.
constexpr int ChangeCost = 10;

int GetLedgerLines(int semitonesBeyondStaff)
{
    return std::max(semitonesBeyondStaff + 1, 0) * 2 / 7;
}

struct ReadingCost
{
    int treble = 0, bass = 0;
};

// Squared: one or two lines are read at a glance, four or five are not.
class CMeasureCost
{
public:
    void AddChord(int linesAbove, int linesBelow)
    {
        m_sum += linesAbove * linesAbove + linesBelow * linesBelow;
        m_mostLines = std::max({ m_mostLines, linesAbove, linesBelow });
    }
    // On average of its chords. A single note with six lines is too many.
    int Get(int chords) const
    {
        constexpr int Readable = 4;
        const int beyond = std::max(m_mostLines - Readable, 0);
        return m_sum / std::max(chords, 1) + 5 * beyond * beyond;
    }

private:
    int m_sum = 0, m_mostLines = 0;
};

// How hard the measure reads under each clef.
ReadingCost GetReadingCost(const CTrackMeasure* measure)
{
    constexpr int E4 = 64, F5 = 77, G2 = 43, A3 = 57; // the outer lines of the staff
    CMeasureCost treble, bass;
    int chords = 0;
    for (auto* slice = measure ? measure->GetFirstSlice() : nullptr; slice;
         slice = slice->GetNext()) {
        const CEngraveNote* top = slice->GetFirstNote();
        if (!top)
            continue;
        const CEngraveNote* bottom = top;
        while (bottom->GetNextInSlice())
            bottom = bottom->GetNextInSlice();
        const int high = top->GetPitch();
        const int low = bottom->GetPitch();
        treble.AddChord(GetLedgerLines(high - F5), GetLedgerLines(E4 - low));
        bass.AddChord(GetLedgerLines(high - A3), GetLedgerLines(G2 - low));
        ++chords;
    }
    return { treble.Get(chords), bass.Get(chords) };
}

// The clef of each measure, so that ledger lines and changes together are fewest.
std::vector<ClefCode> ChooseClefs(const CTrack& track)
{
    const int count = track.GetMeasureCount();
    std::vector<ReadingCost> change(
        count); // 1 where the best way to this clef comes from the other
    ReadingCost total;
    for (int i = 0; i < count; ++i) {
        const ReadingCost cost = GetReadingCost(track.FindTrackMeasure(i));
        const ReadingCost before = total;
        change[i] = { i && before.bass + ChangeCost < before.treble,
                      i && before.treble + ChangeCost < before.bass };
        total.treble = cost.treble + (change[i].treble ? before.bass + ChangeCost : before.treble);
        total.bass = cost.bass + (change[i].bass ? before.treble + ChangeCost : before.bass);
    }
    std::vector<ClefCode> clefs(count);
    bool treble = total.treble <= total.bass;
    for (int i = count - 1; i >= 0; --i) {
        clefs[i] = treble ? ClefTreble : ClefBass;
        if (treble ? change[i].treble : change[i].bass)
            treble = !treble;
    }
    return clefs;
}

// The clef that players of some instruments read, whatever they play. Tenors are known by their name:
// choirs have one program.
ClefCode GetInstrumentClef(const CTrack& track)
{
    enum Program { Viola = 41, FirstGuitar = 24, LastGuitar = 31, FirstWind = 56, LastWind = 79 };
    const int program = track.GetProgram();
    if (program == Viola)
        return ClefAlto;
    if (program >= FirstGuitar && program <= LastGuitar)
        return ClefTreble8Down;
    std::string name = track.GetName().substr(0, 5);
    std::transform(name.begin(), name.end(), name.begin(),
                   [](unsigned char c) { return static_cast<char>(std::tolower(c)); });
    const bool wind = program >= FirstWind && program <= LastWind;
    return name == "tenor" && !wind ? ClefTreble8Down : ClefNone;
}

}

void TranscribeClefs(CUndoManager* undo, CTrack& track)
{
    const int count = track.GetMeasureCount();
    if (count == 0)
        return;
    // On five lines drums stand where a bass clef has their keys; the sign is that of percussion.
    if (track.IsPercussion()) {
        const bool oneLine = track.GetStaffKind() == CTrack::OneLineStaff;
        track.SetClefForMeasures(undo, 0, count - 1, oneLine ? ClefPercussion : ClefBass);
        return;
    }
    if (const ClefCode clef = GetInstrumentClef(track)) {
        track.SetClefForMeasures(undo, 0, count - 1, clef);
        return;
    }
    const std::vector<ClefCode> clefs = ChooseClefs(track);
    for (int first = 0, end = 0; first < count; first = end) {
        while (end < count && clefs[end] == clefs[first])
            ++end;
        track.SetClefForMeasures(undo, first, end - 1, clefs[first]);
    }
}

}
